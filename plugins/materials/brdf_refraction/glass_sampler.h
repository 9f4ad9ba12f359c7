#pragma once

// Clear, frosted or dispersing glass at one point. It answers no light itself: all comes by its rays.

#include "plugins/common/materials/traced_layer.h"
#include "sdk/sampling/lobes.h"

namespace KUtils {

// What holds for all points of a frame.
struct GlassSettings {
    float cutoff;
    bool affectShadows, affectAlpha, traceRefractions;
    int traceDepth;
    bool exitColorOn;
    Color reflectExitColor, refractExitColor;
    int subdivs;
    bool dispersionOn;
    float abbe; // 0 or less: no dispersion after all

    LayerMap map;
};

struct GlassPoint {
    Color color, transparency;
    float glossiness = 1;
    float ior = 1;
    bool iorVaries = false; // the IOR comes from a texture, which the volume inside does not know
};

// The exponent of a lobe around the normal or the ray; below 0 where it is sharp.
float getGlassExponent(float glossiness);

// The sampler of BRDFRefraction for glass.
class MyGlossyGlassBRDF : public TracedLayer {
public:
    void init(KeloContext&, const GlassSettings&, const GlassPoint&);

    BRDFSampler* getBRDF(int side) override { return side == normalSide ? this : nullptr; }

    Color getLightMult(Color& light) override;
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    void traceForward(KeloContext&, int doDiffuse) override;
    int getNumSamples(KeloContext&, int flags) override;
    KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
    float setupContext(KeloContext&, KeloContext& child, float u, int flags) override;
    const RenderChannelsInfo* getRenderChannels() override;

private:
    void bend(KeloContext&);
    float relativeIor(KeloContext&) const;
    bool spreads() const { return bends && !sharp.totalReflection && (disperses || exponent >= 0); }
    std::optional<Vector> sampleFrosted(KeloContext&, KeloContext& child, float u) const;
    std::optional<Vector> sampleDispersed(KeloContext&, KeloContext& child, float u) const;

    const GlassSettings* settings = nullptr;
    float ownIor = 1, exponent = -1;
    bool iorVaries = false, disperses = false;
    bool bends = true;         // false at the last depth: the ray goes straight on
    bool writeChannels = true; // false for rays that were refracted before

    // Set by `bend` when rays are sent:
    float ior = 1; // relative to the other side
    Vector normal, geomNormal;
    Refraction sharp{};
};

} // namespace KUtils
