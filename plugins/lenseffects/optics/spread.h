#pragma once

// Spreads the light of a picture by a kernel: a convolution, through Fourier transforms.

#include "plugins/lenseffects/optics/picture.h"

#include <optional>

namespace KUtils {

class ProgressCallback;
class ThreadManager;

struct SpreadOptions {
    const float* mask = nullptr; // one a pixel: how much of its light spreads; null: all
    // What lies around the picture: its border, no brighter than this; else black.
    std::optional<Color> edgeCeiling;
    // One a pixel: how much of the light from other pixels is lost there. Null: none.
    const Color* cover = nullptr;
    ProgressCallback* progress = nullptr; // says when to stop
};

struct SpreadAborted {};

// Throws std::bad_alloc where a kernel of this size would take more memory than any picture is worth.
void checkSpreadSize(const Picture&, double kernelWidth, double kernelHeight);

// The kernel counts as if its sum were 1. Its centre is (width / 2, height / 2); the last row or column of an
// odd size is left out. Throws SpreadAborted once `progress` says stop.
Picture spread(const Picture&, const Picture& kernel, const SpreadOptions&, ThreadManager*);

} // namespace KUtils
