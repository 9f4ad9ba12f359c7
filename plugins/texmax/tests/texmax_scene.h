/*
 * Builds a small scene around one texture and checks its values against expected ones. A case's
 * short parameters pass through toJson into the scene's description; the scene then looks up "/t"
 * both as a colour and as a number, and reads whichever it offers. expectValues makes a new scene
 * for each case, so no state carries over from one to the next, and compares the value first and
 * then the bounds.
 */
#pragma once

// One texture of the library, "/t", beside some to connect it to: "/place", whose colour is the place on the
// map, and "/uvw".

#include "plugins/textures/tests/texture_scene.h"

#include <regex>

namespace KUtils {

// Parameters are written short: a: 1, b: @place, c: @t.curve_output
inline std::string toJson(std::string params) {
    static const std::regex name(R"((\w+):)"), output(R"(@(\w+)\.(\w+))"), plugin(R"(@(\w+))");
    params = std::regex_replace(params, name, R"("$1":)");
    // Outputs must be replaced before plain plugins: the plugin pattern also matches the start of
    // @t.curve_output and would leave ".curve_output" behind as broken JSON.
    params = std::regex_replace(params, output, R"({"plugin": "/$1", "output": "$2"})");
    return std::regex_replace(params, plugin, R"({"plugin": "/$1"})");
}

inline std::string another(const char* type, const char* name, const std::string& params) {
    return "," + item(type, name, toJson(params));
}

struct TexMaxScene : TextureScene {
    TexMaxScene(const char* type, const std::string& params, const std::string& others = "")
        : TextureScene({"TexMax", "UVWGenChannel", "TexChecker"},
                       item("Place", "/place") + "," + item("UVWGenChannel", "/uvw") +
                           another(type, "/t", params) + others,
                       {&Place::type()}),
          color{{}, queryInterface<TextureInterface>(render.find("/t"))},
          number{0, queryInterface<TextureFloatInterface>(render.find("/t"))} {}

    // A number fills all channels.
    AColor valueAt(const Vector& uvw, const Vector& footprint = {}) {
        KeloContext& point = at(uvw, footprint);
        // The colour comes first; the number is read only if "/t" has no colour interface.
        return color ? color(point) : filled<AColor>(number(point));
    }
    Vector gradientAt(const Vector& uvw, const Vector& footprint) {
        KeloContext& point = at(uvw, footprint);
        return color.gradient(point) + number.gradient(point);
    }
    Range<AColor> getBounds() const {
        return color ? color.bounds() : Range<AColor>::between(number.bounds().min, number.bounds().max);
    }

    const ColorInput color;
    const FloatInput number;
};

constexpr AColor grey(float x) { return AColor(Color(x)); }
constexpr AColor all(float x) { return AColor(Color(x), x); }

struct ValueCase {
    std::string params;
    AColor expected;
    Vector uvw{};
    bool inBounds = true; // false where the texture's bounds leave the value out
};

inline void expectValues(const char* type, const std::string& shared, const std::vector<ValueCase>& cases,
                         float tolerance = 1e-4f) {
    for (const ValueCase& c : cases) {
        // The comma is added only between two non-empty parts, since a stray one would spoil the
        // JSON.
        const std::string params = shared + (shared.empty() || c.params.empty() ? "" : ", ") + c.params;
        // Names the failing case in the messages of both checks below.
        SCOPED_TRACE(testing::Message()
                     << type << " {" << params << "} at " << c.uvw.x << " " << c.uvw.y << " " << c.uvw.z);
        TexMaxScene texture(type, params);
        expectNear(texture.valueAt(c.uvw), c.expected, tolerance);
        if (c.inBounds) expectWithin(texture.getBounds(), c.expected, tolerance);
    }
}

} // namespace KUtils
