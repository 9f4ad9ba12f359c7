// walk() takes a ray through a tree, and tests it against eight boxes or triangles at once. This file is
// included once for every instruction set, in a namespace of its own. Triangle tests round alike in all of
// them, so that a scene gives the same image on every machine. Box tests may differ: they only have to be
// large enough.

#define KELO_LANES_INLINE [[gnu::always_inline KELO_LANES_TARGET]] inline

#ifdef KELO_LANES_AVX
KELO_LANES_INLINE Float8 scaled(Float8 a, Float8 scale, Float8 shift) {
    return _mm256_fmadd_ps(a, scale, shift);
}
// greater and lesser return b where either number is NaN.
KELO_LANES_INLINE Float8 greater(Float8 a, Float8 b) { return _mm256_max_ps(a, b); }
KELO_LANES_INLINE Float8 lesser(Float8 a, Float8 b) { return _mm256_min_ps(a, b); }
KELO_LANES_INLINE unsigned mask(Int8 m) { return unsigned(_mm256_movemask_ps(__m256(m))); }
#else
KELO_LANES_INLINE Float8 scaled(Float8 a, Float8 scale, Float8 shift) { return a * scale + shift; }
KELO_LANES_INLINE Float8 greater(Float8 a, Float8 b) { return a > b ? a : b; }
KELO_LANES_INLINE Float8 lesser(Float8 a, Float8 b) { return a < b ? a : b; }
KELO_LANES_INLINE unsigned mask(Int8 m) {
    auto low = __builtin_shufflevector(m, m, 0, 1, 2, 3), high = __builtin_shufflevector(m, m, 4, 5, 6, 7);
    return unsigned(_mm_movemask_ps(__m128(low)) | _mm_movemask_ps(__m128(high)) << 4);
}
#endif
KELO_LANES_INLINE Float8 all(float a) { return Float8{} + a; }
KELO_LANES_INLINE Float8 row(const float* p) { return *reinterpret_cast<const Float8*>(p); }

// Returns a bit for each triangle that the ray passes through: seen along the ray, it lies on the same side
// of all three edges. Neighbours compute the same numbers for the edge that they share, with opposite signs,
// so that no ray slips through between them.
KELO_LANES_INLINE unsigned passes(const WalkRay& ray, const Corners& corner) {
    Float8 x[3], y[3];
    Float8 shearU = all(ray.shearU), shearV = all(ray.shearV);
    for (int i = 0; i < 3; i++) {
        Float8 depth = row(corner[i][ray.along]) - ray.from[ray.along];
        x[i] = row(corner[i][ray.u]) - ray.from[ray.u] - shearU * depth - ray.restU;
        y[i] = row(corner[i][ray.v]) - ray.from[ray.v] - shearV * depth - ray.restV;
    }
    Float8 a = x[2] * y[1] - y[2] * x[1], b = x[0] * y[2] - y[0] * x[2], c = x[1] * y[0] - y[1] * x[0];
    return mask((lesser(lesser(a, b), c) >= 0) | (greater(greater(a, b), c) <= 0));
}

template<class Accept>
KELO_LANES_INLINE bool testTriangles(const Corners& corner, const int* face, WalkRay& ray,
                                     const Accept& accept, TriangleHit& hit) {
    bool any = false;
    for (unsigned left = passes(ray, corner); left; left &= left - 1) {
        int i = __builtin_ctz(left);
        float v[9];
        for (int k = 0; k < 9; k++) v[k] = corner[k / 3][k % 3][i];
        any |= meetPlane(v, face[i], ray, accept, hit);
    }
    return any;
}

template<class Accept>
KELO_LANES_INLINE bool testLeaf(const StillTriangles& leaf, WalkRay& ray, const Accept& accept,
                                TriangleHit& hit) {
    return testTriangles(leaf.corner, leaf.face, ray, accept, hit);
}

template<class Accept>
KELO_LANES_INLINE bool testLeaf(const MovingTriangles& leaf, WalkRay& ray, const Accept& accept,
                                TriangleHit& hit) {
    Float8 passed = (ray.time - row(leaf.t0)) * row(leaf.perTime);
    alignas(32) Corners corner;
    for (int k = 0; k < 9; k++) {
        Float8 now = row(leaf.corner[k / 3][k % 3]) + row(leaf.change[k / 3][k % 3]) * passed;
        *reinterpret_cast<Float8*>(corner[k / 3][k % 3]) = now;
    }
    // Outside its own time a triangle does not exist: its corners become NaN, which no ray hits.
    Float8 gone = (passed >= 0) & (passed <= 1) ? Float8{} : all(NAN);
    for (int i = 0; i < 3; i++) *reinterpret_cast<Float8*>(corner[0][i]) += gone;
    return testTriangles(corner, leaf.face, ray, accept, hit);
}

