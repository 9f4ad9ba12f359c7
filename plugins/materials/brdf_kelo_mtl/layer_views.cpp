// Single layers of the standard material, for engines that follow one by chance: none here asks for them.

#include "plugins/common/materials/diffuse_rays.h"
#include "plugins/materials/brdf_kelo_mtl/sampler.h"

namespace KUtils {

// Three samplers over one DRR_BRDF, which owns them and which they refer back to, so they must not
// outlive it. They hold hardly any state of their own and read weights, normals and material from
// it at each call.
struct LayerViews {
    explicit LayerViews(DRR_BRDF& all) : reflection(all), refraction(all), diffuse(all) {}

    struct View : BRDFSampler {
        explicit View(DRR_BRDF& all) : all(all) {}
        void traceForward(KeloContext& ctx, int doDiffuse) override {
            BRDFSampler::traceForward(ctx, doDiffuse);
        }
        DRR_BRDF& all;
    };

    // A reflecting or refracting layer: what it does not take of the light goes to the layers below.
    struct Traced : View {
        Traced(DRR_BRDF& all, const Color& weight) : View(all), weight(weight) {}
        // A traced layer has no diffuse colour, but it must still dim the light for the layers
        // asked after it.
        Color getDiffuseColor(Color& light) override {
            light *= weight.whiteComplement();
            return {};
        }
        Color getLightMult(Color& light) override {
            const Color answer = light * weight;
            light *= weight.whiteComplement();
            return answer;
        }
        // The answer is taken from the light before it is dimmed: with light 1 and weight 0.25 it
        // starts from 0.25, and 0.75 goes on. The dimming happens even when the flags rule out a
        // highlight, as the layer covers those below all the same.
        Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                   int flags) override {
            Color answer;
            if (flags & evalSpecularLight && !(ctx.rayFlags & rayNoSpecular))
                answer = light * weight * evalLight(ctx, L, lightPdf);
            light *= weight.whiteComplement();
            unshadowed *= weight.whiteComplement();
            return answer;
        }
        Color getTransparency(KeloContext&) override { return weight.whiteComplement(); }
        virtual float evalLight(KeloContext&, const Vector& L, float lightPdf) const = 0;
        // A reference, so that a new result of weigh() shows here without the views being built
        // again.
        const Color& weight;
    };

    struct Reflection : Traced {
        explicit Reflection(DRR_BRDF& all) : Traced(all, all.reflectWeight) {}
        float evalLight(KeloContext& ctx, const Vector& L, float lightPdf) const override {
            return all.evalHilight(ctx, L, lightPdf);
        }
        int getNumSamples(KeloContext&, int) override { return all.material->reflectSubdivs; }
        KeloContext* getNewContext(KeloContext& ctx, int& sequenceID, int kind) override {
            if (kind == noRays || !all.tracesReflectionFrom(ctx)) return nullptr;
            sequenceID = int(DRR_BRDF::reflectionSequence);
            return all.spawnReflection(ctx, rayEnvironment);
        }
        float setupContext(KeloContext& ctx, KeloContext& child, float u, int) override {
            Color tint;
            return all.aimReflection(ctx, child, u, tint);
        }
    };

    struct Refraction : Traced {
        explicit Refraction(DRR_BRDF& all) : Traced(all, all.refractWeight) {}
        float evalLight(KeloContext& ctx, const Vector& L, float lightPdf) const override {
            return all.evalRefractedLight(ctx, L, lightPdf);
        }
        int getNumSamples(KeloContext&, int) override { return all.material->refractSubdivs; }
        KeloContext* getNewContext(KeloContext& ctx, int& sequenceID, int kind) override {
            // With refractDepth 5, depths 0 to 4 count as bending. From there on a ray is still
            // spawned, but without dispersion, and none at all if the exit colour is on.
            const bool bends = ctx.depth < all.refractDepth;
            if (kind == noRays || !all.tracesRefractionFrom(ctx) ||
                (!bends && all.material->refractExitColorOn))
                return nullptr;
            const bool disperses = bends && all.material->dispersionOn;
            sequenceID = int(disperses ? DRR_BRDF::dispersionSequence : DRR_BRDF::refractionSequence);
            return all.spawnRefraction(ctx, rayEnvironment, disperses ? weight : getShareOfRest());
        }
        // A return of 0 means that no direction was found, and the child's weights are then left
        // alone. Otherwise the tint goes into weight and pathWeight alike, to keep the two in
        // step.
        float setupContext(KeloContext& ctx, KeloContext& child, float u, int) override {
            Color tint = Color::white();
            if (!all.aimRefraction(ctx, child, u, tint)) return 0;
            child.weight *= tint;
            child.pathWeight *= tint;
            return 1;
        }
        // The refraction's share of the light that the reflection leaves.
        Color getShareOfRest() const {
            // Works per channel: a refraction of 0.3 beside a reflection of 0.4 gives
            // 0.3/(1-0.4)=0.5. Without traced reflections the weight stays undivided, and where
            // reflection leaves almost nothing the share is 0 instead of a division by zero.
            Color share = weight;
            if (!all.material->reflectTrace) return share;
            for (int i = 0; i < 3; i++) {
                const float rest = 1 - all.reflectWeight[i];
                share[i] = rest > 1e-6f ? share[i] / rest : 0;
            }
            return share;
        }
    };

    struct Diffuse : View {
        using View::View;
        // The bottom layer takes all the light that is left: std::exchange hands over the old
        // value and empties light in one step.
        Color getDiffuseColor(Color& light) override { return all.point->diffuse * std::exchange(light, {}); }
        Color getLightMult(Color& light) override { return getDiffuseColor(light); }
        Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                   int flags) override {
            unshadowed = Color();
            // getDiffuseColor runs even without evalDiffuseLight, so the light is used up in both
            // cases and only the answer is scaled by 0.
            return getDiffuseColor(light) * (flags & evalDiffuseLight ? all.evalDiffuse(L, lightPdf) : 0);
        }
        int getNumSamples(KeloContext& ctx, int) override {
            return ctx.renderer->getSequenceData()->diffuseSamples;
        }
        KeloContext* getNewContext(KeloContext& ctx, int&, int kind) override {
            if (kind != diffuseRaysToo) return nullptr;
            // Prepares the sampler that setupContext draws from, so this call must come before it
            // for the same surface point.
            rays.init(all.normal, all.point->diffuse, all.geomNormal);
            return ctx.newSpawnContext(all.point->diffuse, spawnDiffuse, all.normal);
        }
        float setupContext(KeloContext& ctx, KeloContext& child, float u, int) override {
            return rays.sampleDirection(ctx, child, u);
        }
        DiffuseReflectionSampler rays;
    };

    Reflection reflection;
    Refraction refraction;
    Diffuse diffuse;
};

// Both are defined here because destroying the unique_ptr in views needs the complete LayerViews.
DRR_BRDF::DRR_BRDF() = default;
DRR_BRDF::~DRR_BRDF() = default;

// weigh() comes first, as the views read its results. They are built at the first call and reused
// afterwards; the caller gets a pointer it does not own. Indices 0, 1 and 2 give reflection,
// refraction and diffuse, others nullptr, and weight is 0 in each case.
BRDFSampler* DRR_BRDF::getSubBRDF(int i, float& weight) {
    weigh();
    weight = 0;
    if (!views) views = std::make_unique<LayerViews>(*this);
    BRDFSampler* const layers[] = {&views->reflection, &views->refraction, &views->diffuse};
    return i >= 0 && i < 3 ? layers[i] : nullptr;
}

} // namespace KUtils
