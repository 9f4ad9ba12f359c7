/*
 * Evaluates layered procedural noise at one point and moment. evaluate runs through the octaves,
 * and getOctave hands each to blobs, cosine waves or lattice noise, depending on kind. The Octave
 * record carries index, point and time from one layer to the next, so octaves have to be taken in
 * order. Random values are looked up in a table by octave or cell number, so equal settings and
 * inputs give equal results.
 */
#include "plugins/texnodes/volume_noise.h"

#include "plugins/common/textures/noise.h"
#include "plugins/texnodes/lattice_noise.h"

namespace KUtils {

namespace {

// How far each octave is shifted against the one before, so that they don't all agree at the origin.
constexpr TracePoint latticeShift(0.02, 0.3, 0.01), blobShift(0.021, 0.33, 0.011);

// Takes the squared distance as a share of the squared reach, so 0 is the middle and 1 the edge.
// The bubble is empty in the middle and peaks just inside the edge: at 10 / 11 both terms give 1.
float getBlobShape(int falloff, float distance2) {
    const float distance = std::sqrt(distance2);
    switch (falloff) {
    case blobLinear:
        return 1 - distance;
    case blobSmooth:
        return (2 * distance - 3) * distance2 + 1;
    case blobBubble:
        return std::min(1.1f * distance2, 11 - 11 * distance2);
    default:
        return 1 - distance2;
    }
}

} // namespace

// For billowNoise 0.05 is one over the 20 cells in getBlobs, so at frequency 1 a step of 1 on the
// map crosses one cell; the two must change together.
float VolumeNoise::getScale() const {
    return frequency * (kind == waveNoise ? 1 : kind == billowNoise ? 0.05f : 0.0625f);
}

float VolumeNoise::evaluate(const TracePoint& point) const {
    const double step = frequencyRatio > 0 ? frequencyRatio : 1;
    const bool spatialWaves = kind == waveNoise && dimensions == 3;
    // getOctave adds blobShift * (i + 1), so taking one shift off here leaves the first octave of
    // spatial waves unshifted.
    Octave octave{0, spatialWaves ? point - blobShift : flatten(point), time};
    double sum = 0, weights = 0, weight = 1;
    for (const int count = toOctaves(float(octaves)); octave.index < count; octave.index++) {
        const float value = getOctave(octave);
        sum += (inflection ? std::abs(value) : value) * weight;
        weights += weight;
        weight *= ratio;
        octave.point *= step;
        octave.time *= kind == billowNoise && dimensions == 2 ? step : std::sqrt(step);
    }

    // No octaves, or weights that cancel, as two octaves with a ratio of -1 do, leave nothing to
    // divide by.
    const float total = float(sum * amplitude), mean = weights != 0 ? float(sum * amplitude / weights) : 0;
    if (kind == billowNoise) return mean;
    if (spatialWaves) return inflection ? 2.3f * mean : mean + 0.5f;
    return inflection ? total : (total + 1) / 2;
}

// Wispy noise also moves octave.point, and with it all finer octaves.
float VolumeNoise::getOctave(Octave& octave) const {
    const int i = octave.index;
    if (kind == billowNoise) return getBlobs(octave.point + blobShift * (i + 1), float(octave.time));
    if (kind == waveNoise)
        return getWaves(dimensions == 3 ? octave.point + blobShift * (i + 1) : octave.point, octave);

    const TracePoint p = octave.point + latticeShift * (i + 1);
    if (kind == spaceTimeNoise)
        return dimensions == 3 ? timeNoise4D(p, octave.time * 0.1, 100)
                               : latticeNoise3D({p.x, p.y, octave.time * 0.1});

    int index = 10 * i;
    const TracePoint drift = drawDirection(index);
    if (kind == perlinNoise) return getLattice(p + drift * (i * 0.5 + octave.time * 0.0625));
    const TracePoint wisp =
        drift * (0.3125 * getLattice(drift * (i * 0.5 + octave.time * 0.01875) + p * 0.1));
    octave.point += wisp * 0.5;
    return getLattice(p + wisp);
}

TracePoint VolumeNoise::drawDirection(int& index) const {
    TracePoint dir;
    while (!(dir.length() > 0))
        for (int axis = 0; axis < dimensions; axis++) dir[axis] = randomTableValue(index++);
    return dir * (1 / dir.length());
}

float VolumeNoise::getLattice(const TracePoint& p) const {
    return dimensions == 2 ? latticeNoise2D(p) : latticeNoise3D(p);
}

float VolumeNoise::getBlobs(const TracePoint& point, float now) const {
    // getBlob divides by half this value, so a reach near zero has to stop here.
    if (!(std::min(2 - randomness, density) >= 0.0001f)) return 0;
    constexpr int cells = 20;
    int home[3] = {};
    Vector inCell;
    for (int axis = 0; axis < dimensions; axis++) {
        const double place = unitFraction(point[axis]) * cells;
        home[axis] = int(place);
        inCell[axis] = float(place - home[axis]);
    }
    // Adding cells first keeps the remainder from going negative: from cell 0 a step of -1 gives
    // 19, so blobs match across the repeat.
    auto wrap = [&](int axis, int step) { return (home[axis] + step + cells) % cells; };
    const int depth = dimensions == 3;
    float sum = 0;
    for (int z = -depth; z <= depth; z++)
        for (int y = -1; y <= 1; y++)
            for (int x = -1; x <= 1; x++)
                sum += getBlob((wrap(2, z) * cells + wrap(1, y)) * cells + wrap(0, x),
                               inCell - Vector(float(x), float(y), float(z)), now);
    return sum;
}

// The blob wanders about the middle of its cell.
float VolumeNoise::getBlob(int cell, const Vector& inCell, float now) const {
    auto draw = [&] { return randomTableValue(cell++); };
    const float reach2 = std::min(2 - randomness, density) / 2, swing = randomness / 2;
    float distance2 = 0;
    for (int axis = 0; axis < dimensions; axis++) {
        const float pace = axis == 0                ? 2
                           : axis == dimensions - 1 ? 1
                                                    : 1.5f,
                    phase = 2 * pi * draw() + pace * now;
        const float away = inCell[axis] - 0.5f - swing * (axis == 0 ? std::sin(phase) : std::cos(phase));
        distance2 += away * away / reach2;
        if (distance2 >= 1 && sizeSpread <= 1) return 0; // out of reach: random sizes only shrink a blob
    }
    distance2 /= 1 + std::max(sizeSpread, 0.0f) * (draw() - 1) / 2;
    // Written to turn away NaN and negative values too, which a divisor of zero or less can give.
    if (!(distance2 >= 0 && distance2 < 1)) return 0;
    return getBlobShape(falloff, distance2) * (1 + std::max(spottiness, 0.0f) * draw());
}

// Averages plane waves of length 1 in random directions. waveCount is cut to 16 bits, so 40000
// becomes negative and gives 0.
float VolumeNoise::getWaves(const TracePoint& p, const Octave& octave) const {
    const int count = int16_t(waveCount);
    int index = 50 * octave.index;
    double sum = 0;
    for (int wave = 0; wave < count; wave++) {
        const TracePoint dir = drawDirection(index);
        sum += std::cos(
            pi * (octave.time + randomTableValue(index++) + 2 * (dir.x * p.x + dir.y * p.y + dir.z * p.z)));
    }
    return count > 0 ? float(sum / count) : 0;
}

} // namespace KUtils
