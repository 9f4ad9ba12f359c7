#pragma once

// The layers of a material. Members called stored... are kept, but mean nothing here.

#include "assets/model/textures.h"

namespace OrlKeloCore {

// Layer gives a new layer the name of its plug-in.
template<class Self, int Id, InterfaceName Plugin, class Base = Base_BRDF>
struct Layer : Member<Self, Base, Id, Plugin> {
    Layer() { this->resetBase(); }
    void reset() override {
        Member<Self, Base, Id, Plugin>::reset();
        this->resetBase();
    }
};

struct Glass_BRDF : Layer<Glass_BRDF, 1, "BRDFRefraction"> {
    Record record() override;
    bool deserialize(QuickArchive&) override;

    Color color = Color::white(), transparency, fog_color = Color::white(), translucency = Color::white();
    float ior = 1.55f, storedFloat = 1.55f, cutoff = 0.001f, fog_color_mult = 1, glossiness = 1;
    float thickness = 1000, scatter_coeff = 0, scatter_direction = 1;
    int subdivs = 8, storedInt = 5, affect_shadows = 0, affect_alpha = 0, translucency_on = 0;
    TexturePtr color_tex, transparency_tex, glossiness_tex, ior_tex, translucency_tex;
    float color_tex_mult = 1, transparency_tex_mult = 1, glossiness_tex_mult = 1, ior_tex_mult = 1;
    float translucency_tex_mult = 1;
};

struct Diffuse_BRDF : Layer<Diffuse_BRDF, 2, "BRDFDiffuse"> {
    Record record() override;

    Color color = Color(0.5f), transparency;
    TexturePtr color_tex, transparency_tex;
    float color_tex_mult = 1, transparency_tex_mult = 1;
    bool use_color_tex_alpha_as_transparency = false;
};

// A new reflection layer is weaker towards the normal: it has a Fresnel texture as its transparency.
struct ReflectionLayer : Base_BRDF {
    Color color = Color::white();
    float cutoff = 0.01f;
    TexturePtr color_tex, transparency_tex = std::make_shared<FresnelTexture>();
    float color_tex_mult = 1, transparency_tex_mult = 1;

protected:
    Field dropDefaultFresnel();
    Field applyOldFresnel();

    // Old records have a switch and an index of refraction in place of that texture.
    int useFresnel = 0;
    float fresnelIor = 0;
};

struct GlossyLayer : ReflectionLayer {
    Record record() override;

    // Reads the wrong way round: 0.25 reflects 0.75. Its complement becomes the plug-in's "transparency",
    // which is the share that the plug-in reflects.
    Color reflectionColor = Color::white();
    float hilightGlossiness = 1, reflectionGlossiness = 1, anisotropy = 0, anisotropy_rotation = 0;
    int subdivs = 8, auxInt = 5, back_side = 0;
    TexturePtr hilightGlossiness_tex, reflectionGlossiness_tex;
    float hilightGlossiness_tex_mult = 1, reflectionGlossiness_tex_mult = 1;
};

struct Blinn_BRDF : Layer<Blinn_BRDF, 4, "BRDFReflection", GlossyLayer> {};
struct Phong_BRDF : Layer<Phong_BRDF, 8, "BRDFReflection", GlossyLayer> {};

struct Mirror_BRDF : Layer<Mirror_BRDF, 16, "BRDFReflection", ReflectionLayer> {
    Record record() override;

    Color opacity = Color::white();
    int storedInt = 1;
};

struct Light_BRDF : Layer<Light_BRDF, 32, "BRDFLight"> {
    Record record() override;

    Color color = Color::white(), transparency;
    float intensity = 1, storedFloat = 1;
    TexturePtr color_tex, transparency_tex;
    float color_tex_mult = 1, transparency_tex_mult = 1;
    int doubleSided = 1;
};

} // namespace OrlKeloCore
