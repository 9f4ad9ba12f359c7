// Two colours, blended by how the surface stands to a direction or by its distance from the camera. The
// library in plugins/textures/tex_falloff has a texture with the same id: a render uses the one that was
// loaded first.

#include "plugins/common/textures/falloff.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

float getReflectance(float cosine, float ior) {
    const float g = std::sqrt(std::max(ior * ior + cosine * cosine - 1, 0.0f));
    if (g + cosine == 0) return 0;
    const float a = (g - cosine) / (g + cosine),
                b = (cosine * (g + cosine) - 1) / (cosine * (g - cosine) + 1);
    return std::isfinite(b) ? a * a * (1 + b * b) / 2 : 1;
}

class TexFalloff : public FalloffTexture {
public:
    using FalloffTexture::FalloffTexture;

    void describe(Parameters& table) {
        FalloffTexture::describe(table, "Type (0 - towards/away, 1 - perpendicular/parallel, 2 - Fresnel, 3 "
                                        "- shadow/light, 4 - distance blend)");
    }

private:
    float getFalloff(KeloContext& ctx) const override {
        if (falloff.type == falloffFresnel)
            return getReflectance(std::abs(dot(falloff.getDirection(ctx), ctx.normal)), falloff.fresnelIor);
        return falloff.type == falloffAngle ? 0 : falloff.getAmount(ctx);
    }
};

} // namespace

KeloPluginDesc& texFalloff() {
    static PluginType<TexFalloff> type("TexFalloff", 2007110201, {TextureInterface::ID});
    return type;
}
