#pragma once

// A texture with a pattern on a uvw map: finds the place of a shading point on it, through a uvw generator or
// the surface's own mapping, and crops, places or shakes the map on the way.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/noise.h"
#include "plugins/common/textures/uvwgen_base.h"

namespace KUtils {

// Parameters that only some mapped textures have.
enum MappedTextureParams : int { hasTile = 1, has3DMapping = 2, hasWrap = 8 };

struct UVWPoint {
    Vector uvw, footprint; // footprint: the size of an image pixel around it
};

// How steeply a height rises along u, v and w, measured over a pixel. Where the surface lies across an axis
// of the map, its footprint there is 0, or rounding that tells no slope.
template<class Height> Vector measureSlopes(const UVWPoint& p, const Height& heightAt) {
    const Vector size = vabs(p.footprint);
    const float rounding = 1e-4f * std::max({size.x, size.y, size.z}), here = heightAt(p);
    Vector slopes;
    for (int i = 0; i < 3; i++) {
        if (!(size[i] > rounding)) continue;
        UVWPoint there = p;
        there.uvw[i] += p.footprint[i];
        slopes[i] = (heightAt(there) - here) / p.footprint[i];
    }
    return slopes;
}

class MappedTexture : public WithInterfaces<CommonTexture, RTTexInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&, int optional = 0);

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;

    // Bakes the texture into an image, unless a derived class describes it.
    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource&,
                    OCLData&) override;
    KeloRenderer* getRenderer() const { return renderer; } // null outside a render

protected:
    // The pattern's colour at a place on the map; evalAtFiltered also knows how much of the map a pixel
    // covers.
    virtual AColor evalAt(KeloContext&, const Vector& uvw) = 0;
    virtual AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) { return evalAt(ctx, p.uvw); }
    virtual void getBounds(AColor& min, AColor& max) = 0;
    virtual Vector evalUVWGradient(KeloContext&, const UVWPoint&) = 0; // how a bump rises along u, v and w

    // For patterns that show colours of others, whose kind findAlphaKind tells.
    AColor getColor(KeloContext& ctx, const ColorInput& color) const { return color.as(alphaKind, ctx); }
    AColor getMix(KeloContext& ctx, const ColorInput& from, const ColorInput& to, float amount) const {
        return getMix(ctx, {{from, 1 - amount}, {to, amount}});
    }
    AColor getMix(KeloContext& ctx, std::initializer_list<ColorShare> shares) const {
        return mixInputs(ctx, alphaKind, shares);
    }

    // Finds the shading point's place on the map. False: the texture does not cover it. Callers that need no
    // footprint save the time to compute it.
    bool findPlace(KeloContext&, UVWPoint&, bool wantFootprint);
    Vector getIntensityGradient(KeloContext&, const UVWPoint&); // along u and v, as a bump of moderate height
    Vector getIntensityGradient3D(KeloContext&, const UVWPoint&); // along u, v and w, unscaled

    int tile = 0;
    KeloRenderer* renderer = nullptr; // null outside a render, as is the noise
    SharedNoise noise;
    UVWGenInterface* uvwGenerator = nullptr;

private:
    AColor evalColor(KeloContext&, bool& valid) override;
    Vector evalGradient(KeloContext&, bool& valid) override;
    void getColorBounds(AColor& min, AColor& max) override { getBounds(min, max); }

    bool mayLackPlace() const override { return !mapsSpace || placementType != 0; }

    bool findMap(KeloContext&, UVWPoint&, bool wantFootprint);
    void mapBySpace(KeloContext&, UVWPoint&);
    bool mapBySurface(KeloContext&, UVWPoint&, bool wantFootprint);
    MappedUVW getSurfaceMap(KeloContext&);
    Matrix getMapSteps(KeloContext&);
    void crop(UVWPoint&) const;
    bool place(UVWPoint&) const;
    void shake(UVWPoint&) const;
    float getShift(float along) const;

    int wrap = 1, mapsSpace = 0;
    PluginBase* uvwgen = nullptr;
    int placementType;
    float sectorU, sectorV, sectorWidth, sectorHeight, jitter;
    int tileU, tileV;
    int shakes, shakeAnimated;
    float shakeAmount, shakeLevels, shakeSize, shakePhase;
    NoiseParams noiseParams;
    ShadeCache<MappedUVW, rayNoMappingCache> surfaceMaps;
};

} // namespace KUtils
