#pragma once

// Smooth noise and reproducible chance. All textures of a render share one pair of noise tables.

#include "sdk/plugin/plugin.h"
#include "sdk/sampling/sin_random.h"
#include "sdk/types/vector.h"

#include <kelo/forward.h>

#include <array>

namespace KUtils {

// All but a single noise are sums of octaves. An inflected sum is folded up at 0, a marble's bends a wave.
enum NoiseStyle : int { singleNoise, summedNoise, inflectedNoise, marbleNoise };

struct NoiseParams {
    float amplitudeDivisor = 1, gain = 1, lacunarity = 2; // from one octave to the next
    float frequency = 1;
    float reserved4 = 1;
    int octaves = 3;
    int kind = summedNoise;
    float reserved7 = 1, reserved8 = 1;
    int absolute = 0; // takes the absolute value of every octave
};

int toOctaves(float count); // more than 64 add nothing but time

// Gradient noise: 0 at whole numbers, about -1 to 1 between them, repeating every 256.
class PerlinNoise {
public:
    PerlinNoise();
    float noise(const NoiseParams&, double x, double y, double z) const;
    float fractalNoise(const NoiseParams&, double x, double y, double z, bool normalise,
                       float weight = 1) const;

    std::array<Vector, 256> gradients;
    std::array<int, 256> permutation;
};

class NoiseInterface : public Interface<2007110601, "EXT_COMMON_TEXTURE_NOISE">, public PerlinNoise {
public:
    PluginBase* getPlugin() override { return nullptr; }
    virtual void destroy() { delete this; } // virtual, so that the library which made it deletes it
    int users = 0;
};

// One user's hold on the renderer's noise: the first one brings it, the last one takes it away.
class SharedNoise {
public:
    SharedNoise() = default;
    SharedNoise(const SharedNoise&) = delete;
    ~SharedNoise() { release(); }
    void take(KeloRenderer*);
    void release();
    const PerlinNoise* operator->() const { return noise; }
    const PerlinNoise& operator*() const { return *noise; }
    explicit operator bool() const { return noise; }

private:
    KeloRenderer* renderer = nullptr;
    NoiseInterface* noise = nullptr;
};

// 0 below low, 1 above high, a ramp between them whose corners are rounded over smooth to both sides.
double softThreshold(double x, double low, double high, double smooth);

// A number of 24 bits for each cell of a plane.
int cellHash(int x, int y);

// 65536 values from -1 to 1. Scenes of older versions may ask for the table of that time through the
// environment variable MAYA_RENDERER_OLD_RANDOM_TABLE.
using RandomTable = std::array<float, 65536>;
const RandomTable& getRandomTable();

} // namespace KUtils
