// Which surface a pixel of a channel shows that cannot be blended, such as an id.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsRenderChannels() {
    using Channels = decltype(SequenceFields::renderChannels);
    // clang-format off
    static SettingsType type("SettingsRenderChannels", 2009091601, {
        {"unfiltered_fragment_method", 0, &Channels::unfiltered_fragment_method,
         "Determines which fragment to use for unfiltered render elements (0 - best coverage; 1 - "
         "closest to camera)."}});
    // clang-format on
    return type;
}

} // namespace KUtils
