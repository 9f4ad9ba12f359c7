#pragma once

// How the numbers in an image file stand for light. A mean of such numbers is too dark, so buffers with a
// curve turn pixels into light wherever they read them, and mix that.

#include "bitmaps/buffers/pixel_types.h"

namespace KUtils {

class ColorCurve {
public:
    enum Space : int { linear = 0, byGamma = 1, sRGB = 2 };

    explicit ColorCurve(int givenSpace = linear, float givenGamma = 1)
        : space(givenSpace == byGamma && (givenGamma == 1 || !(givenGamma > 0)) ? int(linear) : givenSpace),
          gamma(space == byGamma ? givenGamma : 1) {
        for (int i = 0; i < 256; i++) ofBytes[i] = toLight(Color4{} + float(i) / 255)[0];
    }
    bool isLinear() const { return space != byGamma && space != sRGB; }
    int32_t getId() const { // another one for each curve; 0 if linear
        return space == byGamma ? std::bit_cast<int32_t>(gamma) : space == sRGB;
    }

    // Alpha stays as it is.
    Color4 toLight(Color4 c) const {
        const float alpha = c[3];
        if (space == sRGB) c = decodeSRGB(c);
        if (space == byGamma)
            for (int i = 0; i < 3; i++) c[i] = c[i] > 0 ? std::pow(c[i], 1 / gamma) : 0;
        c[3] = alpha;
        return c;
    }
    Color4 fromLight(Color4 c) const {
        for (int i = 0; i < 3; i++) {
            if (space == sRGB)
                c[i] = c[i] <= 0.0031308f ? c[i] * 12.92f : 1.055f * std::pow(c[i], 1 / 2.4f) - 0.055f;
            if (space == byGamma) c[i] = c[i] > 0 ? std::pow(c[i], gamma) : 0;
        }
        return c;
    }
    Color4 toLight(uint32_t argb) const {
        return Color4{ofBytes[argb >> 16 & 255], ofBytes[argb >> 8 & 255], ofBytes[argb & 255],
                      float(argb >> 24) * (1 / 255.0f)};
    }

    const int space;   // a Space; other numbers count as linear
    const float gamma; // colours are raised to 1 / gamma

private:
    // For all channels at once, as exact as by std::pow: x^2.4 is (x * x^-0.2)^3, and Newton's method finds
    // x^-0.2. Its first guess reads the bits of x as a number, which grows with the logarithm of x.
    static Color4 decodeSRGB(Color4 c) {
        const Color4 x = (c + 0.055f) * (1 / 1.055f);
        const Color4 guessedBits = 1.278e9f - 0.2f * __builtin_convertvector(std::bit_cast<Int4>(x), Color4);
        Color4 root = std::bit_cast<Color4>(__builtin_convertvector(guessedBits, Int4));
        for (int i = 0; i < 3; i++) {
            const Color4 square = root * root;
            root *= 1.2f - 0.2f * x * (square * square * root);
        }
        const Color4 base = x * root;
        return c <= 0.04045f ? c * (1 / 12.92f) : base * base * base;
    }

    float ofBytes[256];
};

// Reads the stored pixels of an image as light, and stores light as such pixels.
struct PixelCode {
    const ColorCurve* curve = nullptr; // null: the pixels hold light
    bool multiplied = false;           // by alpha, and that after they got the curve

    template<class T> Color4 read(const T& pixel) const {
        if (!curve) return Color4(pixel);
        if constexpr (std::is_same_v<T, RGB32Bmp>)
            if (!multiplied || pixel.argb >> 24 == 255) return curve->toLight(pixel.argb);
        if constexpr (std::is_same_v<T, RGB24Bmp>)
            return curve->toLight(0xFF000000 | pixel.r << 16 | pixel.g << 8 | pixel.b);
        return convert(Color4(pixel), [this](Color4 c) { return curve->toLight(c); });
    }
    template<class T> T store(Color4 light) const {
        return T(curve ? convert(light, [this](Color4 c) { return curve->fromLight(c); }) : light);
    }

private:
    template<class Convert> Color4 convert(Color4 c, const Convert& by) const {
        const float alpha = c[3];
        if (!multiplied || !(alpha > 0) || alpha == 1) return by(c);
        // Brighter than any surface with this alpha: a mask for something else, or light.
        if (std::max({c[0], c[1], c[2]}) > 1.01f * alpha) return by(c);
        c = by(c / alpha) * alpha;
        c[3] = alpha;
        return c;
    }
};

} // namespace KUtils
