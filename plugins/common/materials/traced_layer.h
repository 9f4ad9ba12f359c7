#pragma once

// What the layers share that send rays of their own: reflection, glass, measured reflection.

#include "plugins/common/materials/interpolation_map.h"
#include "plugins/common/materials/material.h"

namespace KUtils {

// A material's own limit, or that of the settings where it is -1 or they overrule it.
int getMaxDepth(const KeloSequenceData&, int traceDepth);

// Whether the settings let this ray be reflected or refracted further.
bool mayReflect(const KeloContext&);
bool mayRefract(const KeloContext&);

// The share of its light that a photon keeps here, by the surface's properties; 1 for all other rays.
float getCausticShare(const KeloContext&);

// One layer at one point. It takes `filter` of what its rays see, and leaves passThrough to the layers below.
class TracedLayer : public BRDFSampler, public BSDFSampler {
public:
    Color getDiffuseColor(Color& light) override {
        light *= passThrough;
        return {};
    }
    Color getTransparency(KeloContext&) override { return passThrough; }
    Color getAlpha(KeloContext&, const Color& traced) override;
    int getNumSamples(KeloContext&, int) override;
    void traceForward(KeloContext&, int doDiffuse) override;

protected:
    // Rays whose light would count less than the cutoff are sent by chance, and weigh more: so what is faint
    // fades, and does not end at a line. Null: none is sent.
    KeloContext* spawn(KeloContext&, uint32_t flags, const Vector& dir, float cutoff);
    // Fills the context's result as if the layer's rays had seen this light.
    void storeTraceResult(KeloContext&, const Color& light);
    void writeChannel(KeloContext&, int channel, float value) const;

    Color filter, passThrough;
    float chance = 1;   // by which the last ray was sent
    int numSamples = 0; // 0: it is sharp, one ray will do
    int affectAlpha = alphaOpaque;
    IrradianceMap* map = nullptr; // null: no interpolation
    float mapExponent = 0;

private:
    bool takesAlphaFromRays(const KeloContext&) const;

    uint32_t mapFlags = 0; // of rays that are sent for the map
};

// A reflecting layer answers on the side that the ray came from, or on the front alone.
class ReflectingLayer : public TracedLayer {
public:
    BRDFSampler* getBRDF(int side) override { return side == answeringSide ? this : nullptr; }
    const RenderChannelsInfo* getRenderChannels() override { return &RenderChannelsInfo::reflectChannels; }

protected:
    void face(const KeloContext&, int flags); // BSDFFlags
    KeloContext* sendRay(KeloContext&, uint32_t flags, float cutoff);
    // Tells the matte how much of its background is covered by reflected objects.
    void coverMatte(KeloContext&, const Color& covered) const;

    Vector normal, geomNormal; // towards the ray
    Vector mirror;
    bool onMatte = false;       // a matte's photograph shows the environment's reflection already
    KeloContext* ray = nullptr; // while it is traced; null where none was sent

private:
    int answeringSide = 0;
};

// The interpolation map of a layer, with its parameters.
class LayerMap {
public:
    void describe(Parameters&);
    void renderBegin();
    // wanted: the layer traces, and is not sharp
    void frameBegin(KeloRenderer*, bool wanted, const char* message);
    IrradianceMap* get(const KeloContext& ctx) const {
        return ctx.rayFlags & noInterpolation ? nullptr : map.get(ctx);
    }

private:
    InterpolationMapParams params;
    RefIMap map{params};
    bool registered = false;
};

} // namespace KUtils
