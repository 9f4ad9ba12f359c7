/*
 * Puts the node under test into a small scene, together with a uvw generator and the nodes that it
 * refers to. Tests then read it as a colour or as a number at a uvw place, on a surface that faces
 * along z.
 */
#pragma once

#include "plugins/textures/tests/texture_scene.h"

namespace KUtils {

// One node, "/t", after those that it needs.
struct Node : TextureScene {
    // The scene is one list of items joined as text, so others must be empty or end with a comma.
    Node(const char* type, const std::string& params, const std::string& others = "",
         std::initializer_list<KeloPluginDesc*> types = {})
        : TextureScene({"TexMaya", "UVWGenChannel"},
                       item("UVWGenChannel", "/uvw") + "," + others + item(type, "/t", params), types) {
        ctx->normal = ctx->geomNormal = {0, 0, 1};
    }

    // That of a float texture is grey.
    AColor operator()(const Vector& uvw = {}) {
        if (queryInterface<TextureInterface>(render.find("/t"))) return colorAt("/t", uvw);
        return AColor(Color(number(uvw)));
    }
    float number(const Vector& uvw = {}) { return get<TextureFloatInterface>("/t").getTexFloat(at(uvw)); }
};

inline AColor grey(float x, float alpha = 1) { return AColor(Color(x), alpha); }
// Ends with a comma, so another parameter has to follow it.
inline const std::string onMap = R"("uvwgen": {"plugin": "/uvw"}, )";

} // namespace KUtils
