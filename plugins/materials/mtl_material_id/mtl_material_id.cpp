// Another material, with a number and a colour by which render channels tell it from the rest.

#include "plugins/common/materials/wrapping.h"
#include "sdk/params/parameter.h"

#include <kelo/fragment.h>
#include <kelo/gpu_source.h>
#include <kelo/library.h>

using namespace KUtils;

namespace {

void writeMaterialIDColor(KeloContext& ctx, TextureInterface* texture) {
    // Shadow rays and contexts without a fragment have no channel to write to. A missing texture
    // still writes a value, the default colour.
    if (!ctx.result.fragment || ctx.isShadowRay()) return;
    const Color color = texture ? texture->getTexColor(ctx).color : Color();
    ctx.result.fragment->setValue(channelMaterialID, &color);
}

struct MaterialIDBSDF : WrappingSampler {
    void traceForward(KeloContext& ctx, int doDiffuse) override {
        // The wrapped sampler goes first: it may write an ID colour of its own, as when the base
        // is another MtlMaterialID, and the outer material's colour has to be the last one
        // written.
        WrappingSampler::traceForward(ctx, doDiffuse);
        writeMaterialIDColor(ctx, idColor);
    }
    TextureInterface* idColor = nullptr;
};

class MtlMaterialID : public WithSamplers<WithParts<KeloMaterial>, MaterialIDBSDF> {
public:
    using WithSamplers::WithSamplers;

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, MaterialInterface::ID, "The base material");
        table.add("material_id_color", idColor, AColor(0, 0, 0, 1), "The material id color");
        table.add("material_id_number", idNumber, 0,
                  "The id by which lens effects and textures know the material");
    }

    // The GPU engines see the base material in place of this one.
    PluginInterface* newInterface(InterfaceID id) override {
        // Reads the parameter list, not the base field, which serves the shading calls. A request
        // for any other interface, or one made while base_mtl is absent, is answered by this
        // material itself.
        KeloPluginParameter* given = id == RTMtlInterface::ID ? paramList.getParam("base_mtl") : nullptr;
        return given ? queryInterface(given->getObject(0, 0), id) : WithSamplers::newInterface(id);
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloMaterial::frameBegin(renderer);
        base.frameBegin();
    }

    void shade(KeloContext& ctx) override {
        if (base.material) base.material->shade(ctx);
        // The base has just shaded and may have left its own ID colour. That is cleared before
        // this material's colour is written, so the two cannot mix.
        if (Color* ofBase = findIDColor(ctx)) ofBase->makeZero();
        writeMaterialIDColor(ctx, idColor);
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        MaterialIDBSDF* sampler = wrap(ctx, base.newBSDF(ctx, flags));
        // traceForward runs in the sampler and cannot see the material, so each new sampler is
        // given the texture. The wrapper may be null.
        if (sampler) sampler->idColor = idColor;
        return sampler;
    }
    // Hides the number of the base material, which is not asked.
    int getMaterialID(KeloContext&) override { return idNumber; }
    bool blocksAllLight() override { return base.blocksAllLight(); }

private:
    std::vector<SubMaterial> getParts() const override { return {base}; }
    // The wrapped sampler was made by the base material, so that is the one handed back here.
    void finish(KeloContext& ctx, MaterialIDBSDF& sampler) override { giveBackWithoutID(ctx, sampler.base); }

    SubMaterial base;
    TextureInterface* idColor;
    int idNumber;
};

KeloPluginDesc& mtlMaterialID() {
    static PluginType<MtlMaterialID> type("MtlMaterialID", 0x77B41398, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlMaterialID", "Material with material id information", mtlMaterialID)
