#pragma once

// The text of assets: each names a plug-in of the core and its parameters, and is known by its url.
// Everything is written in the order of the calls, and the same in every locale.

#include "sdk/archive/transform_components.h"
#include "sdk/text/wide_text.h"

#include <any>
#include <iosfwd>
#include <map>
#include <sstream>

class AssetXmlWriter {
public:
    // Wide text, or narrow text that becomes wide.
    struct Text : std::wstring {
        Text(std::wstring text = {}) : std::wstring(std::move(text)) {}
        Text(const wchar_t* text) : std::wstring(text) {}
        Text(const char* text) : std::wstring(narrowToWide(text)) {}
    };
    using TransformComponents = OrlKeloCore::TransformComponents;

    // A url is repeated in everything below it: without bounds a small file could ask for gigabytes. Each url
    // has one, and so has their mean in a long text. Beyond them std::length_error is thrown.
    static constexpr size_t maxUrlLength = 4096, maxMeanUrlLength = 512;
    static void checkUrl(const std::wstring& url);

    explicit AssetXmlWriter(std::wostream& output) : output(output) {}

    void beginRootElement(const Text& name);
    void endRootElement();
    void beginElement(const Text& name);
    void endElement(const Text& name);
    void beginAssets() { beginElement(L"Assets"); }
    void endAssets() { endElement(L"Assets"); }
    void beginAsset(const Text& url, const Text& type, const Text& layout);
    void endAsset() { endElement(L"Asset"); }
    void beginPlugin(const Text& name, const Text& type);
    void endPlugin();
    void beginParameters();
    void endParameters();

    // A whole asset around the parameters that the function writes.
    template<class Write>
    void writeAsset(const Text& url, const Text& type, const Text& layout, const Text& plugin,
                    const Write& writeParameters) {
        beginAsset(url, type, layout);
        beginPlugin(plugin, type);
        beginParameters();
        writeParameters();
        endParameters();
        endPlugin();
        endAsset();
    }

    // Parameters. An empty label stands for the name; user data is for the scripts, not for the plug-in.
    // Names, labels and the text of a string parameter are the program's own words, and are not escaped.
    void writeFloatParameter(const Text& name, float, const Text& label = {}, bool isUserData = false);
    void writeIntParameter(const Text& name, int, const Text& label = {}, bool isUserData = false);
    void writeBoolParameter(const Text& name, bool, const Text& label = {}, bool isUserData = false);
    void writeStringParameter(const Text& name, const Text&, const Text& label = {}, bool isUserData = false);
    void writeFileParameter(const Text& name, const Text&, const Text& label = {}, bool isUserData = false);
    void writeVectorParameter(const Text& name, const KUtils::Vector&, const Text& label = {});
    void writeColorParameter(const Text& name, const KUtils::Color&, const Text& label = {});
    void writeAColorParameter(const Text& name, const KUtils::AColor&, const Text& label = {});
    void writeTransformParameter(const Text& name, const KUtils::Transform&, const Text& label = {});
    void writeComponentMatrixParameter(const Text& name, const TransformComponents&, const Text& label = {});
    void writeComponentTransformParameter(const Text& name, const TransformComponents&,
                                          const Text& label = {});

    // A reference to the asset that an object has written below the url. The value holds a shared pointer to
    // the base of a family other than the BRDFs; anything else throws notAReference.
    void writeAnyParameter(const Text& name, const std::any& value, const Text& url, const Text& label = {});
    static constexpr int notAReference = 20;
    void writeReferenceParameter(const Text& name, const Text& assetUrl, const Text& label = {});

    void beginListParameter(const Text& name, const Text& listType, const Text& label = {});
    void writeListEntry(const Text&);
    void writeStringListItem(const Text&);
    void endListParameter();

    std::map<std::wstring, std::wstring> writtenSunLights; // a sun's uuid, and the url of its asset
    std::vector<std::wstring> warnings;                    // of what the text has no form for

private:
    struct Head {
        std::wstring_view type, name, label;
        bool isUserData = false;
        std::wstring_view handler = L"default", listType = L"none";
    };

    void line(std::initializer_list<std::wstring_view> pieces);
    void element(std::wstring_view name, std::wstring_view text);
    void beginParameter(const Head&);
    void endParameter();
    void inlineParameter(const Head&, std::wstring_view text);
    template<class Write> void block(std::wstring_view name, const Write& writeContent);
    template<class Write> void blockParameter(const Head&, const Write& writeContent);
    void vectorElement(const KUtils::Vector&);
    void colorElements(const KUtils::Color&);
    void componentElements(const TransformComponents&);

    std::wostream& output;
    int depth = 0;
    size_t roomForUrls = 256 * maxUrlLength; // grows with every asset
    std::wstring rootName, currentLine;
};

// The text that a function writes with a writer of its own. Room that is not used costs nothing, while a text
// that outgrows its room is copied into fresh memory again and again.
template<class Write> std::wstring assetText(const Write& write, size_t room = 0) {
    std::wstring storage;
    storage.reserve(room);
    std::wostringstream text(std::move(storage));
    text.exceptions(std::ios::badbit); // a stream would hide that memory has run out, and cut the text
    AssetXmlWriter writer(text);
    write(writer);
    return std::move(text).str();
}
