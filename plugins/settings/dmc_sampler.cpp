// How far samplers may stop early.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsDMCSampler() {
    using Sampler = KeloParams::DmcSamplerParams;
    // clang-format off
    static SettingsType type("SettingsDMCSampler", 2005041201, {
        {"time_dependent", false, &Sampler::time_dependent, "displayName=(Time dependent)"_hint},
        {"adaptive_amount", 0.85f, &Sampler::adaptive_amount, "displayName=(Adaptive amount)"_hint},
        {"adaptive_threshold", 0.005f, &Sampler::adaptive_threshold, "displayName=(Adaptive threshold)"_hint},
        {"adaptive_min_samples", 8, &Sampler::adaptive_min_samples,
         "displayName=(Adaptive min samples)"_hint},
        {"subdivs_mult", 1.0f, &Sampler::subdivs_mult, "displayName=(Subdivs multiplier)"_hint},
        {"path_sampler_type", 2, &Sampler::path_sampler_type,
         "displayName=(Path sampler type); enum=(0: Legacy; 1: Latin super cube; 2: Schlick)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
