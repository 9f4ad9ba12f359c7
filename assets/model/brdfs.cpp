/*
 * Describes how the layers of a material are stored and which of their values become XML
 * parameters. Each record() gives one list of fields that serves reading, writing and the asset:
 * the list order is the order in the archive, since, until and only pick the versions that hold a
 * field, and xml gives its place and name in the asset. Some entries are steps that change the
 * layer while it is read, so their position in the list matters. The name and flags common to the
 * layers are a record of their own, nested in each list.
 */
#include "assets/model/brdfs.h"

namespace OrlKeloCore {

// A layer record that is too old to hold the base record leaves these values in force, so such
// layers are named as their plug-in.
void Base_BRDF::resetBase() {
    name = pluginType();
    storedFlag1 = true;
    hostSyncLayer = storedFlag3 = false;
}

// The nested record has its own version number, 1 to 4, apart from that of the layer around it. A
// new common field therefore raises the version here and leaves those of the layers alone.
Field Base_BRDF::baseRecord() {
    // Built anew at each call and copied into both steps, because they run after this function has
    // returned. They hold this, so the field must not outlive the layer.
    const auto layout = [this] {
        Fields fields = {
            field(name),
            field(storedFlag1).since(2),
            field(hostSyncLayer).since(3),
            field(storedFlag3).since(4),
        };
        return Record{Versions(1, 4), std::move(fields)};
    };
    const auto read = [this, layout](QuickArchive& archive) {
        const bool isRead = layout().read(archive);
        // Cleans the name even after a failed read; the result still tells of the failure.
        removeControlChars(name);
        return isRead;
    };
    return step(read, [layout](QuickArchive& archive) { return layout().write(archive); });
}

// List order and XML place are independent: ior is third in the record but eighth in the asset.
// Several members are listed more than once, for versions that do not overlap. The ior texture is
// a path in versions 2 and 3 and a texture from 4 on; transparency_tex_mult follows affect_alpha
// up to version 4 and comes near the end from 5 on. Just one entry of each such member has xml, so
// its parameter is written once. When adding a version, keep the ranges apart, or a value is read
// twice and all after it shifts.
Record Glass_BRDF::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(fog_color).xml(3, "fog_color"),
        field(ior).xml(8, "ior"),
        field(storedFloat),
        field(cutoff).xml(18, "cutoff"),
        field(fog_color_mult).xml(9, "fog_color_mult"),
        field(glossiness).xml(10, "glossiness"),
        field(storedInt),
        field(subdivs).xml(20, "subdivs"),
        field(affect_shadows).xml(5, "affect_shadows", As::flag),
        field(affect_alpha).xml(6, "affect_alpha", As::flag),
        field(transparency_tex_mult).since(2).until(4),
        field(color_tex_mult).since(5).xml(19, "color_tex_mult"),
        field(glossiness_tex_mult).since(2).xml(11, "glossiness_tex_mult"),
        field(ior_tex_mult).since(2).xml(12, "ior_tex_mult"),
        texturePath(transparency_tex).since(2).until(3),
        texturePath(glossiness_tex).since(2).until(3),
        texturePath(ior_tex).since(2).until(3),
        field(translucency_on).since(3).xml(7, "translucency_on", As::flag),
        field(thickness).since(3).xml(16, "thickness"),
        field(scatter_coeff).since(3).xml(14, "scatter_coeff"),
        field(scatter_direction).since(3).xml(15, "scatter_direction"),
        field(translucency_tex_mult).since(3).xml(13, "translucency_tex_mult"),
        field(translucency).since(3).xml(4, "translucency"),
        texturePath(translucency_tex).only(3),
        field(transparency_tex).only(4),
        field(color_tex).since(5).xml(22, "color_tex").under("color_texture"),
        field(glossiness_tex).since(4).xml(23, "glossiness_tex").under("glossy_texture"),
        field(ior_tex).since(4).xml(24, "ior_texture"),
        field(translucency_tex).since(4).xml(25, "translucency_tex").under("translucency_texture"),
        field(transparency).since(5).xml(2, "transparency"),
        field(transparency_tex_mult).since(5).xml(17, "transparency_tex_mult"),
        field(transparency_tex).since(5).xml(21, "transparency_tex").under("transparency_texture"),
        baseRecord().since(6),
    };
    return {Versions(1, 6), std::move(fields), Start::asItIs};
}

// Records before version 6 hold no base record, so without this reset a reused layer would keep
// the name and flags it had before.
bool Glass_BRDF::deserialize(QuickArchive& archive) {
    resetBase();
    return Layer::deserialize(archive);
}

// The alpha switch comes after the base record because version 3 ends with that record; moving it
// up would change where version 4 data is found.
Record Diffuse_BRDF::record() {
    Fields fields = {
        field(color).xml("color"),
        field(transparency).xml("transparency"),
        field(color_tex_mult).xml("color_tex_mult"),
        field(transparency_tex_mult).xml("transparency_tex_mult"),
        texturePath(color_tex).only(1),
        texturePath(transparency_tex).only(1),
        field(color_tex).since(2).xml("color_tex").under("color_texture"),
        field(transparency_tex).since(2).xml("transparency_tex").under("transparency_texture"),
        baseRecord().since(3),
        field(use_color_tex_alpha_as_transparency).since(4).xml("use_color_tex_alpha_as_transparency"),
    };
    return {Versions(1, 4), std::move(fields)};
}

