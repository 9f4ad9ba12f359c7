/*
 * Defines the value types for geometry and their arithmetic, all of it inline. Matrix holds three
 * Vector columns and Transform adds an offset to a Matrix; TracePoint and TraceTransform repeat
 * Vector and Transform with double coordinates for the place. Products read from right to left: (a
 * * b) * p is a * (b * p) but for rounding, so what stands next to the point acts first. The
 * inverse of a placement goes through the matrix inverse, which is made of cross products of the
 * columns. Degenerate input raises no error and shows in the resulting numbers.
 */
#pragma once

// Points, directions and placements as the renderer's interfaces pass them: single precision for what is
// local to an object, double precision for places in the scene.

#include <algorithm>
#include <cmath>
#include <numbers>

namespace KUtils {

inline constexpr float pi = std::numbers::pi_v<float>;

struct Vector {
    float x = 0, y = 0, z = 0;

    constexpr Vector() = default;
    constexpr Vector(float x, float y, float z) : x(x), y(y), z(z) {}
    explicit constexpr Vector(const float p[3]) : x(p[0]), y(p[1]), z(p[2]) {}

    // The index counts floats from x, so the three members keep this order with nothing between
    // them, and i is 0, 1 or 2.
    float& operator[](int i) { return (&x)[i]; }
    float operator[](int i) const { return (&x)[i]; }

    void set(float nx, float ny, float nz) {
        x = nx;
        y = ny;
        z = nz;
    }
    void makeZero() { x = y = z = 0; }
    // Squares are taken in double: a component of 1e30 gives 1e60, which float could not hold, and
    // 1e-30 gives 1e-60, which float would round to 0.
    double lengthSqr() const { return double(x) * x + double(y) * y + double(z) * z; }
    float length() const { return float(std::sqrt(lengthSqr())); }

