/*
 * Gives each material its stored form, and some of them their own copying, comparing and asset
 * writing. A record() lists the fields with the versions that hold them; baseRecord adds name and
 * uuid, and legacyName reads the name from older records. Default and legacy names go through
 * freeName, so they depend on what the scene holds at that moment. References reach outside the
 * tree: writeTarget stores a copy of the material they name, and target prefers the scene's
 * material to that copy.
 */
#include "assets/model/materials.h"

#include "assets/model/material_trees.h"
#include "assets/model/scene_materials.h"
#include "assets/record/asset_xml_writer.h"

#include <algorithm>

namespace OrlKeloCore {

namespace {

// A name that is free in the scene. uniqueName drops trailing digits, which would leave nothing of some
// names.
std::wstring freeName(const std::wstring& wish = {}) {
    // "Steel12" is passed on and may come back as "Steel" or "Steel1", while "2024" has no stem
    // and becomes a request for "DefaultMaterial", as does an empty wish.
    return SceneMaterials::getInstance()->uniqueName(stripTrailingDigits(wish).empty() ? L"DefaultMaterial"
                                                                                       : wish);
}

} // namespace

// The uuid stays with the material it belongs to: assigning from another material leaves none, and
// only self-assignment keeps it. storedName is not taken over.
BaseMaterial& BaseMaterial::operator=(const BaseMaterial& other) {
    name = other.name;
    if (this != &other) uuid.clear();
    return *this;
}

void BaseMaterial::resetBase() {
    name = freeName();
    uuid.clear();
    storedName.clear();
}

// The copy's own name is set after deepCopy, from this material's name: with "Steel" in the scene
// and "Steel1" free, it becomes "Steel1". The name is not reserved, so a second clone made before
// the first is added to the scene can get the same one.
MaterialPtr BaseMaterial::clone() {
    const MaterialPtr other = deepCopy(Names::renewed);
    other->name = freeName(name);
    return other;
}

Field BaseMaterial::baseRecord() {
    const auto layout = [this] { return Record{Versions(1, 2), {field(name), field(uuid).since(2)}}; };
    const auto read = [this, layout](QuickArchive& archive) {
        const bool isRead = layout().read(archive);
        // Cleaning comes before the test for an empty name: one made of control characters alone
        // is empty only afterwards, and then gets a default name.
        removeControlChars(name);
        if (isRead && name.empty()) name = freeName();
        return isRead;
    };
    return step(read, [layout](QuickArchive& archive) { return layout().write(archive); });
}

Field BaseMaterial::legacyName() {
    return step([this](QuickArchive& archive) {
        // The text as read stays in storedName, because name can differ from it: a stored "Steel"
        // becomes "Steel1" if the scene already has a "Steel".
        archive.readWString(storedName);
        name = freeName(storedName);
        return true;
    });
}

Record MaterialSingleBRDF::record() {
    Fields fields = {
        field(option1),        field(option2), legacyName().only(1), field(brdf).bare().sharedByClones(),
        baseRecord().since(2),
    };
    return {Versions(1, 2), std::move(fields), Start::asItIs};
}

void MaterialSingleBRDF::reset() {
    option1 = option2 = 0;
    resetBase();
}

// A version 2 record, for example, holds brdfs, doubleSided, option1 and the base record; option2
// and option3 join in version 3, option4 in version 4. Changing a range or the order would misread
// existing archives.
Record MaterialLayeredBRDF::record() {
    Fields fields = {
        field(brdfs),
        field(doubleSided),
        field(option1),
        field(option2).since(3),
        field(option3).since(3),
        legacyName().only(1),
        baseRecord().since(2),
        field(option4).since(4),
    };
    return {Versions(1, 4), std::move(fields)};
}

void MaterialLayeredBRDF::reset() {
    Member::reset();
    resetBase();
}

void MaterialLayeredBRDF::writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {
    writeLayout(writer, urlBelow(parentUrl), layerNames(), {});
}

std::vector<std::wstring> MaterialLayeredBRDF::layerNames() const {
    std::vector<std::wstring> names;
    for (const BRDFPtr& layer : brdfs) names.push_back(layer->name);
    return names;
}

// What the material refers to is written before the material itself: child assets of the further
// fields, then the layers. names must have one entry for each layer, in the same order and none
// twice, since the layer assets are counted by brdfs and the list entries by names. With the url
// "/Steel" and the name "Coat", both use "/Steel/Coat".
void MaterialLayeredBRDF::writeLayout(AssetXmlWriter& writer, const std::wstring& url,
                                      const std::vector<std::wstring>& names, const Fields& further) {
    writeChildAssets(writer, further, url);
    for (size_t i = 0; i < brdfs.size(); i++) brdfs[i]->writeAssetAt(writer, url + L"/" + names[i]);
    writer.writeAsset(url, category(), "defklmat", pluginType(), [&] {
        writer.writeIntParameter("double_sided", doubleSided);
        writer.beginListParameter("brdfs", "plugin");
        for (const std::wstring& layerName : names) writer.writeListEntry(url + L"/" + layerName);
        writer.endListParameter();
        writeParameters(writer, further, url);
    });
}

std::vector<BRDFPtr> MaterialLayeredBRDF::getBRDFsOfType(int typeId) const {
    std::vector<BRDFPtr> layers;
    for (const BRDFPtr& layer : brdfs)
        if (layer->typeId() == typeId) layers.push_back(layer);
    return layers;
}

Record MaterialMulti::record() {
    Fields fields = {
        field(subMaterials).sharedByClones(),
        legacyName().only(1),
        baseRecord().since(2),
    };
    return {Versions(1, 2), std::move(fields), Start::asItIs};
}

void MaterialMulti::reset() {
    Member::reset();
    resetBase();
}

// Each version stores name and texture in its own way: version 1 a legacy name and a texture path,
// version 2 the plain name and the texture itself, version 3 the base record and the texture. The
// name of version 2 is taken as stored, without a search for a free one.
Record MaterialBump::record() {
    Fields fields = {
        legacyName().only(1),
        field(name).only(2),
        texturePath(bumpTexture).only(1),
        field(bumpTexMult).xml(1, "bump_tex_mult"),
        field(bumpTexture).since(2).xml(3, "bump_tex"),
        field(baseMaterial).bare().xml(2, "base_mtl"),
        baseRecord().since(3),
    };
    return {Versions(1, 3), std::move(fields), Start::asItIs};
}

void MaterialBump::reset() {
    Member::reset();
    resetBase();
}

Record MaterialInstance::record() { return {Versions(1), {baseRecord()}, Start::asItIs}; }

void MaterialInstance::assign(const BaseMaterial& named, MaterialPtr newTarget) {
    BaseMaterial::operator=(named);
    target = std::move(newTarget);
}

void MaterialInstance::reset() {
    target = nullptr;
    resetBase();
}

// The number given to xml is independent of the place in the record: transparencyTex is seventh
// here, as it came with version 2, but has number 4 there.
Record Material2Sided::record() {
    Fields fields = {
        field(front).xml(1, "front"),
        field(back).xml(2, "back"),
        field(translucencyTex).sharedByClones().xml(3, "translucency_tex"),
        field(translucency).xml(5, "translucency"),
        field(translucencyTexMult).xml(7, "translucency_tex_mult"),
        field(force1Sided).xml(9, "force_1sided"),
        field(transparencyTex).since(2).sharedByClones().xml(4, "transparency_tex"),
        field(transparency).since(2).xml(6, "transparency"),
        field(transparencyTexMult).since(2).xml(8, "transparency_tex_mult"),
        baseRecord().since(3),
    };
    return {Versions(1, 3), std::move(fields), Start::asItIs};
}

void MaterialLinked::IdData::setText(const std::wstring& text) {
    if (holdsText()) storedText = text;
}

void MaterialLinked::IdData::setNumber(int value) {
    if (kind == numberKind) number = value;
}

// Kinds are compared first, so the same text under the two text kinds differs; within one text
// kind "Oak" equals "OAK". A kind that is not text is compared by number.
bool MaterialLinked::IdData::equals(const IdData& other) const {
    if (kind != other.kind) return false;
    return holdsText() ? equalIgnoringCase(storedText, other.storedText) : number == other.number;
}

bool MaterialLinked::IdData::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    archive.writeInt(kind);
    if (holdsText()) archive.writeWString(storedText);
    if (kind == numberKind) archive.writeInt(number);
    return holdsText() || kind == numberKind;
}