// Leaves that hold no triangles, such as those of NDTree: accept(leaf, ray) looks for the hit itself.
template<class Leaf, class Accept>
KELO_LANES_INLINE bool testLeaf(const Leaf& leaf, WalkRay& ray, const Accept& accept, TriangleHit&) {
    return accept(leaf, ray);
}

KELO_LANES_INLINE Float8 bound(const StillNode& node, int i, Float8) { return row(node.bounds[i]); }
KELO_LANES_INLINE Float8 bound(const MovingNode& node, int i, Float8 time) {
    return row(node.bounds[i]) + row(node.change[i]) * time;
}
KELO_LANES_INLINE Int8 exists(const StillNode&, Float8) { return Int8{} - 1; }
KELO_LANES_INLINE Int8 exists(const MovingNode& node, Float8 time) {
    return (time >= row(node.time[0])) & (time <= row(node.time[1]));
}

template<class Leaf, class Accept>
[[gnu::noinline KELO_LANES_TARGET]] bool walk(Child root, WalkRay& ray, const Accept& accept,
                                              TriangleHit& hit, int& visited) {
    struct Entry {
        Child child;
        float distance;
    } stack[walkStackSize], *top = stack;

    Float8 scaleX = all(ray.scale[0]), scaleY = all(ray.scale[1]), scaleZ = all(ray.scale[2]);
    Float8 nearX = all(ray.nearShift[0]), nearY = all(ray.nearShift[1]), nearZ = all(ray.nearShift[2]);
    Float8 farScaleX = all(ray.farScale[0]), farScaleY = all(ray.farScale[1]),
           farScaleZ = all(ray.farScale[2]);
    Float8 farX = all(ray.farShift[0]), farY = all(ray.farShift[1]), farZ = all(ray.farShift[2]);
    Float8 time = all(ray.time), start = all(float(ray.start * (1 - 0x1p-20)));
    float end = float(ray.end * (1 + 0x1p-20));
    int rowX = ray.nearRow[0], rowY = ray.nearRow[1], rowZ = ray.nearRow[2];
    bool any = false;

    Child child = root;
    while (true) {
        while (!(child & 1)) {
            visited++;
            const auto& node = *reinterpret_cast<const typename Leaf::Node*>(child);
            Float8 near = greater(scaled(bound(node, rowX, time), scaleX, nearX), start);
            near = greater(scaled(bound(node, rowY, time), scaleY, nearY), near);
            near = greater(scaled(bound(node, rowZ, time), scaleZ, nearZ), near);
            Float8 far = lesser(scaled(bound(node, rowX ^ 1, time), farScaleX, farX), all(end));
            far = lesser(scaled(bound(node, rowY ^ 1, time), farScaleY, farY), far);
            far = lesser(scaled(bound(node, rowZ ^ 1, time), farScaleZ, farZ), far);
            unsigned met = mask((near <= far) & exists(node, time));
            if (!met) goto next;

            alignas(32) float distance[8];
            *reinterpret_cast<Float8*>(distance) = near;
            int i = __builtin_ctz(met);
            met &= met - 1;
            child = node.child[i];
            if (!met) continue;
            // The nearest child comes next, the others wait in order.
            float nearest = distance[i];
            Entry* bottom = top;
            do {
                i = __builtin_ctz(met);
                met &= met - 1;
                Entry entry{node.child[i], distance[i]};
                for (int line = 0; line < 256; line += 64)
                    __builtin_prefetch(reinterpret_cast<const char*>(entry.child & ~Child(1)) + line);
                if (entry.distance < nearest) {
                    std::swap(entry.child, child);
                    std::swap(entry.distance, nearest);
                }
                Entry* place = top++;
                for (; place > bottom && place[-1].distance < entry.distance; place--) *place = place[-1];
                *place = entry;
            } while (met);
        }
        if (testLeaf(*reinterpret_cast<const Leaf*>(child & ~Child(1)), ray, accept, hit)) {
            if (ray.answered) return true;
            any = true;
            end = float(ray.end * (1 + 0x1p-20));
        }
    next:
        do {
            if (top == stack) return any;
            top--;
        } while (top->distance > end);
        child = top->child;
    }
}

#undef KELO_LANES_INLINE
#undef KELO_LANES_TARGET
