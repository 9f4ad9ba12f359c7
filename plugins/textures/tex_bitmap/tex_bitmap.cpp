// An image file on a surface. The file itself is in a bitmap buffer plug-in, which many textures may share.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

int writeBitmapForGpu(GpuText&);

namespace {

class TexBitmap : public WithGpuText<MappedTexture, writeBitmapForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        MappedTexture::describe(table, hasTile);
        table.add("bitmap", bitmap, BitmapInterface::ID, "The image, such as a BitmapBuffer with its file");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        image = queryInterface<BitmapInterface>(bitmap);
        tiledImage = queryInterface<BitmapInterface2>(bitmap);
        KeloSequenceData* sequence = renderer->getSequenceData();
        if (!image && sequence->progress)
            sequence->progress->WarningMsg("[TexBitmap] No bitmap buffer specified.\n");
        auto* filtering = queryInterface<SequenceDataGITexFiltering>(sequence);
        diffuseFootprint = filtering ? filtering->gi_texFilteringMultiplier : 1;
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        AColor color;
        if (tiledImage) {
            const Vector hitUVW = getHitUVW(ctx, uvw);
            int valid = 1;
            tiledImage->getColorAt(color, &uvw.x, &hitUVW.x, tile, ctx, valid);
            return valid ? color : getNoUVWColor(ctx);
        }
        if (image) image->getColor(color, &uvw.x, tile);
        return color;
    }

    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        const Vector size = p.footprint * getFootprintScale(ctx);
        AColor color;
        if (tiledImage) {
            const Vector hitUVW = getHitUVW(ctx, p.uvw);
            int valid = 1;
            tiledImage->getFilteredColorAt(color, &p.uvw.x, &size.x, &hitUVW.x, tile, ctx, valid);
            return valid ? color : getNoUVWColor(ctx);
        }
        if (image) image->getFilteredColor(color, &p.uvw.x, &size.x, tile);
        return color;
    }

    void getBounds(AColor& min, AColor& max) override {
        min = max = AColor();
        if (image) image->getColorBounds(min, max);
    }

    AlphaKind findAlphaKind() override {
        auto* read = queryInterface<BitmapInterface>(bitmap);
        return read ? read->getAlphaKind() : AlphaKind::unknown;
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    // For diffuse and glossy rays the GI settings scale the area over which the image is averaged: above 1 it
    // gets blurred, below 1 sharper.
    float getFootprintScale(const KeloContext& ctx) const {
        return ctx.rayFlags & (rayGI | rayGlossy) ? diffuseFootprint : 1;
    }

    // An image in tiles has one file for each unit square of uv. The uv of the hit point itself chooses the
    // file: bump mapping also reads the texture beside the hit, and must stay in the same file.
    Vector getHitUVW(KeloContext& ctx, const Vector& uvw) {
        if (!tiledImage->needsSecondUV()) return uvw;
        const Temporarily atHit(ctx.hitPoint, ctx.refPoint);
        UVWPoint hit;
        findPlace(ctx, hit, false);
        return hit.uvw;
    }

    PluginBase* bitmap = nullptr;
    BitmapInterface* image = nullptr;
    BitmapInterface2* tiledImage = nullptr;
    float diffuseFootprint = 1;
};

KeloPluginDesc& texBitmap() {
    static PluginType<TexBitmap> type("TexBitmap", 2004120521, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexBitmap", "Bitmap Texture plugin for Kelo", texBitmap)
