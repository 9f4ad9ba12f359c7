// Stored only: how a tree is to choose the lights that a point asks. The core always builds such a tree, and
// needs no settings for it.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsLightTree : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        table.add("on", on, false,
                  "Stored only: true to choose lights by a tree (the renderer always does where it pays)",
                  "displayName=(On)"_hint);
        table.add("solids_enabled", solids_enabled, 1,
                  "Stored only: whether the tree takes objects for solid",
                  "enable=(::on!=0), enum=(0:Disabled; 1:Auto; 2:Enabled), displayName=(Use solids)"_hint);
        table.add("build_quality", build_quality, 0, "Stored only: how carefully the tree is built",
                  "enable=(::on!=0), enum=(0:Auto; 1:Optimal; 2:Fast), displayName=(Tree quality)"_hint);
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (auto* tree = queryInterface<SequenceDataLightTree>(sequence))
            tree->setParams({on != 0, solids_enabled, build_quality});
    }

    int on, solids_enabled, build_quality;
};

KeloPluginDesc& settingsLightTree() {
    static SettingsType<SettingsLightTree> type("SettingsLightTree", 2010031002);
    return type;
}

} // namespace KUtils
