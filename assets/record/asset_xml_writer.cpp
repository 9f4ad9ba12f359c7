/*
 * Turns a sequence of calls into indented XML on a wide stream. Tags and values pass through
 * line(), which indents by the shared depth, so each begin call needs its matching end call, in
 * reverse order. A parameter is opened, given its value and closed, either in one call or, for
 * lists, in several. Urls, paths and list entries are escaped on the way, while names, types,
 * labels and plain string values go out as they come.
 */
#include "assets/record/asset_xml_writer.h"

#include "assets/record/families.h"

#include <charconv>
#include <optional>
#include <stdexcept>

using namespace KUtils;
using namespace OrlKeloCore;

namespace {

// std::to_chars knows no locale, so the decimal sign is a point everywhere. Six significant digits
// give 0.1 for 0.1f and 1.23457e+06 for 1234567. The result is plain ASCII, which can be widened
// character by character.
std::wstring number(float value) {
    constexpr int significantDigits = 6;
    char text[32];
    const auto end =
        std::to_chars(text, std::end(text), value, std::chars_format::general, significantDigits);
    return {text, end.ptr};
}

// The characters that XML 1.0 allows. Surrogates, FFFE, FFFF and most control characters have no
// valid form, not even as a numeric reference, so escaped() drops them.
bool isXmlCharacter(wchar_t c) {
    return c == L'\t' || c == L'\n' || c == L'\r' || (c >= 0x20 && c < 0xD800) ||
           (c >= 0xE000 && c < 0xFFFE) || (c >= 0x10000 && c <= 0x10FFFF);
}

enum class Place { betweenTags, inAttribute };

// A parser turns tabs and line breaks into blanks in an attribute, but not between tags: written as numbers,
// a url reads the same in both places.
std::wstring escaped(const std::wstring& text, Place place = Place::betweenTags) {
    std::wstring result;
    for (wchar_t c : xmlEscape(text, true)) {
        if (!isXmlCharacter(c)) continue;
        // Below the blank, only tab, line feed and carriage return have passed the check above; a
        // tab becomes &#9;. This comes after xmlEscape, which would otherwise see the new
        // ampersand as text to escape.
        if (c < L' ')
            result += L"&#" + std::to_wstring(int(c)) + L";";
        else if (c == L'"' && place == Place::inAttribute)
            result += L"&quot;";
        else
            result += c;
    }
    return result;
}

// Tells three cases apart: no result when the value holds none of these pointer types, a null
// asset when it holds an empty pointer, and otherwise the asset. std::any_cast matches exact
// types, so a shared pointer to a derived class is not found.
template<class... Families> std::optional<const StoredAsset*> heldAsset(const std::any& value) {
    std::optional<const StoredAsset*> asset;
    const auto look = [&](const auto* pointer) {
        if (pointer) asset = pointer->get();
    };
    (look(std::any_cast<std::shared_ptr<Families>>(&value)), ...);
    return asset;
}

} // namespace

// Two blanks for each level, so depth 2 gives four. The buffer is a member so that its memory is
// reused from line to line, and the limit at zero keeps a negative depth from becoming a huge
// count.
void AssetXmlWriter::line(std::initializer_list<std::wstring_view> pieces) {
    currentLine.assign(size_t(2 * std::max(depth, 0)), L' ');
    for (std::wstring_view piece : pieces) currentLine += piece;
    currentLine += L'\n';
    output.write(currentLine.data(), std::streamsize(currentLine.size()));
}

// The text is written as it is, so a caller with foreign text must escape it first.
void AssetXmlWriter::element(std::wstring_view name, std::wstring_view text) {
    line({L"<", name, L">", text, L"</", name, L">"});
}

template<class Write> void AssetXmlWriter::block(std::wstring_view name, const Write& writeContent) {
    line({L"<", name, L">"});
    depth++;
    writeContent();
    depth--;
    line({L"</", name, L">"});
}

// The root does not count as a level: the first beginElement below it raises depth to 1 and is
// indented by two blanks.
void AssetXmlWriter::beginRootElement(const Text& name) {
    rootName = name;
    output << L'<' << rootName << L">\n";
}

void AssetXmlWriter::endRootElement() { output << L"</" << rootName << L">\n" << std::flush; }