bool MaterialLinked::IdData::deserialize(QuickArchive& archive) {
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    // kind must be read first, as it decides which value follows. With an unknown one nothing more
    // is read, and the result is false.
    archive.readIntValue(kind);
    if (holdsText()) archive.readWString(storedText);
    if (kind == numberKind) archive.readIntValue(number);
    return holdsText() || kind == numberKind;
}

Record MaterialLinked::record() {
    Fields fields = {
        nested(idData),
        field(linked).bare(),
        baseRecord(),
    };
    return {Versions(1), std::move(fields)};
}

void MaterialLinked::reset() {
    idData = IdData();
    linked = nullptr;
}

// The cast relies on Member::isEqual having refused materials of another type, so that test must
// stay first.
bool MaterialLinked::isEqual(const MaterialPtr& other) {
    return Member::isEqual(other) && idData.equals(static_cast<MaterialLinked&>(*other).idData);
}

Record MaterialSkp2Sided::record() {
    Fields fields = {
        baseRecord(),
        field(front).xml("front"),
        field(back).xml("back"),
        field(force1Sided).xml("force_1sided"),
    };
    return {Versions(1), std::move(fields), Start::asItIs};
}

Record MaterialOverrideEnvironment::record() {
    Fields fields = {
        baseRecord(),
        field(baseMaterial),
        field(bgTexture).xml(2, "bg_tex"),
        field(giTexture).xml(1, "gi_tex"),
        field(reflectTexture).xml(3, "reflect_tex"),
        field(refractTexture).xml(4, "refract_tex"),
        field(bgColor).xml(6, "bg_color"),
        field(giColor).xml(5, "gi_color"),
        field(reflectColor).xml(7, "reflect_color"),
        field(refractColor).xml(8, "refract_color"),
        field(bgTexMult).xml(9, "bg_tex_mult"),
        field(giTexMult).xml(10, "gi_tex_mult"),
        field(reflectTexMult).xml(11, "reflect_tex_mult"),
        field(refractTexMult).xml(12, "refract_tex_mult"),
        field(overrideBg).xml(13, "override_bg"),
        field(overrideGi).xml(14, "override_gi"),
        field(overrideReflect).xml(15, "override_reflect"),
        field(overrideRefract).xml(16, "override_refract"),
    };
    return {Versions(1), std::move(fields)};
}

