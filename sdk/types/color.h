#pragma once

// Light and reflectance: linear red, green and blue, with or without coverage.

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace KUtils {

struct Color {
    float r = 0, g = 0, b = 0;

    constexpr Color() = default;
    constexpr Color(float r, float g, float b) : r(r), g(g), b(b) {}
    explicit constexpr Color(float grey) : r(grey), g(grey), b(grey) {}
    static constexpr Color white() { return Color(1.0f); }
    // Strongly different colours for consecutive numbers: the bits are dealt out to the components in turn,
    // the lowest becoming the highest.
    static constexpr Color makeIntColor(int n) {
        int bytes[3] = {};
        for (int bit = 0; bit < 24; bit++) bytes[bit % 3] |= (n >> bit & 1) << (7 - bit / 3);
        return {bytes[0] / 256.0f, bytes[1] / 256.0f, bytes[2] / 256.0f};
    }

    float& operator[](int i) { return (&r)[i]; }
    float operator[](int i) const { return (&r)[i]; }

    void set(float nr, float ng, float nb) {
        r = nr;
        g = ng;
        b = nb;
    }
    void makeZero() { r = g = b = 0; }
    void makeWhite() { r = g = b = 1; }
    // negative light counts as none
    constexpr bool isBlack() const { return r < 1e-12f && g < 1e-12f && b < 1e-12f; }
    constexpr float intensity() const { return (r + g + b) / 3; }
    constexpr float power() const { return r + g + b; }
    constexpr float maxComponentValue() const { return std::max({r, g, b}); }
    constexpr float minComponentValue() const { return std::min({r, g, b}); }
    constexpr Color whiteComplement() const {
        return {std::max(0.0f, 1 - r), std::max(0.0f, 1 - g), std::max(0.0f, 1 - b)};
    }
    bool isValid() const {
        return std::isfinite(r) && std::isfinite(g) && std::isfinite(b) && r >= 0 && g >= 0 && b >= 0;
    }

    constexpr Color operator-() const { return {-r, -g, -b}; }
    constexpr Color& operator+=(const Color& c) {
        r += c.r;
        g += c.g;
        b += c.b;
        return *this;
    }
    constexpr Color& operator-=(const Color& c) {
        r -= c.r;
        g -= c.g;
        b -= c.b;
        return *this;
    }
    constexpr Color& operator*=(const Color& c) {
        r *= c.r;
        g *= c.g;
        b *= c.b;
        return *this;
    }
    constexpr Color& operator/=(const Color& c) {
        r /= c.r;
        g /= c.g;
        b /= c.b;
        return *this;
    }
    constexpr Color& operator*=(float k) {
        r *= k;
        g *= k;
        b *= k;
        return *this;
    }
    constexpr Color& operator/=(float k) { return *this *= 1 / k; }
    constexpr bool operator==(const Color&) const = default;
};

constexpr Color operator+(Color a, const Color& b) { return a += b; }
constexpr Color operator-(Color a, const Color& b) { return a -= b; }
constexpr Color operator*(Color a, const Color& b) { return a *= b; }
constexpr Color operator/(Color a, const Color& b) { return a /= b; }
constexpr Color operator*(Color a, float k) { return a *= k; }
constexpr Color operator*(float k, Color a) { return a *= k; }
constexpr Color operator/(Color a, float k) { return a /= k; }
constexpr Color mix(const Color& a, const Color& b, float t) { return a * (1 - t) + b * t; }

struct AColor {
    Color color;
    float alpha = 0;

    constexpr AColor() = default;
    constexpr AColor(float r, float g, float b, float a) : color(r, g, b), alpha(a) {}
    explicit constexpr AColor(const Color& color, float alpha = 1) : color(color), alpha(alpha) {}
    static constexpr AColor fromARGB32(uint32_t word) {
        return AColor((word >> 16 & 255) / 255.0f, (word >> 8 & 255) / 255.0f, (word & 255) / 255.0f,
                      (word >> 24) / 255.0f);
    }

    constexpr AColor operator-() const { return AColor(-color, -alpha); }
    constexpr AColor& operator+=(const AColor& c) {
        color += c.color;
        alpha += c.alpha;
        return *this;
    }
    constexpr AColor& operator-=(const AColor& c) {
        color -= c.color;
        alpha -= c.alpha;
        return *this;
    }
    constexpr AColor& operator*=(const AColor& c) {
        color *= c.color;
        alpha *= c.alpha;
        return *this;
    }
    constexpr AColor& operator/=(const AColor& c) {
        color /= c.color;
        alpha /= c.alpha;
        return *this;
    }
    constexpr AColor& operator*=(float k) {
        color *= k;
        alpha *= k;
        return *this;
    }
    constexpr AColor& operator/=(float k) { return *this *= 1 / k; }
    constexpr bool operator==(const AColor&) const = default;
};

constexpr AColor operator+(AColor a, const AColor& b) { return a += b; }
constexpr AColor operator-(AColor a, const AColor& b) { return a -= b; }
constexpr AColor operator*(AColor a, const AColor& b) { return a *= b; }
constexpr AColor operator*(AColor a, float k) { return a *= k; }
constexpr AColor operator*(float k, AColor a) { return a *= k; }

// Whether colours are multiplied by their alpha where that is below 1. Straight ones are not.
enum class AlphaKind : int32_t { unknown, straight, multiplied };
// Of a mix, whose straight colours make the others straight.
constexpr AlphaKind mix(AlphaKind a, AlphaKind b) {
    return a == AlphaKind::unknown || b == AlphaKind::straight ? b : a;
}

constexpr float opaqueAlpha = 0.999999f; // at least: rounding leaves means of opaque colours below 1

// The mean of straight colours is taken in another form, in which each counts by its alpha. So an invisible
// one leaves no rim around a visible one, and shows only where all are invisible.
constexpr float weightOfInvisible = 1e-5f;
constexpr AColor weighStraight(const AColor& c) {
    return AColor(c.color * (c.alpha + weightOfInvisible), c.alpha);
}
constexpr AColor unweighStraight(const AColor& c) {
    return AColor(c.color / (std::max(c.alpha, 0.0f) + weightOfInvisible), c.alpha);
}

} // namespace KUtils
