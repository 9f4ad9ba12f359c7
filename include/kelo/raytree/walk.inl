// walk() takes a ray through a tree, and tests it against eight boxes or triangles at once, or sixteen boxes
// where the processor can. This file is included once for every instruction set, in a namespace of its own.
// Triangle tests are watertight, and round alike in all of them, so that a scene gives the same image on
// every machine. Box tests may differ: they only have to be large enough.

#define KELO_LANES_INLINE [[gnu::always_inline KELO_LANES_TARGET]] inline

#ifdef KELO_LANES_AVX
KELO_LANES_INLINE Float8 scaled(Float8 a, Float8 scale, Float8 shift) {
    return _mm256_fmadd_ps(a, scale, shift);
}
// greater and lesser return b where either number is NaN.
KELO_LANES_INLINE Float8 greater(Float8 a, Float8 b) { return _mm256_max_ps(a, b); }
KELO_LANES_INLINE Float8 lesser(Float8 a, Float8 b) { return _mm256_min_ps(a, b); }
KELO_LANES_INLINE unsigned mask(Int8 m) { return unsigned(_mm256_movemask_ps(__m256(m))); }
KELO_LANES_INLINE Double4 widen(Float4 a) { return _mm256_cvtps_pd(a); }
#else
KELO_LANES_INLINE Double4 widen(Float4 a) { return __builtin_convertvector(a, Double4); }
KELO_LANES_INLINE Float8 scaled(Float8 a, Float8 scale, Float8 shift) { return a * scale + shift; }
KELO_LANES_INLINE Float8 greater(Float8 a, Float8 b) { return a > b ? a : b; }
KELO_LANES_INLINE Float8 lesser(Float8 a, Float8 b) { return a < b ? a : b; }
KELO_LANES_INLINE unsigned mask(Int8 m) {
    auto low = __builtin_shufflevector(m, m, 0, 1, 2, 3), high = __builtin_shufflevector(m, m, 4, 5, 6, 7);
    return unsigned(_mm_movemask_ps(__m128(low)) | _mm_movemask_ps(__m128(high)) << 4);
}
#endif
#ifdef KELO_LANES_AVX512
using Boxes = Float16; // a number for each box that is tested at once
KELO_LANES_INLINE Boxes scaled(Boxes a, Boxes scale, Boxes shift) { return _mm512_fmadd_ps(a, scale, shift); }
// _mm512_max_ps does the same, but is built from a variable of which compilers warn.
KELO_LANES_INLINE Boxes greater(Boxes a, Boxes b) { return _mm512_maskz_max_ps(0xffff, a, b); }
KELO_LANES_INLINE Boxes lesser(Boxes a, Boxes b) { return _mm512_maskz_min_ps(0xffff, a, b); }
KELO_LANES_INLINE unsigned inOrder(Boxes a, Boxes b) { return _mm512_cmp_ps_mask(a, b, _CMP_LE_OQ); }
KELO_LANES_INLINE Boxes forBoxes(float a) { return _mm512_set1_ps(a); }
#else
using Boxes = Float8;
KELO_LANES_INLINE unsigned inOrder(Boxes a, Boxes b) { return mask(a <= b); }
KELO_LANES_INLINE Boxes forBoxes(float a) { return Float8{a, a, a, a, a, a, a, a}; }
#endif
constexpr size_t boxesAtOnce = sizeof(Boxes) / sizeof(float);
KELO_LANES_INLINE Boxes boxes(const float* p) { return *reinterpret_cast<const Boxes*>(p); }
KELO_LANES_INLINE Float8 all(float a) { return Float8{a, a, a, a, a, a, a, a}; }
KELO_LANES_INLINE Float8 row(const float* p) { return *reinterpret_cast<const Float8*>(p); }
KELO_LANES_INLINE Int8 row(const int* p) { return *reinterpret_cast<const Int8*>(p); }

// A watertight test. Returns a bit for each triangle that the ray passes through: seen along the ray, it lies
// on the same side of all three edges. Neighbours compute the same numbers for the edge that they share, with
// opposite signs, so that no ray slips through between them.
KELO_LANES_INLINE unsigned passes(const WalkRay& ray, const Corners& corner, const int* ids) {
    const int along = ray.along, u = ray.u, v = ray.v;
    Float8 x[3], y[3];
    for (int i = 0; i < 3; i++) {
        const Float8 depth = ray.from[along] - row(corner[i][along]);
        x[i] = ray.from[u] - row(corner[i][u]) - ray.shear[u] * depth + ray.rest[u];
        y[i] = ray.from[v] - row(corner[i][v]) - ray.shear[v] * depth + ray.rest[v];
    }
    const Float8 a = x[2] * y[1] - y[2] * x[1], b = x[0] * y[2] - y[0] * x[2], c = x[1] * y[0] - y[1] * x[0];
    const Int8 inside = (lesser(lesser(a, b), c) >= 0) | (greater(greater(a, b), c) <= 0);
    return mask(inside & (row(ids) != ray.skip));
}

