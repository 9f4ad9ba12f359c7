// Switches for whole parts of the scene and of shading.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsOptions : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        constexpr int byProgressiveEngine = 2;
        const int dontRender = sequence->options.gi_dontRenderImage;
        SettingsPlugin::setupSequence(sequence);
        if (dontRender == byProgressiveEngine) sequence->options.gi_dontRenderImage = dontRender;
    }
};

KeloPluginDesc& settingsOptions() {
    using Options = KeloParams::OptionsParams;
    // clang-format off
    static SettingsType<SettingsOptions> type("SettingsOptions", 2005112301, {
        {"geom_displacement", true, &Options::geom_displacement},
        {"geom_doHidden", true, &Options::geom_doHidden},
        {"light_doLights", true, &Options::light_doLights},
        {"light_doDefaultLights", true, &Options::light_doDefaultLights},
        {"light_doHiddenLights", true, &Options::light_doHiddenLights},
        {"light_doShadows", true, &Options::light_doShadows},
        {"light_onlyGI", false, &Options::light_onlyGI},
        {"gi_dontRenderImage", false, &Options::gi_dontRenderImage, "Don't render final image"},
        {"mtl_reflectionRefraction", true, &Options::mtl_reflectionRefraction},
        {"mtl_limitDepth", false, &Options::mtl_limitDepth, "Limit max depth"},
        {"mtl_maxDepth", 5, &Options::mtl_maxDepth, "Max. ray depth for reflections and refractions"},
        {"mtl_doMaps", true, &Options::mtl_doMaps},
        {"mtl_filterMaps", true, &Options::mtl_filterMaps},
        {"mtl_filterMapsForSecondaryRays", true, &Options::mtl_filterMapsForSecondaryRays,
         "false to turn off filtering for glossy and GI rays"},
        {"mtl_transpMaxLevels", 50, &Options::mtl_transpMaxLevels, "Max. transparency levels"},
        {"mtl_transpCutoff", 0.001f, &Options::mtl_transpCutoff, "Transparency cutoff"},
        {"mtl_override_on", false, &Options::mtl_override_on, "Override material"},
        {"mtl_glossy", true, &Options::mtl_glossy, "Glossy effects"},
        {"geom_backfaceCull", false, &Options::geom_backfaceCull,
         "If true, back faces will be invisible to camera and shadow rays"},
        {"ray_bias", 0.0f, &Options::ray_bias, "Secondary ray bias"},
        {"misc_lowThreadPriority", false, &Options::misc_lowThreadPriority},
        {"gi_texFilteringMultiplier", 1.0f, &SequenceDataGITexFiltering::gi_texFilteringMultiplier,
         "GI texturing multiplier"},
        {"misc_abortOnMissingAsset", false, &SequenceDataMissingAssets::misc_abortOnMissingAsset},
        {"misc_transferAssets", false, &SequenceDataCapabilitiesNotification::transferAssets,
         "Transfer missing assets on DR"},
        {"misc_useCachedAssets", true, &SequenceDataCapabilitiesNotification::useCachedAssets,
         "Use cached assets on DR"}});
    // clang-format on
    return type;
}

} // namespace KUtils
