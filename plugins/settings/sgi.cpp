// How SGI files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsSGI : FormatSettings<SgiSettingsInterface> {
    using FormatSettings::FormatSettings;

    void write(SgiSettingsInterface& format) override { format.setBits(bits_per_channel); }

    int bits_per_channel;
};

KeloPluginDesc& settingsSGI() {
    // clang-format off
    static SettingsType<SettingsSGI> type("SettingsSGI", 2010050701, {
        {"bits_per_channel", 8, &SettingsSGI::bits_per_channel, "Bits per channel (8 or 16)"}});
    // clang-format on
    return type;
}

} // namespace KUtils
