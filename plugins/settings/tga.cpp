// How TGA files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsTGA : FormatSettings<TgaSettingsInterface> {
    using FormatSettings::FormatSettings;

    void write(TgaSettingsInterface& format) override { format.setImageType(compression); }

    int compression;
};

KeloPluginDesc& settingsTGA() {
    // clang-format off
    static SettingsType<SettingsTGA> type("SettingsTGA", 2010110801, {
        {"compression", 2, &SettingsTGA::compression, "Compression type for TGA output"}});
    // clang-format on
    return type;
}

} // namespace KUtils
