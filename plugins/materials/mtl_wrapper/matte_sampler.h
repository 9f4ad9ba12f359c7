#pragma once

// The sampler that MtlWrapper gives to materials which shade with it.

#include "plugins/common/materials/wrapping.h"

namespace KUtils {

class MtlWrapper;

class MatteBSDF final : public BSDFSampler {
public:
    BRDFSampler* getBRDF(int side) override {
        if (!shown.base) return side == normalSide ? &matte : nullptr;
        return isPlain ? shown.base->getBRDF(side) : shown.getBRDF(side);
    }
    KeloVolume* getVolume(KeloContext& ctx) override {
        return shown.base ? shown.base->getVolume(ctx) : nullptr;
    }

    // The base material's sampler, with what the wrapper changes of its answers. Without a base, `matte`
    // answers.
    struct Shown : FilteringSampler {
        void traceForward(KeloContext&, int doDiffuse) override;
        const MtlWrapper* wrapper = nullptr;
    } shown;
    bool isPlain = false; // the wrapper changes nothing

    // Answers no light: a matte is shaded in full when its rays are sent.
    struct Matte : BRDFSampler {
        Color getDiffuseColor(Color& light) override {
            light = Color();
            return {};
        }
        Color getLightMult(Color& light) override { return getDiffuseColor(light); }
        Color eval(KeloContext&, const Vector&, Color& light, Color& unshadowed, float, int) override {
            light = unshadowed = Color();
            return {};
        }
        void traceForward(KeloContext&, int doDiffuse) override;
        MtlWrapper* wrapper = nullptr;
    } matte;
};

} // namespace KUtils