// No lambda: it would lack KELO_LANES_TARGET, and in a debug build look for v in the wrong registers.
KELO_LANES_INLINE Double4 turn(Double4 v) { return __builtin_shufflevector(v, v, 1, 2, 0, 3); }
KELO_LANES_INLINE Double4 cross(Double4 a, Double4 b) { return turn(a * turn(b) - turn(a) * b); }
KELO_LANES_INLINE double dot(Double4 a, Double4 b) {
    const Double4 c = a * b;
    return c[0] + c[1] + c[2];
}

// Where the ray meets the plane of a triangle: the triangle's edges from its first corner, and the way to
// that corner. Computed in double precision, as secondary rays start there.
struct PlaneHit {
    int face = -1;
    Double4 e1, e2, way;
    double slope;
};

KELO_LANES_INLINE Double4 getOrigin(const WalkRay& ray) {
    return __builtin_shufflevector(ray.originXY, ray.originZ, 0, 1, 2, 3);
}
KELO_LANES_INLINE Double4 getCorner(const float corner[3][8], int i) {
    return widen(_mm_setr_ps(corner[0][i], corner[1][i], corner[2][i], 0));
}

// Tests the triangles of a leaf. hit and ray.end receive the nearest hit so far.
template<class Ends>
KELO_LANES_INLINE bool testTriangles(const Corners& corner, const int* faces, const int* ids, WalkRay& ray,
                                     const Ends& ends, PlaneHit& hit) {
    bool any = false;
    for (unsigned left = passes(ray, corner, ids); left; left &= left - 1) {
        const int i = __builtin_ctz(left), face = faces[i];
        if constexpr (requires { ends.expect(face); }) ends.expect(face);
        const Double4 p = getCorner(corner[0], i), e1 = getCorner(corner[1], i) - p,
                      e2 = getCorner(corner[2], i) - p, way = p - getOrigin(ray), normal = cross(e1, e2);
        const double slope = dot(widen(ray.direction), normal), distance = dot(way, normal) / slope;
        if (!(distance > ray.start) || !(distance <= ray.end)) continue;
        // of two faces at one distance the lower number counts
        if (distance == ray.end && !(face < hit.face)) continue;
        if (ray.side == frontSide ? slope >= 0 : ray.side != bothSides && slope <= 0) continue;
        ray.end = distance;
        hit = {face, e1, e2, way, slope};
        any = true;
        if ((ray.isDone = ends(face))) break;
    }
    return any;
}

template<class Ends>
KELO_LANES_INLINE bool testLeaf(const StillTriangles& leaf, WalkRay& ray, const Ends& ends, PlaneHit& hit) {
    return testTriangles(leaf.corner, leaf.face, leaf.id, ray, ends, hit);
}

template<class Ends>
KELO_LANES_INLINE bool testLeaf(const MovingTriangles& leaf, WalkRay& ray, const Ends& ends, PlaneHit& hit) {
    Float8 passed = (ray.time - row(leaf.t0)) * row(leaf.perTime);
    alignas(32) Corners corner;
    for (int k = 0; k < 9; k++) {
        Float8 now = row(leaf.corner[k / 3][k % 3]) + row(leaf.change[k / 3][k % 3]) * passed;
        *reinterpret_cast<Float8*>(corner[k / 3][k % 3]) = now;
    }
    // Outside its own time a triangle does not exist: its corners become NaN, which no ray hits.
    Float8 gone = (passed >= 0) & (passed <= 1) ? Float8{} : all(NAN);
    for (int i = 0; i < 3; i++) *reinterpret_cast<Float8*>(corner[0][i]) += gone;
    return testTriangles(corner, leaf.face, leaf.id, ray, ends, hit);
}

// Leaves that hold no triangles, such as those of NDTree: visit(leaf, ray) looks for the hit itself.
template<class Leaf, class Visit>
KELO_LANES_INLINE bool testLeaf(const Leaf& leaf, WalkRay& ray, const Visit& visit, PlaneHit&) {
    return visit(leaf, ray);
}

