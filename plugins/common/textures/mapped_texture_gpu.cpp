// Textures that devices do not know, as an image of their unit square.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

#include <cstring>

namespace KUtils {

namespace {

// What a texture lies on while it is baked: the image itself, which its inputs see in the same way.
class BakedSurface : public WithInterfaces<KeloShadeData, MappedSurface> {
public:
    // The matrix is zero and the offset holds the place, so mapBySurface gets the current pixel's
    // coordinates whatever the hit point is.
    Transform getUVWTransform(KeloContext& ctx, int) override {
        return {{}, {ctx.surfaceS, ctx.surfaceT, 0}};
    }
    Vector getUVW(KeloContext& ctx, int) override { return {1 - ctx.surfaceS, ctx.surfaceT, 0}; }
};

uint32_t packARGB(const AColor& c) {
    // 0.5 becomes 128, and 1 would become 256 but is held at 255. Negative values and NaN fail the
    // comparison and give 0.
    auto byte = [](float x) { return x > 0 ? uint32_t(std::min(x * 256, 255.0f)) : 0; };
    return byte(c.alpha) << 24 | byte(c.color.r) << 16 | byte(c.color.g) << 8 | byte(c.color.b);
}

} // namespace

int MappedTexture::writeSource(const char* output, const char*, const char* mode, ShaderSource& source,
                               OCLData& data) {
    // strcmp gives 0 for equal strings, so this turns down all but the colour output of a material
    // descriptor.
    if (std::strcmp(mode, "MaterialDescriptor") || std::strcmp(output, "color")) return 0;
    if (!renderer) return 1;

    constexpr int size = 512;
    constexpr float pixel = 1.0f / size;
    std::vector<uint32_t> pixels;
    pixels.reserve(size * size);
    BakedSurface surface;
    KeloContext* ctx = renderer->getThreadData(0)->newContext();
    ctx->setRay(0, 0, {{}, {0, 0, -1}}, rayEvaluation, 0, 0, unlimited, nullptr, Color::white());
    ctx->shadeData = &surface;
    const TracePoint offset = renderer->getFrameData()->getSceneOffset();
    for (int y = 0; y < size; y++)
        for (int x = 0; x < size; x++) {
            // Samples lie at pixel centres, and rows run from the top: the first has v = 1 -
            // 0.5/512.
            const Vector uvw((float(x) + 0.5f) * pixel, 1 - (float(y) + 0.5f) * pixel, 0);
            ctx->surfaceS = uvw.x;
            ctx->surfaceT = uvw.y;
            ctx->hitPoint = ctx->refPoint = TracePoint(uvw) - offset;
            ctx->setRayResult(hitSurface, nullptr);
            // The pattern is asked directly, past findPlace, so no crop, sector or shake gets into
            // the pixels. The footprint is one pixel of the image.
            pixels.push_back(packARGB(evalAtFiltered(*ctx, {uvw, {pixel, pixel, 0}})));
        }
    // The context points to the surface on this stack frame, so it is given back before that goes.
    ctx->release();

    const int image = data.addBitmapFile(pixels.data(), size, size, 1, getName(), 1);
    GpuText gpu(*this, output, "", mode, source, data);
    gpu.describeMapping();
    source.printf("bitmap %i\n", image);
    gpu.tell("is an image of its unit square");
    describeModifiers(gpu);
    return 1;
}

} // namespace KUtils
