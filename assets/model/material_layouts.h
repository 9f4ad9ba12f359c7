#pragma once

// A material's tree as the flat assets that the renderer takes. All wrappers around a layered material fold
// into one asset; only at the top may a material combine two of those, or draw lines over one. Of two inside
// a wrapper, such as the sides of a sheet with a bump, the second is written.

#include "assets/record/families.h"

namespace OrlKeloCore {

void writeMaterialLayoutAssets(AssetXmlWriter&, const MaterialPtr& material); // one "Assets" element
void writeDefklmatLayout(AssetXmlWriter&, const MaterialPtr& material);       // nothing without layers

class MtlOrlithConverter : public OrlithXMLSerializable {
public:
    explicit MtlOrlithConverter(MaterialPtr material) : material(std::move(material)) {}

    void writeXML(AssetXmlWriter& writer, const std::wstring&) override {
        if (material) writeMaterialLayoutAssets(writer, material);
    }
    std::wstring pluginType() const override { return L"MtlOrlith"; }
    std::wstring category() const override { return L"material"; }

private:
    MaterialPtr material;
};

} // namespace OrlKeloCore
