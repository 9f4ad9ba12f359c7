#pragma once

// Another material, with a say in what it means to indirect light, alpha and render channels. As a matte it
// shows the background instead, with the shadows and reflections that fall on it: the ground of a photograph
// that objects are to stand on.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/channel_list.h"
#include "plugins/common/materials/wrapping.h"
#include "plugins/materials/mtl_wrapper/matte_fragment.h"
#include "plugins/materials/mtl_wrapper/matte_sampler.h"

namespace KUtils {

int writeWrapperForGpu(GpuText&);

enum MatteRays : int { matteForCamera, matteForAll, matteProjected };

// What the core is told about a surface.
using WrapperParams =
    WithInterfaces<KeloSurfaceProperties, DefaultKeloSurfaceProperties, DefaultKeloSurfaceProperties2>;

class MtlWrapper : public WithGpuText<WithSamplers<WithParts<KeloMaterial>, MatteBSDF>, writeWrapperForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters&);
    void renderBegin(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;

    void shade(KeloContext&) override;
    BSDFSampler* newBSDF(KeloContext&, int flags) override;
    int getMaterialID(KeloContext& ctx) override { return base.getMaterialID(ctx); }
    bool blocksAllLight() override { return !hidesFromMattes() && (!base.material || base.blocksAllLight()); }

private:
    friend class MatteBSDF;

    std::vector<SubMaterial> getParts() const override { return {base}; }
    void finish(KeloContext&, MatteBSDF&) override;

    bool isMatteFor(const KeloContext&) const;
    bool hidesFromMattes() const { return surface.matteSurface && surface.noGIOnOtherMattes; }
    bool isHiddenFrom(const KeloContext&) const;
    void applyAlphaContribution(KeloContext&) const;

    void shadeHiddenOrMatte(KeloContext&);
    void shadeMatte(KeloContext&);
    Color getBackground(KeloContext&) const;
    Color catchReflections(KeloContext&); // answers how much of the background the reflections leave
    void traceMayaReflection(KeloContext&, float alpha) const;
    Color getGroundColor(KeloContext&) const;
    Color catchShadows(KeloContext&) const; // answers how much of the light the shadows leave

    SubMaterial base;
    WrapperParams surface;
    int matteForSecondaryRays;
    bool mayaBackgroundShaderCompatibility;
    TextureFloatInterface *alphaContributionTex, *shadowBrightnessTex;
    TextureInterface* reflectionFilterTex;
    int traceDepth;
    ChannelList channels;
    SamplerPool<MatteFragment> fragments;
};

} // namespace KUtils
