// How SGI files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

// Holds one value, the bits per channel. describe() binds it to the table with the default 8, and
// write() passes it on to the SGI format unchanged.
struct SettingsSGI : FormatSettings<SgiSettingsInterface> {
    using FormatSettings::FormatSettings;

    void describe(SettingsTable table) {
        table.add("bits_per_channel", bits_per_channel, 8, "Bits per channel (8 or 16)");
    }

    void write(SgiSettingsInterface& format) override { format.setBits(bits_per_channel); }

    int bits_per_channel;
};

KeloPluginDesc& settingsSGI() {
    static SettingsType<SettingsSGI> type("SettingsSGI", 2010050701);
    return type;
}

} // namespace KUtils
