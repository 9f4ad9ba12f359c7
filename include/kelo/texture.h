#pragma once

// Where on a texture a point lies, and the pixels behind it.

#include "kelo/context.h"

namespace KUtils {

class InvertMappingInterface;

// Shares its id with TextureInterface: compare getInterfaceName() before binding one as the other.
class KELO_API UVWGenInterface : public Interface<0x77780002, "EXT_UVWGEN"> {
public:
    virtual Vector getUVW(KeloContext&, bool& valid) = 0;
    virtual Vector getUVWFootprint(KeloContext&, bool& valid) = 0;    // extent of a pixel along each axis
    virtual Transform getUVWTransform(KeloContext&, bool& valid) = 0; // uvw = M (hitPoint - refPoint) + t
    virtual int queryMapChannel(const float uvw[3], InvertMappingInterface*, IntersectionData*,
                                float radius) {
        return 0;
    }
};

// tile: 0 none, 1 u and v, 2 u, 3 v, 4 u and v without filtering across the border
class KELO_API BitmapInterface : public Interface<0x77780003> {
public:
    virtual void getColor(AColor& out, const float uv[2], int tile) = 0;
    virtual void getFilteredColor(AColor& out, const float uv[2], const float duv[2], int tile) = 0;
    virtual void getColorBounds(AColor& min, AColor& max) = 0;
    virtual void getSize(int& width, int& height) { width = height = 0; }
    virtual AlphaKind getAlphaKind() { return AlphaKind::unknown; } // also of an opaque image
};

class KELO_API BitmapInterface2 : public Interface<0x177780003> {
public:
    virtual int needsSecondUV() = 0; // for tiled file names; uv2 is the mapping at the hit itself
    virtual void getFilteredColorAt(AColor& out, const float uv[2], const float duv[2], const float uv2[2],
                                    int tile, KeloContext&, int& valid) = 0;
    virtual void getColorAt(AColor& out, const float uv[2], const float uv2[2], int tile, KeloContext&,
                            int& valid) = 0;
};

// What a lookup through a tiled file name asks about its point.
class KELO_API TileLookupContext : public Interface<0> {
public:
    virtual void getTexCoord(float uv[2]) = 0; // before any wrapping
    virtual int getTokenSetKey() = 0;          // a small number, another one for each set of token values
    virtual const char* getTokenValue(const char* token) = 0;
    virtual void tileMissing(int) = 0;
    virtual int getTileMode() = 0;
};

} // namespace KUtils
