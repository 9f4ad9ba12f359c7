#pragma once

// What a lens makes of a single bright point.

#include "plugins/lenseffects/optics/picture.h"

#include <kelo/texture.h>

namespace KUtils {

class ThreadManager;

// A disc that fades towards its rim by the power `shape`.
Picture makeBloomKernel(int diameter, float shape);

struct Aperture {
    bool hasSides = true;
    int sides = 6;
    float rotation = 0; // degrees
    float fNumber = 8;
    bool diffraction = false; // longer waves spread wider
};

// The star that light forms behind the aperture, and behind an obstacle unless that is empty.
Picture makeLensKernel(const Aperture&, const Picture& obstacle, ThreadManager*);

Picture readBitmap(BitmapInterface*); // empty without a bitmap

// Gives green and blue the sum of red: a kernel spreads light, but does not tint the picture.
void balanceColors(Picture& kernel);

} // namespace KUtils
