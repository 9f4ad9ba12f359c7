// How displaced surfaces are divided that bring no settings of their own.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsDefaultDisplacement() {
    using Displacement = KeloParams::DefaultDisplacementParams;
    // clang-format off
    static SettingsType type("SettingsDefaultDisplacement", 2006051202, {
        {"override_on", true, &Displacement::override_on},
        {"edgeLength", 4.0f, &Displacement::edgeLength, "Max. height"},
        {"viewDependent", true, &Displacement::viewDependent},
        {"maxSubdivs", 256, &Displacement::maxSubdivs},
        {"tightBounds", true, &Displacement::tightBounds},
        {"amount", 1.0f, &Displacement::amount},
        {"relative", false, &Displacement::relative}});
    // clang-format on
    return type;
}

} // namespace KUtils