KELO_LANES_INLINE Boxes bound(const StillNode& node, size_t i, Boxes) { return boxes(node.bounds[0] + i); }
KELO_LANES_INLINE Boxes bound(const MovingNode& node, size_t i, Boxes time) {
    return boxes(node.bounds[0] + i) + boxes(node.change[0] + i) * time;
}
KELO_LANES_INLINE unsigned exist(const StillNode&, size_t, Boxes) { return ~0u; }
KELO_LANES_INLINE unsigned exist(const MovingNode& node, size_t i, Boxes time) {
    return inOrder(boxes(node.time[0] + i), time) & inOrder(time, boxes(node.time[1] + i));
}
// Whether there may be children from the i-th on. StillNode always says yes: to test eight boxes in vain
// takes less time than a branch that the processor has predicted wrongly.
KELO_LANES_INLINE bool mayHold(const StillNode&, size_t) { return true; }
KELO_LANES_INLINE bool mayHold(const MovingNode& node, size_t i) { return node.child[i]; }

// ask is handed to testLeaf: ends(face) for triangles, visit(leaf, ray) for other leaves. hit receives only
// triangles: visit has to keep what it finds itself.
template<class Leaf, class Ask>
[[gnu::noinline KELO_LANES_TARGET]] bool walk(Child root, WalkRay& ray, const Ask& ask, TriangleHit& hit) {
    struct Entry {
        Child child;
        float distance;
        // Copies the fields one by one, as they were written (see WalkRay).
        void take(const Entry& e) {
            child = e.child;
            distance = e.distance;
        }
    } stack[walkStackSize], *top = stack;

    const Boxes scaleX = forBoxes(ray.scale[0]), scaleY = forBoxes(ray.scale[1]),
                scaleZ = forBoxes(ray.scale[2]);
    const Boxes nearX = forBoxes(ray.nearShift[0]), nearY = forBoxes(ray.nearShift[1]),
                nearZ = forBoxes(ray.nearShift[2]);
    const Boxes farX = forBoxes(ray.farShift[0]), farY = forBoxes(ray.farShift[1]),
                farZ = forBoxes(ray.farShift[2]);
    const Boxes time = forBoxes(ray.time), start = forBoxes(float(ray.start));
    const size_t rowX = size_t(ray.nearRow[0]), rowY = size_t(ray.nearRow[1]), rowZ = size_t(ray.nearRow[2]);
    const size_t backX = rowX ^ nodeWidth, backY = rowY ^ nodeWidth, backZ = rowZ ^ nodeWidth;
    float end = float(ray.end) * WalkRay::wider;
    PlaneHit plane;
    bool any = false;

    Child child = root;
    while (true) {
        while (!(child & 1)) {
            const auto& node = *reinterpret_cast<const typename Leaf::Node*>(child);
            alignas(64) float distance[nodeWidth];
            unsigned met = 0;
            for (size_t first = 0; first < nodeWidth && mayHold(node, first); first += boxesAtOnce) {
                Boxes near = greater(scaled(bound(node, first + rowX, time), scaleX, nearX), start);
                near = greater(scaled(bound(node, first + rowY, time), scaleY, nearY), near);
                near = greater(scaled(bound(node, first + rowZ, time), scaleZ, nearZ), near);
                Boxes far = lesser(scaled(bound(node, first + backX, time), scaleX, farX), forBoxes(end));
                far = lesser(scaled(bound(node, first + backY, time), scaleY, farY), far);
                far = lesser(scaled(bound(node, first + backZ, time), scaleZ, farZ), far);
                met |= (inOrder(near, far * WalkRay::wider) & exist(node, first, time)) << first;
                *reinterpret_cast<Boxes*>(distance + first) = near;
            }
            if (!met) goto next;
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
                for (; place > bottom && place[-1].distance < entry.distance; place--) place->take(place[-1]);
                place->take(entry);
            } while (met);
        }
        if (testLeaf(*reinterpret_cast<const Leaf*>(child & ~Child(1)), ray, ask, plane)) {
            any = true;
            if (ray.isDone) break;
            end = float(ray.end) * WalkRay::wider;
        }
    next:
        while (top > stack && top[-1].distance > end) top--;
        if (top == stack) break;
        child = (--top)->child;
    }
    if (plane.face >= 0) {
        const Double4 q = cross(plane.way, widen(ray.direction));
        const double b1 = std::clamp(dot(plane.e2, q) / plane.slope, 0.0, 1.0),
                     b2 = std::clamp(-dot(plane.e1, q) / plane.slope, 0.0, 1 - b1);
        hit = {ray.end, {float(1 - b1 - b2), float(b1), float(b2)}, plane.face};
    }
    return any;
}

#undef KELO_LANES_INLINE
#undef KELO_LANES_TARGET
