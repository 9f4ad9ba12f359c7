// Two plug-ins for the box around an object: a mapping that turns this box into the unit cube, and a material
// that passes a given box on to other plug-ins.

#include "plugins/texmax/object_box.h"

#include "plugins/common/materials/material.h"
#include "plugins/common/textures/uvwgen_base.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

class UVWGenObjectBBox : public UVWGenBase {
public:
    using UVWGenBase::UVWGenBase;

private:
    Transform getLocalUVWTransform(KeloContext& ctx, bool&) override {
        const Transform toObject{getObjectSteps(ctx), getObjectPoint(ctx, ctx.refPoint)};
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        if (!surface) return toObject;

        const StaticBox box = surface->getBounds(ctx);
        Transform toCube;
        for (int i = 0; i < 3; i++) {
            const float extent = box.max[i] - box.min[i];
            if (!(std::abs(extent) >= 1e-12f)) continue; // a flat object is at 0 along this axis
            toCube.m.f[i][i] = 1 / extent;
            toCube.offs[i] = -box.min[i] / extent;
        }
        return toCube * toObject;
    }
};

class MtlObjBBox : public KeloMaterial {
public:
    using KeloMaterial::KeloMaterial;
    ~MtlObjBBox() override { dropCache(); }

    void describe(Parameters& table) {
        table.add("base_mtl", base, MaterialInterface::ID, "Base material");
        table.add("bbox_min", box.min, Vector(0, 0, 0), "Min. coordinates for object bounding box");
        table.add("bbox_max", box.max, Vector(0, 0, 0), "Max. coordinates for object bounding box");
    }

    // The first of these materials adds the cache to the renderer, and all others use it too.
    void renderBegin(KeloRenderer* renderer) override {
        dropCache();
        if (queryInterface<MtlObjBBoxCache>(renderer)) return;
        ownCache = std::make_unique<MtlObjBBoxCache>();
        ownCache->begin(renderer->getSequenceData()->numThreads);
        renderer->addInterface(ownCache.get(), 0);
        cacheHolder = renderer;
    }
    void renderEnd(KeloRenderer*) override { dropCache(); }

    void frameBegin(KeloRenderer* renderer) override {
        KeloMaterial::frameBegin(renderer);
        material = queryInterface<MaterialInterface>(base);
        bsdf = queryInterface<BSDFInterface>(base);
        if (ownCache) ownCache->clear();
    }

    void shade(KeloContext& ctx) override {
        if (!material) return ctx.result.setOpaqueBlack();
        tellBox(ctx);
        material->shade(ctx);
    }
    bool blocksAllLight() override { return !material || material->blocksAllLight(); }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        if (!bsdf) return nullptr;
        tellBox(ctx);
        return bsdf->newBSDF(ctx, flags);
    }
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override {
        if (bsdf) bsdf->deleteBSDF(ctx, sampler);
    }

private:
    void tellBox(KeloContext& ctx) const {
        if (auto* cache = queryInterface<MtlObjBBoxCache>(ctx.renderer)) cache->store(ctx, box);
    }
    void dropCache() {
        if (ownCache) cacheHolder->removeInterface(ownCache.get());
        ownCache.reset();
    }

    PluginBase* base;
    ObjectBox box;
    MaterialInterface* material = nullptr;
    BSDFInterface* bsdf = nullptr;
    std::unique_ptr<MtlObjBBoxCache> ownCache;
    KeloRenderer* cacheHolder = nullptr;
};

} // namespace

KeloPluginDesc& uvwGenObjectBBox() {
    static PluginType<UVWGenObjectBBox> type("UVWGenObjectBBox", 2007110302, {});
    return type;
}

KeloPluginDesc& mtlObjBBox() {
    static PluginType<MtlObjBBox> type("MtlObjBBox", 2007110301, {});
    return type;
}
