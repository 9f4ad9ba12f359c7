// Writes the stored files of the house into the current folder, as the modeller's dialogs would.

#include "modeller/tests/stored_files.h"

using namespace OrlKeloCore;

namespace {

// Colour and relief come from two pictures that are only named here; main does not write them, so
// they have to be supplied separately.
MaterialPtr brick() {
    return make<MaterialBump>([](auto& bump) {
        bump.name = L"Brick";
        bump.baseMaterial = layered(L"Flat brick", {matt(Color(), createBitmapTextureForFile(L"brick.png"))});
        bump.bumpTexture = createBitmapTextureForFile(L"brick_bump.png");
        bump.bumpTexMult = 0.008f;
    });
}

MaterialPtr glass() {
    const auto clear = make<Glass_BRDF>([](auto& layer) {
        // With an index of 1 a ray goes straight on. A higher one would bend it on entering, with
        // no second face to bend it back.
        layer.ior = 1; // a pane is one face, and bends nothing
        layer.affect_shadows = 1;
    });
    return layered(L"Glass", {std::make_shared<Mirror_BRDF>(), clear});
}

// A leaf is paler on its underside, and the sun shines through it.
MaterialPtr leaf() {
    return make<Material2Sided>([](auto& sheet) {
        sheet.name = L"Leaf";
        sheet.front = layered(L"Upper side", {matt({0.42f, 0.56f, 0.2f})});
        sheet.back = layered(L"Underside", {matt({0.55f, 0.66f, 0.24f})});
        sheet.translucency = Color(0.35f);
    });
}

// A light shines along its own -z.
Transform shiningFrom(const Vector& direction) {
    // The local z axis points at the light's source, so the light itself travels the opposite way.
    // direction must not be vertical, or its cross product with the z axis vanishes and leaves no
    // right axis.
    const Vector back = normalize0(direction), right = normalize0(cross(Vector(0, 0, 1), back));
    return {Matrix(right, cross(back, right), back), Vector()};
}

void chooseDaylight(AllOptions& options) {
    SunLight& sun = *defaultSunLight();
    // The sun stands on the side of negative y, about 32 degrees above the horizontal: 0.52 over a
    // length of 0.98 is the sine. These settings go to the object behind defaultSunLight, not into
    // options.
    sun.transform.setKey(shiningFrom({0.22f, -0.8f, 0.52f}), 0);
    sun.intensityMultiplier = 2;
    sun.sizeMultiplier = 3;
    sun.shadowSubdivs = 2;
    // One sky object serves as background and as light; the two multipliers below let it look
    // brighter than it lights.
    options.bg_texture = options.gi_texture = std::make_shared<SkyTexture>();
    options.use_bg = options.use_gi = 1;
    options.bg_tex_mult = 0.7f;
    options.gi_tex_mult = 0.45f;

    options.img_width = 1200;
    options.img_height = 750;
    options.gamma_correct_rgb = options.gamma_correct_ldr_textures = 1;
    KUtils::KeloParams& params = options.params;
    params.colorMapping.gamma = 2.2f;
    params.gi.on = 1;
    params.dmcGI.subdivs = 2;
    params.options.mtl_maxDepth = 5;
    params.imageSampler.type = KUtils::fixedSampler;
    params.imageSampler.fixed_subdivs = 3;
}

} // namespace

int main() {
    AllOptions day;
    chooseDaylight(day);
    OmniLight lamp;
    // A warm light, with blue at less than half of red.
    lamp.color = {1, 0.75f, 0.45f};
    lamp.intensity = 0.25f;
    lamp.decay = 2;
    save("lamp.record", lamp);
    save("day.orlopt", day);
    save("brick.orlmat", brick());
    save("glass.orlmat", glass());
    save("leaf.orlmat", leaf());
}
