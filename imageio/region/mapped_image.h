#pragma once

#include <kelo/pixels.h>

// A picture whose pixels went through colour mapping. Where the mapping follows a curve, soft edges are
// brighter than their alpha tells: a pixel holds a surface's colour times a power of the share of the pixel
// that the surface covers.
class MappedImageInterface : public Interface<2026122701, "MAPPED_IMAGE_INTERFACE"> {
public:
    virtual float getCoveragePower() = 0; // 1: the share itself, as without mapping; 0: no power tells it
};
