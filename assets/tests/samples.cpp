/*
 * Builds stored assets byte by byte, together with what is expected of them. Each sample names a
 * family and a type, then gives the newest version's bytes and a text of parameters in the form
 * Document gathers. Older versions may follow, paired either with newest-version bytes, where
 * moved and defaulted fields show, or with a text of just the parameters that differ from the
 * newest. Field values mostly count up in stored order, so a number in a text leads back to its
 * place in the bytes. The last two functions build parameters and options for a given version.
 */
#include "assets/tests/samples.h"

#include "assets/options/physical_camera.h"

using namespace OrlKeloCore;

namespace {

// Both ends are included: run(1.f, 4.f) appends 1, 2, 3 and 4, and a first above last appends
// nothing. T also fixes the stored type, so floats and ints are not interchangeable.
template<class T> Bytes run(T first, T last) {
    Bytes all;
    for (T value = first; value <= last; value++) all = all.with(value);
    return all;
}
Bytes floats(float first, float last) { return run(first, last); }
Bytes ints(int first, int last) { return run(first, last); }
// An optional child is a true flag and then the child. A lone false means none, as for the first
// texture of TexNoise, which reads as "color1_tex=".
Bytes some(const Bytes& child) { return Bytes(true, child); }

// Stored as the complement of what is read. As a glossy layer's transparency it gives 0.75,0,0: 1
// - 0.25, 1 - 1, and 1 - 1.5 cut from -0.5 to 0.
const Bytes tint(0.25f, 1.f, 1.5f);
// Takes the place of the bare shiftedBy(5) that older lights hold; see the pair for version 2 of
// light type 0.
const Bytes keyedPlace(version(1), 1, 8, 0.0, shiftedBy(5));
// Nine floats and three integers, which a text shows as one list of twelve:
// 0,0,0,2,3,4,5,6,7,0,1,0.
const Bytes components(version(1), 0.f, 0.f, 0.f, floats(2, 7), 0, 1, 0);

// Children, each of another type.
const Bytes planar(0, version(1), shiftedBy(1), components);
// A child carries its type number ahead of its version. As a sample of its own the same texture
// has the 5 outside its bytes, which then begin with version(1).
const Bytes plain(5, version(1), floats(1, 4));
const Bytes coordinates(2, version(1), planar);
const Bytes bulge(8, version(1), planar, 1.f, 2.f);
const Bytes invert(9, version(1), plain, true);
// Both textures are absent. One that is present has a float of its own behind it, as in the
// TexBlend sample, so here the amount comes straight after the two flags.
const Bytes blend(10, version(2), false, false, 0.5f);

const Bytes layerName(version(4), "L", false, true, true);
const Bytes diffuse(2, version(4), floats(1, 8), false, false, layerName, true);

Bytes named(const char* name) { return Bytes(version(2), name, "id"); }
// Material type 1 as a child. The 0 after the version is the number of layers, so none follows;
// the next four integers, the name and the last 0 stand where the full sample has 2 to 5, m and 6.
Bytes layered(const char* name) { return Bytes(1, version(4), 0, 1, 0, 1, 1, named(name), 0); }

std::vector<Sample> companions() {
    const Bytes channel(shiftedBy(1), shiftedBy(2));
    // In uvw type 3 the old 10, 20, 1, 2 land crossed: 20 in slot one, 10 in three, 2 in ten and 1
    // in twelve, with 1,1,1 filled into four to six. In type 4 they keep their order, 10 and 20 in
    // slots one and two, 1 and 2 in ten and eleven, but move behind 2, 3, 4 into the second block,
    // while the first is filled with defaults. In tex_transform the floats 2, 3, 4 form the
    // diagonal and 5, 6, 7 the last row.
    return {
        {Sample::bitmap, 0, Bytes(version(1), 3, 4.f, 5.f, "a"),
         "filter_type=3 filter_blur=4 gamma=5 file=a"},
        {Sample::uvw, 0, Bytes(version(1), shiftedBy(1), components),
         "uvw_transform=0,0,0,2,3,4,5,6,7,0,1,0"},
        {Sample::uvw, 1, Bytes(version(1), shiftedBy(1), components),
         "uvw_transform=0,0,0,2,3,4,5,6,7,0,1,0"},
        {Sample::uvw,
         3,
         Bytes(version(2), floats(1, 9), 3, components),
         "uvw_matrix=0,0,0,2,3,4,5,6,7,0,1,0 mapping_type=mirror_ball",
         {{Bytes(version(1), floats(1, 9), 4, 10.f, 20.f, 1, 2),
           "uvw_matrix=20,0,10,1,1,1,0,0,0,2,0,1 mapping_type=spherical"}}},
        {Sample::uvw,
         4,
         Bytes(version(2), channel, 2, 3, 4, components, version(1), Bytes(0).times(3), floats(2, 7), 0, 0,
               0),
         "uvw_transform=0,0,0,2,3,4,5,6,7,0,1,0 tex_transform=2,0,0,0,3,0,0,0,4,5,6,7 wrap_u=2 wrap_v=3 "
         "uvw_channel=4",
         {{Bytes(version(1), channel, 10.f, 20.f, 1, 2, 2, 3, 4),
           Bytes(version(2), channel, 2, 3, 4, version(1), 0, 0, 0, 1.f, 1.f, 1.f, Bytes(0).times(6),
                 version(1), 10.f, 20.f, 0, 1.f, 1.f, 1.f, 0, 0, 0, 1, 2, 0)}}},
    };
}

std::vector<Sample> textures() {
    const Bytes checker(planar, plain, bulge, false, true);
    // Version 2 puts two floats between this and the widths, so the old 4, 5 become 1, 1, 4, 5 and
    // still read as u_width and v_width.
    const Bytes grid(planar, plain, bulge);
    // Three colours of four numbers each, then the widths 13 and 14. Version 1 ends here and reads
    // as tiled both ways.
    const Bytes cloth(planar, floats(1, 14));
    const Bytes air(floats(1, 11), ints(12, 14), false);
    // Unlike the textures above, this child has no type number before its version. Its layout is
    // that of version 4 of light type 5.
    const Bytes sun(version(4), air, "own", "name", false, true, keyedPlace);
    // In type 1 both colours are stored as complements: 0.25, 1, 1.5 read as white 0.75,0,0, cut
    // at 0, while 0.5, 0, -1 read as black 0.5,1,2, not cut at 1. Mind the order there: the
    // colours come white first, but the multipliers 4 and 5 and the first two textures come black
    // first.
    return {
        {Sample::texture, 0,
         Bytes(version(1), 1, 0, version(1), shiftedBy(1), components, version(1), 1, 1.f, 1.f, "a", false),
         "uvwgen=/TexBitmap/uvwgen/UVWGenObject bitmap=/TexBitmap/buffer/BitmapBuffer tile?=0"},
        {Sample::texture,
         1,
         Bytes(version(2), tint, 0.5f, 0.f, -1.f, floats(2, 7), some(plain), some(bulge), some(invert),
               some(blend)),
         "white_color=0.75,0,0 black_color=0.5,1,2 fresnel_ior=2 refract_ior=3 black_color_tex_mult=4 "
         "white_color_tex_mult=5 fresnel_ior_tex_mult=6 refract_ior_tex_mult=7 "
         "black_color_tex=/TexFresnel/reflection_tex/TexAColor "
         "white_color_tex=/TexFresnel/refraction_tex/TexBulge "
         "fresnel_ior_tex=/TexFresnel/fresnel_ior_tex/TexInvert "
         "refract_ior_tex=/TexFresnel/refract_ior_tex/TexBlend",
         {{Bytes(version(1), tint, 0.5f, 0.f, -1.f, 2.f, 3.f),
           "black_color_tex_mult=1 white_color_tex_mult=1 fresnel_ior_tex_mult=1 refract_ior_tex_mult=1 "
           "black_color_tex= white_color_tex= fresnel_ior_tex= refract_ior_tex="}}},
        {Sample::texture, 2, Bytes(version(1), planar), "uvwgen=/TexUVW/uvwgen/UVWGenPlanarWorld"},
        {Sample::texture, 3, Bytes(version(1), planar, false, some(plain), floats(1, 16), ints(17, 19)),
         "uvwgen=/TexNoise/uvwgen/UVWGenPlanarWorld color1_tex= color2_tex=/TexNoise/color2_tex/TexAColor "
         "color1=1,2,3 color2=4,5,6 persistence=7 amplitude_ratio=8 frequency_ratio=9 frequency1=10 "
         "amplitude1=11 "
         "size=12 mix_ratio=13 bias=14 color1_tex_mult=15 color2_tex_mult=16 octaves=17 noiseType=18 "
         "inflection=19"},
        {Sample::texture,
         4,
         Bytes(version(2), checker, 2.f, 3.f),
         "uvwgen=/TexChecker/uvwgen/UVWGenPlanarWorld white_color=/TexChecker/white_color/TexAColor "
         "black_color=/TexChecker/black_color/TexBulge tile_u?=0 tile_v?=1",
         {{Bytes(version(1), checker), Bytes(version(2), checker, 1.f, 1.f)}}},
        {Sample::texture, 5, Bytes(version(1), floats(1, 4)), "texture=1,2,3,4"},
        {Sample::texture,
         6,
         Bytes(version(2), grid, floats(2, 5)),
         "uvwgen=/TexGrid/uvwgen/UVWGenPlanarWorld line_color=/TexGrid/line_color/TexAColor "
         "fill_color=/TexGrid/fill_color/TexBulge u_width=4 v_width=5",
         {{Bytes(version(1), grid, 4.f, 5.f), Bytes(version(2), grid, 1.f, 1.f, 4.f, 5.f)}}},
        {Sample::texture,
         7,
         Bytes(version(2), cloth, false),
         "uvwgen=/TexCloth/uvwgen/UVWGenPlanarWorld gap_color=1,2,3,4 u_color=5,6,7,8 v_color=9,10,11,12 "
         "u_width=13 v_width=14 tile_u?=0 tile_v?=0",
         {{Bytes(version(1), cloth), "tile_u?=1 tile_v?=1"}}},
        {Sample::texture, 8, Bytes(version(1), planar, 1.f, 2.f),
         "uvwgen=/TexBulge/uvwgen/UVWGenPlanarWorld u_width=1 v_width=2"},
        {Sample::texture, 9, Bytes(version(1), plain, true),
         "texture=/TexInvert/base_texture/TexAColor invert_alpha?=1"},
        {Sample::texture,
         10,
         Bytes(version(2), false, some(plain), 2.f, 3.f),
         "color_a= color_b=/TexBlend/color_b/TexAColor blend_amount=3",
         {{Bytes(version(1), some(bulge), some(plain), 3.f),
           Bytes(version(2), some(bulge), 1.f, some(plain), 1.f, 3.f)}}},
        {Sample::texture, 11, Bytes(version(1), planar, plain, floats(1, 3), 4, 5),
         "uvwgen=/TexRamp/uvwgen/UVWGenPlanarWorld colors=/TexRamp/colors/TexAColor positions=1 u_wave=2 "
         "v_wave=3 "
         "type=4 interpolation=5"},
        {Sample::texture,
         12,
         Bytes(version(3), some(sun), air, true, "sky", keyedPlace, version(4), air, "default", "", true,
               false, keyedPlace, false),
         "sun=/SunLight",
         {{Bytes(version(1), some(sun)), ""},
          {Bytes(version(2), some(sun), shiftedBy(5), air, true, "sky"), ""}}},
    };
}

Sample glass() {
    // The part that all six versions share. A switch may hold more than 1: the 2 reads as
    // affect_shadows?=1. The stored 8 and 12 show up in no parameter of the text.
    const Bytes common(floats(1, 11), ints(12, 13), 2, 0);
    // The switch, then 17 as thickness, 18 and 19 as scatter coefficient and direction, 20 as
    // texture multiplier and 21 to 23 as colour. Versions 1 and 2 lack this block and read as
    // switched off with a thickness of 1000.
    const Bytes scattering(1, floats(17, 23));
    const Bytes fifth(common, floats(14, 16), scattering, some(plain), some(bulge), some(invert), some(blend),
                      floats(24, 27), some(coordinates));
    // Versions 2 and 3 name textures by file, and a name turns into a TexBitmap, as "c" does for
    // ior_texture. Their multipliers begin with 27, which belongs to the transparency texture, the
    // first of their textures. Version 4 has child textures but keeps that order, so its color_tex
    // is empty. From version 5 on the colour texture and its 14 take the first place, and the
    // transparency data moves behind the other textures.
    return {
        Sample::brdf,
        1,
        Bytes(version(6), fifth, version(4), "BRDFRefraction", false, true, true),
        "color=1,2,3 transparency=24,25,26 fog_color=4,5,6 translucency=21,22,23 affect_shadows?=1 "
        "affect_alpha?=0 "
        "translucency_on?=1 ior=7 fog_color_mult=10 glossiness=11 glossiness_tex_mult=15 ior_tex_mult=16 "
        "translucency_tex_mult=20 scatter_coeff=18 scatter_direction=19 thickness=17 "
        "transparency_tex_mult=27 "
        "cutoff=9 color_tex_mult=14 subdivs=13 transparency_tex=/BRDFRefraction/transparency_texture/TexUVW "
        "color_tex=/BRDFRefraction/color_texture/TexAColor "
        "glossiness_tex=/BRDFRefraction/glossy_texture/TexBulge "
        "ior_texture=/BRDFRefraction/ior_texture/TexInvert "
        "translucency_tex=/BRDFRefraction/translucency_texture/TexBlend",
        {{Bytes(version(1), common),
          "transparency=0,0,0 translucency=1,1,1 translucency_on?=0 glossiness_tex_mult=1 ior_tex_mult=1 "
          "translucency_tex_mult=1 scatter_coeff=0 scatter_direction=1 thickness=1000 "
          "transparency_tex_mult=1 "
          "color_tex_mult=1 transparency_tex= color_tex= glossiness_tex= ior_texture= translucency_tex="},
         {Bytes(version(2), common, 27.f, 15.f, 16.f, "a", "", "c"),
          "transparency=0,0,0 translucency=1,1,1 translucency_on?=0 translucency_tex_mult=1 scatter_coeff=0 "
          "scatter_direction=1 thickness=1000 color_tex_mult=1 "
          "transparency_tex=/BRDFRefraction/transparency_texture/TexBitmap(a) color_tex= glossiness_tex= "
          "ior_texture=/BRDFRefraction/ior_texture/TexBitmap(c) translucency_tex="},
         {Bytes(version(3), common, 27.f, 15.f, 16.f, "", "b", "", scattering, "d"),
          "transparency=0,0,0 color_tex_mult=1 transparency_tex= color_tex= "
          "glossiness_tex=/BRDFRefraction/glossy_texture/TexBitmap(b) ior_texture= "
          "translucency_tex=/BRDFRefraction/translucency_texture/TexBitmap(d)"},
         {Bytes(version(4), common, 27.f, 15.f, 16.f, scattering, some(coordinates), some(bulge),
                some(invert), some(blend)),
          "transparency=0,0,0 color_tex_mult=1 color_tex="},
         {Bytes(version(5), fifth),
          Bytes(version(6), fifth, version(4), "BRDFRefraction", true, false, false)}}};
}

Sample glossy(int type) {
    // The head of versions 1 to 5. Its 1.25 and useFresnel have no field in version 6, where a
    // Fresnel texture expresses both.
    const auto first = [](int useFresnel) {
        return Bytes(floats(1, 3), tint, 4.f, 5.f, 1.25f, 6.f, 7, useFresnel, 8, 9);
    };
    const Bytes sixth(version(6), floats(1, 3), tint, floats(4, 6), ints(7, 9), floats(10, 12));
    const Bytes children(some(plain), some(bulge), some(invert));
    // What useFresnel turns into: texture type 1 with the layer's 1.25 as fresnel_ior, 1.55 as
    // refract_ior, multipliers of 1 and no textures of its own. The colours are complements, so
    // the stored 1 reads as 0 and 65/255 as 190/255, about 0.745.
    const Bytes fresnel(1, version(2), 1.f, 1.f, 1.f, Bytes(65 / 255.f).times(3), 1.25f, 1.55f,
                        Bytes(1.f).times(4), Bytes(false).times(4));
    // The float ahead of the first three textures, 13, is the transparency multiplier. Versions 1
    // to 5 have none and get 1. Their transparency texture comes from useFresnel alone: first(1)
    // gives a TexFresnel and first(0) leaves it empty.
    return {
        Sample::brdf,
        type,
        Bytes(sixth, 13.f, children, some(blend), 14.f, 15.f, version(4), "BRDFReflection", true, true, true),
        "color=1,2,3 transparency=0.75,0,0 hilightGlossiness=4 reflectionGlossiness=5 cutoff=6 subdivs=7 "
        "back_side=8 "
        "color_tex_mult=10 hilightGlossiness_tex_mult=11 reflectionGlossiness_tex_mult=12 "
        "transparency_tex_mult=13 "
        "anisotropy=14 anisotropy_rotation=15 color_tex=/BRDFReflection/color_texture/TexAColor "
        "hilightGlossiness_tex=/BRDFReflection/hilight_glossiness_texture/TexBulge "
        "reflectionGlossiness_tex=/BRDFReflection/reflection_glossiness_texture/TexInvert "
        "transparency_tex=/BRDFReflection/transparency_texture/TexBlend",
        {{Bytes(version(1), first(0)), "color_tex_mult=1 hilightGlossiness_tex_mult=1 "
                                       "reflectionGlossiness_tex_mult=1 transparency_tex_mult=1 "
                                       "anisotropy=0 anisotropy_rotation=0 color_tex= hilightGlossiness_tex= "
                                       "reflectionGlossiness_tex= transparency_tex="},
         {Bytes(version(2), first(1), floats(10, 12), "", "b", ""),
          "transparency_tex_mult=1 anisotropy=0 anisotropy_rotation=0 color_tex= "
          "hilightGlossiness_tex=/BRDFReflection/hilight_glossiness_texture/TexBitmap(b) "
          "reflectionGlossiness_tex= "
          "transparency_tex=/BRDFReflection/transparency_texture/TexFresnel"},
         {Bytes(version(3), first(0), floats(10, 12), "a", "", "c", 14.f, 15.f),
          "transparency_tex_mult=1 color_tex=/BRDFReflection/color_texture/TexBitmap(a) "
          "hilightGlossiness_tex= "
          "reflectionGlossiness_tex=/BRDFReflection/reflection_glossiness_texture/TexBitmap(c) "
          "transparency_tex="},
         {Bytes(version(4), first(0), floats(10, 12), children, 14.f, 15.f),
          "transparency_tex_mult=1 transparency_tex="},
         {Bytes(version(5), first(1), floats(10, 12), children, 14.f, 15.f, version(3), "L", false, true),
          Bytes(sixth, 1.f, children, some(fresnel), 14.f, 15.f, version(4), "L", false, true, false)}}};
}

std::vector<Sample> layers() {
    const Bytes two(some(plain), some(bulge));
    // Plays the part that first has in glossy, but in another order: 1.25 stands between 4 and 5,
    // and useFresnel before the last integer.
    const auto mirror = [](int useFresnel) {
        return Bytes(floats(1, 3), tint, 4.f, 1.25f, 5.f, useFresnel, 6);
    };
    // In type 16 Fresnel wins over a stored transparency texture: version 1 with mirror(1) and
    // file "a" reads as TexFresnel, version 2 with mirror(0) as the bitmap. Version 1 of type 32
    // has 7 and 10 right behind the colour, since it lacks transparency and the colour multiplier,
    // which read as 0,0,0 and 1. Version 3 of type 2 shows a layer name losing the tab and line
    // break around its L.
    return {
        glass(),
        {Sample::brdf,
         2,
         Bytes(version(4), floats(1, 8), two, layerName, true),
         "color=1,2,3 transparency=4,5,6 color_tex_mult=7 transparency_tex_mult=8 "
         "color_tex=/L/color_texture/TexAColor "
         "transparency_tex=/L/transparency_texture/TexBulge use_color_tex_alpha_as_transparency?=1",
         {{Bytes(version(1), floats(1, 8), "a", "b"),
           "color_tex=/BRDFDiffuse/color_texture/TexBitmap(a) "
           "transparency_tex=/BRDFDiffuse/transparency_texture/TexBitmap(b) "
           "use_color_tex_alpha_as_transparency?=0"},
          {Bytes(version(2), floats(1, 8), two),
           Bytes(version(4), floats(1, 8), two, version(4), "BRDFDiffuse", true, false, false, false)},
          {Bytes(version(3), floats(1, 8), two, version(2), "\tL\n", false),
           Bytes(version(4), floats(1, 8), two, version(4), "L", false, false, false, false)}}},
        glossy(4),
        glossy(8),
        {Sample::brdf,
         16,
         Bytes(version(5), floats(1, 3), tint, 4.f, 5.f, 6, 7.f, false, some(bulge), layerName),
         "color=1,2,3 transparency=0.75,0,0 color_tex_mult=7 transparency_tex_mult=4 cutoff=5 "
         "transparency_tex= "
         "color_tex=/L/color_texture/TexBulge",
         {{Bytes(version(1), mirror(1), "a"),
           "color_tex_mult=1 transparency_tex=/BRDFReflection/transparency_texture/TexFresnel color_tex="},
          {Bytes(version(2), mirror(0), "a", 7.f, "b"),
           "transparency_tex=/BRDFReflection/transparency_texture/TexBitmap(a) "
           "color_tex=/BRDFReflection/color_texture/TexBitmap(b)"},
          {Bytes(version(3), mirror(0), 7.f, some(plain), false),
           "transparency_tex=/BRDFReflection/transparency_texture/TexAColor color_tex="},
          {Bytes(version(4), mirror(1), 7.f, two, version(1), "L"),
           "transparency_tex=/L/transparency_texture/TexFresnel"}}},
        {Sample::brdf,
         32,
         Bytes(version(5), floats(1, 10), two, layerName, 0),
         "color=1,2,3 transparency=4,5,6 intensity=7 transparency_tex_mult=10 color_tex_mult=9 "
         "doubleSided?=0 "
         "color_tex=/L/color_texture/TexAColor transparency_tex=/L/transp_texture/TexBulge",
         {{Bytes(version(1), floats(1, 3), 7.f, 10.f, "a"),
           "transparency=0,0,0 color_tex_mult=1 doubleSided?=1 color_tex= "
           "transparency_tex=/BRDFLight/transp_texture/TexBitmap(a)"},
          {Bytes(version(2), floats(1, 10), "a", ""),
           "doubleSided?=1 color_tex=/BRDFLight/color_texture/TexBitmap(a) transparency_tex="},
          {Bytes(version(3), floats(1, 10), two),
           Bytes(version(5), floats(1, 10), two, version(4), "BRDFLight", true, false, false, 1)},
          {Bytes(version(4), floats(1, 10), two, layerName), "doubleSided?=1"}}},
    };
}

std::vector<Sample> materials() {
    // These names end up in URLs such as /M/A, so a text shows which child landed in which slot.
    const Bytes m = named("M"), a = layered("A"), b = layered("B");
    const Bytes unnamed(version(2), "DefaultMaterial", "");
    // Version 1 of type 5 ends with sides, and its transparency part is filled with no texture,
    // 0,0,0 and a multiplier of 1. Version 2 has that part as behind and lacks just the name.
    const Bytes sides(some(a), some(b), some(plain), floats(1, 4), true), behind(some(bulge), floats(5, 8));
    // The 2 before the texts is the number of object names and has to match them. The ampersand
    // appears escaped in the expected text, because Document does not undo XML escapes.
    const Bytes excluded(2, some(a), 2, "Tom & Jerry", "Door");
    // Width, opacity, distortion and colour in this order, each as value, multiplier and texture.
    // The four textures differ in type, so an exchanged pair shows in the text. Version 1 ends
    // here and reads a silhouette multiplier of 1.5, switched off.
    const Bytes toon(some(a), 1.f, 2.f, some(plain), 3.f, 4.f, some(bulge), 5.f, 6.f, some(invert),
                     floats(7, 10), some(blend), floats(11, 14), false, true, m);
    // Names in version 1 get cleaned. "3D wall 2" becomes "a3D_wall_": a letter goes before the
    // leading digit, spaces turn into underscores and the digits at the end are dropped. In the
    // same way "M7" reads as M, and "2024", with nothing left, as DefaultMaterial. Version 2 of
    // type 3 keeps its "M 7" unchanged. Type 6 comes twice because the value behind its two
    // versions is a text after a 1 and an integer after a 2.
    return {
        {Sample::material,
         0,
         Bytes(version(2), 2, 3, diffuse, m),
         "",
         {{Bytes(version(1), 2, 3, "3D wall 2", diffuse),
           Bytes(version(2), 2, 3, diffuse, version(2), "a3D_wall_", "")}}},
        {Sample::material,
         1,
         Bytes(version(4), 1, diffuse, ints(2, 5), m, 6),
         "double_sided=2 brdfs=/M/L",
         {{Bytes(version(1), 1, diffuse, 2, 3, "2024"),
           Bytes(version(4), 1, diffuse, 2, 3, 1, 1, unnamed, 0)},
          {Bytes(version(2), 1, diffuse, 2, 3, version(1), ""),
           Bytes(version(4), 1, diffuse, 2, 3, 1, 1, unnamed, 0)},
          {Bytes(version(3), 1, diffuse, ints(2, 5), named("\tM\r\n")),
           Bytes(version(4), 1, diffuse, ints(2, 5), m, 0)}}},
        {Sample::material,
         2,
         Bytes(version(2), 2, a, b, m),
         "",
         {{Bytes(version(1), 2, a, b, ""), Bytes(version(2), 2, a, b, unnamed)}}},
        {Sample::material,
         3,
         Bytes(version(3), 2.f, some(plain), a, m),
         "bump_tex_mult=2 base_mtl=/M/A bump_tex=/M/bump_tex/TexAColor",
         {{Bytes(version(1), "M7", "a", 2.f, a), "bump_tex=/M/bump_tex/TexBitmap(a)"},
          {Bytes(version(2), "M 7", 2.f, some(plain), a),
           Bytes(version(3), 2.f, some(plain), a, version(2), "M 7", "")}}},
        {Sample::material, 4, Bytes(version(1), m), ""},
        {Sample::material,
         5,
         Bytes(version(3), sides, behind, m),
         "front=/M/A back=/M/B translucency_tex=/M/translucency_tex/TexAColor "
         "transparency_tex=/M/transparency_tex/TexBulge "
         "translucency=1,2,3 transparency=5,6,7 translucency_tex_mult=4 transparency_tex_mult=8 "
         "force_1sided?=1",
         {{Bytes(version(1), sides), Bytes(version(3), sides, false, 0.f, 0.f, 0.f, 1.f, unnamed)},
          {Bytes(version(2), sides, behind), Bytes(version(3), sides, behind, unnamed)}}},
        {Sample::material, 6, Bytes(version(1), version(1), 1, "Brick", a, m), ""},
        {Sample::material, 6, Bytes(version(1), version(1), 2, 7, a, m), ""},
        {Sample::material, 7, Bytes(version(1), m, false, some(b), true), "front= back=/M/B force_1sided?=1"},
        {Sample::material, 8,
         Bytes(version(1), m, some(a), some(plain), some(bulge), some(invert), some(blend), floats(1, 16),
               true, false, true, false),
         "double_sided=1 brdfs="},
        {Sample::material,
         9,
         Bytes(version(2), m, some(a), some(plain), floats(2, 4), ints(5, 8)),
         "double_sided=1 brdfs=",
         {{Bytes(version(1), m, some(a), some(plain), 2.f),
           Bytes(version(2), m, some(a), some(plain), 2.f, 0.f, 4.f, 256, 1, 1, 1)}}},
        {Sample::material,
         10,
         Bytes(version(3), excluded, m, false),
         "base_mtl=/M/A mode=2 short_circuit?=0 objects=\"Tom &amp; Jerry\",\"Door\"",
         {{Bytes(version(1), excluded), Bytes(version(3), excluded, unnamed, true)},
          {Bytes(version(2), excluded, m), "short_circuit?=1"}}},
        {Sample::material, 11, Bytes(version(1), m, some(a), some(plain), 2.f, 3.f),
         "alpha=3 alpha_tex_mult=2 base_mtl=/M/A alpha_tex=/M/alpha_tex/TexAColor"},
        {Sample::material, 12, Bytes(version(1), m, some(a), some(b), 1.f, 2.f),
         "mtl_one=/M/A mtl_two=/M/B start_angle=1 stop_angle=2"},
        {Sample::material,
         13,
         Bytes(version(2), m, "U", some(a)),
         "",
         {{Bytes(version(1), m, "U"), Bytes(version(2), m, "U", false)}}},
        {Sample::material,
         14,
         Bytes(version(2), toon, true, 15.f),
         "base_mtl=/M/A color_tex=/M/color_tex/TexBlend distort_tex=/M/distort_tex/TexInvert "
         "opacity_tex=/M/opacity_tex/TexBulge width_tex=/M/width_tex/TexAColor color=7,8,9 color_tex_mult=10 "
         "distort=5 "
         "distort_tex_mult=6 opacity=3 opacity_tex_mult=4 width=1 width_tex_mult=2 z_threshold=11 "
         "trace_bias=12 "
         "normal_threshold=13 line_units=14 silhouette_mult=15 do_secondary?=0 divide_by_distance?=1 "
         "do_silhouette_mult?=1",
         {{Bytes(version(1), toon), "silhouette_mult=1.5 do_silhouette_mult?=0"}}},
    };
}

std::vector<Sample> pointLights() {
    // All four versions of type 0 have direct. From version 2 on soft follows, with the shadow
    // switch, 13 as subdivisions and 14 as radius; version 1 reads as shadows on, 8 and 0 instead.
    const Bytes direct(floats(7, 9), ints(10, 12), false), soft(false, 13, 14.f);
    const Bytes omni(floats(1, 11), ints(12, 15), false, false, 16, 17.f, shiftedBy(5));
    // Leaves out 4 to 7 and 12, so shadow colour, cutoff threshold and units read as 0,0,0, 0.005
    // and 0. The remaining fields keep the numbers they have in omni, which is why an older
    // version's text need list only the differences.
    const Bytes oldOmni(floats(1, 3), floats(8, 11), ints(13, 15), false);
    // The shadow switch, subdivisions, radius and place, then the two angles. Version 1 has none
    // of it and reads a coneAngle of 1 and a penumbraAngle of 0.
    const Bytes cone(false, 20, 21.f, shiftedBy(5), 22.f, 23.f),
        spot(floats(1, 15), ints(16, 19), false, true, cone);
    // Leaves out 4 to 11, 16 and the barn door switch. The four barn doors then read as 20 each,
    // with barnDoor off.
    const Bytes oldSpot(floats(1, 3), floats(12, 15), ints(17, 19), false);
    // Version 4 of types 2 and 4 adds a diffuse and a specular flag. They have opposite values, so
    // reading them in the wrong order would change the text.
    return {
        {Sample::light,
         0,
         Bytes(version(4), floats(1, 6), direct, soft, keyedPlace),
         "color=1,2,3 shadowColor=4,5,6 shadowBias=7 shadowRadius=14 intensity=8 causticSubdivs=10 "
         "photonSubdivs=11 "
         "shadowSubdivs=13 enabled?=0 shadows?=0",
         {{Bytes(version(1), floats(1, 3), direct),
           "shadowColor=0,0,0 shadowRadius=0 shadowSubdivs=8 shadows?=1"},
          {Bytes(version(2), floats(1, 3), direct, soft, shiftedBy(5)),
           Bytes(version(4), floats(1, 3), 0.f, 0.f, 0.f, direct, soft, keyedPlace)},
          {Bytes(version(3), floats(1, 3), direct, soft, keyedPlace), "shadowColor=0,0,0"}}},
        {Sample::light,
         2,
         Bytes(version(4), omni, false, true),
         "color=1,2,3 shadowColor=4,5,6 cutoffThreshold=7 shadowBias=8 decay=9 intensity=10 shadowRadius=17 "
         "units=12 "
         "photonSubdivs=13 causticSubdivs=14 shadowSubdivs=16 enabled?=0 shadows?=0 affectDiffuse?=0 "
         "affectSpecular?=1 "
         "transform=1,0,0,0,1,0,0,0,1,5,0,0",
         {{Bytes(version(1), oldOmni), "shadowColor=0,0,0 cutoffThreshold=0.005 shadowRadius=0 units=0 "
                                       "shadowSubdivs=8 shadows?=1 affectDiffuse?=1 "
                                       "transform=1,0,0,0,1,0,0,0,1,0,0,0"},
          {Bytes(version(2), oldOmni, false, 16, 17.f, shiftedBy(5)),
           "shadowColor=0,0,0 cutoffThreshold=0.005 units=0 affectDiffuse?=1"},
          {Bytes(version(3), omni), "affectDiffuse?=1"}}},
        {Sample::light,
         4,
         Bytes(version(4), spot, true, false),
         "color=1,2,3 shadowColor=4,5,6 cutoffThreshold=7 barnDoorLeft=8 barnDoorRight=9 barnDoorTop=10 "
         "barnDoorBottom=11 "
         "shadowBias=12 decay=13 intensity=14 shadowRadius=21 coneAngle=22 penumbraAngle=23 units=16 "
         "photonSubdivs=17 "
         "causticSubdivs=18 shadowSubdivs=20 enabled?=0 barnDoor?=1 shadows?=0 affectDiffuse?=1 "
         "affectSpecular?=0 "
         "transform=1,0,0,0,1,0,0,0,1,5,0,0 legacyMode?*=1",
         {{Bytes(version(1), oldSpot), "shadowColor=0,0,0 cutoffThreshold=0.005 barnDoorLeft=20 "
                                       "barnDoorRight=20 barnDoorTop=20 barnDoorBottom=20 "
                                       "shadowRadius=0 coneAngle=1 penumbraAngle=0 units=0 shadowSubdivs=8 "
                                       "barnDoor?=0 shadows?=1 affectSpecular?=1 "
                                       "transform=1,0,0,0,1,0,0,0,1,0,0,0"},
          {Bytes(version(2), oldSpot, cone), "shadowColor=0,0,0 cutoffThreshold=0.005 barnDoorLeft=20 "
                                             "barnDoorRight=20 barnDoorTop=20 barnDoorBottom=20 "
                                             "units=0 barnDoor?=0 affectSpecular?=1"},
          {Bytes(version(3), spot), "affectSpecular?=1"}}},
    };
}

std::vector<Sample> otherLights() {
    // The extent holds the shadow switch, the place and the two sizes. Version 1 lacks it and
    // reads as shadows on, sizes of 1 and no shift.
    const Bytes switches(true, false, true, true, false, true, false),
        extent(false, shiftedBy(5), 16.f, 17.f);
    const Bytes rectangle(floats(1, 10), ints(11, 15), switches, extent);
    const Bytes oldRectangle(floats(1, 3), floats(8, 10), ints(12, 15), switches);
    // Version 1 of type 5 has only air behind its place, later versions the whole sun. The place
    // leads as a bare transform up to version 3 and moves to the end as keyedPlace in version 4.
    const Bytes air(floats(1, 11), ints(12, 14), false), sun(air, "id", "name");
    const Bytes ies(shiftedBy(5), floats(1, 11), ints(12, 14), false, true, true, "a.ies");
    const Bytes sphere(shiftedBy(5), floats(1, 10), ints(11, 14), false, true, false, true, true);
    // Type 6 keeps its place in front and bare in all versions; its version 3 appends the
    // intensity 15, which older data reads as 1. The three flags that version 2 of type 7 adds
    // count as on for version 1.
    return {
        {Sample::light,
         3,
         Bytes(version(4), rectangle, false, true, false),
         "color=1,2,3 shadowColor=4,5,6 cutoffThreshold=7 shadowBias=8 intensity=9 u_size=16 v_size=17 "
         "units=11 "
         "photonSubdivs=14 causticSubdivs=13 subdivs=12 enabled?=0 doubleSided?=1 invisible?=0 "
         "lightPortal?=1 noDecay?=1 "
         "storeWithIrradianceMap?=1 ignoreLightNormals?=0 shadows?=0 affectDiffuse?=0 affectSpecular?=1 "
         "affectReflections?=0 transform=1,0,0,0,1,0,0,0,1,5,0,0",
         {{Bytes(version(1), oldRectangle),
           "shadowColor=0,0,0 cutoffThreshold=0.005 u_size=1 v_size=1 units=0 shadows?=1 affectDiffuse?=1 "
           "affectReflections?=1 transform=1,0,0,0,1,0,0,0,1,0,0,0"},
          {Bytes(version(2), oldRectangle, extent),
           "shadowColor=0,0,0 cutoffThreshold=0.005 units=0 affectDiffuse?=1 affectReflections?=1"},
          {Bytes(version(3), rectangle), "affectDiffuse?=1 affectReflections?=1"}}},
        {Sample::light,
         5,
         Bytes(version(4), sun, false, true, keyedPlace),
         "up_vector=1,2,3 shadowBias=4 turbidity=5 water_vapour=6 intensity_multiplier=7 size_multiplier=8 "
         "photon_radius=9 "
         "photon_emit_distance=10 ozone=11 photonSubdivs=12 causticSubdivs=13 shadow_subdivs=14 enabled?=0 "
         "shadows?=0 "
         "invisible?=1 transform=1,0,0,0,1,0,0,0,1,5,0,0",
         {{Bytes(version(1), shiftedBy(5), air), "enabled?=1 invisible?=0"},
          {Bytes(version(2), shiftedBy(5), sun), Bytes(version(4), sun, true, false, keyedPlace)},
          {Bytes(version(3), shiftedBy(5), sun, false, true), ""}}},
        {Sample::light,
         6,
         Bytes(version(3), ies, false, true, 15.f),
         "transform=1,0,0,0,1,0,0,0,1,5,0,0 color=1,2,3 shadowColor=4,5,6 filter_color=7,8,9 shadowBias=10 "
         "cutoffThreshold=11 intensity=15 photonSubdivs=12 causticSubdivs=13 shadow_subdivs=14 enabled?=0 "
         "shadows?=1 "
         "soft_shadows?=1 affectDiffuse?=0 affectSpecular?=1 ies_file=a.ies",
         {{Bytes(version(1), ies), "intensity=1 affectDiffuse?=1"},
          {Bytes(version(2), ies, false, true), "intensity=1"}}},
        {Sample::light,
         7,
         Bytes(version(2), sphere, false, true, false),
         "",
         {{Bytes(version(1), sphere), Bytes(version(2), sphere, true, true, true)}}},
    };
}

Bytes camera(int number) {
    // Version 1 stores the bare value, version 2 wraps it in a key. Only 3 and 13 pass through
    // here and the rest of the layout is common, so camera(1) can be paired with camera(2). The
    // float parameter matters: keyed(3) stores a float, not an integer.
    const auto keyed = [&](float value) {
        return number == 1 ? Bytes(value) : Bytes(version(1), 1, 8, true, 0.0, value);
    };
    return Bytes(version(number), 1, 2.f, keyed(3), floats(4, 12), 1, keyed(13), 0, 14.f, 15.f, 0,
                 floats(16, 18), 0, 1, 19, floats(20, 22), 1, 0, 23);
}

} // namespace

