// How TIFF files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsTIFF : FormatSettings<TiffSettingsInterface> {
    using FormatSettings::FormatSettings;

    void write(TiffSettingsInterface& format) override {
        format.setBits(bits_per_channel);
        format.setInterleaved(interleaved);
    }

    int bits_per_channel, interleaved;
};

KeloPluginDesc& settingsTIFF() {
    // clang-format off
    static SettingsType<SettingsTIFF> type("SettingsTIFF", 2008012406, {
        {"bits_per_channel", 32, &SettingsTIFF::bits_per_channel,
         "Bits per channel (8, 16 bit fixed or 32-bit floating point)"},
        {"interleaved", false, &SettingsTIFF::interleaved,
         "If true, the TIFF color channels will be written interleaved (RGBRGB instead of RRGGBB)"}});
    // clang-format on
    return type;
}

} // namespace KUtils
