// How JPEG files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

// Offers one setting, the quality, with a default of 85, and hands its number on unchanged to the
// format's setQuality when write is called.
struct SettingsJPEG : FormatSettings<JpegSettingsInterface> {
    using FormatSettings::FormatSettings;

    void describe(SettingsTable table) { table.add("quality", quality, 85, "JPEG quality (1-100)"); }

    void write(JpegSettingsInterface& format) override { format.setQuality(quality); }

    int quality;
};

KeloPluginDesc& settingsJPEG() {
    static SettingsType<SettingsJPEG> type("SettingsJPEG", 2007111506);
    return type;
}

} // namespace KUtils
