// How early samplers may stop because further samples would change little.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsDMCSampler : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Sampler = KeloParams::DmcSamplerParams;
        table.add("time_dependent", &Sampler::time_dependent, false,
                  "true to give each frame noise of its own", "displayName=(Time dependent)"_hint);
        // Works together with the next two parameters, which say when samples agree and how many
        // there must be before that is asked. At 0 nothing ends early, and neither of them
        // matters.
        table.add("adaptive_amount", &Sampler::adaptive_amount, 0.85f,
                  "How early light samples may end once they agree: 0 never, 1 as soon as there are "
                  "adaptive_min_samples",
                  "displayName=(Adaptive amount)"_hint);
        // A smaller value asks for closer agreement and so takes more samples before a sampler may
        // stop.
        table.add("adaptive_threshold", &Sampler::adaptive_threshold, 0.005f,
                  "How far the mean of light samples may still be off when they end early",
                  "displayName=(Adaptive threshold)"_hint);
        // The lower limit even at adaptive_amount 1: by default no early end comes before 8
        // samples.
        table.add("adaptive_min_samples", &Sampler::adaptive_min_samples, 8,
                  "How many light samples are taken before they may end early",
                  "displayName=(Adaptive min samples)"_hint);
        // Acts on subdivs, not on the number of rays, so its effect is squared: 2 turns GI subdivs
        // of 8 into 16, and thus 64 rays into 256.
        table.add("subdivs_mult", &Sampler::subdivs_mult, 1.0f,
                  "Multiplies the subdivs of lights, glossy layers and GI",
                  "displayName=(Subdivs multiplier)"_hint);
        table.add("path_sampler_type", &Sampler::path_sampler_type, 2,
                  "Stored only: the kind of random numbers",
                  "displayName=(Path sampler type); enum=(0: Legacy; 1: Latin super cube; 2: Schlick)"_hint);
    }
};

KeloPluginDesc& settingsDMCSampler() {
    static SettingsType<SettingsDMCSampler> type("SettingsDMCSampler", 2005041201);
    return type;
}

} // namespace KUtils
