// Which of the surfaces in a pixel counts for channels that can't be blended, such as ids.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsRenderChannels : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Channels = decltype(SequenceFields::renderChannels);
        table.add("unfiltered_fragment_method", &Channels::unfiltered_fragment_method, 0,
                  "Determines which fragment to use for unfiltered render elements (0 - best coverage; 1 - "
                  "closest to camera).");
    }
};

KeloPluginDesc& settingsRenderChannels() {
    static SettingsType<SettingsRenderChannels> type("SettingsRenderChannels", 2009091601);
    return type;
}

} // namespace KUtils
