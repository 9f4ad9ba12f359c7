/*
 * Prepares what EXR writers put into a header or a row: a compression, channel names, halves,
 * camera attributes and the attributes a user wrote as text. That text enters through
 * setEXRExtraAttributes, which cuts it into names and values; setParsed then tries a value as an
 * int, a float, a tuple and at last as a text. The camera's numbers and the parsed values all end
 * in setAttribute, so for equal names the later call wins. The functions keep no state of their
 * own: the result is in the header or vector that the caller passes in.
 */
#include "imageio/formats/exr/exr_files.h"

#include "imageio/codec/numbers.h"

#include <ImfBoxAttribute.h>
#include <ImfFloatAttribute.h>
#include <ImfIntAttribute.h>
#include <ImfMatrixAttribute.h>
#include <ImfStringAttribute.h>
#include <ImfVecAttribute.h>

#include <algorithm>
#include <cstring>
#include <string_view>

using Text = std::string_view;

// 1 has a case of its own because the fallback belongs to the caller: where that is ZIP, 1 still
// gives no compression, while an unknown 9 gives ZIP.
Imf::Compression exrCompression(int setting, Imf::Compression otherwise) {
    switch (setting) {
    case 0:
    case 4:
        return Imf::ZIP_COMPRESSION;
    case 1:
        return Imf::NO_COMPRESSION;
    case 2:
        return Imf::RLE_COMPRESSION;
    case 3:
        return Imf::ZIPS_COMPRESSION;
    case 5:
        return Imf::PIZ_COMPRESSION;
    case 6:
        return Imf::PXR24_COMPRESSION;
    }
    return otherwise;
}

// The largest half is 65504, and the plain conversion would turn 70000 into infinity. The clamp
// makes it 65504, while a value that is infinite already stays so.
half toHalf(float value) { return std::isinf(value) ? value : std::clamp<float>(value, -HALF_MAX, HALF_MAX); }

// Name i belongs to component i of a pixel, and Layer::declare relies on that order. A type not
// handled here gives an empty list, which declareLayers takes as a channel to leave out.
std::vector<std::string> namesInFile(int type, int alias, const std::string& name, bool onlyDepth) {
    using namespace KUtils;
    switch (type) {
    case channelTypeFloat:
        return {alias == channelZDepth && onlyDepth ? "Z" : name};
    case channelTypeInt:
        return {name};
    case channelTypeFloat2:
        return {name + ".X", name + ".Y"};
    case channelTypeVector:
        return {name + ".X", name + ".Y", name + ".Z"};
    case channelTypeColor:
        if (alias == channelRGBColor) return {"R", "G", "B"};
        if (alias == channelAlphaElement) return {"A"};
        return {name + ".R", name + ".G", name + ".B"};
    }
    return {};
}

// The places stay four bytes apart, so a slice of halves over them still steps by sizeof(float).
// Afterwards the vector holds no usable floats: fill it again before the next call.
void toHalfInPlace(std::vector<float>& values) {
    for (float& value : values) {
        const half narrow = toHalf(value);
        // Copying bytes avoids access to a float through a pointer to half, which the aliasing
        // rules forbid.
        std::memcpy(&value, &narrow, sizeof narrow);
    }
}

// Replaces an attribute of this name, whatever type it had.
template<class T> static void setAttribute(Imf::Header& header, const std::string& name, const T& value) {
    const Imf::TypedAttribute<T> attribute(value);
    const auto old = header.find(name);
    // Header::insert throws if the name exists with another type, so such an attribute has to go
    // first. One of the same type is simply overwritten by the insert below.
    if (old != header.end() && std::string_view(old.attribute().typeName()) != attribute.typeName()) {
        Imf::Header others; // in place of Header::erase, which loses the memory
        for (auto i = header.begin(); i != header.end(); ++i)
            if (name != i.name()) others.insert(i.name(), i.attribute());
        header = others;
    }
    header.insert(name, attribute);
}

void setEXRCamera(Imf::Header& header, const KUtils::CameraRecord& camera) {
    Imath::M44f transform;
    // The sixteen numbers are taken in the order in which they lie in memory; nothing is
    // transposed.
    std::copy_n(camera.transform, 16, transform.getValue());
    setAttribute(header, "cameraTransform", transform);
    setAttribute(header, "cameraProjection", camera.projection);
    setAttribute(header, "cameraAperture", camera.aperture);
    setAttribute(header, "cameraFov", camera.fov);
    setAttribute(header, "cameraTargetDistance", camera.targetDistance);
    setAttribute(header, "cameraNearRange", camera.nearRange);
    setAttribute(header, "cameraFarRange", camera.farRange);
    setAttribute(header, "cameraNearClip", camera.nearClip);
    setAttribute(header, "cameraFarClip", camera.farClip);
    setAttribute(header, "cameraFocalLength", camera.focalLength);
    setAttribute(header, "cameraFNumber", camera.fNumber);
}

