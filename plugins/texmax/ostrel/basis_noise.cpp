/*
 * Computes gradient noise on cubes and on simplices, and distances to random points scattered over
 * cubes. The gradient noises split a point into a whole cell and an offset, hash the cell's
 * corners by chained lookups in one permutation, and turn each hash into a gradient's rise at the
 * point. Perlin noise blends these rises axis by axis, while simplex noise adds them up with a
 * falloff. The cellular part draws its points from a seed made of the cube's coordinates alone, so
 * a cube has the same points from wherever it is looked at. There is no mutable state: results
 * depend on the arguments only.
 */
#include "plugins/texmax/ostrel/basis_noise.h"

#include <array>
#include <cstdint>

namespace KUtils {

namespace {

// clang-format off
constexpr uint8_t permutation[] = {
    151, 160, 137,  91,  90,  15, 131,  13, 201,  95,  96,  53, 194, 233,   7, 225,
    140,  36, 103,  30,  69, 142,   8,  99,  37, 240,  21,  10,  23, 190,   6, 148,
    247, 120, 234,  75,   0,  26, 197,  62,  94, 252, 219, 203, 117,  35,  11,  32,
     57, 177,  33,  88, 237, 149,  56,  87, 174,  20, 125, 136, 171, 168,  68, 175,
     74, 165,  71, 134, 139,  48,  27, 166,  77, 146, 158, 231,  83, 111, 229, 122,
     60, 211, 133, 230, 220, 105,  92,  41,  55,  46, 245,  40, 244, 102, 143,  54,
     65,  25,  63, 161,   1, 216,  80,  73, 209,  76, 132, 187, 208,  89,  18, 169,
    200, 196, 135, 130, 116, 188, 159,  86, 164, 100, 109, 198, 173, 186,   3,  64,
     52, 217, 226, 250, 124, 123,   5, 202,  38, 147, 118, 126, 255,  82,  85, 212,
    207, 206,  59, 227,  47,  16,  58,  17, 182, 189,  28,  42, 223, 183, 170, 213,
    119, 248, 152,   2,  44, 154, 163,  70, 221, 153, 101, 155, 167,  43, 172,   9,
    129,  22,  39, 253,  19,  98, 108, 110,  79, 113, 224, 232, 178, 185, 112, 104,
    218, 246,  97, 228, 251,  34, 242, 193, 238, 210, 144,  12, 191, 179, 162, 241,
     81,  51, 145, 235, 249,  14, 239, 107,  49, 192, 214,  31, 181, 199, 106, 157,
    184,  84, 204, 176, 115, 121,  50,  45, 127,   4, 150, 254, 138, 236, 205,  93,
    222, 114,  67,  29,  24,  72, 243, 141, 128, 195,  78,  66, 215,  61, 156, 180};

// How many points a cube has: about a Poisson distribution.
constexpr uint8_t pointCounts[] = {
    4, 3, 1, 1, 1, 2, 4, 2, 2, 2, 5, 1, 0, 2, 1, 2, 2, 0, 4, 3, 2, 1, 2, 1, 3, 2, 2, 4, 2, 2, 5, 1,
    2, 3, 2, 2, 2, 2, 2, 3, 2, 4, 2, 5, 3, 2, 2, 2, 5, 3, 3, 5, 2, 1, 3, 3, 4, 4, 2, 3, 0, 4, 2, 2,
    2, 1, 3, 2, 2, 2, 3, 3, 3, 1, 2, 0, 2, 1, 1, 2, 2, 2, 2, 5, 3, 2, 3, 2, 3, 2, 2, 1, 0, 2, 1, 1,
    2, 1, 2, 2, 1, 3, 4, 2, 2, 2, 5, 4, 2, 4, 2, 2, 5, 4, 3, 2, 2, 5, 4, 3, 3, 3, 5, 2, 2, 2, 2, 2,
    3, 1, 1, 4, 2, 1, 3, 3, 4, 3, 2, 4, 3, 3, 3, 4, 5, 1, 4, 2, 4, 3, 1, 2, 3, 5, 3, 2, 1, 3, 1, 3,
    3, 3, 2, 3, 1, 5, 5, 4, 2, 2, 4, 1, 3, 4, 1, 5, 3, 3, 5, 3, 4, 3, 2, 2, 1, 1, 1, 1, 1, 2, 4, 5,
    4, 5, 4, 2, 1, 5, 1, 1, 2, 3, 3, 3, 2, 5, 2, 3, 3, 2, 0, 2, 1, 1, 4, 2, 1, 3, 2, 1, 2, 2, 3, 2,
    5, 5, 3, 4, 5, 5, 2, 4, 4, 5, 3, 2, 2, 2, 1, 4, 2, 3, 3, 4, 2, 5, 4, 2, 4, 2, 2, 2, 4, 5, 3, 2};

// The home cube, then those that share a face, an edge and a corner with it.
constexpr int8_t cubesAround[][3] = {
    { 0,  0,  0},
    {-1,  0,  0}, { 0, -1,  0}, { 0,  0, -1}, { 1,  0,  0}, { 0,  1,  0}, { 0,  0,  1},
    {-1, -1,  0}, {-1,  0, -1}, { 0, -1, -1}, { 1,  1,  0}, { 1,  0,  1}, { 0,  1,  1},
    {-1,  1,  0}, {-1,  0,  1}, { 0, -1,  1}, { 1, -1,  0}, { 1,  0, -1}, { 0,  1, -1},
    {-1, -1, -1}, {-1, -1,  1}, {-1,  1, -1}, {-1,  1,  1}, { 1, -1, -1}, { 1, -1,  1}, { 1,  1, -1}, { 1,  1,  1}};
// clang-format on

static_assert(std::size(permutation) == 256 && std::size(pointCounts) == 256);
// With 256 entries and none of them twice, each value from 0 to 255 occurs once. A mistyped entry
// that repeats another stops the build.
static_assert(std::ranges::all_of(permutation,
                                  [](uint8_t n) { return std::ranges::count(permutation, n) == 1; }));

template<size_t N> using Point = std::array<float, N>;

// NaN fails the comparison and so counts as out of reach. The limit keeps the later conversion to
// int64_t, which ends near 9.2e18, defined even after the skew has been added.
template<size_t N> bool isInReach(const Point<N>& p) {
    return std::ranges::all_of(p, [](float x) { return std::abs(x) < 1e17f; });
}

// A whole number below zero belongs to the cell before it.
int64_t getCell(double x) { return int64_t(x) - (x < 0); }
// The mask also works for negative cells, as -1 gives 255. It makes the lattice repeat after 256
// cells along each axis.
int shuffle(int64_t index) { return permutation[index & 255]; }

float withSign(int negative, float x) { return negative ? -x : x; }

// The dot product of d, the way from a cell's corner to the point, and the gradient that the corner's hash
// picks.
float getRise(int hash, const Point<2>& d) {
    // Two bits choose the signs and a third the axis that counts twice, which gives eight
    // gradients. Hash 5 gives 2 * d[0] - d[1].
    const bool turned = hash & 4;
    return withSign(hash & 1, d[turned]) + withSign(hash & 2, 2 * d[!turned]);
}
// The gradients point to the middles of a cube's twelve edges: two components are 1 or -1 and the
// third is 0. Sixteen values of k need four repeats, so 12, 13, 14 and 15 act like 0, 9, 1 and 11.
float getRise(int hash, const Point<3>& d) {
    const int k = hash & 15;
    return withSign(k & 1, d[k >= 8]) + withSign(k & 2, d[k < 4 ? 1 : k == 12 || k == 14 ? 0 : 2]);
}
// Each of the 32 gradients leaves out one axis: w for k below 8, then z, y and x for each further
// eight.
float getRise(int hash, const Point<4>& d) {
    const int k = hash & 31;
    return withSign(k & 1, d[k >= 24]) + withSign(k & 2, d[k < 16 ? 1 : 2]) +
           withSign(k & 4, d[k < 8 ? 2 : 3]);
}

// Blends the two ends of one axis, each of which blends those of the following axes.
template<size_t Axis, size_t N>
float blendCorners(const std::array<int64_t, N>& cell, const Point<N>& fade, Point<N> offset, int hash) {
    // By now the offset has been lowered by 1 on each axis where the upper end was taken, so it
    // leads from this very corner to the point.
    if constexpr (Axis == N) {
        return getRise(hash, offset);
    } else {
        // The hash so far goes into the next lookup, so a corner's gradient depends on all its
        // coordinates. This call must come before the offset is lowered for the upper end.
        const float low = blendCorners<Axis + 1>(cell, fade, offset, shuffle(hash + cell[Axis]));
        offset[Axis] -= 1;
        const float high = blendCorners<Axis + 1>(cell, fade, offset, shuffle(hash + cell[Axis] + 1));
        return low + (high - low) * fade[Axis];
    }
}

template<size_t N> float getPerlinNoise(const Point<N>& p) {
    if (!isInReach(p)) return 0;
    std::array<int64_t, N> cell;
    Point<N> offset, fade;
    for (size_t i = 0; i < N; i++) {
        cell[i] = getCell(p[i]);
        // Both 0 and 1 can occur. A p of -2 lies in cell -3 with offset 1, where the fade is 1 *
        // (6 - 15 + 10) = 1, so that the upper corner alone counts.
        const float f = offset[i] = p[i] - float(cell[i]);
        // This curve has slope 0 at both ends, so no creases show at cell borders. It gives 0.5
        // for f = 0.5.
        fade[i] = f * f * f * (f * (6 * f - 15) + 10);
    }
    return blendCorners<0>(cell, fade, offset, 0);
}

// The corners of the simplex around a point: the cell's lowest corner, and then one step along each axis, the
// axis of the largest offset first. Each corner adds to the noise within a radius.
template<size_t N> float getSimplexNoise(const Point<N>& p, float skew, float unskew, float radiusSqr) {
    if (!isInReach(p)) return 0;
    float along = 0, cellSum = 0;
    for (float x : p) along += x;
    std::array<int64_t, N> cell;
    for (size_t i = 0; i < N; i++) {
        // The skew turns the lattice of simplices into one of cubes, where the cell is found by
        // rounding. In 2D, (1, 1) becomes about (1.73, 1.73), thus cell (1, 1). Unskewed, this
        // corner is at 0.577, which leaves offsets of 0.423.
        cell[i] = getCell(p[i] + along * skew);
        cellSum += float(cell[i]);
    }
    Point<N> offset;
    for (size_t i = 0; i < N; i++) offset[i] = p[i] - (float(cell[i]) - cellSum * unskew);

    std::array<size_t, N> larger{}; // larger[i]: how many offsets exceed that of axis i
    // Each pair raises one of its two counts, so the ranks are distinct even for equal offsets.
    // Offsets of 0.1, 0.7 and 0.4 get the ranks 2, 0 and 1: the walk steps along y, then z, then
    // x.
    for (size_t i = 0; i < N; i++)
        for (size_t j = i + 1; j < N; j++)
            larger[(N == 3 ? offset[i] >= offset[j] : offset[i] > offset[j]) ? j : i]++;

    float sum = 0;
    for (size_t corner = 0; corner <= N; corner++) {
        Point<N> d;
        float t = radiusSqr;
        int hash = 0;
        for (size_t i = N; i-- > 0;) {
            const int step = larger[i] < corner;
            // A step along one axis of the skewed lattice also moves the corner back by unskew on
            // all axes, hence the term that grows with the corner's number.
            d[i] = offset[i] - float(step) + float(corner) * unskew;
            t -= d[i] * d[i];
            hash = shuffle(cell[i] + step + hash);
        }
        // Beyond the radius t is negative, and its fourth power would be positive again. Without
        // the test, far corners would count.
        if (t > 0) sum += t * t * (t * t) * getRise(hash, d);
    }
    return sum;
}

// The result is not final, as cellularDistances takes its square root. For a way of (3, 4, 0),
// squared gives 25, manhattan 7, largest 4, fourthPower about 4.28 and the default 5.
double measure(const TracePoint& way, Metric metric) {
    const double x = std::abs(way.x), y = std::abs(way.y), z = std::abs(way.z);
    auto square = [](double a) { return a * a; };
    switch (metric) {
    case Metric::squared:
        return x * x + y * y + z * z;
    case Metric::manhattan:
        return x + y + z;
    case Metric::largest:
        return std::max({x, y, z});
    case Metric::sumOfRoots:
        return square(std::sqrt(x) + std::sqrt(y) + std::sqrt(z));
    case Metric::fourthPower:
        return std::sqrt(std::sqrt(square(x * x) + square(y * y) + square(z * z)));
    default:
        return way.length();
    }
}

// Puts the distances to the cube's random points into the sorted list "nearest", where they are smaller than
// those in it. place counts from the cube's lower corner.
void addPointsOfCube(const std::array<uint32_t, 3>& cube, const TracePoint& place, Metric metric,
                     std::span<double> nearest) {
    // Unsigned arithmetic wraps by definition, which this hash relies on, also for cubes at
    // negative coordinates.
    uint32_t seed = 702395077 * cube[0] + 915488749 * cube[1] + 2120969693 * cube[2];
    auto draw = [&] {
        seed = 1402024253 * seed + 586950981;
        // The half keeps the result strictly between 0 and 1.
        return (seed + 0.5) * 0x1p-32;
    };
    for (int left = pointCounts[seed >> 24]; left > 0; left--) {
        draw(); // the point's id: not needed here, but drawn before its place
        // The braces matter: they fix the order of the three draws as x, y, z, which parentheses
        // would not.
        double distance = measure(TracePoint{draw(), draw(), draw()} - place, metric);
        // A smaller distance takes the place of a known one, which then moves on down the list.
        // With 1 and 3 known, 2 leaves 1 and 2, and the 3 drops out.
        for (double& known : nearest)
            if (distance < known) std::swap(distance, known);
    }
}

} // namespace

float perlinNoise2(float x, float y) { return 0.507f * getPerlinNoise<2>({x, y}); }
float perlinNoise3(float x, float y, float z) { return 0.936f * getPerlinNoise<3>({x, y, z}); }
float perlinNoise4(float x, float y, float z, float w) { return 0.87f * getPerlinNoise<4>({x, y, z, w}); }

float simplexNoise1(float x) {
    if (!isInReach<1>({x})) return 0;
    const int64_t cell = getCell(x);
    float sum = 0;
    for (int step = 0; step < 2; step++) {
        // d stays within -1 to 1 here, so t can't be negative and needs no test as in
        // getSimplexNoise.
        const float d = x - float(cell) - float(step), t = 1 - d * d;
        const int hash = shuffle(cell + step);
        sum += t * t * (t * t) * withSign(hash & 8, float(1 + (hash & 7))) * d;
    }
    // Halfway between ends with the gradients 8 and -8, each end adds 0.75^4 * 4, in all 2.53125.
    // The factor turns this into 1.
    return 0.39506173f * sum;
}

// For N axes the skew is (sqrt(N + 1) - 1) / N and the unskew (1 - 1 / sqrt(N + 1)) / N. They
// belong together: the one has to undo the other.
float simplexNoise2(float x, float y) {
    return 40 * getSimplexNoise<2>({x, y}, 0.3660254f, 0.21132487f, 0.5f);
}
float simplexNoise3(float x, float y, float z) {
    return 32 * getSimplexNoise<3>({x, y, z}, 1.0f / 3, 1.0f / 6, 0.6f);
}
float simplexNoise4(float x, float y, float z, float w) {
    return 27 * getSimplexNoise<4>({x, y, z, w}, 0.309017f, 0.1381966f, 0.6f);
}

void cellularDistances(const Vector& point, Metric metric, std::span<double> distances) {
    constexpr double density = 0.398150; // makes the mean distance to the nearest point 1
    // Entries for which no point is found keep this large start value, and come out near 2512.
    std::ranges::fill(distances, 999999.9);
    // A point out of reach is treated as the origin, so the list is filled in any case.
    TracePoint place = isInReach<3>({point.x, point.y, point.z}) ? TracePoint(point) * density : TracePoint();
    int64_t home[3];
    for (int i = 0; i < 3; i++) {
        home[i] = getCell(place[i]);
        place[i] -= double(home[i]);
    }
    for (const auto& step : cubesAround) {
        std::array<uint32_t, 3> cube;
        double gapSqr = 0;
        for (int i = 0; i < 3; i++) {
            cube[size_t(i)] = uint32_t(home[i] + step[i]);
            // How far the place is from the cube along this axis. For the cube before the home
            // cube it is the offset itself, for the one after it 1 less the offset: 0.25 gives
            // 0.25 and 0.75.
            const double gap = step[i] < 0 ? place[i] : step[i] > 0 ? 1 - place[i] : 0;
            gapSqr += gap * gap;
        }
        if (gapSqr < distances.back())
            addPointsOfCube(cube, place - TracePoint(step[0], step[1], step[2]), metric, distances);
    }
    for (double& distance : distances) distance = std::sqrt(distance) / density;
}

} // namespace KUtils
