// Switches for whole parts of the scene and of shading.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Ties switches and limits to members of the sequence's options, and a few to separate structs for
// textures and assets. The base class stores the values for each sequence. setupSequence wraps
// that step to protect a single member, gi_dontRenderImage, which may already hold a special value
// that the scene's parameter must not replace.
struct SettingsOptions : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Options = KeloParams::OptionsParams;
        table.add("geom_displacement", &Options::geom_displacement, true,
                  "false to render without displacement");
        table.add("geom_doHidden", &Options::geom_doHidden, true,
                  "Stored only: true to render hidden objects");
        table.add("light_doLights", &Options::light_doLights, true,
                  "false to render without the lights of the scene");
        table.add("light_doDefaultLights", &Options::light_doDefaultLights, true,
                  "Stored only: true to light scenes that have no lights");
        table.add("light_doHiddenLights", &Options::light_doHiddenLights, true,
                  "Stored only: true to use hidden lights");
        table.add("light_doShadows", &Options::light_doShadows, true, "false to render without shadows");
        table.add("light_onlyGI", &Options::light_onlyGI, false,
                  "true to show only the indirect light of lights");
        // The member can hold more than true and false: setupSequence compares it with
        // imageFromProgressiveEngine, which does not come from this switch.
        table.add("gi_dontRenderImage", &Options::gi_dontRenderImage, false,
                  "Don't render final image (progressive renders do)");
        table.add("mtl_reflectionRefraction", &Options::mtl_reflectionRefraction, true,
                  "false to trace neither reflections nor refractions");
        table.add("mtl_limitDepth", &Options::mtl_limitDepth, false, "Limit max depth");
        // Belongs to mtl_limitDepth. As that is off by default, a scene that wants this limit has
        // to set both.
        table.add("mtl_maxDepth", &Options::mtl_maxDepth, 5,
                  "Max. ray depth for reflections and refractions");
        // Without textures there is nothing to filter, so when this is off the two filter switches
        // below have nothing to act on.
        table.add("mtl_doMaps", &Options::mtl_doMaps, true,
                  "false to render materials without their textures");
        table.add("mtl_filterMaps", &Options::mtl_filterMaps, true,
                  "false to turn off the filtering of textures");
        table.add("mtl_filterMapsForSecondaryRays", &Options::mtl_filterMapsForSecondaryRays, true,
                  "false to turn off filtering for glossy and GI rays");
        table.add("mtl_transpMaxLevels", &Options::mtl_transpMaxLevels, 50, "Max. transparency levels");
        table.add("mtl_transpCutoff", &Options::mtl_transpCutoff, 0.001f, "Transparency cutoff");
        table.add("mtl_override_on", &Options::mtl_override_on, false, "Override material");
        table.add("mtl_glossy", &Options::mtl_glossy, true, "Glossy effects");
        table.add("geom_backfaceCull", &Options::geom_backfaceCull, false,
                  "If true, back faces will be invisible to camera and shadow rays");
        table.add("ray_bias", &Options::ray_bias, 0.0f, "Secondary ray bias");
        table.add("misc_lowThreadPriority", &Options::misc_lowThreadPriority, false,
                  "true to leave other programs more of the processor");
        // A multiplier, so the default of 1.0 changes nothing.
        table.add("gi_texFilteringMultiplier", &SequenceDataGITexFiltering::gi_texFilteringMultiplier, 1.0f,
                  "GI texturing multiplier");
        table.add("misc_abortOnMissingAsset", &SequenceDataMissingAssets::misc_abortOnMissingAsset, false,
                  "true to end the render where a file is missing");
        table.addIfGiven("misc_transferAssets", &SequenceDataCapabilitiesNotification::transferAssets, true,
                         "Transfer missing assets on DR");
        table.add("misc_useCachedAssets", &SequenceDataCapabilitiesNotification::useCachedAssets, true,
                  "Use cached assets on DR");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        // Read before the base call, which puts the parameter's value into the same member.
        const int source = sequence->options.gi_dontRenderImage;
        SettingsPlugin::setupSequence(sequence);
        // Only the special value is brought back; other earlier values give way to the parameter.
        // If the member held imageFromProgressiveEngine and the scene says false, the base call
        // stores false and this line undoes that.
        if (source == imageFromProgressiveEngine) sequence->options.gi_dontRenderImage = source;
    }
};

KeloPluginDesc& settingsOptions() {
    static SettingsType<SettingsOptions> type("SettingsOptions", 2005112301);
    return type;
}

} // namespace KUtils
