#pragma once

#include <string>

class AssetXmlWriter;

// What can describe itself as an asset: a plug-in of the core with its parameters. On its own it describes
// nothing.
class OrlithXMLSerializable {
public:
    virtual ~OrlithXMLSerializable() = default;
    virtual void writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {}
    virtual std::wstring pluginType() const { return {}; }
    virtual std::wstring category() const { return {}; }
};
