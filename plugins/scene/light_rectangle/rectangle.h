#pragma once

// The shape of a rectangle light: where its points lie, and how large it looks from elsewhere.

#include "plugins/common/motion_keys.h"
#include "sdk/sampling/basis.h"
#include "sdk/sampling/frames.h"

#include <array>
#include <optional>

namespace KUtils {

struct Rectangle {
    // Two opposite edges of the rectangle, which a skewed placement makes a parallelogram.
    struct Edges {
        Edges() = default;
        Edges(const Vector& edge, const Vector& other)
            : along(normalize0(edge)),
              across(normalize0(other - along * dot(other, along))),
              halfLength(dot(edge, along)),
              halfWidth(dot(other, across)),
              skew(halfWidth > 0 ? dot(other, along) / halfWidth : 0) {}

        Vector along, across; // unit, at right angles; across: from one edge to the other
        float halfLength = 0, halfWidth = 0;
        float skew = 0; // how far the rectangle moves `along` with each unit `across`
    };

    Rectangle() = default;
    // shining: a vector on the side that shines
    Rectangle(const TracePoint& centre, const Vector& u, const Vector& v, const Vector& shining)
        : centre(centre),
          u(u),
          v(v),
          normal(normalize0(cross(u, v) * std::copysign(1.0f, dot(cross(u, v), shining)))),
          area(4 * cross(u, v).length()),
          radius2(dot(u, u) + dot(v, v) + 2 * std::abs(dot(u, v))),
          edges{{u, v}, {v, u}} {}
    static Rectangle place(const TraceTransform& tm, float uSize, float vSize) {
        return {tm.offs, tm.m.f[0] * uSize, tm.m.f[1] * vSize, -tm.m.f[2]};
    }

    TracePoint centre;
    Vector u, v;   // from the centre to the edges
    Vector normal; // points to the side that shines
    float area = 0;
    float radius2 = 0; // of the circle around the corners, squared
    Edges edges[2];    // those along u, and those along v

    // s and t run from 0 to 1 over the rectangle.
    TracePoint at(float s, float t) const { return centre + u * (2 * s - 1) + v * (2 * t - 1); }
    // 0 to 3, in order around the edge
    TracePoint corner(int i) const { return at(i == 1 || i == 2, i >= 2); }
    std::array<float, 2> locate(const TracePoint& p) const {
        const auto [s, t] = decomposeInBasis(u, v, Vector(p - centre));
        return {(s + 1) / 2, (t + 1) / 2};
    }

    // Where a ray meets the rectangle: s and t as at() takes them.
    std::optional<std::array<float, 2>> intersect(const TracePoint& from, const Vector& dir) const {
        const float cosine = dot(dir, normal), distance = dot(Vector(centre - from), normal) / cosine;
        if (std::abs(cosine) < 1e-6f || !(distance > 0)) return {};
        const auto place = locate(from + dir * distance);
        const auto [s, t] = place;
        if (!(s >= 0 && s <= 1 && t >= 0 && t <= 1)) return {};
        return place;
    }

    // A direction around `axis`, which is the normal or points against it. turn: in whole turns
    Vector lean(const Vector& axis, float cosine, float turn) const {
        const auto [cos, sin] = getPointOnCircle(turn);
        const float sine = std::sqrt(1 - cosine * cosine);
        return axis * cosine + edges[0].along * (sine * cos) + edges[0].across * (sine * sin);
    }

    // Whether all of it lies below a plane through the point from which toCentre leads to the centre.
    bool isBelow(const Vector& horizon, const Vector& toCentre) const {
        return dot(toCentre, horizon) <= -std::abs(dot(u, horizon)) - std::abs(dot(v, horizon));
    }
};

// A Rectangle as it looks from one point. It draws places on the rectangle, the denser the larger they look.
//
// From afar all parts look about alike, and even places will do. For a near point it draws them in cylinder
// coordinates, whose axis runs through the point, along two edges: first the angle about the axis, which
// picks a line on the rectangle, then a place on this line by the sine of its latitude. Even steps of both
// are even steps of the solid angle. Lines that are seen under different ranges of the sine differ in their
// coverage.
class RectangleView {
public:
    // A place on the rectangle. coverage: 1 / density of the directions in which draw() finds it, which is
    // about the rectangle's solid angle.
    struct Place {
        Vector way;     // to it
        float nearness; // 1 / the length of the way
        float coverage;
    };

