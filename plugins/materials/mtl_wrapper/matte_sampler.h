#pragma once

// A white surface that notes how much light it gets, and how much it would get without shadows.

#include "plugins/common/materials/material.h"

#include <kelo/fragment.h>

namespace KUtils {

class MatteBSDF : public BSDFSampler, public BRDFSampler {
public:
    // One that is not active stands aside for the base sampler, or is nothing at all without one.
    void init(KeloContext& ctx, bool isActive) {
        active = isActive;
        gathers = active && ctx.renderer->getSequenceData()->globalLightManager->isGatheringPoint(ctx);
        current = total = {};
    }

    BRDFSampler* getBRDF(int side) override { return base && !active ? base->getBRDF(side) : this; }
    KeloVolume* getVolume(KeloContext& ctx) override { return base ? base->getVolume(ctx) : nullptr; }

    Color getDiffuseColor(Color& light) override { return active ? std::exchange(light, {}) : Color(); }
    Color getLightMult(Color& light) override { return getDiffuseColor(light); }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        if (!active) return {};
        float share = flags & evalDiffuseLight ? std::max(0.0f, dot(L, ctx.normal)) : 0;
        if (gathers) share *= powerHeuristic(lightPdf, 2 * share);
        const Color lit = std::exchange(light, {}) * share;
        current.lit += lit;
        current.unshadowed += std::exchange(unshadowed, {}) * share;
        return lit;
    }
    void multiplyLight(float k) override {
        current.lit *= k;
        current.unshadowed *= k;
    }
    void lightFinished(int) override {
        total.lit += current.lit;
        total.unshadowed += current.unshadowed;
        current = {};
    }
    void traceForward(KeloContext& ctx, int) override {
        if (active)
            ctx.result.setOpaqueBlack();
        else
            showNothing(ctx);
    }

    // Black, and no part of any alpha or channel.
    static void showNothing(KeloContext& ctx) {
        ctx.result.set(Color(), Color(), Color(), Color());
        if (ctx.result.fragment) ctx.result.fragment->reset(presetTransparent);
    }

    struct Light {
        Color lit, unshadowed;
    } total;
    BSDFSampler* base = nullptr;

private:
    Light current; // of the light that is being asked
    bool active = false, gathers = false;
};

} // namespace KUtils