std::vector<Sample> samples() {
    std::vector<Sample> all{{Sample::camera, 0, camera(2), "", {{camera(1), camera(2)}}}};
    for (const auto& family : {companions(), textures(), layers(), materials(), pointLights(), otherLights()})
        all.insert(all.end(), family.begin(), family.end());
    return all;
}

// The family picks the factory, and type counts within it: 2 is TexUVW among the textures but the
// diffuse layer among the brdfs. The camera has no case of its own and comes from the default,
// which ignores type.
std::shared_ptr<StoredAsset> Sample::create() const {
    switch (family) {
    case bitmap:
        return createBitmap(type);
    case uvw:
        return createUVW(type);
    case texture:
        return createTexture(type);
    case brdf:
        return createBRDF(type);
    case material:
        return createMaterial(type);
    case light:
        return createLight(type);
    default:
        return std::make_shared<PhysicalCamera>();
    }
}

// Every field holds its own number in the newest version's order, as an integer, a float or a text; but every
// other switch is off.
Bytes paramsOfVersion(int number) {
    // One letter per field, counted from 1: i for an integer, s for a switch, f for a float,
    // anything else for a text. A letter put in or taken out renumbers the fields behind it, so
    // the keys of firstVersions and the test for 74 must move along.
    const std::string kinds =
        "siiiifiifssisfifisifsifsiiiifiiififfifsssfffififiisiiiiifffsiisssssstisitsffiifisiifsss"
        "stfisftififissiitsstisisissfiffissttiffiiiiiiisfffifiisssfssssssssissifsssfissfsisfsii";
    // Fields that arrived after version 1. A missing one is skipped without renumbering the rest:
    // version 1 leaves out 140 and still writes 141 as 141.
    const std::map<int, int> firstVersions{{74, 5}, {75, 5}, {76, 5}, {77, 5}, {140, 2}, {144, 3}, {145, 4}};
    Bytes bytes(version(number));
    for (int at = 1; at <= int(kinds.size()); at++) {
        // Before version 5 a single -1 stands where 74 to 77 are now. It must be written here,
        // before the next line skips field 74.
        if (at == 74 && number < 5) bytes = bytes.with(-1.f);
        if (firstVersions.contains(at) && number < firstVersions.at(at)) continue;
        const char kind = kinds[at - 1];
        bytes = kind == 'i'   ? bytes.with(at)
                : kind == 's' ? bytes.with(at % 2 ? 0 : at)
                : kind == 'f' ? bytes.with(float(at))
                              : bytes.with(std::to_string(at));
    }
    return bytes;
}

