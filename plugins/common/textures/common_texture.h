#pragma once

// A colour texture: what it paints itself, then the same multipliers, offsets and inversion for all, and its
// alpha, intensity and transparency as outputs beside its colour.

#include "plugins/common/textures/shade_cache.h"
#include "plugins/common/textures/texture.h"

#include <kelo/gpusource.h>

namespace KUtils {

// What a GPU engine does with the textures that a description has named before.
enum TextureOperation : int {
    takeIntensity = -973,
    takeAlpha = -974,
    addColor = -979,
    multiplyColor = -980,
    addAlpha = -981,
    multiplyAlpha = -982,
    mixAsChecker = -993,
};

void addCommonTextureParams(KeloParameterListDesc&);

class CommonTexture : public KeloTexture {
public:
    explicit CommonTexture(KeloPluginDesc*);

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;

    AColor getTexColor(KeloContext&) override;
    void getTexColorBounds(AColor& min, AColor& max) override;
    Vector getTexGradient(KeloContext&) override;

protected:
    // Both clear valid where the texture has no place on the surface.
    virtual AColor evalColor(KeloContext&, bool& valid) = 0;
    virtual Vector evalGradient(KeloContext&, bool& valid) = 0;
    virtual void getColorBounds(AColor& min, AColor& max) = 0;

    AColor getNoUVWColor(KeloContext&);
    void describeModifiers(const char* mode, ShaderSource&, OCLData&); // after the texture's own description

private:
    class Transparency : public TextureInterface {
    public:
        explicit Transparency(CommonTexture& texture) : texture(texture) {}
        PluginBase* getPlugin() override { return nullptr; }
        AColor getTexColor(KeloContext&) override;
        void getTexColorBounds(AColor& min, AColor& max) override { texture.getTexColorBounds(min, max); }
        Vector getTexGradient(KeloContext& ctx) override { return -texture.getTexGradient(ctx); }

    private:
        CommonTexture& texture;
    };

    class FloatOutput : public WithInterfaces<PluginBase, TextureFloatInterface, RTTexInterface> {
    public:
        using Read = float(const AColor&);
        FloatOutput(CommonTexture& texture, Read* read, TextureOperation operation)
            : texture(texture), read(read), operation(operation) {}
        float getTexFloat(KeloContext& ctx) override { return read(texture.getTexColor(ctx)); }
        void getTexFloatBounds(float& min, float& max) override;
        int writeSource(const char* output, const char* variable, const char* mode, ShaderSource&,
                        OCLData&) override;

    protected:
        CommonTexture& texture;

    private:
        Read* read;
        TextureOperation operation;
    };
    struct Alpha : FloatOutput {
        explicit Alpha(CommonTexture& texture)
            : FloatOutput(
                  texture, [](const AColor& c) { return c.alpha; }, takeAlpha) {}
    };
    struct Intensity : FloatOutput {
        explicit Intensity(CommonTexture& texture)
            : FloatOutput(
                  texture, [](const AColor& c) { return c.color.intensity(); }, takeIntensity) {}
        Vector getTexGradient(KeloContext& ctx) override { return texture.getTexGradient(ctx); }
    };

    void applyInversion(AColor&) const;

    Transparency transparency{*this};
    Alpha alpha{*this};
    Intensity intensity{*this};
    TextureInterface *colorMult = nullptr, *colorOffset = nullptr, *noUVWColor = nullptr;
    TextureFloatInterface *alphaMult = nullptr, *alphaOffset = nullptr;
    int alphaFromIntensity, invert, invertAlpha, compatibility;
    ShadeCache<AColor, rayNoResultCache> cache;
};

} // namespace KUtils
