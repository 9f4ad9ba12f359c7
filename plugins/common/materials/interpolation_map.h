#pragma once

// Glossy layers may be computed at few points and interpolated between them, by maps that the core keeps. The
// core's own maps interpolate nothing, but ask for a fresh value at every point.

#include <kelo/light_manager.h>
#include <kelo/renderer.h>

namespace KUtils {

constexpr uint32_t noInterpolation = rayGI | rayPhoton | rayGlossy | rayPrepass; // rays that see no map

struct InterpolationMapParams {
    int on, minRate, maxRate, samples;
    float colorThreshold, normalThreshold;
};

// The map of one layer of one plug-in.
class RefIMap final : public IrradianceMapOwner {
public:
    explicit RefIMap(const InterpolationMapParams& params) : params(params) {}

    // For hooks: reset forgets the map of the last render, registerWith asks for one in this render.
    void reset() {
        index = -1;
        sequence = nullptr;
    }
    void registerWith(KeloRenderer*);
    IrradianceMap* get(const KeloContext&) const; // null without one

    IrradianceMap* createMap() override;
    void deleteMap(IrradianceMap* map) override { deleteDefaultIrradianceMap(map); }

private:
    const InterpolationMapParams& params;
    int index = -1;
    const KeloSequenceData* sequence = nullptr;
};

// Calls `trace` whenever a map asks for a fresh value.
template<class Trace> class FreshIrradiance final : public IrradianceSampler {
public:
    explicit FreshIrradiance(Trace trace) : trace(trace) {}
    Color sampleIrradiance(KeloContext& ctx, IrradianceRecord& record) override {
        record = {&ctx, {}, unlimited};
        return trace();
    }

private:
    Trace trace;
};

} // namespace KUtils
