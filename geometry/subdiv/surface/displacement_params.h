#pragma once

// How a mesh is displaced in one frame, and how finely it is cut up for that.

#include "sdk/params/texture.h"

#include <kelo/settings.h>
#include <kelo/shade_data.h>

namespace KUtils {

// How the texture's colour is read as a displacement; see toDisplacement.
enum VectorMode : int { scalarMode, centredTangentMode, absoluteTangentMode, objectSpaceMode };

struct DisplacementParams {
    TextureInterface* colorTexture = nullptr; // where both are given, this one counts
    TextureFloatInterface* floatTexture = nullptr;
    float amount = 0, shift = 0;
    static constexpr float noWater = -1e30f;
    float waterLevel = noWater; // triangles that are displaced less are cut away
    int keepContinuity = 0;
    int vectorMode = scalarMode, mapChannel = 0;
    int useBounds = 0; // minBound and maxBound count, not the texture's own range
    Color minBound, maxBound{1, 1, 1};

    int useGlobals = 0;
    float edgeLength = 4;
    int viewDependent = 1; // edgeLength is in pixels
    int maxSubdivs = INT32_MAX;
    int imageWidth = 0; // 0: the frame's
    int staticInsertion = 0;

    // displace2d: rays search a map of heights, and the mesh is not cut up. The other values are for that
    // map.
    int displace2d = 0;
    int resolution = 256, precision = 8, tightBounds = 0, filterTexture = 0;
    float filterBlur = 0.001f;

    // All displacements of the frame lie between these two, with z along the normal.
    Vector minimum, maximum;
    bool knowsRange = false; // false: minimum and maximum are a guess, which measureRange() widens
    RestPositionInterface* restPositions = nullptr; // lets vectors in the object's space follow a deformation

    bool hasTexture() const { return colorTexture || floatTexture; }
    bool displaces() const { return hasTexture() || shift != 0; }
    bool displacesByVectors() const { return colorTexture && vectorMode != scalarMode; }

    void resolve(const KeloParams::DefaultDisplacementParams& globals);
    void turnOff(); // the surface is cut up as finely as before
    void computeTextureRange();
    void addToRange(const Vector& displacement);     // before amount and shift
    Vector toDisplacement(const Color&) const;       // before amount and shift
    Vector getDisplacement(KeloContext&) const;      // the texture's, before amount and shift
    Vector finish(const Vector& displacement) const; // with amount and shift, within the range
};

} // namespace KUtils
