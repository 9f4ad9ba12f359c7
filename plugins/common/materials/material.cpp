#include "plugins/common/materials/material.h"

#include "sdk/params/parameter.h"

#include <cstring>

namespace KUtils {

Vector getMappedFootprint(const KeloContext& ctx, const Matrix& toUVW) {
    const Vector x = toUVW * ctx.dPdx, y = toUVW * ctx.dPdy;
    Vector size;
    for (int i = 0; i < 3; i++) size[i] = std::max({0.0f, x[i], y[i]}) - std::min({0.0f, x[i], y[i]});
    return size;
}

UVWGenInterface* getUVWGen(PluginBase* object) {
    PluginInterface* found = queryInterface(object, UVWGenInterface::ID);
    const char* name = found ? found->getInterfaceName() : nullptr;
    return name && !std::strcmp(name, "EXT_UVWGEN") ? static_cast<UVWGenInterface*>(found) : nullptr;
}

bool isRealTexture(PluginInterface* texture) {
    PluginBase* owner = texture ? texture->getPlugin() : nullptr;
    return texture && !queryInterface<KeloSettableParamInterface>(owner) &&
           !queryInterface<MyInterpolatingInterface>(owner);
}

float getWorkflowGamma(const KeloContext& ctx) {
    const auto& mapping = ctx.renderer->getSequenceData()->colorMapping;
    return mapping.linearWorkflow ? mapping.gamma : 1;
}

void ColorGuard::check(KeloContext& ctx, const Plugin& material, bool allowNegative) {
    const Color shaded = ctx.result.color;
    Color& color = ctx.result.color;
    bool valid = true;
    for (int i = 0; i < 3; i++)
        if (!std::isfinite(color[i]) || (color[i] < 0 && !allowNegative)) color[i] = 0, valid = false;
    if (valid || reported.exchange(true)) return;
    if (ProgressCallback* progress = ctx.renderer->getSequenceData()->progress)
        progress->WarningMsg("Material \"%s\" produced overbright or invalid color (rgb=%f %f %f).\n",
                             material.getName() ? material.getName() : "", shaded.r, shaded.g, shaded.b);
}

} // namespace KUtils
