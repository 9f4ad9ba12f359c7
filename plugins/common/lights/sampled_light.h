#pragma once

#include "plugins/common/sampler_pool.h"

#include <kelo/renderer.h>

namespace KUtils {

// A light that hands out samplers of one kind, which their init(Light&, KeloContext&) fills for a point.
template<class Light, class Sampler> class SampledLight : public Light {
public:
    using Light::Light;

    void renderBegin(KeloRenderer* renderer) override {
        Light::renderBegin(renderer);
        samplers.begin();
    }
    void renderEnd(KeloRenderer* renderer) override {
        samplers.end();
        Light::renderEnd(renderer);
    }
    LightSampler* newLightSampler(KeloContext& ctx) override {
        Sampler* sampler = this->enabled ? samplers.take() : nullptr;
        if (sampler) sampler->init(*this, ctx);
        return sampler;
    }
    void releaseLightSampler(KeloContext&, LightSampler* sampler) override {
        samplers.giveBack(static_cast<Sampler*>(sampler));
    }

private:
    SamplerPool<Sampler> samplers;
};

} // namespace KUtils