// Depth rises before the tag is written and stays there, so it is the level of the tag itself. A
// nested beginElement lands one level deeper, but a direct line() would stand level with the tag.
void AssetXmlWriter::beginElement(const Text& name) {
    depth++;
    line({L"<", name, L">"});
}

void AssetXmlWriter::endElement(const Text& name) {
    line({L"</", name, L">"});
    depth--;
}

// Counts the characters before escaping; exactly 4096 still pass.
void AssetXmlWriter::checkUrl(const std::wstring& url) {
    if (url.size() > maxUrlLength) throw std::length_error("the url of an asset is too long");
}

void AssetXmlWriter::beginAsset(const Text& url, const Text& type, const Text& layout) {
    checkUrl(url);
    const std::wstring urlText = escaped(url, Place::inAttribute);
    // Each asset adds 512 characters of room and uses up the length of its escaped url. From
    // 1048576 at the start, urls of 4096 plain characters cost 3584 net, so 292 of them fit and
    // the next one throws. The comparison must precede the subtraction, which would wrap around,
    // and both precede any output for this asset.
    roomForUrls += maxMeanUrlLength;
    if (urlText.size() > roomForUrls) throw std::length_error("the urls of the assets are too long");
    roomForUrls -= urlText.size();

    depth++;
    line(
        {L"<Asset layout=\"", layout, L"\" renderer=\"kelo\" type=\"", type, L"\" url=\"", urlText, L"\" >"});
}

void AssetXmlWriter::beginPlugin(const Text& name, const Text& type) {
    beginElement(L"plugin");
    // Together with the line below this does what beginElement does, but with attributes, which is
    // why endPlugin can close both tags with endElement.
    depth++;
    line({L"<keloplugin name=\"", name, L"\" type=\"", type, L"\">"});
}

void AssetXmlWriter::endPlugin() {
    endElement(L"keloplugin");
    endElement(L"plugin");
    output.flush();
}

void AssetXmlWriter::beginParameters() {
    beginElement(L"parameters");
    // Parameters are written with line(), which does not raise depth first, so the extra level is
    // added here. Inside one asset under Assets, the parameters tag is at depth 5 and each
    // parameter at 6.
    depth++;
}

void AssetXmlWriter::endParameters() {
    depth--;
    endElement(L"parameters");
}

void AssetXmlWriter::beginParameter(const Head& head) {
    // The piece for user data closes the quote of listType and leaves its own value open, and the
    // next piece closes that. Without user data the empty piece changes nothing.
    line({L"<parameter type=\"", head.type, L"\" name=\"", head.name, L"\" handler=\"", head.handler,
          L"\" listType=\"", head.listType, head.isUserData ? L"\" isUserData=\"1" : L"", L"\" label=\"",
          head.label.empty() ? head.name : head.label, L"\">"});
    depth++;
}

void AssetXmlWriter::endParameter() {
    depth--;
    line({L"</parameter>"});
}

void AssetXmlWriter::inlineParameter(const Head& head, std::wstring_view text) {
    beginParameter(head);
    element(L"value", text);
    endParameter();
}

template<class Write> void AssetXmlWriter::blockParameter(const Head& head, const Write& writeContent) {
    beginParameter(head);
    block(L"value", writeContent);
    endParameter();
}

void AssetXmlWriter::vectorElement(const Vector& vector) {
    block(L"vector", [&] {
        element(L"x", number(vector.x));
        element(L"y", number(vector.y));
        element(L"z", number(vector.z));
    });
}

// There is no element around the three, so that writeAColorParameter can add the alpha beside
// them.
void AssetXmlWriter::colorElements(const Color& color) {
    element(L"r", number(color.r));
    element(L"g", number(color.g));
    element(L"b", number(color.b));
}

// Grouped by kind, not by axis: the three rotations come first, then the scales, offsets and
// mirrors.
void AssetXmlWriter::componentElements(const TransformComponents& components) {
    const std::wstring axes[] = {L"x_", L"y_", L"z_"};
    for (int i = 0; i < 3; i++) element(axes[i] + L"rotation", number(components.rotation[i]));
    for (int i = 0; i < 3; i++) element(axes[i] + L"scale", number(components.scale[i]));
    for (int i = 0; i < 3; i++) element(axes[i] + L"offset", number(components.offset[i]));
    for (int i = 0; i < 3; i++) element(axes[i] + L"mirror", std::to_wstring(components.mirror[i]));
}

