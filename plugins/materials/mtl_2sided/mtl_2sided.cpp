// A thin sheet with a material on each side, such as paper or a leaf. As far as it is translucent, the far
// side shows instead of the near one.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/channel_list.h"
#include "plugins/common/materials/wrapping.h"

#include <kelo/library.h>

using namespace KUtils;

int write2SidedForGpu(GpuText&);

namespace {

// How much the far side shows to this ray. A diffuse ray sees one side alone, which it draws by chance, where
// that changes no colour.
Color chooseSide(KeloContext& ctx, const Color& far) {
    const Color near = far.whiteComplement();
    const float farShare = far.maxComponentValue(), nearShare = near.maxComponentValue();
    if (!(ctx.rayFlags & rayGI) || !(std::abs(farShare + nearShare - 1) < 1e-6f)) return far;
    return farShare > ctx.getDMCValue() ? far / farShare : (near / nearShare).whiteComplement();
}

class Mtl2Sided
    : public WithGpuText<WithSamplers<WithParts<SamplerMaterial>, LayeredBSDF>, write2SidedForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("front", front.plugin, MaterialInterface::ID,
                  "The material for the surface on the same side as the normal");
        table.add("back", back.plugin, MaterialInterface::ID,
                  "The material for the side that is opposite the surface normal");
        table.add("translucency", translucency, Color(), "Translucency between front and back");
        table.add("translucency_tex", translucencyTex, noDefault, "Translucency texture");
        table.add("translucency_tex_mult", translucencyTexMult, 1, "Multiplier for the translucency texture");
        table.addUnbound<bool>("force_1sided", true, "Stored only: the sub-materials are always one-sided");
        channels.describe(table);
    }

    void frameBegin(KeloRenderer* renderer) override {
        SamplerMaterial::frameBegin(renderer);
        if (!back.plugin) back.plugin = front.plugin;
        front.frameBegin();
        back.frameBegin();
        channels.frameBegin();
        exclusions = queryInterface<ObjectExclusionHostInterface>(renderer->getSequenceData());
    }

    void shade(KeloContext& ctx) override {
        SamplerMaterial::shade(ctx);
        if (!ctx.isShadowRay()) channels.write(ctx);
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        LayeredBSDF* sheet = newSampler();
        if (!sheet) return nullptr;
        flags |= bsdfOneSided; // or the far side would show the light on the near one
        const bool flipped = ctx.normalFlipped;
        if (flipped) ctx.flipNormal();

        const int near = ctx.backSide, far = 1 - near;
        const Color through =
            chooseSide(ctx, evalTextureOverColor(ctx, translucencyTex, translucency, translucencyTexMult));
        sheet->setNumBSDFs(ctx, 2, 0);
        // The near side last: it says which environment and which objects the rays see. Where the far side is
        // the same material and does not show, it has nothing to add.
        BSDFSampler* const farSampler =
            through.isBlack() && front.plugin == back.plugin ? nullptr : newSide(ctx, far, flags);
        if (exclusions) exclusions->releaseExclusion(ctx);
        BSDFSampler* const nearSampler = newSide(ctx, near, flags);
        if (flipped) ctx.flipNormal();
        sheet->setBSDF(0, nearSampler, through, near);
        sheet->setBSDF(1, farSampler, getShareBeside(ctx, nearSampler, through), far);
        return sheet;
    }
    bool blocksAllLight() override { return front.blocksAllLight() && back.blocksAllLight(); }

private:
    // The back material takes the back for the front of its surface.
    BSDFSampler* newSide(KeloContext& ctx, bool isBack, int flags) const {
        if (!isBack) return front.newBSDF(ctx, flags);
        ctx.flipNormal();
        ctx.normalFlipped = 0;
        BSDFSampler* sampler = back.newBSDF(ctx, flags);
        ctx.flipNormal();
        ctx.normalFlipped = 0;
        return sampler;
    }
    std::vector<SubMaterial> getParts() const override { return {front, back}; }
    void finish(KeloContext& ctx, LayeredBSDF& sheet) override { giveBackPair(ctx, sheet); }

    SubMaterial front, back;
    Color translucency;
    TextureInterface* translucencyTex;
    float translucencyTexMult;
    ChannelList channels;
    ObjectExclusionHostInterface* exclusions = nullptr;
};

KeloPluginDesc& mtl2Sided() {
    static PluginType<Mtl2Sided> type("Mtl2Sided", 0x779347CD, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Mtl2Sided", "Material with individual front and back sides", mtl2Sided)