static Text trim(Text text) {
    constexpr Text blanks = " \t\r\n";
    // For blanks alone, first becomes the size and npos + 1 wraps to 0. The length then wraps to a
    // huge number, which substr cuts at the end of the text, so the result is empty.
    const size_t first = std::min(text.find_first_not_of(blanks), text.size());
    return text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// All components, when each of them is a number.
template<class T>
static std::vector<T> parseAll(const std::vector<Text>& components, bool (*parse)(Text, T*)) {
    // An empty result means failure. It cannot be mistaken for success, as setTuple always passes
    // at least one component.
    std::vector<T> values(components.size());
    for (size_t i = 0; i < components.size(); i++)
        if (!parse(components[i], &values[i])) return {};
    return values;
}

// The number of components picks the type. Four make a box of two corners: (1, 2, 3, 4) reaches
// from (1, 2) to (3, 4). An empty vector, which is a failed parse, or more than four leave the
// header as it was.
template<class T>
static bool setVector(Imf::Header& header, const std::string& name, const std::vector<T>& v) {
    using Vec2 = Imath::Vec2<T>;
    switch (v.size()) {
    case 1:
        setAttribute(header, name, v[0]);
        return true;
    case 2:
        setAttribute(header, name, Vec2(v[0], v[1]));
        return true;
    case 3:
        setAttribute(header, name, Imath::Vec3<T>(v[0], v[1], v[2]));
        return true;
    case 4:
        setAttribute(header, name, Imath::Box<Vec2>(Vec2(v[0], v[1]), Vec2(v[2], v[3])));
        return true;
    }
    return false;
}

// The value must not be empty. Its first closing bracket has to be its last character, so "(1, 2)
// 3" is no tuple.
static bool setTuple(Imf::Header& header, const std::string& name, Text value) {
    if (value.front() != '(' || value.find(')') != value.size() - 1) return false;
    std::vector<Text> components;
    for (Text rest = value.substr(1, value.size() - 2);;) {
        const size_t comma = rest.find(',');
        components.push_back(trim(rest.substr(0, comma)));
        if (comma == Text::npos) break;
        rest.remove_prefix(comma + 1);
    }
    // Ints are tried first: (1, 2) becomes a vector of ints, while (1, 0.5) fails here and is read
    // again as floats. Nine or sixteen components go straight to floats and become a matrix.
    if (components.size() <= 4 && setVector(header, name, parseAll(components, parseInt))) return true;
    const std::vector<float> floats = parseAll(components, parseFloat);
    if (setVector(header, name, floats)) return true;
    if (floats.size() == 9) {
        Imath::M33f matrix;
        std::copy_n(floats.data(), 9, matrix.getValue());
        setAttribute(header, name, matrix);
    } else if (floats.size() == 16) {
        Imath::M44f matrix;
        std::copy_n(floats.data(), 16, matrix.getValue());
        setAttribute(header, name, matrix);
    } else {
        return false;
    }
    return true;
}

// The value must not be empty. parseInt comes before parseFloat so that 5 stays an int. A tuple
// that fits no type, such as one of five numbers, is kept as text with its brackets.
static void setParsed(Imf::Header& header, const std::string& name, Text value) {
    int integer;
    float number;
    if (parseInt(value, &integer)) return setAttribute(header, name, integer);
    if (parseFloat(value, &number)) return setAttribute(header, name, number);
    if (setTuple(header, name, value)) return;
    const char quote = value.front();
    // Without the check of the size, a lone quote would count as its own partner.
    if (value.size() >= 2 && (quote == '"' || quote == '\'') && value.back() == quote)
        value = value.substr(1, value.size() - 2);
    setAttribute(header, name, std::string(value));
}

// The library's own attributes, by which it lays out the file.
static bool isReserved(Text name) {
    constexpr Text reserved[] = {"channels",
                                 "chunkCount",
                                 "compression",
                                 "dataWindow",
                                 "displayWindow",
                                 "lineOrder",
                                 "pixelAspectRatio",
                                 "preview",
                                 "screenWindowCenter",
                                 "screenWindowWidth",
                                 "tiles",
                                 "type",
                                 "version"};
    return std::find(std::begin(reserved), std::end(reserved), name) != std::end(reserved);
}

// Each pass reads one pair and leaves start at the next name. In "n='a'; b=5" equals is 1,
// valueStart 2 and end 5, then start moves on to 7. A null or blank text succeeds and changes
// nothing.
ErrorCode setEXRExtraAttributes(Imf::Header& header, const char* source) {
    const auto failure = [](int code, const char* format, auto... arguments) {
        return ErrorCode("`anonymous-namespace'::WriteEXRExtraAttributes", code, format, arguments...);
    };
    // Positions in the error messages count from the first character that is not blank.
    const Text text = trim(source ? source : "");
    const auto skip = [&](const char* characters, size_t from) {
        return int(std::min(text.find_first_not_of(characters, from), text.size()));
    };
    for (int start = skip(" \t\r\n;", 0); start < int(text.size());) {
        const size_t equals = text.find_first_of("=;", size_t(start));
        if (equals == Text::npos)
            return failure(-3, "Unexpected end of stream at position %d", int(text.size()));
        if (text[equals] == ';') return failure(-4, "Unexpected token '%c' at position %d", ';', int(equals));
        const std::string name(trim(text.substr(size_t(start), equals - size_t(start))));
        if (name.empty()) return failure(-1, "attribute name expected at position %d", start);

        const int valueStart = skip(" \t\r\n", equals + 1);
        // Separators are searched before quotes are looked at, so a value holds neither = nor ;
        // even inside quotes.
        const size_t end = std::min(text.find_first_of("=;", size_t(valueStart)), text.size());
        // A second = before the next semicolon: "a=1 b=2" fails at position 5.
        if (end < text.size() && text[end] == '=')
            return failure(-4, "Unexpected token '%c' at position %d", '=', int(end));
        const Text value = trim(text.substr(size_t(valueStart), end - size_t(valueStart)));
        if (value.empty()) return failure(-2, "attribute value expected at position %d", valueStart);
        // This has to come before setParsed, because setAttribute would replace even an attribute
        // of another type.
        if (isReserved(name)) return failure(-2, "attribute \"%s\" belongs to the file", name.c_str());
        setParsed(header, name, value);
        start = skip(" \t\r\n;", end);
    }
    return {};
}
