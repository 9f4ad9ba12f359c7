/*
 * Converts between stored pixels and Color4, with one constructor and one conversion operator per
 * type. Storing limits a colour to what the format takes: the integer types go through toIntegers,
 * the float types through makeFinite. Reading brings integers back to the range 0 to 1, and types
 * without alpha read as opaque. The conversions are explicit, so a loss of precision shows in the
 * calling code, and the default constructors leave the pixel uninitialized.
 */
#pragma once

// How textures keep their pixels. Every type becomes a colour of four floats and is made from one.

#include "sdk/types/color.h"

#include <half.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <emmintrin.h>
#include <limits>

namespace KUtils {

// A colour as one machine word: r, g, b, a.
using Color4 [[gnu::vector_size(16)]] = float;
using Int4 [[gnu::vector_size(16)]] = int32_t;

// Relies on AColor having the size of four floats in the order r, g, b, a.
inline Color4 toColor4(const AColor& color) { return std::bit_cast<Color4>(color); }
inline AColor toAColor(Color4 color) { return std::bit_cast<AColor>(color); }

// See weighStraight in sdk/types/color.h.
inline Color4 weighStraight(Color4 c) { return toColor4(weighStraight(toAColor(c))); }
inline Color4 unweighStraight(Color4 c) { return toColor4(unweighStraight(toAColor(c))); }

// Files of half floats hold infinity for all that is brighter than this, as the sun is. Such a pixel would
// outshine whatever it lights.
constexpr float brightestHalf = 65504;
inline Color4 makeFinite(Color4 c) {
    const Color4 zero = {}, infinity = zero + std::numeric_limits<float>::infinity();
    // NaN differs from itself. It has to go first, as it would fail the next comparison and become
    // 65504. Finite values pass unchanged, even those above 65504.
    c = c == c ? c : zero;
    c = c < infinity ? c : zero + brightestHalf;
    return c > -infinity ? c : zero - brightestHalf;
}

// NaN counts as zero.
inline Int4 toIntegers(Color4 color, float scale, int largest) {
    color *= scale;
    const Color4 zero = {}, most = zero + float(largest);
    // NaN fails this comparison and so becomes zero. Both limits come before the conversion, which
    // is undefined for floats that don't fit an integer and cuts off fractions.
    color = color > zero ? color : zero;
    return __builtin_convertvector(color < most ? color : most, Int4);
}

struct AColorBmp {
    Color4 color;

    AColorBmp() = default;
    explicit AColorBmp(Color4 c) : color(makeFinite(c)) {}
    explicit operator Color4() const { return color; }
};

struct RGB32Bmp {
    uint32_t argb;

    RGB32Bmp() = default;
    explicit RGB32Bmp(Color4 c) {
        // Scaling by 256 gives all bytes equal shares of the range: 0.5 becomes 128, and 1 becomes
        // 256, cut to 255. A byte that is read as i / 255 and stored again stays the same.
        const Int4 i = toIntegers(c, 256, 255);
        argb = uint32_t(i[3]) << 24 | uint32_t(i[0]) << 16 | uint32_t(i[1]) << 8 | uint32_t(i[2]);
    }
    explicit operator Color4() const {
        // Interleaving with zeros widens the bytes to 16 and then to 32 bits. Blue is the lowest
        // byte and comes out first, hence the shuffle.
        const __m128i zero = {}, bytes = _mm_unpacklo_epi8(_mm_cvtsi32_si128(int(argb)), zero);
        const Color4 bgra = _mm_cvtepi32_ps(_mm_unpacklo_epi16(bytes, zero));
        return __builtin_shuffle(bgra, Int4{2, 1, 0, 3}) * (1 / 255.0f);
    }
};

struct RGB24Bmp { // no alpha
    uint8_t b, g, r;

    RGB24Bmp() = default;
    explicit RGB24Bmp(Color4 c) {
        const Int4 i = toIntegers(c, 256, 255);
        b = uint8_t(i[2]);
        g = uint8_t(i[1]);
        r = uint8_t(i[0]);
    }
    explicit operator Color4() const {
        const Int4 i = {r, g, b, 255};
        return __builtin_convertvector(i, Color4) * (1 / 255.0f);
    }
};

struct HalfBmp {
    half r, g, b, a;

    HalfBmp() = default;
    explicit HalfBmp(Color4 c) {
        c = makeFinite(c);
        r = c[0];
        g = c[1];
        b = c[2];
        a = c[3];
    }
    explicit operator Color4() const { return Color4{r, g, b, a}; }
};

struct RGBE32Bmp { // a common exponent in place of alpha
    uint8_t r, g, b, e;

    RGBE32Bmp() = default;
    explicit RGBE32Bmp(Color4 c) : r(0), g(0), b(0), e(0) {
        const float largest = std::max({c[0], c[1], c[2]});
        // Black, negative and NaN colours keep e = 0, which reads as black. So does infinity, for
        // which frexp gives no usable exponent.
        if (!(largest >= 1e-32f) || std::isinf(largest)) return;
        int exponent;
        // Equals 256 / 2^exponent, so the largest channel gets 128 to 255. For {1, 0.5, 0.25} the
        // exponent is 1 and the scale 128: the bytes are 128, 64, 32 and e is 129.
        const float scale = std::frexp(largest, &exponent) * 256 / largest;
        const Int4 i = toIntegers(c, scale, 255);
        r = uint8_t(i[0]);
        g = uint8_t(i[1]);
        b = uint8_t(i[2]);
        e = uint8_t(std::min(exponent + 128, 255));
    }
    explicit operator Color4() const {
        if (!e) return Color4{0, 0, 0, 1};
        // 136 is the 128 added to the exponent plus 8 for the factor 256. With e = 129 the scale
        // is 1/128, and 128 reads as 1 again.
        const float scale = std::ldexp(1.0f, e - 136);
        return Color4{r * scale, g * scale, b * scale, 1};
    }
};

struct RGB64Bmp {
    uint16_t r, g, b, a;

    RGB64Bmp() = default;
    explicit RGB64Bmp(Color4 c) {
        const Int4 i = toIntegers(c, 65536, 65535);
        r = uint16_t(i[0]);
        g = uint16_t(i[1]);
        b = uint16_t(i[2]);
        a = uint16_t(i[3]);
    }
    explicit operator Color4() const {
        // Loads all four members at once, so they must stay adjacent and in this order.
        const __m128i words = _mm_unpacklo_epi16(_mm_loadu_si64(this), __m128i{});
        return _mm_cvtepi32_ps(words) * (1 / 65535.0f);
    }
};

// A new type without alpha has to be added here, or takeAlphaFromLuminance would work on it for
// nothing.
template<class T> constexpr bool hasAlpha = !std::is_same_v<T, RGB24Bmp> && !std::is_same_v<T, RGBE32Bmp>;

} // namespace KUtils
