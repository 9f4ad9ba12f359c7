// From a table of fields to the text of an asset.

#include "assets/record/asset_xml_writer.h"
#include "assets/record/families.h"

#include <algorithm>
#include <stdexcept>

namespace OrlKeloCore {

namespace {

// Fields without a parameter name drop out. The pointers lead into the given table, so they hold
// only as long as it does.
std::vector<const Field*> parametersOf(const Fields& fields) {
    std::vector<const Field*> parameters;
    for (const Field& field : fields)
        if (field.parameter) parameters.push_back(&field);
    // Has to be stable: places start at 0, so a table without any keeps the order of its fields.
    // Places 2, 1 and 3 come out as 1, 2, 3, and a field without a place goes ahead of them.
    std::ranges::stable_sort(parameters, {}, &Field::place);
    return parameters;
}

// The url that a child is written below. Materials have names that tell them apart, the others need a word.
std::wstring slotUrl(const Field& field, const std::wstring& url) {
    if (std::holds_alternative<MaterialPtr*>(field.value)) return url;
    // With the url /a, a texture whose parameter is color_tex goes below /a/color_tex, or below
    // /a/tint if its slot is tint.
    return url + L"/" + narrowToWide(field.slot ? field.slot : field.parameter);
}

// std::visit hands the field's pointer to operator(), and the type behind it picks the overload of
// write. This holds references to the field and the url and lives for one visit.
struct ParameterWriter {
    AssetXmlWriter& writer;
    const Field& field;
    const std::wstring& url;
    const AssetXmlWriter::Text name = field.parameter, label = field.label;

    void write(bool value) const { writer.writeBoolParameter(name, value, label, field.isUserData); }
    void write(float value) const { writer.writeFloatParameter(name, value, label, field.isUserData); }
    void write(const AColor& value) const { writer.writeAColorParameter(name, value, label); }
    void write(const Vector& value) const { writer.writeVectorParameter(name, value, label); }
    void write(const Transform& value) const { writer.writeTransformParameter(name, value, label); }
    void write(const AnimatedReal& value) const { write(value.evaluate(0)); }
    void write(const AnimatedTransform& value) const { write(value.evaluate(0)); }

    void write(int32_t value) const {
        if (field.form == As::flag) return write(value != 0);
        writer.writeIntParameter(name, value, label, field.isUserData);
    }
    void write(const Color& value) const {
        writer.writeColorParameter(name, field.form == As::complement ? value.whiteComplement() : value,
                                   label);
    }
    void write(const std::wstring& path) const {
        writer.writeFileParameter(name, path, label, field.isUserData);
    }
    void write(const TransformComponents& value) const {
        if (field.form == As::componentMatrix)
            return writer.writeComponentMatrixParameter(name, value, label);
        writer.writeComponentTransformParameter(name, value, label);
    }
    void write(const std::vector<std::wstring>& texts) const {
        writer.beginListParameter(name, "", label);
        for (const std::wstring& text : texts) writer.writeStringListItem(text);
        writer.endListParameter();
    }
    // The url must be the one that writeChildAssets gave the same child, which is why both take it
    // from slotUrl.
    template<class Family> void write(const std::shared_ptr<Family>& child) const {
        writer.writeAnyParameter(name, child, slotUrl(field, url), label);
    }
    // std::visit needs a call for each type in Field::Value. Without this one a double, for
    // instance, would be ambiguous between bool, float and int32_t; with it, a parameter name on
    // such a field fails when it is written.
    template<class T> void write(const T&) const { throw std::logic_error("this field makes no parameter"); }

    void operator()(std::monostate) const {}
    void operator()(const auto* member) const { write(*member); }
};

// Null for plain values, for lists of children and for an empty pointer, so that writeChildAssets
// passes over them.
struct ChildOf {
    template<class Family> StoredAsset* operator()(std::shared_ptr<Family>* child) const {
        return child->get();
    }
    StoredAsset* operator()(auto) const { return nullptr; }
};

} // namespace

void writeChildAssets(AssetXmlWriter& writer, const Fields& fields, const std::wstring& url) {
    AssetXmlWriter::checkUrl(url); // before every level below makes a copy of it
    for (const Field* field : parametersOf(fields))
        if (StoredAsset* child = std::visit(ChildOf(), field->value))
            child->writeXML(writer, slotUrl(*field, url));
}

void writeParameters(AssetXmlWriter& writer, const Fields& fields, const std::wstring& url) {
    for (const Field* field : parametersOf(fields))
        std::visit(ParameterWriter{writer, *field, url}, field->value);
}

std::wstring StoredAsset::urlBelow(const std::wstring& parentUrl) const {
    return parentUrl + L"/" + pluginType();
}

void StoredAsset::writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {
    writeAssetAt(writer, urlBelow(parentUrl));
}

void StoredAsset::writeAssetAt(AssetXmlWriter& writer, const std::wstring& url) {
    const Fields fields = record().fields;
    // Children come before writeAsset opens this one, so their assets stand ahead of the one that
    // refers to them and not inside it.
    writeChildAssets(writer, fields, url);
    writer.writeAsset(url, category(), "", pluginType(), [&] {
        writeParameters(writer, fields, url);
        writeLastParameters(writer);
    });
}

} // namespace OrlKeloCore
