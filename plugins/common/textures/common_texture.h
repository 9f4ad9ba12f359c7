#pragma once

// A colour texture: what it paints itself, then the same multipliers, offsets and inversion for all, and its
// alpha, intensity and transparency as outputs beside its colour.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/range.h"
#include "plugins/common/textures/shade_cache.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

enum Compatibility : int { firstHost = 0, secondHost = 1 }; // which host's order of modifiers holds
enum AlphaSource : int { alphaOfTexture, alphaIsIntensity, alphaIsOne };

inline float luminance(const Color& c) { return 0.3f * c.r + 0.59f * c.g + 0.11f * c.b; }

void describeModifiers(GpuText&); // of a CommonTexture, after its own descriptor

class CommonTexture : public KeloTexture {
public:
    using KeloTexture::KeloTexture;
    void describe(Parameters&);

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;

    AColor getTexColor(KeloContext&) override;
    void getTexColorBounds(AColor& min, AColor& max) override;
    Vector getTexGradient(KeloContext&) override;
    // An alpha that is the intensity, or the inverse of the image's, says nothing about the image's colours.
    AlphaKind getAlphaKind() override {
        return alphaFromIntensity || (invert && invertAlpha) ? AlphaKind::unknown
                                                             : KeloTexture::getAlphaKind();
    }

protected:
    virtual bool takesColorParameter() const { return false; } // "color" is then no output
    // evalColor and evalGradient clear valid where the texture has no place on the surface.
    virtual AColor evalColor(KeloContext&, bool& valid) = 0;
    virtual Vector evalGradient(KeloContext&, bool& valid) = 0;
    virtual void getColorBounds(AColor& min, AColor& max) = 0;

    virtual bool mayLackPlace() const { return false; }

    AColor getNoUVWColor(KeloContext&);
    Range<AColor> getNoUVWBounds() const;

    // The modifiers, for textures that apply them in an order of their own.
    AColor modify(KeloContext&, AColor, int host); // all of them, in a Compatibility's order
    Range<AColor> modify(const Range<AColor>& bounds, int host) const;
    TextureInterface *colorMult = nullptr, *colorOffset = nullptr, *noUVWColor = nullptr;
    TextureFloatInterface *alphaMult = nullptr, *alphaOffset = nullptr;
    int alphaFromIntensity, invert, invertAlpha, compatibility;
    ShadeCache<AColor, rayNoResultCache> cache;

private:
    template<class Place, class Colors, class Numbers>
    void modify(const Place&, Colors&, Numbers&, int host) const;

    bool isModified = true;

    class Transparency : public TextureInterface {
    public:
        explicit Transparency(CommonTexture& texture) : texture(texture) {}
        PluginBase* getPlugin() override { return nullptr; }
        AColor getTexColor(KeloContext&) override;
        void getTexColorBounds(AColor& min, AColor& max) override;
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
        // The same whether it counts in the colours or not. So one lookup does for both: in the way in which
        // the colour is known already, or else as a surface asks for the colour that this alpha cuts out.
        float getTexFloat(KeloContext& ctx) override {
            if (const AColor* known = texture.cache.find(ctx)) return known->alpha;
            const Temporarily cutsOut(ctx.alphaCounts, true);
            return FloatOutput::getTexFloat(ctx);
        }
    };
    struct Intensity : FloatOutput {
        explicit Intensity(CommonTexture& texture)
            : FloatOutput(
                  texture, [](const AColor& c) { return c.color.intensity(); }, takeIntensity) {}
        Vector getTexGradient(KeloContext& ctx) override { return texture.getTexGradient(ctx); }
    };

    Transparency transparency{*this};
    Alpha alpha{*this};
    Intensity intensity{*this};
};

} // namespace KUtils
