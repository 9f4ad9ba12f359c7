#pragma once

// What materials are made of that shade with other materials or with several BRDFs.

#include "plugins/common/material_interfaces.h"
#include "plugins/common/materials/material.h"

#include <set>

namespace KUtils {

// Notes in the sampler who made it, so that giveBack finds the maker: by then the context may have changed.
inline BSDFSampler* takeSampler(BSDFInterface* maker, KeloContext& ctx, int flags) {
    BSDFSampler* sampler = maker ? maker->newBSDF(ctx, flags) : nullptr;
    if (sampler && !sampler->owner) sampler->owner = maker;
    return sampler;
}
inline void giveBack(KeloContext& ctx, BSDFSampler* sampler) {
    if (sampler) sampler->owner->deleteBSDF(ctx, sampler);
}

// The colour that the channel of material ids has so far; null where nobody wants that channel.
Color* findIDColor(KeloContext&);
// Gives the sampler back, but keeps its id colour out of that channel: materials add theirs when they get
// their sampler back, and the sum of two ids is none.
void giveBackWithoutID(KeloContext&, BSDFSampler*);

// A material that a parameter names, or none.
struct SubMaterial {
    void frameBegin();

    void shadeOrBlack(KeloContext& ctx) const {
        material ? material->shade(ctx) : ctx.result.setOpaqueBlack();
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) const { return takeSampler(bsdf, ctx, flags); }
    int getMaterialID(KeloContext& ctx) const { return material ? material->getMaterialID(ctx) : 0; }
    bool weighsItsRays() const { return !bsdf || bsdf->weighsItsRays(); }
    bool blocksAllLight() const { return opaque; }
    BSDFInterface* getPathBSDF() const { return pathBSDF; }

    PluginBase* plugin = nullptr;
    MaterialInterface* material = nullptr;
    BSDFInterface* bsdf = nullptr;

private:
    // The material's answers for this frame. Where materials hold the same one twice, on each of many levels,
    // to ask it each time would take for ever.
    bool opaque = false;
    BSDFInterface* pathBSDF = nullptr;
};

// A material in which a node also finds what the materials inside it offer: their displacement, and what
// fills the object.
template<class Base> class WithParts : public WithInterfaces<Base, RecursiveNewInterfaceProvider> {
public:
    using WithInterfaces<Base, RecursiveNewInterfaceProvider>::WithInterfaces;

    PluginInterface* newInterfaceRecursive(InterfaceID id) final {
        PluginInterface* found = this->newInterface(id);
        std::set<PluginBase*> asked;
        for (const SubMaterial& part : getParts())
            if (!found && asked.insert(part.plugin).second) found = findInMaterial(part.plugin, id);
        return found;
    }

protected:
    virtual std::vector<SubMaterial> getParts() const = 0;
};

// Shades with the samplers of the materials inside it, and has an id of its own.
class NumberedMaterial : public WithParts<SamplerMaterial> {
public:
    using WithParts::WithParts;

    void frameBegin(KeloRenderer*) override;
    int getMaterialID(KeloContext&) override { return materialID; }

private:
    int materialID = 0;
};

// A material that makes samplers of its own. It may also hand on those of other materials as they are.
template<class Base, class Sampler> class WithSamplers : public Base {
public:
    using Base::Base;

    void renderBegin(KeloRenderer*) override { pool.begin(); }
    void renderEnd(KeloRenderer*) override { pool.end(); }

    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) final {
        if (!sampler || sampler->owner != this) return giveBack(ctx, sampler);
        auto& own = static_cast<Sampler&>(*sampler);
        finish(ctx, own);
        pool.giveBack(&own);
    }

protected:
    Sampler* newSampler() { // null outside a render
        Sampler* sampler = pool.take();
        if (sampler) sampler->owner = this;
        return sampler;
    }
    // A sampler of its own around one of the base material; null where that has none.
    Sampler* wrap(KeloContext& ctx, BSDFSampler* base) {
        Sampler* sampler = base ? newSampler() : nullptr;
        if (sampler)
            sampler->base = base;
        else
            giveBack(ctx, base);
        return sampler;
    }
    virtual void finish(KeloContext&, Sampler&) = 0; // gives back the samplers that this one holds

private:
    SamplerPool<Sampler> pool;
};