// Must come first in a list. A new layer already has a Fresnel texture, which would otherwise
// survive a record that has none; placed after the texture field, this step would discard the
// texture just read.
Field ReflectionLayer::dropDefaultFresnel() {
    return whenRead([this] { transparency_tex = nullptr; });
}

// Must come after the switch, the index and any texture field, as it uses the first two and
// replaces the third. A switch of 1 with an index of 1.6 gives a new Fresnel texture of 1.6; a
// switch of 0 leaves what was read, or no texture.
Field ReflectionLayer::applyOldFresnel() {
    return whenRead([this] {
        if (!useFresnel) return;
        const auto fresnel = std::make_shared<FresnelTexture>();
        fresnel->fresnel_ior = fresnelIor;
        transparency_tex = fresnel;
    });
}

// Blinn_BRDF and Phong_BRDF both inherit this record, so a change affects the stored form of both.
// Versions up to 5 have the Fresnel switch and no transparency texture; version 6 has the texture
// and skips both the switch and the step that applies it.
Record GlossyLayer::record() {
    Fields fields = {
        dropDefaultFresnel(),
        field(color).xml(1, "color"),
        field(reflectionColor).xml(2, "transparency", As::complement),
        field(hilightGlossiness).xml(3, "hilightGlossiness"),
        field(reflectionGlossiness).xml(4, "reflectionGlossiness"),
        field(fresnelIor).until(5),
        field(cutoff).xml(5, "cutoff"),
        field(subdivs).xml(6, "subdivs"),
        field(useFresnel).until(5),
        field(back_side).xml(7, "back_side"),
        field(auxInt),
        field(color_tex_mult).since(2).xml(8, "color_tex_mult"),
        field(hilightGlossiness_tex_mult).since(2).xml(9, "hilightGlossiness_tex_mult"),
        field(reflectionGlossiness_tex_mult).since(2).xml(10, "reflectionGlossiness_tex_mult"),
        field(transparency_tex_mult).since(6).xml(11, "transparency_tex_mult"),
        texturePath(color_tex).since(2).until(3),
        texturePath(hilightGlossiness_tex).since(2).until(3),
        texturePath(reflectionGlossiness_tex).since(2).until(3),
        field(color_tex).since(4).xml(14, "color_tex").under("color_texture"),
        field(hilightGlossiness_tex)
            .since(4)
            .xml(15, "hilightGlossiness_tex")
            .under("hilight_glossiness_texture"),
        field(reflectionGlossiness_tex)
            .since(4)
            .xml(16, "reflectionGlossiness_tex")
            .under("reflection_glossiness_texture"),
        field(transparency_tex).since(6).xml(17, "transparency_tex").under("transparency_texture"),
        applyOldFresnel().until(5),
        field(anisotropy).since(3).xml(12, "anisotropy"),
        field(anisotropy_rotation).since(3).xml(13, "anisotropy_rotation"),
        baseRecord().since(5),
    };
    return {Versions(1, 6), std::move(fields)};
}

// Unlike the glossy layers, records up to version 4 can hold a transparency texture and the
// Fresnel switch together, and then the switch wins. In a version 3 record with both, the first
// step clears the default, the field loads the stored texture, and applyOldFresnel replaces it.
Record Mirror_BRDF::record() {
    Fields fields = {
        dropDefaultFresnel(),
        field(color).xml(1, "color"),
        field(opacity).xml(2, "transparency", As::complement),
        field(transparency_tex_mult).xml(4, "transparency_tex_mult"),
        field(fresnelIor).until(4),
        field(cutoff).xml(5, "cutoff"),
        field(useFresnel).until(4),
        field(storedInt),
        texturePath(transparency_tex).until(2),
        field(color_tex_mult).since(2).xml(3, "color_tex_mult"),
        texturePath(color_tex).only(2),
        field(transparency_tex).since(3).xml(6, "transparency_tex").under("transparency_texture"),
        field(color_tex).since(3).xml(7, "color_tex").under("color_texture"),
        applyOldFresnel().until(4),
        baseRecord().since(4),
    };
    return {Versions(1, 5), std::move(fields)};
}

// The two textures do not start together: version 1 has a path for transparency but none for
// color, version 2 has both paths, and from version 3 on both are textures.
Record Light_BRDF::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(transparency).since(2).xml(2, "transparency"),
        field(intensity).xml(3, "intensity"),
        field(storedFloat).since(2),
        field(color_tex_mult).since(2).xml(5, "color_tex_mult"),
        field(transparency_tex_mult).xml(4, "transparency_tex_mult"),
        texturePath(color_tex).only(2),
        texturePath(transparency_tex).until(2),
        field(color_tex).since(3).xml(7, "color_tex").under("color_texture"),
        field(transparency_tex).since(3).xml(8, "transparency_tex").under("transp_texture"),
        baseRecord().since(4),
        field(doubleSided).since(5).xml(6, "doubleSided", As::flag),
    };
    return {Versions(1, 5), std::move(fields)};
}

// The numbers are the Id arguments of the layer types, 1, 2, 4, 8, 16 and 32, not positions in
// this list. They are stored in files, so they must not change, and a new layer type has to be
// added here too.
BRDFPtr createBRDF(int typeId) {
    return createOneOf<Base_BRDF, Glass_BRDF, Diffuse_BRDF, Blinn_BRDF, Phong_BRDF, Mirror_BRDF, Light_BRDF>(
        typeId);
}

} // namespace OrlKeloCore
