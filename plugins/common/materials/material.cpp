#include "plugins/common/materials/material.h"

namespace KUtils {

float getWorkflowGamma(const KeloContext& ctx) {
    const auto& mapping = ctx.renderer->getSequenceData()->colorMapping;
    return mapping.linearWorkflow ? mapping.gamma : 1;
}

void ColorGuard::check(KeloContext& ctx, const Plugin& material, bool allowNegative) {
    const Color shaded = ctx.result.color;
    Color& color = ctx.result.color;
    bool valid = true;
    for (int i = 0; i < 3; i++)
        if (!std::isfinite(color[i]) || (color[i] < 0 && !allowNegative)) {
            color[i] = 0;
            valid = false;
        }
    if (valid || reported.exchange(true)) return;
    if (ProgressCallback* progress = ctx.renderer->getSequenceData()->progress)
        progress->WarningMsg("Material \"%s\" produced overbright or invalid color (rgb=%f %f %f).\n",
                             material.getName() ? material.getName() : "", shaded.r, shaded.g, shaded.b);
}

} // namespace KUtils
