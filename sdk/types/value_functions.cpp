/*
 * Computes with vectors, matrices and colours, reads integers from hex text and prints the values.
 * Colour changes go through changed, which applies one function to each component of a copy, and
 * rotate restores lengths with setSize, which leaves vectors of almost no length alone.
 * fillIntTableFromHex writes into the table it is given and does not resize it.
 */
#include "sdk/types/value_functions.h"

#include <cstdlib>
#include <cstring>
#include <ostream>
#include <string>

namespace KUtils {

Vector setSize(const Vector& v, float size) {
    float length = v.length();
    return length > 1e-12f ? v * (size / length) : v;
}

// Adds the cross product and restores the length, which comes close to a real rotation only for
// small r: at right angles to v, a length of 0.1 turns by atan(0.1) = 0.0997 and a length of 1 by
// 45 degrees.
Vector rotate(const Vector& v, const Vector& r) {
    Vector turned = v + cross(r, v);
    return turned.length() < 1e-6f ? v : setSize(turned, v.length());
}

int maxRealComponent(const Vector& v) { return v.x >= v.y ? (v.x >= v.z ? 0 : 2) : v.y >= v.z ? 1 : 2; }
int maxComponent(const Vector& v) { return maxRealComponent(vabs(v)); }
// Negation makes the smallest absolute value the largest; on a tie the lower index wins.
int minComponent(const Vector& v) { return maxRealComponent(-vabs(v)); }

Matrix rotate(const Matrix& m, const Vector& r) {
    return {rotate(m.f[0], r), rotate(m.f[1], r), rotate(m.f[2], r)};
}

Matrix dotMatrix(const Vector& a, const Vector& b) { return {b * a.x, b * a.y, b * a.z}; }

// Keeps the direction of f[0] and takes the second axis from f[2] and f[0], so f[1] is ignored and
// a mirrored matrix comes out unmirrored.
Matrix makeOrthonormal(const Matrix& m) {
    Vector first = normalize(m.f[0]), second = normalize(cross(m.f[2], m.f[0]));
    return {first, second, cross(first, second)};
}

Matrix makeOrthogonal(const Matrix& m) {
    Matrix axes = makeOrthonormal(m);
    for (int i = 0; i < 3; i++) axes.f[i] *= m.f[i].length();
    return axes;
}

Matrix makeRotMatrix(int axis, double radians) {
    auto c = float(std::cos(radians)), s = float(std::sin(radians));
    // The other two axes in cyclic order, which settles where -s goes: axis 1 gives 2 and 0.
    int next = (axis + 1) % 3, last = (axis + 2) % 3;
    Matrix m;
    m.f[axis][axis] = 1;
    m.f[next][next] = m.f[last][last] = c;
    m.f[next][last] = -s;
    m.f[last][next] = s;
    return m;
}

template<class Change> static Color changed(Color c, Change change) {
    for (int i = 0; i < 3; i++) c[i] = change(c[i]);
    return c;
}

// A k above 1 can push components below zero: with 2, (0.9, 0.3, 0) gets -0.4 in blue.
Color saturate(const Color& c, float k) {
    float grey = c.intensity();
    return k == 1 ? c : changed(c, [&](float x) { return (1 - k) * grey + k * x; });
}

Color contrast(const Color& c, float k, float center) {
    return k == 1 ? c : changed(c, [&](float x) { return center + k * (x - center); });
}

Color makeValid(const Color& c) {
    return changed(c, [](float x) { return std::isfinite(x) && x >= 0 ? x : 0; });
}

// The lowest bits become the highest of red, green and blue in turn.
Color makeIntColor(int i) {
    int channel[3] = {};
    for (int bit = 0; bit < 24; bit++) channel[bit % 3] |= (i >> bit & 1) << (7 - bit / 3);
    return Color(float(channel[0]), float(channel[1]), float(channel[2])) / 256;
}

Color pow_color(const Color& c, float power) {
    return changed(c, [&](float x) { return std::pow(x, power); });
}

// Entries without a full group of 8 characters in the text keep their old value. Each group is
// copied first so that strtoul stops at its end.
void fillIntTableFromHex(const char* text, IntTable& table) {
    size_t length = std::strlen(text);
    for (int i = 0; i < table.count() && size_t(i) * 8 + 8 <= length; i++, text += 8)
        table[i] = int(std::strtoul(std::string(text, 8).c_str(), nullptr, 16));
}

// Prints the bare components; a Vector itself would choose the operator below and bring its name
// and brackets.
struct Listed {
    const Vector& v;
};
static std::ostream& operator<<(std::ostream& out, Listed list) {
    return out << list.v.x << ", " << list.v.y << ", " << list.v.z;
}

std::ostream& operator<<(std::ostream& out, const Vector& v) {
    return out << "KUtils::Vector(" << Listed{v} << ") ";
}

std::ostream& operator<<(std::ostream& out, const Color& c) {
    return out << "KUtils::Color(" << c.r << ", " << c.g << ", " << c.b << ")";
}

std::ostream& operator<<(std::ostream& out, const AColor& c) {
    return out << "KUtils::AColor(" << c.color.r << ", " << c.color.g << ", " << c.color.b << ", " << c.alpha
               << ") ";
}

std::ostream& operator<<(std::ostream& out, const Matrix& m) {
    return out << "KUtils::Matrix([ " << Listed{m.f[0]} << " ], [ " << Listed{m.f[1]} << " ], [ "
               << Listed{m.f[2]} << " ] )";
}

std::ostream& operator<<(std::ostream& out, const Transform& t) {
    return out << "KUtils::Transform( " << t.m << ", KUtils::Vector( [ " << Listed{t.offs} << " ] ) ) ";
}

} // namespace KUtils