    constexpr Vector operator-() const { return {-x, -y, -z}; }
    constexpr Vector& operator+=(const Vector& v) {
        x += v.x;
        y += v.y;
        z += v.z;
        return *this;
    }
    constexpr Vector& operator-=(const Vector& v) {
        x -= v.x;
        y -= v.y;
        z -= v.z;
        return *this;
    }
    constexpr Vector& operator*=(float k) {
        x *= k;
        y *= k;
        z *= k;
        return *this;
    }
    // One division for three components. For k = 0 the reciprocal is infinite, and a component
    // that is 0 becomes NaN.
    constexpr Vector& operator/=(float k) { return *this *= 1 / k; }
    // Exact, without tolerance: 0 equals -0, and a vector with a NaN in it does not equal itself.
    constexpr bool operator==(const Vector&) const = default;
};

constexpr Vector operator+(Vector a, const Vector& b) { return a += b; }
constexpr Vector operator-(Vector a, const Vector& b) { return a -= b; }
constexpr Vector operator*(Vector a, float k) { return a *= k; }
constexpr Vector operator*(float k, Vector a) { return a *= k; }
constexpr Vector operator/(Vector a, float k) { return a /= k; }

// Unlike lengthSqr this stays in single precision: components of 1e20 already give infinity.
constexpr float dot(const Vector& a, const Vector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
// The first axis crossed with the second gives the third: (1,0,0) and (0,1,0) give (0,0,1).
// Swapping the arguments turns the sign.
constexpr Vector cross(const Vector& a, const Vector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr Vector mul(const Vector& a, const Vector& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
// The signed volume that the three span: 0 when they lie in one plane, negated when two of them
// are swapped.
constexpr float mixed(const Vector& a, const Vector& b, const Vector& c) { return dot(cross(a, b), c); }
inline float length(const Vector& v) { return v.length(); }
inline Vector vabs(const Vector& v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

// Guarded: a vector too short to have a direction stays as it is.
inline Vector normalize0(const Vector& v) {
    double size = std::sqrt(v.lengthSqr());
    double largest = std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
    // The largest component does not exceed the length, so a finite vector other than zero passes:
    // (1e-30,0,0) becomes (1,0,0). Zero fails as 0 < 0, and with NaN or infinity the comparison is
    // false too, so these come back unchanged.
    return largest < 1e18 * size ? Vector(float(v.x / size), float(v.y / size), float(v.z / size)) : v;
}

// Three columns: M v = v.x f[0] + v.y f[1] + v.z f[2].
struct Matrix {
    Vector f[3];

    // All zeros, not the identity; inverse0 relies on it. A default Transform likewise sends every
    // finite point to the origin.
    constexpr Matrix() = default;
    constexpr Matrix(const Vector& a, const Vector& b, const Vector& c) : f{a, b, c} {}
    static constexpr Matrix identity() { return {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}; }

    constexpr Matrix& operator+=(const Matrix& m) {
        for (int i = 0; i < 3; i++) f[i] += m.f[i];
        return *this;
    }
    constexpr Matrix& operator-=(const Matrix& m) {
        for (int i = 0; i < 3; i++) f[i] -= m.f[i];
        return *this;
    }
    constexpr Matrix& operator*=(float k) {
        for (Vector& column : f) column *= k;
        return *this;
    }
    constexpr bool operator==(const Matrix&) const = default;
};

constexpr Matrix operator+(Matrix a, const Matrix& b) { return a += b; }
constexpr Matrix operator-(Matrix a, const Matrix& b) { return a -= b; }
constexpr Matrix operator*(Matrix m, float k) { return m *= k; }
constexpr Vector operator*(const Matrix& m, const Vector& v) {
    return m.f[0] * v.x + m.f[1] * v.y + m.f[2] * v.z;
}
// Each column of b is carried through a, so b acts first on a vector and a after it.
constexpr Matrix operator*(const Matrix& a, const Matrix& b) { return {a * b.f[0], a * b.f[1], a * b.f[2]}; }
// v M: the product with the transpose
constexpr Vector operator*(const Vector& v, const Matrix& m) {
    return {dot(v, m.f[0]), dot(v, m.f[1]), dot(v, m.f[2])};
}

constexpr Matrix transpose(const Matrix& m) {
    return {{m.f[0].x, m.f[1].x, m.f[2].x}, {m.f[0].y, m.f[1].y, m.f[2].y}, {m.f[0].z, m.f[1].z, m.f[2].z}};
}
constexpr float determinant(const Matrix& m) { return mixed(m.f[0], m.f[1], m.f[2]); }

// Turns normals where m turns points; not normalised.
constexpr Matrix normalTransformMatrix(const Matrix& m) {
    // The inverse transpose times the determinant, so it needs no division and exists for singular
    // matrices too. Stretching x by 2 gives the diagonal 1, 2, 2: normals lean away from x. A
    // mirroring m has a negative determinant, which turns the result against the inverse
    // transpose.
    return {cross(m.f[1], m.f[2]), cross(m.f[2], m.f[0]), cross(m.f[0], m.f[1])};
}

// A matrix without inverse gives non-finite numbers; inverse0 gives the zero matrix there.
constexpr Matrix inverse(const Matrix& m) {
    // For the diagonal 2, 1, 1 the cross products give 1, 2, 2 and the determinant is 2, hence
    // 0.5, 1, 1.
    return transpose(normalTransformMatrix(m) * (1 / determinant(m)));
}
constexpr Matrix inverse0(const Matrix& m) { return determinant(m) == 0 ? Matrix() : inverse(m); }

struct Transform {
    Matrix m;
    Vector offs;

    constexpr Transform() = default;
    constexpr Transform(const Matrix& m, const Vector& offs) : m(m), offs(offs) {}
    static constexpr Transform identity() { return {Matrix::identity(), {}}; }

    // Works element by element, as do -= and *=, so it blends or compares transforms and does not
    // chain them; a blend of two rotations is in general no rotation.
    constexpr Transform& operator+=(const Transform& t) {
        m += t.m;
        offs += t.offs;
        return *this;
    }
    constexpr Transform& operator-=(const Transform& t) {
        m -= t.m;
        offs -= t.offs;
        return *this;
    }
    constexpr Transform& operator*=(float k) {
        m *= k;
        offs *= k;
        return *this;
    }
    constexpr bool operator==(const Transform&) const = default;
};

constexpr Vector operator*(const Transform& t, const Vector& p) { return t.m * p + t.offs; }
// The offset of b is carried as a point, so it gets the matrix of a and the offset of a as well.
constexpr Transform operator*(const Transform& a, const Transform& b) { return {a.m * b.m, a * b.offs}; }
constexpr Transform inverse(const Transform& t) {
    Matrix m = inverse(t.m);
    // From q = M p + o follows p = M' q - M' o, with M' the inverse. Scale 2 with offset (4,0,0)
    // gives scale 0.5 with offset (-2,0,0). A singular matrix gives non-finite numbers here.
    return {m, -(m * t.offs)};
}

// A place in the scene.
struct TracePoint {
    double x = 0, y = 0, z = 0;

    constexpr TracePoint() = default;
    constexpr TracePoint(double x, double y, double z) : x(x), y(y), z(z) {}
    explicit constexpr TracePoint(const double p[3]) : x(p[0]), y(p[1]), z(p[2]) {}
    explicit constexpr TracePoint(const Vector& v) : x(v.x), y(v.y), z(v.z) {}
    // Explicit because it rounds: 16777217 becomes 16777216.
    explicit constexpr operator Vector() const { return {float(x), float(y), float(z)}; }

    double& operator[](int i) { return (&x)[i]; }
    double operator[](int i) const { return (&x)[i]; }
    double length() const { return std::sqrt(x * x + y * y + z * z); }

    constexpr TracePoint operator-() const { return {-x, -y, -z}; }
    constexpr TracePoint& operator+=(const TracePoint& p) {
        x += p.x;
        y += p.y;
        z += p.z;
        return *this;
    }
    constexpr TracePoint& operator-=(const TracePoint& p) {
        x -= p.x;
        y -= p.y;
        z -= p.z;
        return *this;
    }
    constexpr TracePoint& operator*=(double k) {
        x *= k;
        y *= k;
        z *= k;
        return *this;
    }
    constexpr bool operator==(const TracePoint&) const = default;
};

constexpr TracePoint operator+(TracePoint a, const TracePoint& b) { return a += b; }
constexpr TracePoint operator+(TracePoint a, const Vector& b) { return a += TracePoint(b); }
constexpr TracePoint operator-(TracePoint a, const TracePoint& b) { return a -= b; }
constexpr TracePoint operator-(TracePoint a, const Vector& b) { return a -= TracePoint(b); }
constexpr TracePoint operator*(TracePoint a, double k) { return a *= k; }
constexpr double dot(const TracePoint& a, const TracePoint& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr TracePoint cross(const TracePoint& a, const TracePoint& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// Each product has a double factor, so a distant point is not rounded to float on the way, as it
// would be through the product with a Vector.
constexpr TracePoint operator*(const Matrix& m, const TracePoint& p) {
    const Vector &a = m.f[0], &b = m.f[1], &c = m.f[2];
    return {a.x * p.x + b.x * p.y + c.x * p.z, a.y * p.x + b.y * p.y + c.y * p.z,
            a.z * p.x + b.z * p.y + c.z * p.z};
}

// A placement in the scene: the offset keeps millimetres apart at the size of a city.
struct TraceTransform {
    Matrix m;
    TracePoint offs;

    constexpr TraceTransform() = default;
    constexpr TraceTransform(const Matrix& m, const TracePoint& offs) : m(m), offs(offs) {}
    explicit constexpr TraceTransform(const Transform& t) : m(t.m), offs(t.offs) {}
    static constexpr TraceTransform identity() { return {Matrix::identity(), {}}; }

    // Rounds the offset to float: near 100000 the steps are 1/128 of a unit.
    constexpr Transform toTransform() const { return {m, Vector(offs)}; }
    constexpr bool operator==(const TraceTransform&) const = default;
};

constexpr TracePoint operator*(const TraceTransform& t, const TracePoint& p) { return t.m * p + t.offs; }
constexpr TracePoint operator*(const TraceTransform& t, const Vector& p) { return t * TracePoint(p); }
constexpr TraceTransform operator*(const TraceTransform& a, const TraceTransform& b) {
    // The offset passes through the double product above, so chained placements keep their
    // precision.
    return {a.m * b.m, a * b.offs};
}
constexpr TraceTransform inverse(const TraceTransform& t) {
    Matrix m = inverse(t.m);
    return {m, -(m * t.offs)};
}

} // namespace KUtils
