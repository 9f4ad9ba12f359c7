// How PNG files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsPNG : FormatSettings<PngSettingsInterface> {
    using FormatSettings::FormatSettings;

    void write(PngSettingsInterface& format) override {
        format.setCompression(compression);
        format.setBits(bits_per_channel);
    }

    int compression, bits_per_channel;
};

KeloPluginDesc& settingsPNG() {
    // clang-format off
    static SettingsType<SettingsPNG> type("SettingsPNG", 2007111503, {
        {"compression", 9, &SettingsPNG::compression, "Compression for PNG output (0-9)"},
        {"bits_per_channel", 8, &SettingsPNG::bits_per_channel, "Bits per channel (8 or 16)"}});
    // clang-format on
    return type;
}

} // namespace KUtils
