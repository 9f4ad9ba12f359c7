#pragma once

// Surfaces that are shaded as if they were not flat: by a height texture, or by a texture of normals.

#include "plugins/common/materials/wrapping.h"

#include <optional>

namespace KUtils {

// The bumped normal of one shading point, and how far the point itself moves.
struct Bump {
    Vector normal;
    Vector offset;
    Vector geomNormal; // of the context when this was computed; the context may flip it later
};

// The context has the bumped normal and point while this lives.
class BumpScope {
public:
    BumpScope(KeloContext& ctx, const std::optional<Bump>& bump) : normal(ctx.normal), point(ctx.hitPoint) {
        if (!bump) return;
        ctx.normal = dot(ctx.geomNormal, bump->geomNormal) < 0 ? -bump->normal : bump->normal;
        ctx.hitPoint = ctx.hitPoint + bump->offset;
    }

private:
    Temporarily<Vector> normal;
    Temporarily<TracePoint> point;
};

// The normal, turned about the bump vector and of the same length.
Vector turnNormal(const Vector& normal, const Vector& bumpVector);

enum BumpMapType : int {
    bumpFromHeight,
    normalInTangentSpace,
    normalInObjectSpace,
    normalInCameraSpace,
    normalInWorldSpace,
    bumpFromGradient,
    normalExplicit,
};

struct BumpSettings {
    // Each of these adds its row to a material's table. The materials have them in orders of their own.
    void describeAmount(Parameters&);
    void describeAmountTexture(Parameters&);
    void describeShadows(Parameters&);
    void describeDeltaScale(Parameters&);
    void describeMapType(Parameters&); // and the rows that follow it everywhere

    void frameBegin() { uvwGen = getUVWGen(normalUVWGen); }
    void setTexture(PluginBase*); // a colour or a float texture
    bool hasTexture() const { return colorTex || floatTex; }
    std::optional<Bump> computeBump(KeloContext&) const; // none: the point stays as it is

    float amount = 1, deltaScale = 1;
    int mapType = bumpFromHeight;
    bool bumpShadows = false, mayaCompatible = false, computeForShadows = true;
    TextureInterface* colorTex = nullptr;
    TextureFloatInterface *floatTex = nullptr, *amountTex = nullptr;
    PluginBase* normalUVWGen = nullptr;

private:
    Bump bumpByHeight(KeloContext&, float scale) const;
    Vector getChange(KeloContext&, const Vector& front) const;
    Vector getTangentChange(KeloContext&, const Vector& mapped, const Vector& front) const;

    UVWGenInterface* uvwGen = nullptr;
};

// Puts the context's normal into its render channel, in the place of what a layer has written there.
void replaceBumpNormal(KeloContext&);

// A sampler that answers at a bumped point. Its layers got the bumped normal when they were made; the core,
// which runs between them, finds it in the context.
template<class Sampler> class Bumped : public Sampler {
public:
    Vector getDiffuseNormal(KeloContext& ctx) override {
        const BumpScope scope(ctx, bump);
        return Sampler::getDiffuseNormal(ctx);
    }
    void traceForward(KeloContext& ctx, int doDiffuse) override {
        const BumpScope scope(ctx, bump);
        Sampler::traceForward(ctx, doDiffuse);
        if (bump) replaceBumpNormal(ctx);
    }

    KeloContext* drawRay(KeloContext& ctx) override {
        const BumpScope scope(ctx, bump);
        return Sampler::drawRay(ctx);
    }

    std::optional<Bump> bump;
};

using BumpBRDFSampler = Bumped<WrappingSampler>;

// Wraps a base material and changes the normal that it shades with.
class BumpingMaterial : public WithSamplers<WithParts<SamplerMaterial>, BumpBRDFSampler> {
public:
    using WithSamplers::WithSamplers;

    void frameBegin(KeloRenderer*) override;
    bool weighsItsRays() override { return base.weighsItsRays(); }
    bool blocksAllLight() override { return !base.material || base.blocksAllLight(); }
    BSDFInterface* getPathBSDF() override { return base.getPathBSDF() ? this : nullptr; }

protected:
    BSDFSampler* newBumpedSampler(KeloContext&, int flags, const std::optional<Bump>&);
    std::vector<SubMaterial> getParts() const override { return {base}; }
    void finish(KeloContext& ctx, BumpBRDFSampler& sampler) override { giveBack(ctx, sampler.base); }

    SubMaterial base;
};

} // namespace KUtils
