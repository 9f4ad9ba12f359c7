// How many samples a pixel gets, and which differences bring it more of them.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Keeps the parameters of three samplers side by side, and `type` says which group counts. Most
// entries go straight to the render's parameters. Four go to fields here instead, because the
// render has one setting where the samplers have one each; setupSequence picks the right one.
struct SettingsImageSampler : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Sampler = KeloParams::ImageSamplerParams;
        // The numbers have to match the enum in setupSequence, and also the tests for ::type in
        // the hints below.
        table.add(
            "type", &Sampler::type, 0,
            "The type of the image sampler (0 - fixed rate, 1 - adaptive DMC, 2 - adaptive subdivision)",
            "enum=(0:Fixed rate; 1:Adaptive DMC; 2:Adaptive subdivision;), "
            "displayName=(Sampler Type)"_hint);
        table.add("fixed_subdivs", &Sampler::fixed_subdivs, IntDefault(1, mostSubdivs),
                  "Subdivs value for the fixed sampler", "enable=(::type=0), displayName=(Subdivs)"_hint);
        // Has a counterpart for the adaptive DMC sampler but none for adaptive subdivision, which
        // doesn't filter within pixels.
        table.add("fixed_per_pixel_filtering", fixed_per_pixel_filtering, false,
                  "true to enable per-pixel filtering for the fixed sampler",
                  "enable=(::type=0), displayName=(Per-pixel filtering)"_hint);
        table.add("dmc_minSubdivs", &Sampler::dmc_minSubdivs, IntDefault(1, mostSubdivs),
                  "Min. subdivs value for the adaptive DMC image sampler",
                  "enable=(::type=1), displayName=(Min subdivs)"_hint);
        // Together with dmc_minSubdivs this gives the range in which the sampler adapts, from 1 to
        // 4 by default; dmc_threshold decides where in it a pixel ends up.
        table.add("dmc_maxSubdivs", &Sampler::dmc_maxSubdivs, IntDefault(4, mostSubdivs),
                  "Max. subdivs value for the adaptive DMC image sampler",
                  "enable=(::type=1), displayName=(Max subdivs)"_hint);
        table.add("dmc_threshold", &Sampler::dmc_threshold, 0.01f,
                  "Color threshold for the adaptive DMC image sampler",
                  "enable=(::type=1), displayName=(Threshold)"_hint);
        // Ends up in the render's subdivision_show_samples in spite of its name, as both adaptive
        // samplers share that member.
        table.add("dmc_show_samples", dmc_show_samples, false,
                  "true to show the samples for the adaptive DMC image sampler",
                  "enable=(::type=1), displayName=(Show samples)"_hint);
        table.add("dmc_per_pixel_filtering", dmc_per_pixel_filtering, false,
                  "true to enable per-pixel filtering for the adaptive DMC image sampler",
                  "enable=(::type=1), displayName=(Per-pixel filtering)"_hint);
        // Each step up halves the distance, so a rate r means 2 to the power of -r pixels: -6 is
        // 64 pixels, and 4 is a sixteenth of a pixel.
        table.add("subdivision_minRate", &Sampler::subdivision_minRate, -1,
                  "The coarsest distance between samples: 0 a pixel, -1 two pixels, 1 half a pixel (-6 to 4)",
                  "enable=(::type=2), displayName=(Min rate)"_hint);
        // The default 2 is a quarter of a pixel. From the default minimum of -1, which is two
        // pixels, that takes three halvings: to 1, 1/2 and 1/4.
        table.add("subdivision_maxRate", &Sampler::subdivision_maxRate, 2,
                  "The finest distance between samples, in the same steps",
                  "enable=(::type=2), displayName=(Max rate)"_hint);
        table.add("subdivision_jitter", &Sampler::subdivision_jitter, true,
                  "true to shift each sample a little by chance",
                  "enable=(::type=2), displayName=(Jitter)"_hint);
        // A smaller value brings more samples. The two switches below add further reasons to take
        // them, apart from color.
        table.add("subdivision_threshold", &Sampler::subdivision_threshold, 0.15f,
                  "How far the colors of samples may differ before there are more between them",
                  "enable=(::type=2), displayName=(Threshold)"_hint);
        table.add("subdivision_edges", &Sampler::subdivision_edges, false,
                  "true to take more samples where one object ends and another begins",
                  "enable=(::type=2), displayName=(Edges)"_hint);
        table.add("subdivision_normals", &Sampler::subdivision_normals, false,
                  "true to take more samples where the surface turns",
                  "enable=(::type=2), displayName=(Normals)"_hint);
        // Without subdivision_normals this threshold has no effect.
        table.add("subdivision_normals_threshold", &Sampler::subdivision_normals_threshold, 0.1f,
                  "How far normals may differ before there are more samples between them (0 to 1)",
                  "enable=(::type=2), displayName=(Normals threshold)"_hint);
        table.add("subdivision_show_samples", subdivision_show_samples, false,
                  "true to show how many samples a pixel got in place of its color",
                  "enable=(::type=2), displayName=(Show samples)"_hint);
    }

    // The base call has to come first: `type` is read from the sequence's parameters, and what is
    // written here must not be overwritten by it.
    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        enum { fixed, adaptiveDMC, adaptiveSubdivision };
        KeloParams::ImageSamplerParams& sampler = sequence->imageSampler;
        const int type = sampler.type;
        // Takes the switch of the chosen sampler, so one that was left on for another sampler has
        // no effect. With type 1, dmc_show_samples counts even if subdivision_show_samples is set.
        // The fixed sampler and unknown types get 0.
        sampler.subdivision_show_samples = type == adaptiveDMC           ? dmc_show_samples
                                           : type == adaptiveSubdivision ? subdivision_show_samples
                                                                         : 0;
        // Chosen in the same way: with type 0, dmc_per_pixel_filtering is ignored. Adaptive
        // subdivision and unknown types always filter across pixels.
        const bool perPixel = type == fixed         ? fixed_per_pixel_filtering
                              : type == adaptiveDMC ? dmc_per_pixel_filtering
                                                    : false;
        sampler.filtering_mode = perPixel ? filterWithinPixels : filterAcrossPixels;
    }

    // Bound in describe, and read only by setupSequence to work out the two shared settings.
    int fixed_per_pixel_filtering, dmc_show_samples, dmc_per_pixel_filtering, subdivision_show_samples;
};

// The description is made at the first call and lives until the program ends, so each caller gets
// a reference to the same object.
KeloPluginDesc& settingsImageSampler() {
    static SettingsType<SettingsImageSampler> type("SettingsImageSampler", 2004121210);
    return type;
}

} // namespace KUtils
