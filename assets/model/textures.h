/*
 * Declares the stored textures with the values that a new one starts with. Each names its own
 * class, its family, its type number and its plug-in in the Member base, and gives generic code
 * access to its members through record(). The type number is what createTexture() matches, so it
 * must stay unique and must not change once records hold it. Companions such as generators,
 * bitmaps and other textures are held by shared pointers and may be null.
 */
#pragma once

// Stored textures. Members are named as the parameters of their plug-ins.

#include "assets/model/lights.h"
#include "assets/model/uvw.h"

namespace OrlKeloCore {

struct BitmapTexture : Member<BitmapTexture, BaseTexture, 0, "TexBitmap"> {
    Record record() override;

    // Both pointers start null; createBitmapTextureForFile() shows the pair that a texture for an
    // image file gets.
    UVWPtr uvwgen;
    BitmapPtr bitmap;
    bool tile = true;
};

// The stored colours are opacities, the plug-in's are transparencies.
struct FresnelTexture : Member<FresnelTexture, BaseTexture, 1, "TexFresnel"> {
    Record record() override;

    TexturePtr black_color_tex, white_color_tex, fresnel_ior_tex, refract_ior_tex;
    Color white_color = Color::white(), black_color = Color(65 / 255.0f);
    float fresnel_ior = 1.55f, refract_ior = 1.55f;
    float black_color_tex_mult = 1, white_color_tex_mult = 1;
    float fresnel_ior_tex_mult = 1, refract_ior_tex_mult = 1;
};

struct UVWTexture : Member<UVWTexture, BaseTexture, 2, "TexUVW"> {
    Record record() override;

    UVWPtr uvwgen;
};

struct NoiseTexture : Member<NoiseTexture, BaseTexture, 3, "TexNoise"> {
    Record record() override;

    UVWPtr uvwgen;
    TexturePtr color1_tex, color2_tex;
    Color color1 = Color::white(), color2;
    float persistence = 1, amplitude_ratio = 1, frequency_ratio = 2, frequency1 = 1, amplitude1 = 1;
    float size = 1, mix_ratio = 0.5f, bias = 0, color1_tex_mult = 1, color2_tex_mult = 1;
    int octaves = 3, noiseType = 0, inflection = 0;
};

struct AColorTexture : Member<AColorTexture, BaseTexture, 5, "TexAColor"> {
    AColorTexture() = default;
    // Explicit, so that a plain colour is not silently taken for a texture.
    explicit AColorTexture(const Color& color) : texture(color) {}
    Record record() override;

    AColor texture{1, 1, 1, 1};
};

struct CheckerTexture : Member<CheckerTexture, BaseTexture, 4, "TexChecker"> {
    Record record() override;

    // The only texture here that starts with a generator and with textures for both of its
    // colours. The initialisers run for each object, so two new checkers share none of them.
    UVWPtr uvwgen = std::make_shared<GenPlanarWorldUVW>();
    TexturePtr white_color = std::make_shared<AColorTexture>(Color::white());
    TexturePtr black_color = std::make_shared<AColorTexture>(Color());
    float white_color_tex_mult = 1, black_color_tex_mult = 1;
    bool tile_u = true, tile_v = true;
};

struct GridTexture : Member<GridTexture, BaseTexture, 6, "TexGrid"> {
    Record record() override;

    UVWPtr uvwgen;
    TexturePtr line_color, fill_color;
    float line_color_tex_mult = 1, fill_color_tex_mult = 1, u_width = 0.1f, v_width = 0.1f;
};

struct ClothTexture : Member<ClothTexture, BaseTexture, 7, "TexCloth"> {
    Record record() override;

    UVWPtr uvwgen;
    // The gaps and the v threads start white and the u threads black, each with a fourth component
    // of 1.
    AColor gap_color{1, 1, 1, 1}, u_color{0, 0, 0, 1}, v_color{1, 1, 1, 1};
    float u_width = 0.1f, v_width = 0.1f;
    bool tile = true; // in both directions

private:
    void writeLastParameters(AssetXmlWriter&) override;
};

struct BulgeTexture : Member<BulgeTexture, BaseTexture, 8, "TexBulge"> {
    Record record() override;

    UVWPtr uvwgen;
    float u_width = 0.1f, v_width = 0.1f;
};

struct InvertTexture : Member<InvertTexture, BaseTexture, 9, "TexInvert"> {
    Record record() override;

    TexturePtr texture;
    bool invert_alpha = false;
};

struct BlendTexture : Member<BlendTexture, BaseTexture, 10, "TexBlend"> {
    Record record() override;

    TexturePtr color_a, color_b;
    float color_a_tex_mult = 1, color_b_tex_mult = 1, blend_amount = 0.5f;
};

struct RampTexture : Member<RampTexture, BaseTexture, 11, "TexRamp"> {
    Record record() override;

    UVWPtr uvwgen;
    TexturePtr colors;
    float positions = 0.5f, u_wave = 0, v_wave = 0;
    int type = 0, interpolation = 1;
};

// Its asset only names the sun. Its record also carries the default sun, which reading it replaces.
struct SkyTexture : Member<SkyTexture, BaseTexture, 12, "TexSky">, SunSettings {
    Record record() override;
    TexturePtr clone() override; // with a uuid of its own
    void writeXML(AssetXmlWriter&, const std::wstring& parentUrl) override;

    // Points at the light that defaultSunLight() hands out, not at a copy. A change made through
    // this pointer reaches whoever else holds that light, which is why reading swaps the pointer
    // and does not fill the light.
    LightPtr sun = defaultSunLight();
    bool sky_flag = false;
    // Made anew for each sky and replaced by the stored one from version 2 on; a version 1 record
    // has none.
    std::wstring uuid = createUuidString();

private:
    // Null both when there is no light and when sun is a light of another class, so the result has
    // to be tested before use.
    SunLight* sunLight() const { return dynamic_cast<SunLight*>(sun.get()); }
    // False only when the byte announces a sun whose record cannot be read.
    bool readSun(QuickArchive&);
    Field oldSunRecord();
    Field sunRecord();
    Field sunIsDefault();
    void writeLastParameters(AssetXmlWriter&) override;
};

} // namespace OrlKeloCore
