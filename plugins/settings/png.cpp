// How PNG files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

// Takes the compression and the bit depth from the settings table into two plain fields, which
// write() then hands unchanged to the PNG format. The defaults, 9 and 8, stand in describe(), not
// at the fields.
struct SettingsPNG : FormatSettings<PngSettingsInterface> {
    using FormatSettings::FormatSettings;

    void describe(SettingsTable table) {
        table.add("compression", compression, 9, "Compression for PNG output (0-9)");
        table.add("bits_per_channel", bits_per_channel, 8, "Bits per channel (8 or 16)");
    }

    void write(PngSettingsInterface& format) override {
        format.setCompression(compression);
        format.setBits(bits_per_channel);
    }

    int compression, bits_per_channel;
};

KeloPluginDesc& settingsPNG() {
    static SettingsType<SettingsPNG> type("SettingsPNG", 2007111503);
    return type;
}

} // namespace KUtils
