// How TIFF files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsTIFF : FormatSettings<TiffSettingsInterface> {
    using FormatSettings::FormatSettings;

    void describe(SettingsTable table) {
        table.add("bits_per_channel", bits_per_channel, 32,
                  "Bits per channel (8, 16 bit fixed or 32-bit floating point)");
        // A switch in the scene but an int in the field, so true reaches the format as 1.
        table.add("interleaved", interleaved, false,
                  "If true, the TIFF color channels will be written interleaved (RGBRGB instead of RRGGBB)");
    }

    void write(TiffSettingsInterface& format) override {
        format.setBits(bits_per_channel);
        format.setInterleaved(interleaved);
    }

    // Neither has a value of its own here: the defaults stand in describe(), which therefore has
    // to cover every field that write() reads.
    int bits_per_channel, interleaved;
};

KeloPluginDesc& settingsTIFF() {
    static SettingsType<SettingsTIFF> type("SettingsTIFF", 2008012406);
    return type;
}

} // namespace KUtils
