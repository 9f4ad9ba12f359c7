// Writes into the current folder one stored file for each kind of asset: materials, lights as TYPE.light,
// options.

#include "modeller/tests/stored_files.h"

#include <numeric>

using namespace OrlKeloCore;

namespace {

// main tries the numbers 0 to 63 in each family and skips those that give null, so a kind numbered
// 64 or higher gets no file.
constexpr int typeLimit = 64; // of the numbers in a family
constexpr int filterCount = 6;

// The type number follows the plug-in type, so number 3 of a type "Abc" with ".orlmat" gives
// Abc_3.orlmat. Two assets that agree in both would overwrite each other.
std::string fileName(const StoredAsset& asset, const char* extension) {
    return wideToUtf8(asset.pluginType()) + "_" + std::to_string(asset.typeId()) + extension;
}

TexturePtr plain() { return std::make_shared<AColorTexture>(Color(0.5f)); }
MaterialPtr showing(TexturePtr texture) { return layered(L"Showing", {matt(Color(), texture)}); }

// Those that cannot be stored without companions get some.
TexturePtr complete(TexturePtr texture) {
    // The argument only carries a type. The cast finds out whether the texture is of that kind,
    // and each requires drops its line at compile time for kinds without that member.
    auto fill = [&](auto* kind) {
        auto* own = dynamic_cast<decltype(kind)>(texture.get());
        if (!own) return;
        if constexpr (requires { own->uvwgen; }) own->uvwgen = std::make_shared<GenChannelUVW>();
        if constexpr (requires { own->bitmap; })
            own->bitmap = make<BitmapBuffer>([](auto& b) { b.file = L"map.png"; });
        // Both members share one texture object, since plain() runs once; the same holds for
        // color_a and color_b.
        if constexpr (requires { own->line_color; }) own->line_color = own->fill_color = plain();
        if constexpr (requires { own->color_a; }) own->color_a = own->color_b = plain();
        if constexpr (requires { own->colors; }) own->colors = plain();
        // The test is for invert_alpha but the member filled is texture: another kind in the list
        // that has a texture member keeps it as it was made.
        if constexpr (requires { own->invert_alpha; }) own->texture = plain();
    };
    // The tuple holds null pointers that nobody follows. A texture of a kind outside this list
    // comes back unchanged.
    std::apply([&](auto*... kinds) { (fill(kinds), ...); },
               std::tuple<BitmapTexture*, UVWTexture*, NoiseTexture*, GridTexture*, ClothTexture*,
                          BulgeTexture*, InvertTexture*, BlendTexture*, RampTexture*>());
    return texture;
}

// Null for those that have no asset.
MaterialPtr complete(MaterialPtr material) {
    // Null passes through as null, so main can hand over what createMaterial returns without a
    // check.
    if (!material || dynamic_cast<MaterialWithoutAsset*>(material.get())) return nullptr;
    // The two differ in name and in grey, so the sides of a two-part material can be told apart in
    // its file.
    const MaterialPtr one = layered(L"One", {matt(Color(0.5f))}), two = layered(L"Two", {matt(Color(0.7f))});
    material->name = L"Whole";
    if (auto* own = dynamic_cast<MaterialLayeredBRDF*>(material.get())) own->brdfs = {matt(Color(0.5f))};
    if (auto* own = dynamic_cast<WrapperMaterial*>(material.get())) own->baseMaterial = one;
    if (auto* own = dynamic_cast<TwoSidedMaterial*>(material.get()))
        std::tie(own->front, own->back) = std::pair(one, two);
    if (auto* own = dynamic_cast<MaterialAngleBlend*>(material.get()))
        std::tie(own->mtlOne, own->mtlTwo) = std::pair(one, two);
    if (auto* own = dynamic_cast<MaterialBump*>(material.get())) own->bumpTexture = plain();
    if (auto* own = dynamic_cast<MaterialDisplaced*>(material.get())) own->displaceTexture = plain();
    return material;
}

} // namespace

// Nothing catches what save throws: the first failure ends the program, and the files written
// before it stay.
int main() {
    for (int type = 0; type < typeLimit; type++) {
        if (const MaterialPtr material = complete(createMaterial(type)))
            save(fileName(*material, ".orlmat"), material);
        // A layer cannot be saved by itself here, so it goes on top of a matt one in a layered
        // material.
        if (const BRDFPtr layer = createBRDF(type))
            save(fileName(*layer, ".orlmat"), layered(L"Layers", {layer, matt(Color(0.5f))}));
        if (const TexturePtr texture = createTexture(type))
            save(fileName(*texture, ".orlmat"), showing(complete(texture)));
        // A mapping is stored two levels down: in a checker texture, which colours the matt layer
        // of a material.
        if (const UVWPtr map = createUVW(type))
            save(fileName(*map, ".orlmat"),
                 showing(make<CheckerTexture>([&](auto& board) { board.uvwgen = map; })));
        // Lights and options go to the save that takes a StoredObject, so their files hold the
        // bare record and not an OrlMatFile.
        if (const LightPtr light = createLight(type); light && !light->pluginType().empty())
            save(fileName(*light, ".light"), *light);
    }

    AllOptions options;
    options.img_width = 32;
    options.img_height = 16;
    options.params.gi.on = options.use_gi = options.use_bg = options.use_reflect = options.use_refract = 1;
    options.bg_texture = options.gi_texture = options.reflect_texture = options.refract_texture = plain();
    options.camera_on = 1;
    // Both ends belong to the range, hence the + 1: from 100 to 103 there are 4 channels, and iota
    // then numbers them 100, 101, 102, 103.
    options.render_channels.resize(AllOptions::lastStoredChannel - AllOptions::firstChannel + 1);
    std::iota(options.render_channels.begin(), options.render_channels.end(), int(AllOptions::firstChannel));
    // The same options are saved each time with only the filter changed, as Filter_0.orlopt to
    // Filter_5.orlopt.
    for (int filter = 0; filter < filterCount; filter++) {
        options.image_filter_type = filter;
        save("Filter_" + std::to_string(filter) + ".orlopt", options);
    }
}
