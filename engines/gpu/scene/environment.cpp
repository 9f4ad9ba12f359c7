/*
 * Works out what rays see that leave the scene, as one colour per kind of ray and at most one
 * shared image. The constructor collects the sources and turns textures of constant colour into
 * plain colours, so that the later steps meet only textures that vary. describe reads each
 * texture's descriptor, picks the shared image, reports what gets lost and returns the texels.
 * describeForCode takes the other way: it reads no descriptor and fills in only the colours and
 * multipliers.
 */
#include "engines/gpu/scene/environment.h"

#include "engines/gpu/scene/descriptor_lines.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/gpu_source.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils::gpu {

namespace {

// Equality covers the texels as well as the numbers, so two separate textures with the same
// picture and placing count as one image.
struct SkyImage {
    bool operator==(const SkyImage&) const = default;

    int width = 0, height = 0;
    int mapping = -1; // -1: the texture is not laid around the sky, so there is no image
    float transform[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, flips[2] = {1, 1};
    float colorMult = 1, gamma = 0;
    int colorSpace = 1;
    std::vector<float> texels = {}; // empty: there is no image
};

struct EnvironmentMap {
    SkyImage image;
    bool isModified = false; // the texture changes its image in a way that devices cannot
    OCLData data;            // with what the image's mapping loses
};

// Reads the texture's descriptor.
EnvironmentMap readMap(TextureInterface* texture) {
    // The output "parameters" is tried first, and "color" only if that yields no source.
    ShaderSource text;
    EnvironmentMap map;
    for (const char* output : {"parameters", "color"})
        if (RTTexInterface::getRTTexInterfaceSource(texture, output, "", "MaterialDescriptor", text,
                                                    map.data))
            break;
    SkyImage& image = map.image;
    std::string array;
    bool hasModifiers = false;
    // Without text the loop does not run, and the image keeps its mapping of -1 and no texels.
    for (DescriptorLines lines(text.getText() ? text.getText() : ""); lines.next();) {
        const std::string_view keyword = lines.keyword;
        // Once the array is known, a further "subtex" begins lines that must not overwrite the
        // image's own size or placing. The flag stays set to the end of the text; from then on
        // lines only tell whether the image is modified.
        hasModifiers |= keyword == "subtex" && !array.empty();
        if (hasModifiers) {
            map.isModified |= keyword == "invert_color" || (keyword == "bitmap" && lines.number(0) != passOn);
            continue;
        }
        map.isModified |= keyword == "invert_color";
        if (keyword == "width") image.width = lines.number(0);
        if (keyword == "height") image.height = lines.number(0);
        if (keyword == "array_id") array = lines.word();
        if (keyword == "env_mapping") image.mapping = lines.number(0);
        if (keyword == "env_hvflips") lines.read(image.flips);
        if (keyword == "env_tex_transform") lines.read(image.transform);
        if (keyword == "gamma") image.gamma = lines.number(0.0f);
        if (keyword == "color_space") image.colorSpace = lines.number(1);
        if (keyword == "color_mult") image.colorMult = lines.number(1.0f);
    }
    int count = 0;
    const float* texels = map.data.getFloatArray(array.c_str(), count);
    // The product is taken in 64 bits, since 65536 by 65536 overflows an int. Each texel has four
    // floats: 1024 by 512 needs a count of at least 2097152. A positive width and a positive size
    // together imply a positive height.
    const int64_t size = int64_t(image.width) * image.height;
    if (texels && image.mapping >= 0 && image.width > 0 && size > 0 && size <= count / 4)
        image.texels.assign(texels, texels + 4 * size);
    return map;
}

// The fourth number is the image's multiplier for this kind of rays; 0 hides the image from them.
SkyColor makeSky(const Color& color, float mult, bool showsImage) {
    return {{color.r * mult, color.g * mult, color.b * mult}, showsImage ? mult : 0};
}

void tellOfImage(const SkyImage& map, RenderBlock& block) {
    block.mapping = map.mapping;
    for (int i = 0; i < 3; i++) std::copy_n(map.transform + 3 * i, 3, block.mapTransform[i]);
    std::copy_n(map.flips, 2, block.flipsAndMult);
    std::copy_n(map.flips, 2, block.flips);
    block.mapMult = block.flipsAndMult[2] = map.colorMult;
    block.mapColorSpace = map.colorSpace;
    block.mapGamma = map.gamma;
    block.mapWidth = map.width;
    block.mapHeight = map.height;
}

} // namespace

// If the sequence offers no such interface, the sources keep their defaults.
Environment::Environment(KeloSequenceData& sequence) {
    if (auto* map = queryInterface<SequenceDataBgMap>(&sequence))
        sources = {map->background, map->gi, map->reflection, map->refraction};
    for (auto& [color, texture, mult] : sources) {
        if (!texture) continue;
        // Equal bounds mean that the texture has one value everywhere at the frame's time.
        const auto [plain, max] = ColorInput{{}, texture}.boundsAt(sequence.renderer->getFrameData()->t);
        if (plain != max) continue;
        // Lays the texture's value over the colour. A value of 0.2 with alpha 0.25 over a colour
        // of 0.4 gives 0.2 + 0.4 * 0.75 = 0.5.
        color = plain.color + color * (1 - saturated(plain.alpha));
        // From here on uses() does not find this texture, and environments compare by the
        // resulting colour.
        texture = nullptr;
    }
}

// Textures are compared by address, so one whose parameters changed still counts as equal.
bool Environment::operator==(const Environment& other) const {
    return std::ranges::equal(sources, other.sources,
                              [](const EnvironmentSource& a, const EnvironmentSource& b) {
                                  return a.color == b.color && a.texture == b.texture && a.mult == b.mult;
                              });
}

bool Environment::uses(const PluginBase* texture) const {
    return std::ranges::any_of(sources, [&](const EnvironmentSource& source) {
        return source.texture && source.texture->getPlugin() == texture;
    });
}

// Devices have one image for the whole sky: the first one that any kind of rays sees. Other kinds show it
// where they see the same one.
Texels Environment::describe(RenderBlock& block, Losses& losses) const {
    SkyImage shown;
    for (size_t kind = 0; kind < skyKinds; kind++) {
        const EnvironmentSource& source = sources[kind];
        EnvironmentMap map = readMap(source.texture);
        const bool hasImage = !map.image.texels.empty();
        // The first image found is taken, and later ones must equal it. If background and
        // reflections have image A but indirect light has B, the first two show A, while indirect
        // light keeps its plain colour and its texture is reported.
        const bool showsImage = hasImage && (shown.texels.empty() || map.image == shown);
        if (source.texture && !showsImage) losses.tell(source.texture->getPlugin(), "is not seen in the sky");
        if (showsImage) losses.tell(map.data);
        if (showsImage && map.isModified)
            losses.tell(source.texture->getPlugin(), "shows its plain image in the sky");
        block.sky[kind] = makeSky(source.color, source.mult, showsImage);
        // Comes last because it empties map.image.
        if (showsImage) shown = std::move(map.image);
    }
    block.hasImage = !shown.texels.empty();
    tellOfImage(shown, block);
    if (!block.hasImage) return {};
    const auto bytes = std::as_bytes(std::span(shown.texels));
    return {shown.width, shown.height, 1, floatTexels, {bytes.begin(), bytes.end()}};
}

// A kind shows the texture only if it is the very one that indirect light sees, compared by
// address. Where there is none, the multiplier is 0.
void Environment::describeForCode(RenderBlock& block) const {
    for (size_t kind = 0; kind < skyKinds; kind++) {
        const EnvironmentSource& source = sources[kind];
        block.sky[kind] =
            makeSky(source.color, source.mult, source.texture && source.texture == sources[giSky].texture);
    }
}

} // namespace KUtils::gpu