    RectangleView() = default;
    RectangleView(const Rectangle& shape, const Vector& toCentre, bool evenly)
        : shape(&shape), toCentre(toCentre), nearness(1 / std::sqrt(dot(toCentre, toCentre))) {
        constexpr float farRadii = 1.5f;
        height = std::abs(dot(toCentre, shape.normal));
        isEven = evenly || farRadii * farRadii * getSize2() < 1;
        if (isEven || height == 0) return;
        // Lines differ least along the edges between whose ends the point lies.
        const auto overhang = [this](const Rectangle::Edges& e) {
            return std::abs(dot(this->toCentre, e.along)) - e.halfLength;
        };
        edges = &shape.edges[overhang(shape.edges[1]) < overhang(shape.edges[0])];
        along = dot(toCentre, edges->along);
        across = dot(toCentre, edges->across);
        start = across - edges->halfWidth;
        end = across + edges->halfWidth;
        angle = std::atan2(height * (end - start), height * height + start * end);
    }

    Place draw(float u, float v) const { // from two numbers in [0, 1)
        if (isEven) {
            const Vector way = toCentre + shape->u * (2 * u - 1) + shape->v * (2 * v - 1);
            const float placeNearness = 1 / std::sqrt(dot(way, way));
            return {way, placeNearness, getEvenCoverage(placeNearness)};
        }
        const auto [cos, sin] = getPointOnCircle(u * angle / (2 * pi)); // the angle from `start` to the line
        const float y = height * (start * cos + height * sin) / (height * cos - start * sin);
        const Line line = getLine(std::clamp(y, start, end));
        const float sine = line.firstSine + line.sines * v,
                    placeNearness = std::sqrt(1 - sine * sine) / line.distance;
        return {toCentre + edges->along * (sine / placeNearness - along) + edges->across * (line.y - across),
                placeNearness, angle * line.sines};
    }

    float getCoverage(const Vector& way) const {
        if (isEven) return getEvenCoverage(1 / std::sqrt(dot(way, way)));
        return angle > 0 ? angle * getLine(dot(way, edges->across)).sines : 0;
    }
    // The same for a place in the middle.
    float getCoverage() const {
        if (isEven) return getEvenCoverage(nearness);
        if (!(angle > 0)) return 0;
        const float toStart = std::sqrt(start * start + height * height),
                    toEnd = std::sqrt(end * end + height * height);
        return angle * getLine((start * toEnd + end * toStart) / (toStart + toEnd)).sines;
    }
    // The exact solid angle, which getCoverage() is about. By two triangles, after Van Oosterom and Strackee;
    // in double precision, as the diagonal of a near light spans almost half a turn.
    float getSolidAngle() const {
        const TracePoint u(shape->u), v(shape->v), from = TracePoint(toCentre) - u,
                                                   to = TracePoint(toCentre) + u;
        const TracePoint a = from - v, b = to - v, c = to + v, d = from + v;
        const double lengthA = a.length(), lengthC = c.length(), across = lengthA * lengthC + dot(a, c);
        const auto getHalf = [&](const TracePoint& p) { // half the solid angle of the triangle a, p, c
            const double between = dot(a, p) * lengthC + dot(c, p) * lengthA;
            return std::atan2(shape->area * height, float(across * p.length() + between));
        };
        return 2 * (getHalf(b) + getHalf(d));
    }
    Vector getMiddle() const { return toCentre * nearness; } // the direction of the centre
    // The square of the corners' distance from the centre, relative to that of the point.
    float getSize2() const { return shape->radius2 * nearness * nearness; }

private:
    struct Line {
        float y, distance, firstSine, sines; // sines: the range that the line covers
    };
    Line getLine(float y) const {
        const float distance2 = y * y + height * height, middle = along + (y - across) * edges->skew;
        const float from = middle - edges->halfLength, to = middle + edges->halfLength;
        const float sine = from / std::sqrt(from * from + distance2);
        return {y, std::sqrt(distance2), sine, to / std::sqrt(to * to + distance2) - sine};
    }
    float getEvenCoverage(float placeNearness) const {
        return shape->area * height * placeNearness * placeNearness * placeNearness;
    }

    const Rectangle* shape = nullptr;
    const Rectangle::Edges* edges = nullptr; // along the axis of the cylinder
    Vector toCentre;
    float nearness = 0;                      // 1 / the distance of the centre
    float height = 0, along = 0, across = 0; // toCentre in the frame of the edges
    float start = 0, end = 0;                // where the edges lie `across`
    float angle = 0;                         // between them
    bool isEven = true;
};

inline Rectangle mix(const Rectangle& a, const Rectangle& b, float t) {
    return {mix(a.centre, b.centre, t), mix(a.u, b.u, t), mix(a.v, b.v, t), mix(a.normal, b.normal, t)};
}

} // namespace KUtils
