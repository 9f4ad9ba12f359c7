#pragma once

#include <string>

class AssetXmlWriter;

// A value that can describe itself in an asset's XML, as a plug-in of the core with its parameters. This base
// class describes nothing.
class OrlithXMLSerializable {
public:
    virtual ~OrlithXMLSerializable() = default;
    virtual void writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {}
    virtual std::wstring pluginType() const { return {}; }
    virtual std::wstring category() const { return {}; }
};
