/*
 * Turns one stored channel element into the bytes of a requested pixel format. readElement first
 * spreads the element over a PixelSample as colour, grey and integer, the caller may then set
 * alpha, and writePixel picks the field that suits the format and quantizes it. The two size
 * functions tell callers how far to step through elements and output, and give 0 for unknown
 * numbers. No state is shared, and bytes go through memcpy, so neither side needs alignment.
 */
#include "imageio/region/pixel_formats.h"

#include <array>
#include <cstring>

using namespace KUtils;

int getChannelElementSize(int type) {
    constexpr int sizes[] = {0, 4, 12, 8, 4, 12};
    return type >= 0 && type < int(std::size(sizes)) ? sizes[type] : 0;
}

int getPixelFormatSize(int format) {
    // The hundreds choose between one value, three components and four, the rest the size:
    // pixelRGBA16 is 301, so component[1] * 4 gives 8 bytes.
    constexpr int value[] = {1, 2, 4, 2, 4}, component[] = {1, 2, 2, 4};
    if (format >= 100 && format < 105) return value[format - 100];
    if (format >= 200 && format < 204) return component[format - 200] * 3;
    if (format >= 300 && format < 304) return component[format - 300] * 4;
    return 0;
}

template<class T> static T read(const void* element) {
    T value;
    std::memcpy(&value, element, sizeof value);
    return value;
}

PixelSample readElement(int type, const void* element, int format) {
    PixelSample out;
    switch (type) {
    case channelTypeFloat:
        out.grey = read<float>(element);
        out.color = Color(out.grey);
        break;
    case channelTypeColor:
        out.color = read<Color>(element);
        out.grey = (out.color.r + out.color.g + out.color.b) * 0.33333334f;
        break;
    case channelTypeFloat2: { // motion in the image: grey stands for none
        const auto [x, y] = read<std::array<float, 2>>(element);
        // No motion lands on 0.5 in red and green. In grey it is 0 for pixelGreyFloat and 0.5 for
        // the integer formats, which have no room for negative values.
        out.color = {x + 0.5f, y + 0.5f, 0};
        out.grey = (x + y + (format == pixelGreyFloat ? 0.0f : 1.0f)) * 0.5f;
        break;
    }
    case channelTypeInt:
        out.integer = read<int>(element);
        out.color = Color::makeIntColor(out.integer);
        out.grey = float(out.integer);
        break;
    case channelTypeVector: {
        const auto v = read<Vector>(element);
        out.color = {(v.x + 1) * 0.5f, (v.y + 1) * 0.5f, (v.z + 1) * 0.5f};
        out.grey = out.color.intensity();
        break;
    }
    }
    return out;
}

namespace {

template<class T> T quantize(float v) {
    constexpr int steps = 1 << 8 * sizeof(T);
    // Negated so that NaN goes to 0 too. With uint8_t, 0.5 gives 128, and 1 or more gives 255.
    if (!(v > 0)) return 0;
    return v < 1 ? T(v * steps) : T(steps - 1);
}
template<> float quantize<float>(float v) { return v; }

template<class T> void writeColor(const PixelSample& p, bool withAlpha, bool bgr, void* out) {
    T values[4] = {quantize<T>(p.color.r), quantize<T>(p.color.g), quantize<T>(p.color.b),
                   quantize<T>(p.alpha)};
    if (bgr) std::swap(values[0], values[2]);
    withAlpha ? std::memcpy(out, values, 4 * sizeof(T)) : std::memcpy(out, values, 3 * sizeof(T));
}

template<class T> void writeValue(T value, void* out) { std::memcpy(out, &value, sizeof value); }

} // namespace

void writePixel(int type, const PixelSample& p, int format, bool bgr, void* out) {
    // Integers skip quantize in the one-value integer formats: 300 in pixelGrey8 keeps its low
    // byte, 44.
    bool isInt = type == channelTypeInt;
    switch (format) {
    case pixelGrey8:
        return writeValue(isInt ? uint8_t(p.integer) : quantize<uint8_t>(p.grey), out);
    case pixelGrey16:
        return writeValue(isInt ? uint16_t(p.integer) : quantize<uint16_t>(p.grey), out);
    case pixelInt:
        if (isInt) writeValue(p.integer, out);
        return;
    case pixelGreyFloat:
        return writeValue(p.grey, out);
    case pixelRGB8:
    case pixelRGBA8:
        return writeColor<uint8_t>(p, format == pixelRGBA8, bgr, out);
    case pixelRGB16:
    case pixelRGBA16:
        return writeColor<uint16_t>(p, format == pixelRGBA16, bgr, out);
    case pixelRGBFloat:
    case pixelRGBAFloat:
        return writeColor<float>(p, format == pixelRGBAFloat, bgr, out);
    }
}
