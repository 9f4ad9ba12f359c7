#pragma once

// What every material and BRDF is made of.

#include "plugins/common/sampler_pool.h"
#include "plugins/common/textures/texture.h"

#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/volume.h>

#include <atomic>

namespace KUtils {

class KeloMaterial : public WithInterfaces<KeloPlugin, MaterialInterface, BSDFInterface> {
public:
    using WithInterfaces::WithInterfaces;
    bool blocksAllLight() override { return false; }
};

// Takes infinite, undefined and negative colours out of the image, and warns of them once a frame.
class ColorGuard {
public:
    void frameBegin() { reported = false; }
    void check(KeloContext&, const Plugin& material, bool allowNegative = false);

private:
    std::atomic<bool> reported = false;
};

// A material that shades with the sampler that it hands out. Without one, the ray passes.
class SamplerMaterial : public KeloMaterial {
public:
    using KeloMaterial::KeloMaterial;

    void frameBegin(KeloRenderer*) override;
    void shade(KeloContext& ctx) override { shadeWithSampler(ctx, 0); }

protected:
    void shadeWithSampler(KeloContext&, int flags);

private:
    ColorGuard guard;
};

// A BRDF. It is also a plain material, wherever one is wanted.
class KeloBSDF : public SamplerMaterial {
public:
    using SamplerMaterial::SamplerMaterial;
    BSDFInterface* getPathBSDF() override { return this; }
};

class KeloVolumetric : public WithInterfaces<KeloPlugin, VolumetricInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

// A BRDF that fills a pooled sampler for each shading point. Sampler derives from BRDFSampler and
// BSDFSampler.
template<class Sampler> class SimpleBSDF : public KeloBSDF {
public:
    using KeloBSDF::KeloBSDF;

    void renderBegin(KeloRenderer*) override { samplers.begin(); }
    void renderEnd(KeloRenderer*) override { samplers.end(); }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        Sampler* sampler = samplers.take();
        if (!sampler) return nullptr;
        sampler->owner = this;
        initBSDF(ctx, *sampler, flags);
        return sampler;
    }
    void deleteBSDF(KeloContext&, BSDFSampler* sampler) override {
        samplers.giveBack(static_cast<Sampler*>(sampler));
    }

    // flags: BSDFFlags
    virtual void initBSDF(KeloContext&, Sampler&, int flags) = 0;

private:
    SamplerPool<Sampler> samplers;
};

// What the alpha and the render channels of a traced layer show: the surface, or what its rays meet.
enum AffectAlpha : int { alphaOpaque, alphaTraced, alphaAllChannels };

// The plug-in as a colour texture. Null for uvw generators, which answer to the same interface id.
TextureInterface* getColorTexture(PluginBase*);

// What the context's ray would see if it had met nothing.
Color getEnvironmentBehind(KeloContext&);

// The colour that comes out as the given one after the camera's exposure.
Color compensateExposure(const KeloContext&, Color);

template<class... Args> void warn(KeloRenderer* renderer, const char* format, Args... args) {
    if (ProgressCallback* progress = renderer->getSequenceData()->progress)
        progress->WarningMsg(format, args...);
}

// The gamma of colours that a scene stores as they look on the screen, as it does with a linear workflow; 1
// without.
float getWorkflowGamma(const KeloContext&);

} // namespace KUtils