Bytes optionsOfVersion(int number, const Bytes& channelIds) {
    // Gives the values from version first on and nothing before it. The calls below follow the
    // stored order, not the versions: the camera of version 5 comes ahead of the integer of
    // version 2.
    const auto since = [&](int first, const auto&... values) {
        return Bytes(values...).when(number >= first);
    };
    const Bytes frame(version(1), 1.0, 2.0, 3.0, 4, shiftedBy(5), shiftedBy(6), floats(7, 12), 13, 14.f, 15.f,
                      16, 17.f, 18, 19.f, 0, 21.f, 22.f, 23, floats(24, 45), ints(46, 53), 54.f, ints(55, 57),
                      58.f, 59.f);
    const Bytes stamp(version(2), 1, 2, 3, "stamp", 60, ints(1, 15));
    // Only this outer layout follows number; the nested parameters, frame, stamp and camera keep
    // fixed versions. The caller's channelIds go in unchanged and must be the whole field. No step
    // begins at 10 to 15 or at 21, so 9 to 15 differ only in the version written in front, as do
    // 20 and 21.
    return Bytes(version(number, 1), paramsOfVersion(5), frame, stamp, since(5, camera(2)), some(plain),
                 false, floats(1, 6), 0, 1, 1, 12, 13, 1, 0, 1, 0, 1, 1, since(2, 0), since(3, 21),
                 since(5, 1), since(6, 1), floats(24, 31), since(4, 32.f, 33.f, 0), channelIds, "a", "b", "c",
                 "d", "e", "f", "g", "h", "i", "j", since(1, floats(44, 46), 47), since(7, 1, 0),
                 since(8, 1, 51, 52.f), since(9, floats(53, 62), 1, 0, false, some(bulge)), since(16, 1),
                 since(17, 64.f, 65.f), since(18, 66.f), since(19, 67), since(20, 0, 69, "k"), since(22, 71),
                 since(23, 1));
}
