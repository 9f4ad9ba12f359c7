#pragma once

// How a mesh is displaced in one frame, and how finely it is cut up for that.

#include "sdk/params/texture.h"

#include <kelo/settings.h>
#include <kelo/shade_data.h>

namespace KUtils {

// What a colour means; see toDisplacement.
enum VectorMode : int { scalarMode, centredTangentMode, absoluteTangentMode, objectSpaceMode };

struct DisplacementParams {
    TextureInterface* colorTexture = nullptr; // where both are given, this one counts
    TextureFloatInterface* floatTexture = nullptr;
    float amount = 0, shift = 0;
    static constexpr float noWater = -1e30f;
    float waterLevel = noWater; // what is displaced less is cut away
    int keepContinuity = 0;
    int vectorMode = scalarMode, mapChannel = 0;
    int useBounds = 0; // instead of the texture's own
    Color minBound, maxBound{1, 1, 1};

    int useGlobals = 0;
    float edgeLength = 4;
    int viewDependent = 1; // the length is in pixels
    int maxSubdivs = INT32_MAX;
    int imageWidth = 0; // 0: the frame's
    int staticInsertion = 0;

    // Rays search a map of heights, and nothing is cut up.
    int displace2d = 0;
    int resolution = 256, precision = 8, tightBounds = 0, filterTexture = 0;
    float filterBlur = 0.001f;

    // Found for the frame: all displacements lie between the two, with z along the normal.
    Vector minimum, maximum;
    bool knowsRange = false; // else it is a guess, which a look at the texture has to widen
    RestPositionInterface* restPositions = nullptr; // lets vectors in the object's space follow a deformation

    bool hasTexture() const { return colorTexture || floatTexture; }
    bool displaces() const { return hasTexture() || shift != 0; }
    bool displacesByVectors() const { return colorTexture && vectorMode != scalarMode; }

    void resolve(const KeloParams::DefaultDisplacementParams& globals);
    void turnOff(); // leaves how finely the surface is cut up
    void computeTextureRange();
    void addToRange(const Vector& displacement);     // before amount and shift
    Vector toDisplacement(const Color&) const;       // before amount and shift
    Vector getDisplacement(KeloContext&) const;      // the same of the texture
    Vector finish(const Vector& displacement) const; // with both, and within the range
};

} // namespace KUtils