void giveBackLayers(KeloContext&, const LayeredBSDF&);
// For a mixture of two materials in a stack, where the second one lies behind the first and must not dim all
// that the first lets pass. Returns the part of that light which passes beside the second one.
Color getShareBeside(KeloContext&, BSDFSampler* first, const Color& shareOfSecond);
// Gives back the samplers of two materials. The point keeps the first one's id.
void giveBackPair(KeloContext&, const LayeredBSDF&);

// Answers as the sampler of the base material does.
class WrappingSampler : public BRDFSampler, public BSDFSampler {
public:
    BRDFSampler* getBRDF(int side) override {
        brdf = base->getBRDF(side);
        return brdf ? this : nullptr;
    }
    KeloVolume* getVolume(KeloContext& ctx) override { return base->getVolume(ctx); }

    Color getDiffuseColor(Color& light) override { return brdf->getDiffuseColor(light); }
    Vector getDiffuseNormal(KeloContext& ctx) override { return brdf->getDiffuseNormal(ctx); }
    Color getLightMult(Color& light) override { return brdf->getLightMult(light); }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        return brdf->eval(ctx, L, light, unshadowed, lightPdf, flags);
    }
    void multiplyLight(float k) override { brdf->multiplyLight(k); }
    void lightFinished(int addToChannels) override { brdf->lightFinished(addToChannels); }
    int getUseIrradianceMap() override { return brdf->getUseIrradianceMap(); }
    void traceForward(KeloContext& ctx, int doDiffuse) override { brdf->traceForward(ctx, doDiffuse); }
    bool drawsRay() override { return brdf->drawsRay(); }
    KeloContext* drawRay(KeloContext& ctx) override { return brdf->drawRay(ctx); }
    int getNumSamples(KeloContext& ctx, int flags) override { return brdf->getNumSamples(ctx, flags); }
    Color getTransparency(KeloContext& ctx) override { return brdf->getTransparency(ctx); }
    Color getColor(KeloContext& ctx, const Color& traced) override { return brdf->getColor(ctx, traced); }
    Color getAlpha(KeloContext& ctx, const Color& traced) override { return brdf->getAlpha(ctx, traced); }
    KeloContext* getNewContext(KeloContext& ctx, int& sequenceID, int kind) override {
        return brdf->getNewContext(ctx, sequenceID, kind);
    }
    float setupContext(KeloContext& ctx, KeloContext& child, float u, int flags) override {
        return brdf->setupContext(ctx, child, u, flags);
    }
    const RenderChannelsInfo* getRenderChannels() override { return brdf->getRenderChannels(); }
    int getNumSubBRDFs() override { return brdf->getNumSubBRDFs(); }
    BRDFSampler* getSubBRDF(int i, float& weight) override { return brdf->getSubBRDF(i, weight); }
    Color getSelfIllumination(KeloContext& ctx) override { return brdf->getSelfIllumination(ctx); }

    BSDFSampler* base = nullptr;

private:
    BRDFSampler* brdf = nullptr; // of the side that was asked for last
};

// Shows the base material's colour times a factor.
class FilteringSampler : public WrappingSampler {
public:
    Color getDiffuseColor(Color& light) override { return WrappingSampler::getDiffuseColor(light) * factor; }
    Color getLightMult(Color& light) override { return WrappingSampler::getLightMult(light) * factor; }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        return WrappingSampler::eval(ctx, L, light, unshadowed, lightPdf, flags) * factor;
    }
    void traceForward(KeloContext&, int doDiffuse) override;
    KeloContext* drawRay(KeloContext&) override;
    Color getSelfIllumination(KeloContext& ctx) override {
        return WrappingSampler::getSelfIllumination(ctx) * factor;
    }

    Color factor = Color::white();
};

// BRDFs one behind the other, the first nearest the ray.
class BRDFStack {
public:
    void describe(Parameters&);
    void frameBegin();

    void fill(KeloContext&, LayeredBSDF&, int flags) const;
    bool isEmpty() const { return layers.empty(); }
    // Returns the layer that can answer for the whole stack; null where no single layer can.
    BSDFInterface* getOnlyLayer() const { return layers.size() == 1 && doubleSided ? layers[0] : nullptr; }
    bool blocksAllLight() const;
    bool weighsItsRays() const;
    const KeloPluginList& getPlugins() const { return plugins; }

private:
    KeloPluginList plugins;
    bool doubleSided = true;
    std::vector<BSDFInterface*> layers; // a layer that is null lets all light pass
};

} // namespace KUtils
