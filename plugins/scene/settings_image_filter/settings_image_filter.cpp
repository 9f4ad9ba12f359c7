// Chooses the image filter by number: makes the filter's plug-in for the time of each frame.

#include "plugins/common/scene_plugins.h"
#include "plugins/common/settings_table.h"
#include "sdk/params/def_params.h"
#include "sdk/plugin/plugin_manager.h"

namespace KUtils {

// The filter lives from a frameBegin to the next frameEnd; outside that span `filter` and
// `sizeParam` are null. A change of type or size therefore takes effect by building a new plug-in
// for the frame, not by altering the old one.
struct SettingsImageFilter : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        table.add("on", on, false, "Enable/disable image filter");
        table.add("type", type, 0, "0 - Sinc, 1 - Lanczos, 2 - Catmull Rom, 3 - Triangle, 4 - Box, 5- Area");
        table.add("size", size, 1.0f, "Image filter size (where applicable)");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        sequence->imageFilter.on = on;
    }

    bool heedsKeys(KeloParameterType) const override { return true; } // in frameBegin
    void frameBegin(KeloRenderer* renderer) override {
        SettingsPlugin::frameBegin(renderer);
        // Drops a filter that an earlier frame left behind and makes `filter` null, so that a bad
        // type below cannot pick up the old one. Standing before the test of `on`, it also clears
        // the filter once the option is turned off.
        frameEnd(renderer);
        if (!on) return;

        constexpr const char* filters[] = {"FilterSinc",     "FilterLanczos", "FilterCatmullRom",
                                           "FilterTriangle", "FilterBox",     "FilterArea"};
        manager = getScenePluginManager(renderer);
        // Type 5 takes the last name; 6 or -1 leaves `filter` null, which leads to the warning
        // below.
        if (type >= 0 && type < int(std::size(filters))) filter = createScenePlugin(filters[type], manager);
        if (KeloPlugin* made = getKeloPlugin(filter)) {
            sizeParam = std::make_unique<DefFloatParam>("size", size);
            made->setParameter(sizeParam.get()); // fails for filters without a size, which is fine
            made->renderBegin(renderer);
            made->frameBegin(renderer);
        } else if (ProgressCallback* progress = renderer->getSequenceData()->progress) {
            progress->WarningMsg("[SettingsImageFilter] - Unknown image filter, setting ignored");
        }
    }
    // Closes what frameBegin opened, in reverse order, and hands the plug-in back to the manager
    // that made it. Without a filter only the pointers are reset, so calling it twice in a row is
    // harmless.
    void frameEnd(KeloRenderer* renderer) override {
        if (KeloPlugin* made = getKeloPlugin(filter)) {
            made->frameEnd(renderer);
            made->renderEnd(renderer);
            manager->deletePlugin(made);
        }
        filter = nullptr;
        // Goes after the filter, which was given a bare pointer to it.
        sizeParam = nullptr;
    }

    int on, type;
    float size;

private:
    PluginManager* manager = nullptr;
    Plugin* filter = nullptr;
    std::unique_ptr<DefFloatParam> sizeParam;
};

KeloPluginDesc& settingsImageFilter() {
    static SettingsType<SettingsImageFilter> type("SettingsImageFilter", 200908241734);
    return type;
}

KELO_PLUGIN_LIBRARY("SettingsImageFilter", "Options related to the supported image filters",
                    settingsImageFilter)

} // namespace KUtils
