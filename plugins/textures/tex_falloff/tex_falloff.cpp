// Two colours, blended by how the surface stands to a direction or by its distance from the camera.

#include "plugins/common/textures/falloff.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexFalloff : public FalloffTexture {
public:
    using FalloffTexture::FalloffTexture;

    void describe(Parameters& table) {
        FalloffTexture::describe(table, "Type (0 - towards/away, 1 - perpendicular/parallel, 2 - Fresnel, 3 "
                                        "- shadow/light, 4 - distance blend) 5 - Angular blend");
        table.add("angle_start", falloff.angleStart, 30, "Start angle, in degrees, for blend");
        table.add("angle_stop", falloff.angleStop, 75, "Stop angle, in degrees, for blend");
    }
};

KeloPluginDesc& texFalloff() {
    static PluginType<TexFalloff> type("TexFalloff", 2007110201, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Falloff", "Falloff texture plugins for Kelo", texFalloff)
