#pragma once

// Picks among triangles by their area, and a point in the one that it picks.

#include <kelo/primitive.h>

#include <vector>

namespace KUtils {

class DynamicPrimitiveSampler final : public EnumSubTrianglesCallback {
public:
    explicit DynamicPrimitiveSampler(int expectedCount);

    void addFace(const GenericPrimitive*, float area); // the primitive may be null
    double getTotalArea() const { return areaBefore.back(); }
    // Picks a triangle, and a point in it, by two numbers in [0, 1). Returns the triangle's index in the
    // order in which they were added; -1 without any.
    int sampleFace(float u, float v, const GenericPrimitive*& primitive, float weights[3]) const;

    // A moving triangle counts with its area at the start of its motion.
    void onMovingTriangle(const SimpleMovingTriangle* one) override { add(one, one->t0); }
    void onStaticTriangle(const SimpleStaticTriangle* one) override { add(one, 0); }
    void onMovingSubTriangle(const GenericPrimitive* one) override { addMoving(one); }
    void onStaticSubTriangle(const GenericPrimitive* one) override { add(one, 0); }
    void onPlainMovingTriangle(const GenericPrimitive* one) override { addMoving(one); }
    void onTriangleRecord(const GenericPrimitive* one) override { add(one, 0); }
    void onMovingGridTriangle(const GenericPrimitive* one) override { addMoving(one); }
    void onStaticGridTriangle(const GenericPrimitive* one) override { add(one, 0); }

private:
    void add(const GenericPrimitive*, float time);
    void addMoving(const GenericPrimitive*);

    std::vector<const GenericPrimitive*> primitives;
    std::vector<double> areaBefore{0}; // the area of all triangles before each one; at the end the total
};

} // namespace KUtils
