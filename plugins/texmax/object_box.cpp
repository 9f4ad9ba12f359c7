// Two plug-ins for the box around an object: a mapping that turns this box into the unit cube, and a material
// that passes a given box on to other plug-ins.

#include "plugins/texmax/object_box.h"

#include "plugins/common/materials/wrapping.h"
#include "plugins/common/textures/uvwgen_base.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Chains two steps: from the shaded point to object space, then from the object's bounds to 0 to 1
// on each axis. With bounds from 2 to 6, the scale is 1/4 and the offset -2/4, so 3 lands at 0.25.
class UVWGenObjectBBox : public UVWGenBase {
public:
    using UVWGenBase::UVWGenBase;

private:
    Transform getLocalUVWTransform(KeloContext& ctx, bool&) override {
        const Transform toObject{getObjectSteps(ctx), getObjectPoint(ctx, ctx.refPoint)};
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        // Without bounds there is nothing to scale by, so plain object coordinates are the result.
        if (!surface) return toObject;

        const StaticBox box = surface->getBounds(ctx);
        Transform toCube;
        for (int i = 0; i < 3; i++) {
            const float extent = box.max[i] - box.min[i];
            // Written as a negation so that a NaN extent is skipped too, and not only one near 0.
            if (!(std::abs(extent) >= 1e-12f)) continue; // a flat object is at 0 along this axis
            toCube.m.f[i][i] = 1 / extent;
            toCube.offs[i] = -box.min[i] / extent;
        }
        return toCube * toObject;
    }
};

// Shades as its base material does, but first stores its box for the point, so that plug-ins below
// can read it. One material owns the cache; in the others ownCache stays empty.
class MtlObjBBox : public WithParts<KeloMaterial> {
public:
    using WithParts::WithParts;
    // The renderer holds a bare pointer to the cache, so it must be taken back even if renderEnd
    // never came.
    ~MtlObjBBox() override { dropCache(); }

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, MaterialInterface::ID, "Base material");
        table.add("bbox_min", box.min, Vector(0, 0, 0),
                  "Stored only: min. coordinates for object bounding box");
        table.add("bbox_max", box.max, Vector(0, 0, 0),
                  "Stored only: max. coordinates for object bounding box");
    }

    // The first of these materials adds the cache to the renderer, and all others use it too.
    void renderBegin(KeloRenderer* renderer) override {
        // Has to precede the query. A cache of its own left from an earlier render would answer
        // it, and would keep the old thread count.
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
        base.frameBegin();
        // Only the owner clears, so the shared cache is emptied by one material per frame.
        if (ownCache) ownCache->clear();
    }

    void shade(KeloContext& ctx) override {
        tellBox(ctx);
        base.shadeOrBlack(ctx);
    }
    bool blocksAllLight() override { return !base.material || base.blocksAllLight(); }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        tellBox(ctx);
        return base.newBSDF(ctx, flags);
    }
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override { giveBack(ctx, sampler); }

private:
    std::vector<SubMaterial> getParts() const override { return {base}; }

    void tellBox(KeloContext& ctx) const {
        // Asks the renderer and not ownCache, since another material may own the cache. Without a
        // base, nothing is stored.
        auto* cache = base.plugin ? queryInterface<MtlObjBBoxCache>(ctx.renderer) : nullptr;
        if (cache) cache->store(ctx, box);
    }
    // Takes the cache from the renderer before freeing it. A second call finds ownCache empty and
    // does nothing.
    void dropCache() {
        if (ownCache) cacheHolder->removeInterface(ownCache.get());
        ownCache.reset();
    }

    SubMaterial base;
    ObjectBox box;
    std::unique_ptr<MtlObjBBoxCache> ownCache;
    // Set together with ownCache, and read only while that exists.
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