// The wrapper leaves no trace in the url: the base gets parentUrl unchanged. Without a base
// nothing is written.
void MaterialOverrideEnvironment::writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {
    if (baseMaterial) baseMaterial->writeXML(writer, parentUrl);
}

Record MaterialDisplaced::record() {
    Fields fields = {
        baseRecord(),
        field(baseMaterial),
        field(displaceTexture).xml(8, "displace_tex"),
        field(displaceTexMult).xml(3, "displace_tex_mult"),
        field(displaceShift).since(2).xml(1, "displace_shift"),
        field(displaceEdgeLength).since(2).xml(2, "displace_edge_length"),
        field(displaceMaxSubdivs).since(2).xml(4, "displace_max_subdivs"),
        field(displaceContinuity).since(2).xml(5, "displace_continuity"),
        field(displaceViewDependent).since(2).xml(6, "displace_view_dependent"),
        field(displaceUseGlobals).since(2).xml(7, "displace_use_globals"),
    };
    return {Versions(1, 2), std::move(fields)};
}

// Unlike the environment override, this wrapper adds a level of its own to the url of its base.
void MaterialDisplaced::writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {
    if (baseMaterial) baseMaterial->writeXML(writer, urlBelow(parentUrl));
}

// Version 1 records hold no name at all, neither a legacy one nor a base record.
Record MaterialObjectExclusion::record() {
    Fields fields = {
        field(mode).xml(2, "mode"),
        field(baseMaterial).xml(1, "base_mtl"),
        field(objectNames).anyCase().xml(4, "objects"),
        baseRecord().since(2),
        field(shortCircuit).since(3).xml(3, "short_circuit"),
    };
    return {Versions(1, 3), std::move(fields)};
}

Record MaterialAlphaContribution::record() {
    Fields fields = {
        baseRecord(),
        field(baseMaterial).xml(3, "base_mtl"),
        field(alphaTexture).xml(4, "alpha_tex"),
        field(alphaTexMult).xml(2, "alpha_tex_mult"),
        field(alpha).xml(1, "alpha"),
    };
    return {Versions(1), std::move(fields)};
}

Record MaterialAngleBlend::record() {
    Fields fields = {
        baseRecord(),
        field(mtlOne).xml("mtl_one"),
        field(mtlTwo).xml("mtl_two"),
        field(startAngle).xml("start_angle"),
        field(stopAngle).xml("stop_angle"),
    };
    return {Versions(1), std::move(fields)};
}

