/*
 * Lays the images out in a square grid and renders it with eight threads. A BitmapBuffer plug-in
 * is made for each name; the light function turns a ray direction into a grid cell and a point
 * within it, and asks that cell's plug-in for the colour. The lambdas refer to locals of this
 * function, which must outlive renderColors.
 */
#pragma once

// A render of many images side by side, each point as sharp as its image is.

#include "core/render/tests/test_render.h"
#include "sdk/params/def_params.h"

#include <kelo/texture.h>

namespace KUtils {

// memoryLimit: megabytes for textures; 0: as much as they want.
inline std::vector<Color> renderImages(const std::vector<std::string>& names, int size, int memoryLimit,
                                       int filterType = 1) {
    TestRender test;
    test.threads = 8;
    test.width = test.height = size;
    test.setup = [&](KeloSequenceData& sequence) { sequence.raycaster.dynMemLimit = memoryLimit; };
    std::vector<std::unique_ptr<DefStringParam>> files;
    std::vector<BitmapInterface*> bitmaps;
    DefIntParam filter("filter_type", filterType);
    for (const std::string& name : names) {
        auto* plugin = static_cast<KeloPlugin*>(test.plugins->newPlugin("BitmapBuffer", nullptr, 0));
        files.push_back(std::make_unique<DefStringParam>("file", name.c_str()));
        plugin->setParameter(files.back().get());
        plugin->setParameter(&filter);
        bitmaps.push_back(queryInterface<BitmapInterface>(plugin));
    }
    test.renderer.object = [](KeloContext&) { return 1; };
    test.renderer.light = [&](KeloContext& ctx) {
        const double width = 2 * std::tan(0.7853982 / 2); // of the view at distance 1
        // Eight images give 3 cells across. A ray straight ahead has x = y = 1.5, so it sees the
        // middle of image 1 * 3 + 1 = 4.
        const int across = int(std::ceil(std::sqrt(double(bitmaps.size()))));
        const double x = (0.5 - ctx.rayDir[0] / ctx.rayDir[2] / width) * across;
        const double y = (0.5 - ctx.rayDir[1] / ctx.rayDir[2] / width) * across;
        const float uv[] = {float(x - std::floor(x)), float(y - std::floor(y))}, footprint[] = {0, 0};
        const int image = int(std::floor(y)) * across + int(std::floor(x));
        AColor color;
        // The ninth cell of that grid shows image 0 again. The cast keeps an index just outside
        // the grid from being negative.
        bitmaps[unsigned(image) % bitmaps.size()]->getFilteredColor(color, uv, footprint, 1);
        return color.color;
    };
    return test.renderColors();
}

} // namespace KUtils
