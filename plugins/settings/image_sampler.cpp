// How many samples a pixel gets, and by what they are refined.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsImageSampler : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        enum { fixed, adaptiveDMC, adaptiveSubdivision };
        KeloParams::ImageSamplerParams& sampler = sequence->imageSampler;
        const int type = sampler.type;
        sampler.subdivision_show_samples = type == adaptiveDMC           ? dmc_show_samples
                                           : type == adaptiveSubdivision ? subdivision_show_samples
                                                                         : 0;
        const bool perPixel = type == fixed         ? fixed_per_pixel_filtering
                              : type == adaptiveDMC ? dmc_per_pixel_filtering
                                                    : false;
        sampler.filtering_mode = perPixel ? 2 : 1;
    }

    int fixed_per_pixel_filtering, dmc_show_samples, dmc_per_pixel_filtering, subdivision_show_samples;
};

KeloPluginDesc& settingsImageSampler() {
    using Sampler = KeloParams::ImageSamplerParams;
    // clang-format off
    static SettingsType<SettingsImageSampler> type("SettingsImageSampler", 2004121210, {
        {"type", 0, &Sampler::type,
         "The type of the image sampler (0 - fixed rate, 1 - adaptive DMC, 2 - adaptive subdivision)",
         "enum=(0:Fixed rate; 1:Adaptive DMC; 2:Adaptive subdivision;), displayName=(Sampler Type)"_hint},
        {"fixed_subdivs", 1, &Sampler::fixed_subdivs,
         "Subdivs value for the fixed sampler", "enable=(::type=0), displayName=(Subdivs)"_hint},
        {"fixed_per_pixel_filtering", false, &SettingsImageSampler::fixed_per_pixel_filtering,
         "true to enable per-pixel filtering for the fixed sampler",
         "enable=(::type=0), displayName=(Per-pixel filtering)"_hint},
        {"dmc_minSubdivs", 1, &Sampler::dmc_minSubdivs,
         "Min. subdivs value for the adaptive DMC image sampler",
         "enable=(::type=1), displayName=(Min subdivs)"_hint},
        {"dmc_maxSubdivs", 4, &Sampler::dmc_maxSubdivs,
         "Max. subdivs value for the adaptive DMC image sampler",
         "enable=(::type=1), displayName=(Max subdivs)"_hint},
        {"dmc_threshold", 0.01f, &Sampler::dmc_threshold,
         "Color threshold for the adaptive DMC image sampler",
         "enable=(::type=1), displayName=(Threshold)"_hint},
        {"dmc_show_samples", false, &SettingsImageSampler::dmc_show_samples,
         "true to show the samples for the adaptive DMC image sampler",
         "enable=(::type=1), displayName=(Show samples)"_hint},
        {"dmc_per_pixel_filtering", false, &SettingsImageSampler::dmc_per_pixel_filtering,
         "true to enable per-pixel filtering for the adaptive DMC image sampler",
         "enable=(::type=1), displayName=(Per-pixel filtering)"_hint},
        {"subdivision_minRate", -1, &Sampler::subdivision_minRate,
         "enable=(::type=2), displayName=(Min rate)"_hint},
        {"subdivision_maxRate", 2, &Sampler::subdivision_maxRate,
         "enable=(::type=2), displayName=(Max rate)"_hint},
        {"subdivision_jitter", true, &Sampler::subdivision_jitter,
         "enable=(::type=2), displayName=(Jitter)"_hint},
        {"subdivision_threshold", 0.15f, &Sampler::subdivision_threshold,
         "enable=(::type=2), displayName=(Threshold)"_hint},
        {"subdivision_edges", false, &Sampler::subdivision_edges,
         "enable=(::type=2), displayName=(Edges)"_hint},
        {"subdivision_normals", false, &Sampler::subdivision_normals,
         "enable=(::type=2), displayName=(Normals)"_hint},
        {"subdivision_normals_threshold", 0.1f, &Sampler::subdivision_normals_threshold,
         "enable=(::type=2), displayName=(Normals threshold)"_hint},
        {"subdivision_show_samples", false, &SettingsImageSampler::subdivision_show_samples,
         "enable=(::type=2), displayName=(Show samples)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