// Only the writing of referenced is replaced; writeTarget must therefore leave what the field's
// usual reading expects: a byte that tells whether a material follows, then the material.
Record MaterialReference::record() {
    Fields fields = {
        baseRecord(),
        field(referenceUuid),
        field(referenced).since(2).storedBy(nullptr, [this](QuickArchive& to) { return writeTarget(to); }),
    };
    return {Versions(1, 2), std::move(fields), Start::asItIs};
}

void MaterialReference::reset() {
    Member::reset();
    resetBase();
}

MaterialPtr MaterialReference::target() const {
    const MaterialPtr inScene = SceneMaterials::getInstance()->findByUuid(referenceUuid);
    return inScene ? inScene : referenced;
}

// Each reference carries a copy of its material, with those that it refers to itself. What grows beyond all
// measure is refused, rather than stored with some of them missing.
bool MaterialReference::writeTarget(QuickArchive& archive) {
    constexpr size_t mostPages = 4096; // 16 MB
    // The pages of the whole archive are counted, so copies nested in copies meet the same limit.
    // The test stands before the copy: one begun just below the limit may still end above it.
    if (archive.getPageCount() > mostPages) return false;
    const MaterialPtr material = target();
    bool isWritten = true;
    const auto writeCopy = [&] {
        // The byte belongs inside the callback, so that it is written only if the walk accepts the
        // material; otherwise the zero byte below takes its place.
        archive.writeByte(true);
        isWritten = writeMaterial(archive, material);
    };
    if (!material || !archive.references.follow(material.get(), writeCopy))
        archive.writeByte(false);
    else if (!archive.references.hasMetRing()) // materials in a ring must not own each other
        referenced = material;
    return isWritten;
}

// Two references are equal if they name one material, unless it holds an instance, which differs from itself.
bool MaterialReference::isEqual(const MaterialPtr& other) {
    // The test of the type guards the cast. The copies are not compared, and a uuid unknown to the
    // scene gives a null material, which holds no instance, so equal uuids are enough there.
    return sameType(other) &&
           equalIgnoringCase(referenceUuid, static_cast<MaterialReference&>(*other).referenceUuid) &&
           !holdsInstance(SceneMaterials::getInstance()->findByUuid(referenceUuid));
}

Record MaterialToon::record() {
    Fields fields = {
        field(baseMaterial).xml(1, "base_mtl"),
        field(lineWidth).xml(12, "width"),
        field(lineWidthTexMult).xml(13, "width_tex_mult"),
        field(lineWidthTex).xml(5, "width_tex"),
        field(opacity).xml(10, "opacity"),
        field(opacityTexMult).xml(11, "opacity_tex_mult"),
        field(opacityTex).xml(4, "opacity_tex"),
        field(distort).xml(8, "distort"),
        field(distortTexMult).xml(9, "distort_tex_mult"),
        field(distortTex).xml(3, "distort_tex"),
        field(lineColor).xml(6, "color"),
        field(lineColorTexMult).xml(7, "color_tex_mult"),
        field(lineColorTex).xml(2, "color_tex"),
        field(zThreshold).xml(14, "z_threshold"),
        field(traceBias).xml(15, "trace_bias"),
        field(normalThreshold).xml(16, "normal_threshold"),
        field(lineUnits).xml(17, "line_units"),
        field(doSecondary).xml(19, "do_secondary"),
        field(divideByDist).xml(20, "divide_by_distance"),
        baseRecord(),
        field(doSilhouetteMult).since(2).xml(21, "do_silhouette_mult"),
        field(silhouetteMult).since(2).xml(18, "silhouette_mult"),
    };
    return {Versions(1, 2), std::move(fields)};
}

// The type id must be the classId of a listed class: a new material class has to be added here
// before it can be made from its id.
MaterialPtr createMaterial(int typeId) {
    return createOneOf<BaseMaterial, MaterialSingleBRDF, MaterialLayeredBRDF, MaterialMulti, MaterialBump,
                       MaterialInstance, Material2Sided, MaterialLinked, MaterialSkp2Sided,
                       MaterialOverrideEnvironment, MaterialDisplaced, MaterialObjectExclusion,
                       MaterialAlphaContribution, MaterialAngleBlend, MaterialReference, MaterialToon>(
        typeId);
}

} // namespace OrlKeloCore
