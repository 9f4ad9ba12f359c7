#pragma once

// What the host asks of the engine. Any thread may change it at any time; render threads see it with their
// next bundle.

#include <kelo/engine.h>

#include <atomic>
#include <cmath>

namespace KUtils {

enum LimitReason : int { timeLimitReached = 0, noiseLimitReached = 1, sampleLimitReached = 2 };

// A part of the image, in pixels.
struct Region {
    int x = 0, y = 0, width = 0, height = 0;

    bool operator==(const Region&) const = default;
    int64_t area() const { return int64_t(width) * height; }
    // Samples carry 16-bit coordinates, also those of the blocks that reach over the edge.
    bool isValid() const {
        constexpr int64_t end = 65536 - 8, mostPixels = 1 << 27;
        return x >= 0 && y >= 0 && width > 0 && height > 0 && int64_t(x) + width <= end &&
               int64_t(y) + height <= end && area() <= mostPixels;
    }
};

struct Controls {
    std::atomic<int> traceDepth = 5, giDepth = 3;
    std::atomic<int> bundleSize = 128; // in packets of 64 positions
    std::atomic<int> samplesPerPixel = 4, progressiveSampling = 1, coherentTracing = 0;
    std::atomic<int> stereoMode = 0, stereoFocus = 2;
    std::atomic<float> stereoEyeDistance = 6.5f;

    std::atomic<float> timeLimit = INFINITY; // minutes
    std::atomic<int> sampleLimit = 0;
    std::atomic<float> noiseThreshold = 0.001f;
    std::atomic<bool> showNoiseMask = false, stopWhenDone = false, paused = false;
    std::atomic<bool> distributed = false; // this machine's threads take no samples
    std::atomic<bool> restartWanted = false;
    std::atomic<RTEngineCallback*> callback = nullptr;

    static constexpr int mostSamplesPerPixel = 4096;
    int getSamplesPerPixel() const { return std::clamp(samplesPerPixel.load(), 1, mostSamplesPerPixel); }
};

} // namespace KUtils
