#pragma once

// Sums of octaves of five kinds of noise, on a plane or in space.

#include "sdk/types/vector.h"

namespace KUtils {

enum NoiseKind : int { perlinNoise, billowNoise, waveNoise, wispyNoise, spaceTimeNoise };
enum BlobFalloff : int { blobLinear, blobSmooth, blobFast, blobBubble };

struct VolumeNoise {
    bool isKnown() const {
        return kind >= perlinNoise && kind <= spaceTimeNoise && (dimensions == 2 || dimensions == 3);
    }
    float getScale() const;                  // from the map to the points that evaluate takes
    float evaluate(const TracePoint&) const; // about 0 to 1

    int kind, dimensions;
    float amplitude, frequency, time;
    int octaves;
    float ratio, frequencyRatio; // of weight and of frequency, from one octave to the next
    bool inflection;

    // For billowNoise, which has one blob in each cell.
    float density, spottiness, sizeSpread, randomness;
    int falloff;

    int waveCount;

private:
    struct Octave {
        int index;
        TracePoint point;
        double time;
    };
    float getOctave(Octave&) const;
    TracePoint flatten(const TracePoint& p) const { return {p.x, p.y, dimensions == 2 ? 0 : p.z}; }
    TracePoint drawDirection(int& index) const;
    float getLattice(const TracePoint&) const;
    float getBlobs(const TracePoint&, float time) const;
    float getBlob(int cell, const Vector& inCell, float time) const;
    float getWaves(const TracePoint&, const Octave&) const;
};

} // namespace KUtils
