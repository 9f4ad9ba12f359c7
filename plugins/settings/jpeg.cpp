// How JPEG files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsJPEG : FormatSettings<JpegSettingsInterface> {
    using FormatSettings::FormatSettings;

    void write(JpegSettingsInterface& format) override { format.setQuality(quality); }

    int quality;
};

KeloPluginDesc& settingsJPEG() {
    // clang-format off
    static SettingsType<SettingsJPEG> type("SettingsJPEG", 2007111506, {
        {"quality", 85, &SettingsJPEG::quality, "JPEG quality (1-100)"}});
    // clang-format on
    return type;
}

} // namespace KUtils