void AssetXmlWriter::writeFloatParameter(const Text& name, float value, const Text& label, bool isUserData) {
    inlineParameter({L"float", name, label, isUserData}, number(value));
}

void AssetXmlWriter::writeIntParameter(const Text& name, int value, const Text& label, bool isUserData) {
    inlineParameter({L"integer", name, label, isUserData}, std::to_wstring(value));
}

void AssetXmlWriter::writeBoolParameter(const Text& name, bool value, const Text& label, bool isUserData) {
    inlineParameter({L"bool", name, label, isUserData}, value ? L"1" : L"0");
}

void AssetXmlWriter::writeStringParameter(const Text& name, const Text& text, const Text& label,
                                          bool isUserData) {
    inlineParameter({L"string", name, label, isUserData}, text);
}

void AssetXmlWriter::writeFileParameter(const Text& name, const Text& path, const Text& label,
                                        bool isUserData) {
    inlineParameter({L"string", name, label, isUserData, L"FileBrowserHandler"}, escaped(path));
}

void AssetXmlWriter::writeVectorParameter(const Text& name, const Vector& value, const Text& label) {
    blockParameter({L"vector", name, label}, [&] { vectorElement(value); });
}

void AssetXmlWriter::writeColorParameter(const Text& name, const Color& value, const Text& label) {
    blockParameter({L"color", name, label}, [&] { colorElements(value); });
}

void AssetXmlWriter::writeAColorParameter(const Text& name, const AColor& value, const Text& label) {
    blockParameter({L"acolor", name, label}, [&] {
        colorElements(value.color);
        element(L"a", number(value.alpha));
    });
}

void AssetXmlWriter::writeTransformParameter(const Text& name, const Transform& value, const Text& label) {
    // The columns of the matrix come first and the offset last, told apart by their order alone.
    blockParameter({L"transform", name, label}, [&] {
        for (const Vector& column : value.m.f) vectorElement(column);
        vectorElement(value.offs);
    });
}

void AssetXmlWriter::writeComponentMatrixParameter(const Text& name, const TransformComponents& value,
                                                   const Text& label) {
    blockParameter({L"componentMatrix", name, label}, [&] { componentElements(value); });
}

void AssetXmlWriter::writeComponentTransformParameter(const Text& name, const TransformComponents& value,
                                                      const Text& label) {
    blockParameter({L"componentTransform", name, label}, [&] { componentElements(value); });
}

// The reference is built with urlBelow, so the url must be the one below which the asset itself
// was written, or the two will not match. An empty pointer gives a plugin parameter without a
// value element.
void AssetXmlWriter::writeAnyParameter(const Text& name, const std::any& value, const Text& url,
                                       const Text& label) {
    const auto asset =
        heldAsset<BaseTexture, BaseMaterial, BaseUVW, BaseCamera, BaseBitmap, BaseLight>(value);
    if (!asset) throw int(notAReference);
    if (*asset) return writeReferenceParameter(name, (*asset)->urlBelow(url), label);
    beginParameter({L"plugin", name, label});
    endParameter();
}

void AssetXmlWriter::writeReferenceParameter(const Text& name, const Text& assetUrl, const Text& label) {
    inlineParameter({L"plugin", name, label}, escaped(assetUrl));
}

void AssetXmlWriter::beginListParameter(const Text& name, const Text& listType, const Text& label) {
    beginParameter({.type = L"list", .name = name, .label = label, .listType = listType});
    line({L"<value>"});
    line({L"<list>"});
    // The tags of value and list stand level with each other, and the entries one level deeper.
    // endListParameter takes this level back before it closes them.
    depth++;
}

void AssetXmlWriter::writeListEntry(const Text& text) { element(L"entry", escaped(text)); }

void AssetXmlWriter::writeStringListItem(const Text& text) {
    // The quotes are added after escaping and belong to the written text: the item abc appears as
    // "abc" between its tags.
    element(L"string", L'"' + escaped(text) + L'"');
}

void AssetXmlWriter::endListParameter() {
    depth--;
    line({L"</list>"});
    line({L"</value>"});
    endParameter();
}
