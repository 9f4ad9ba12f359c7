// Quillix: what the modeller has stored in its models as asset text, for Ruby.

#include "assets/model/material_layouts.h"
#include "assets/model/scene_materials.h"
#include "assets/model/textures.h"
#include "assets/options/all_options.h"
#include "assets/record/asset_xml_writer.h"
#include "assets/ruby/scene_upgrade.h"
#include "assets/ruby/values.h"
#include "rubycall/define.h"

using namespace OrlKeloCore;

namespace {

// The scene that a model has stored. Its materials go to the scene list, its sun to the default sun.
class SkpModule : public OrlithSerializable {
public:
    // The options that oldDeserialize reads stay in this one object until serializeToXml writes
    // them, so Ruby has to call the two in that order.
    static SkpModule& instance() {
        static SkpModule module;
        return module;
    }

    bool serialize(QuickArchive&) override { return false; } // scenes are stored in another way now
    bool deserialize(QuickArchive& archive) override;

    AllOptions options;
};

bool readSunKeepingItsIdentity(QuickArchive& archive) {
    SunLight& sun = *defaultSunLight();
    const std::wstring name = sun.name, uuid = sun.uuid;
    const bool isRead = readDefaultSunLight(archive);
    // Put back after a failed read too, since a record that breaks off leaves behind what was read
    // until then.
    sun.name = name;
    sun.uuid = uuid;
    return isRead;
}

bool SkpModule::deserialize(QuickArchive& archive) {
    SceneMaterials& materials = *SceneMaterials::getInstance();
    QuickArchive storedMaterials;
    const auto readMaterials = [&](QuickArchive& from) {
        // Copied before the list reads from it, because upgradeScene needs the materials as they
        // were stored to restore them when an upgrade is aborted. In version 1 this step does not
        // run and the copy stays empty.
        storedMaterials = from;
        return materials.deserialize(from);
    };
    SkyTexture sky; // only for the default sun that it carries
    bool needsUpgrade = false;
    // The steps run in this order while the record is read. Version 3 gives options, materials and
    // the sun, then asks for the upgrade; version 4 has the sky as well; version 6 ends after the
    // materials.
    Fields fields = {
        nested(options),
        whenRead([&] { materials.clear(); }).only(1), // those of the model before are not this one's
        step(readMaterials).since(2),
        step(readSunKeepingItsIdentity).since(3).until(4),
        nested(sky).only(4),
        whenRead([&] { needsUpgrade = true; }).until(5),
    };
    // Comes before the read, so that a record of an unknown version does not leave the options of
    // the model before.
    options.reset();
    if (!Record{Versions(1, 6), std::move(fields)}.read(archive)) return false;
    // Waits for the whole record, as the upgrade works on the filled scene list. A user who
    // declines it still gets true.
    if (needsUpgrade) upgradeScene(storedMaterials);
    return true;
}

// Ruby's own errors go back to Ruby; any other failure is nil.
template<class Convert> Value orNil(const Convert& convert) {
    try {
        return convert();
    } catch (const ruby::Jump&) {
        // Needs its own handler ahead of the general one, which would turn a Ruby error into nil
        // and hide it from the script.
        throw;
    } catch (...) {
        return {};
    }
}

// True or false tells whether the scene was read; nil means no model or a failure other than
// Ruby's own.
Value oldDeserialize(Value model) {
    if (!model.isPresent()) return {};
    return orNil([&] {
        QuickArchive archive;
        return rubyBytesToArchive(getAttributeValue(model, SerialDataKeyValue), archive) &&
               SkpModule::instance().deserialize(archive);
    });
}

Value serializeToXml(Value) {
    return orNil([] {
        return assetText([](AssetXmlWriter& writer) {
            writer.beginAssets();
            SkpModule::instance().options.writeXML(writer, L"");
            writer.endAssets();
        });
    });
}

// The type number picks the class before the record is read, as the bytes alone do not go to
// create. Bytes that make no archive, a type without an object and a record that cannot be read
// all give nil.
template<class Create, class Write>
Value convert(const Value& bytes, const Value& typeId, const Create& create, const Write& write) {
    return orNil([&]() -> Value {
        QuickArchive archive;
        if (!rubyBytesToArchive(bytes, archive)) return {};
        const auto object = create(typeId.as<int>());
        const DefaultSunKeeper keeper;
        if (!object || !object->deserialize(archive)) return {};
        return assetText([&](AssetXmlWriter& writer) { write(writer, object); });
    });
}

Value convertMaterial(Value bytes, Value typeId) {
    return convert(bytes, typeId, createMaterial, [](AssetXmlWriter& writer, const MaterialPtr& material) {
        MtlOrlithConverter(material).writeXML(writer, L"");
        // The writer collects these while it writes, so they can be passed on only afterwards.
        for (const std::wstring& warning : writer.warnings) warn(wideToUtf8(warning));
    });
}

Value convertLight(Value bytes, Value typeId) {
    return convert(bytes, typeId, createLight,
                   [](AssetXmlWriter& writer, const LightPtr& light) { light->writeXML(writer, L""); });
}

} // namespace

// Ruby looks for Init_ and the library's name when it loads an extension, so this must stay
// exported, with C linkage and under this name.
extern "C" [[gnu::visibility("default")]] void Init_Quillix() {
    ruby::enter([] {
        ruby::Module("Quillix")
            .function<oldDeserialize>("old_deserialize")
            .function<serializeToXml>("serialize_to_xml")
            .function<convertMaterial>("convert_material")
            .function<convertLight>("convert_light");
        HostObjects::instance();
    });
}
