// One material on the front of a face and another on its back, which know nothing of each other.

#include "plugins/common/gpu/gpu_materials.h"
#include "plugins/common/materials/wrapping.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The GPU engines show one side on both.
int writeOneSideForGpu(GpuText& gpu) {
    PluginBase* front = gpu.get<PluginBase*>("front");
    PluginBase* back = gpu.plugin.paramList.getBound<PluginBase*>("back");
    if (!front || !back) gpu.tell("shows on both sides");
    if (!front || front == back) gpu.know({"back"});
    // The front wins wherever there is one; the back is shown only in its absence.
    return askMaterial(gpu, front ? front : back);
}

// Chooses one of the two materials for each shading point and passes its sampler on unchanged, so
// the two never mix. What holds for the whole material, such as blocking light, must therefore
// hold for both parts.
class MtlSkp2Sided : public WithGpuText<NumberedMaterial, writeOneSideForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("front", front.plugin, MaterialInterface::ID,
                  "the material for the surface on the same side as the normal");
        table.add("back", back.plugin, MaterialInterface::ID,
                  "the material for the side that is opposite the surface normal");
        table.add("force_1sided", forceOneSided, false, "1 to make the sub-materials one-sided");
    }

    void frameBegin(KeloRenderer* renderer) override {
        NumberedMaterial::frameBegin(renderer);
        // Both are prepared, as either can be met in the frame.
        front.frameBegin();
        back.frameBegin();
    }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        // Adds to the caller's flags and never takes the one-sided flag away when the switch is
        // off.
        if (forceOneSided) flags |= bsdfOneSided;
        const bool flipped = ctx.normalFlipped;
        // The chosen material gets the normal as it was before it was flipped, and the second call
        // below restores the context. It runs for a null sampler too, so the caller finds the
        // normal as it left it.
        if (flipped) ctx.flipNormal();
        BSDFSampler* sampler = (ctx.backSide ? back : front).newBSDF(ctx, flags);
        if (flipped) ctx.flipNormal();
        return sampler;
    }
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override { giveBack(ctx, sampler); }
    // A ray may meet either side, so one translucent part is enough to let light through.
    bool blocksAllLight() override { return front.blocksAllLight() && back.blocksAllLight(); }
    BSDFInterface* getPathBSDF() override {
        // Both parts must be able to take part, yet neither is returned itself: the side is known
        // only at the shading point, where newBSDF chooses.
        return !forceOneSided && front.getPathBSDF() && back.getPathBSDF() ? this : nullptr;
    }

private:
    std::vector<SubMaterial> getParts() const override { return {front, back}; }

    SubMaterial front, back;
    bool forceOneSided;
};

KeloPluginDesc& mtlSkp2Sided() {
    static PluginType<MtlSkp2Sided> type("MtlSkp2Sided", 0x7793703F, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlSkp2Sided",
                    "Material with completely independent front and back sides - similar to how DizuruZe "
                    "treats 2-sided materials",
                    mtlSkp2Sided)
