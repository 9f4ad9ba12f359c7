#pragma once

// What scripts and a few plug-ins do with vectors, matrices and colours beyond plain arithmetic, and their
// texts.

#include "sdk/types/color.h"
#include "sdk/types/table.h"
#include "sdk/types/vector.h"

#include <iosfwd>

namespace KUtils {

inline Vector normalize(const Vector& v) { return v * float(1 / std::sqrt(v.lengthSqr())); } // no guard
// For scripts; everything else uses normalize0.
inline Vector getUnitVector0(const Vector& v) { return v.length() < 1e-12f ? Vector() : normalize(v); }
Vector setSize(const Vector& v, float size);     // a vector without length stays
Vector rotate(const Vector& v, const Vector& r); // a small turn about r, by its length; keeps v's length
int minComponent(const Vector& v);               // the axis along which v is shortest; the first of equals
int maxComponent(const Vector& v);
int maxRealComponent(const Vector& v); // signed

Matrix rotate(const Matrix& m, const Vector& r); // each column
Matrix dotMatrix(const Vector& a, const Vector& b);
// Right-angled axes: the first keeps its direction, the second is across the third and the first.
Matrix makeOrthonormal(const Matrix& m);
Matrix makeOrthogonal(const Matrix& m); // with the lengths that the columns had
// About axis 0, 1 or 2, clockwise for whom the axis points at.
Matrix makeRotMatrix(int axis, double radians);

inline double lengthSqr(const Color& c) { return double(c.r) * c.r + double(c.g) * c.g + double(c.b) * c.b; }
inline double lengthSqr(const AColor& c) { return lengthSqr(c.color) + double(c.alpha) * c.alpha; }
inline AColor whiteComplement(const AColor& c) {
    return AColor(c.color.whiteComplement(), std::max(0.0f, 1 - c.alpha));
}
inline Color clamp(const Color& c, float low, float high) {
    const auto limited = [=](float x) { return x > high ? high : std::max(x, low); };
    return {limited(c.r), limited(c.g), limited(c.b)};
}
Color saturate(const Color& c, float k); // 0 is grey, 1 changes nothing
Color contrast(const Color& c, float k, float center = 0.5f);
Color makeValid(const Color& c); // 0 for what is negative or not finite
Color makeIntColor(int i);       // neighbouring numbers give very different colours
Color pow_color(const Color& c, float power);

// Eight hexadecimal digits an element, as far as both text and table reach.
void fillIntTableFromHex(const char* text, IntTable& table);

std::ostream& operator<<(std::ostream& out, const Vector& v);
std::ostream& operator<<(std::ostream& out, const Color& c);
std::ostream& operator<<(std::ostream& out, const AColor& c);
std::ostream& operator<<(std::ostream& out, const Matrix& m);
std::ostream& operator<<(std::ostream& out, const Transform& t);

} // namespace KUtils
