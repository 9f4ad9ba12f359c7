/*
 * Renders a square picture whose colours are filtered lookups into a set of BitmapBuffer plugins.
 * Each name becomes one plugin; then two hooks make every ray hit and take its light from a
 * lookup. The lookup depends only on the ray's direction, so it does not matter which of the
 * threads traces the ray. There must be at least one name, because the image is chosen by a
 * remainder of their count.
 */
#pragma once

// A render in which every ray looks somewhere into one of many images, at any scale.

#include "core/src/render/tests/test_render.h"
#include "sdk/params/def_params.h"

#include <kelo/texture.h>

namespace KUtils {

// memoryLimit: megabytes for textures; 0: as much as they want.
inline std::vector<Color> renderImages(const std::vector<std::string>& names, int size, int memoryLimit) {
    TestRender test;
    test.threads = 8, test.width = test.height = size;
    test.setup = [&](KeloSequenceData& sequence) { sequence.raycaster.dynMemLimit = memoryLimit; };
    // The plugins get plain pointers to these parameters, so the vector owns them until the render
    // is done. It may grow, as the objects themselves stay in place.
    std::vector<std::unique_ptr<DefStringParam>> files;
    std::vector<BitmapInterface*> bitmaps;
    for (const std::string& name : names) {
        auto* plugin = static_cast<KeloPlugin*>(test.plugins->newPlugin("BitmapBuffer", nullptr, 0));
        files.push_back(std::make_unique<DefStringParam>("file", name.c_str()));
        plugin->setParameter(files.back().get());
        bitmaps.push_back(queryInterface<BitmapInterface>(plugin));
    }
    test.renderer.object = [](KeloContext&) { return 1; };
    test.renderer.light = [&](KeloContext& ctx) {
        uint32_t place = 0;
        for (int i = 0; i < 3; i++)
            place = (place ^ std::bit_cast<uint32_t>(float(ctx.rayDir[i]))) * 2654435761u;
        // The hash is cut into separate bits: the upper 12 give u and the next 12 give v, both in
        // [0, 1) in steps of 1/4096. Four lower bits give the footprint, from 1 down to 1/32768.
        const float uv[] = {float(place >> 20) / 4096, float(place >> 8 & 4095) / 4096};
        const float extent = std::exp2(-float(place >> 4 & 15));
        const float footprint[] = {extent, extent};
        AColor color;
        bitmaps[(place ^ place >> 13) % bitmaps.size()]->getFilteredColor(color, uv, footprint, 1);
        return color.color;
    };
    return test.renderColors();
}

} // namespace KUtils
