/*
 * Loads the texture libraries from the stage folder one by one and turns their plug-in
 * descriptions into plain records, which serve as test parameters. A scene is then built from one
 * record, with a mapping and an input of known range beside the texture, which is read through the
 * interface it answers. Context and map hold the current point, so a caller moves them first and
 * reads the value after.
 */
#pragma once

// Every texture type of every texture library, found by enumeration.

#include "plugins/common/textures/inputs.h"
#include "plugins/textures/tests/texture_scene.h"

#include <set>

namespace KUtils {

struct TextureType {
    std::string library, name;
    bool isMapped;
    std::vector<std::pair<std::string, KeloParameterType>> values; // single numbers, colours and textures
    std::vector<std::pair<std::string, KeloParameterType>> outputs;
    bool mapsSpace; // if asked to
};

// An input that gives all colours of its bounds.
class Waves : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters&) {}
    static PluginType<Waves>& type() {
        static PluginType<Waves> type("Waves", 9302, {TextureInterface::ID});
        return type;
    }
    AColor getTexColor(KeloContext& ctx) override {
        auto wave = [&](double pace) {
            return std::sin(float(pace * (ctx.hitPoint.x + 3 * ctx.hitPoint.y)));
        };
        // Sines run from -1 to 1, so red, green and blue span -0.5 to 1.5 and alpha 0 to 1.
        // getTexColorBounds repeats these limits by hand; a change here must go there too, or
        // textures that hand them on are measured against wrong ones.
        return AColor(0.5f + wave(1), 0.5f + wave(2.3), 0.5f + wave(3.1), 0.5f + 0.5f * wave(4.7));
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        min = AColor(-0.5f, -0.5f, -0.5f, 0);
        max = AColor(1.5f, 1.5f, 1.5f, 1);
    }
};

inline std::vector<TextureType> findTextureTypes() {
    struct : EnumPluginDescCallback {
        int process(PluginDesc* desc) override {
            const std::string_view name = desc->getName();
            // Either sign is enough: a type named Tex... stays in without the colour interface and
            // is then read as a number or by its outputs.
            if (!desc->supportsInterface(TextureInterface::ID) && !name.starts_with("Tex")) return 1;
            if (name.starts_with("UVWGen") || name.starts_with("Light")) return 1; // they answer the same id
            const KeloParameterListDesc& params = *static_cast<KeloPluginDesc*>(desc)->paramListDesc;
            TextureType type{library,
                             desc->getName(),
                             params.findParam("uvwgen") >= 0,
                             {},
                             {},
                             params.findParam("use_3d_mapping") >= 0};
            for (int i = 0; i < params.getNumParams(); i++) {
                const auto& param = params.getParamDecl(i);
                const bool isNumber = param.type == paramtype_int || param.type == paramtype_float ||
                                      param.type == paramtype_bool;
                const bool isColor = param.type == paramtype_color || param.type == paramtype_acolor;
                const bool isTexture =
                    param.type == paramtype_texture || param.type == paramtype_texture_float;
                // Lists are left out, since drawSettings writes one plain value per name.
                if (param.count < 0 && (isNumber || isColor || isTexture))
                    type.values.emplace_back(param.name, param.type);
                if (param.type >= paramtype_output_texture) type.outputs.emplace_back(param.name, param.type);
            }
            types.push_back(type);
            return 1;
        }
        std::string library;
        std::vector<TextureType> types;
    } found;

    // A folder is listed in no fixed order; the set sorts the names, which keeps the order of the
    // tests, and takes two files with one stem once.
    std::set<std::string> libraries;
    for (const auto& file : std::filesystem::directory_iterator(KELO_STAGE "/keloplugins"))
        if (const std::string name = file.path().stem(); name.starts_with("kelo_Tex"))
            libraries.insert(name.substr(5));
    for (const std::string& library : libraries) {
        found.library = library;
        // The scene lives until this statement ends, long enough for the enumeration; the records
        // own their strings and outlast it.
        SceneRender({library.c_str()}, "").plugins->enumPluginDescs(&found);
    }
    return found.types;
}

// One instance, "/t", on a plane whose map is its x and y; "/waves" can be its input.
struct TextureOnPlane : TextureScene {
    // The mapping goes before the given settings, with a comma only if there are any, so that
    // empty params leave none dangling.
    TextureOnPlane(const TextureType& type, const std::string& params = "", int threads = 1)
        : TextureScene({"UVWGenChannel", type.library.c_str()},
                       item("UVWGenChannel", "/uvw") + "," + item("Waves", "/waves") + "," +
                           item(type.name, "/t",
                                !type.isMapped ? params
                                               : R"("uvwgen": {"plugin": "/uvw"})" +
                                                     (params.empty() ? "" : "," + params)),
                       {&Waves::type()}, threads),
          color{{}, queryInterface<TextureInterface>(render.find("/t"))},
          number{0, queryInterface<TextureFloatInterface>(render.find("/t"))} {}

    // Makes the context the i-th of well-spread points; every other one is filtered.
    static KeloContext& moveTo(int i, KeloContext& ctx, Map& map) {
        // Depends on i alone, so that two reads of one i can be compared: 0 gives the corner (-2,
        // -2), 1 about (1.02, 0.28).
        const Vector p(fraction(0.7548777f * float(i)) * 4 - 2, fraction(0.5698403f * float(i)) * 4 - 2, 0);
        map.transform.offs = p;
        // The context keeps the address, so the map must live as long as the context is read.
        ctx.shadeData = &map;
        ctx.hitKind = hitSurface;
        std::ranges::fill(ctx.bary, 1 / 3.0f);
        ctx.hitPoint = ctx.refPoint = TracePoint(p);
        ctx.normal = ctx.surfaceNormal = ctx.geomNormal = {0, 0, 1};
        ctx.rayDir = normalize0(p - Vector(0, 0, 1));
        ctx.dPdx = {0.002f, 0, 0};
        ctx.dPdy = {0, 0.002f, 0};
        ctx.filteredTextures = i % 2;
        ctx.newSerial();
        return ctx;
    }
    // Works on the one context and map of this scene, so it is for a single thread; others call
    // the static one with their own.
    KeloContext& moveTo(int i) { return moveTo(i, *ctx, map); }

    AColor getValue(KeloContext& at) const { return color ? color(at) : filled<AColor>(number(at)); }

    const ColorInput color; // one of the two, or neither
    const FloatInput number;
};

} // namespace KUtils
