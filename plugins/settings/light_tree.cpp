// Whether lights are chosen through a tree.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsLightTree : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (auto* tree = queryInterface<SequenceDataLightTree>(sequence))
            tree->setParams({on != 0, solids_enabled, build_quality});
    }

    int on, solids_enabled, build_quality;
};

KeloPluginDesc& settingsLightTree() {
    // clang-format off
    static SettingsType<SettingsLightTree> type("SettingsLightTree", 2010031002, {
        {"on", false, &SettingsLightTree::on, "displayName=(On)"_hint},
        {"solids_enabled", 1, &SettingsLightTree::solids_enabled,
         "enable=(::on!=0), enum=(0:Disabled; 1:Auto; 2:Enabled), displayName=(Use solids)"_hint},
        {"build_quality", 0, &SettingsLightTree::build_quality,
         "enable=(::on!=0), enum=(0:Auto; 1:Optimal; 2:Fast), displayName=(Tree quality)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
