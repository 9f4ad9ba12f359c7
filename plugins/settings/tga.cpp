// How TGA files are written.

#include "plugins/settings/image_format.h"

namespace KUtils {

struct SettingsTGA : FormatSettings<TgaSettingsInterface> {
    using FormatSettings::FormatSettings;

    void describe(SettingsTable table) {
        // Only 10 asks for compression, so the default of 2 writes plain files. write() passes the
        // number on as it is.
        table.add("compression", compression, 2,
                  "Compression type for TGA output (10 - run-length; all others - none)");
    }

    void write(TgaSettingsInterface& format) override { format.setImageType(compression); }

    int compression;
};

KeloPluginDesc& settingsTGA() {
    // Made on the first call; later calls return the same descriptor.
    static SettingsType<SettingsTGA> type("SettingsTGA", 2010110801);
    return type;
}

} // namespace KUtils
