#include "engines/gpu/scene/environment.h"

#include "engines/gpu/scene/descriptor_lines.h"

#include <kelo/gpusource.h>
#include <kelo/sequence.h>
#include <kelo/texture.h>

namespace KUtils::gpu {

namespace {

struct EnvironmentMap {
    int width = 0, height = 0, mapping = 0;
    float color[3];
    float transform[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, flips[2] = {1, 1};
    float colorMult = 1, gamma = 0;
    int colorSpace = 1;
    std::string array = {};
};

// A texture that is no image may still tell a colour.
EnvironmentMap readMap(const EnvironmentSource& source, OCLData& data) {
    ShaderSource text;
    for (const char* output : {"parameters", "color"})
        if (RTTexInterface::getRTTexInterfaceSource(source.texture, output, "", "MaterialDescriptor", text,
                                                    data))
            break;
    EnvironmentMap map{.color = {source.color.r, source.color.g, source.color.b}};
    for (DescriptorLines lines(text.getText() ? text.getText() : ""); lines.next();) {
        const std::string_view keyword = lines.keyword;
        if (keyword == "width") map.width = lines.number(0);
        if (keyword == "height") map.height = lines.number(0);
        if (keyword == "array_id") map.array = lines.word();
        if (keyword == "color" || keyword == "env_color") lines.read(map.color);
        if (keyword == "env_mapping") map.mapping = lines.number(0);
        if (keyword == "env_hvflips") lines.read(map.flips);
        if (keyword == "env_tex_transform") lines.read(map.transform);
        if (keyword == "gamma") map.gamma = lines.number(0.0f);
        if (keyword == "color_space") map.colorSpace = lines.number(1);
        if (keyword == "color_mult") map.colorMult = lines.number(1.0f);
    }
    return map;
}

SkyColor makeSky(const Color& color, float mult, bool showsImage) {
    return {{color.r * mult, color.g * mult, color.b * mult}, showsImage ? mult : 0};
}

void tellOfImage(const EnvironmentMap& map, RenderBlock& block) {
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

Environment::Environment(KeloSequenceData& sequence) {
    if (auto* map = queryInterface<SequenceDataBgMap>(&sequence))
        sources = {map->background, map->gi, map->reflection, map->refraction};
}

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

Texels Environment::describe(RenderBlock& block) const {
    OCLData data;
    const EnvironmentMap background = readMap(sources[backgroundSky], data);
    int count = 0;
    const float* texels = data.getFloatArray(background.array.c_str(), count);
    block.hasImage = texels && background.width > 0 && background.height > 0 &&
                     int64_t(background.width) * background.height <= count / 4;
    tellOfImage(background, block);
    for (size_t kind = 0; kind < skyKinds; kind++) {
        const EnvironmentSource& source = sources[kind];
        const bool showsImage = block.hasImage && source.texture == sources[backgroundSky].texture;
        OCLData unused;
        const EnvironmentMap map = readMap({source.color, showsImage ? nullptr : source.texture}, unused);
        block.sky[kind] = makeSky({map.color[0], map.color[1], map.color[2]}, source.mult, showsImage);
    }
    if (!block.hasImage) return {};
    const auto bytes =
        std::as_bytes(std::span(texels, 4 * size_t(background.width) * size_t(background.height)));
    return {background.width, background.height, 1, floatTexels, {bytes.begin(), bytes.end()}};
}

void Environment::describeForCode(RenderBlock& block) const {
    for (size_t kind = 0; kind < skyKinds; kind++) {
        const EnvironmentSource& source = sources[kind];
        block.sky[kind] =
            makeSky(source.color, source.mult, source.texture && source.texture == sources[giSky].texture);
    }
}

} // namespace KUtils::gpu
