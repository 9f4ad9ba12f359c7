/*
 * Starts a render of a small scene given as text and lets a test evaluate a named texture at a
 * chosen place on the map. The constructor begins the sequence and the frame and takes one shading
 * context; at() then moves the place by changing the transform of the Map that this context points
 * to. A Place among the plug-ins keeps the footprint and the number of evaluations that reached
 * it. beginAgain() releases the context, so references that at() returned earlier must not be used
 * after it.
 */
#pragma once

// Textures of a scene text, asked at points whose place on the map is given.

#include "plugins/common/tests/scene_render.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/shade_data.h>

namespace KUtils {

// Its colour is the place on the map.
class Place : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) { MappedTexture::describe(table, hasWrap | has3DMapping); }
    static PluginType<Place>& type() {
        static PluginType<Place> type("Place", 9301, {TextureInterface::ID});
        return type;
    }
    // At uvw (0.2, 0.3, 0.4) the colour is (0.2, 0.3, 0.4), so a test can read from a result where
    // the texture was asked.
    AColor evalAt(KeloContext&, const Vector& uvw) override {
        count++;
        return AColor(uvw.x, uvw.y, uvw.z, alpha);
    }
    // Goes through evalAt(), so a filtered evaluation also counts once. An unfiltered one leaves
    // the footprint of an earlier call in place.
    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        footprint = p.footprint;
        return evalAt(ctx, p.uvw);
    }
    void getBounds(AColor& min, AColor& max) override {
        min = low;
        max = high;
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    float alpha = 1;
    // Handed out as the bounds whatever the colours are; a test that needs other bounds sets them
    // here.
    AColor low, high{1, 1, 1, 1};
    int count = 0;    // of evaluations
    Vector footprint; // of the last one
};

// A surface that carries what the test says.
struct Map : WithInterfaces<KeloShadeData, MappedSurface> {
    Transform getUVWTransform(KeloContext&, int channel) override {
        asked = channel;
        return transform;
    }
    Transform transform = Transform::identity();
    // The channel of the last request. The same transform is returned for any channel, so this is
    // how a test tells which one was wanted.
    int asked = 0;
};

// Takes params without its outer braces and escapes nothing: item("TexBulge", "b") gives {"type":
// "TexBulge", "name": "b", "params": {}}.
inline std::string item(const std::string& type, const std::string& name, const std::string& params = "") {
    return R"({"type": ")" + type + R"(", "name": ")" + name + R"(", "params": {)" + params + "}}";
}

class TextureScene {
public:
    explicit TextureScene(const std::string& instances, std::initializer_list<KeloPluginDesc*> types = {})
        : TextureScene({"UVWGenChannel", "TexBitmap", "TexChecker"}, instances, types) {}
    TextureScene(const std::vector<const char*>& libraries, const std::string& instances,
                 std::initializer_list<KeloPluginDesc*> types = {}, int threads = 2)
        : render(libraries, instances, types) {
        // Has to be set before begin() starts the sequence.
        render.threads = threads;
        begin();
    }
    // This body runs before the members are destroyed, so the renderer still exists when the
    // context is released.
    ~TextureScene() { ctx->release(); }

    // Another render of the same plug-ins, whose shutter may be open from time 0 to 1.
    void beginAgain(bool motionBlur) {
        // The context goes first, then the frame, then the sequence: the reverse of the order in
        // begin(). The new settings follow once both have ended.
        ctx->release();
        render.renderer.endFrame();
        render.renderer.endSequence();
        // The bool becomes a time: 1 with motion blur, 0 without.
        frame.frameEnd = motionBlur;
        render.setup = [=](KeloSequenceData& sequence) { sequence.motionBlur.on = motionBlur; };
        begin();
    }

    template<class Part> Part& get(const std::string& name) {
        auto* part = queryInterface<Part>(render.find(name));
        EXPECT_TRUE(part) << name;
        return *part;
    }
    // The cast checks no type, so Part must be what the output really is.
    template<class Part> Part& getOutput(const std::string& name, const char* output) {
        auto* part = static_cast<Part*>(render.find(name)->paramList.getOutput(output));
        EXPECT_TRUE(part) << name << " " << output;
        return *part;
    }
    Place& getPlace(const std::string& name) { return static_cast<Place&>(*render.find(name)); }

    KeloContext& at(const Vector& uvw, const Vector& footprint = {}) {
        // With the transform's offset at uvw, a hit point at the origin lands on uvw.
        map.transform.offs = uvw;
        // While the transform is otherwise the identity, a footprint of (0.1, 0.2, 0) becomes
        // steps of 0.1 along x and 0.2 along y from one pixel to the next.
        ctx->dPdx = {footprint.x, 0, 0};
        ctx->dPdy = {0, footprint.y, footprint.z};
        ctx->filteredTextures = footprint != Vector();
        // The same context serves one place after another; the new serial tells them apart.
        ctx->newSerial();
        return *ctx;
    }
    AColor colorAt(const std::string& name, const Vector& uvw, const Vector& footprint = {}) {
        return get<TextureInterface>(name).getTexColor(at(uvw, footprint));
    }

    std::string getDescriptor(const std::string& name) {
        ShaderSource source;
        OCLData data;
        get<RTTexInterface>(name).writeSource("color", "", "MaterialDescriptor", source, data);
        // The text is null when nothing was written, and a std::string must not be made from null.
        return source.getText() ? source.getText() : "";
    }

    SceneRender render;
    KeloFrameData frame;
    Map map;
    KeloContext* ctx;

private:
    void begin() {
        EXPECT_TRUE(render.renderer.beginSequence(&render.sequence));
        EXPECT_TRUE(render.renderer.beginFrame(&frame));
        ctx = render.renderer.getThreadData(0)->newContext();
        ctx->shadeData = &map;
        ctx->hitKind = hitSurface;
    }
};

inline void expectNear(const AColor& found, const AColor& expected, float tolerance = 1e-5f) {
    for (int i = 0; i < 3; i++)
        EXPECT_NEAR(found.color[i], expected.color[i], tolerance) << "component " << i;
    EXPECT_NEAR(found.alpha, expected.alpha, tolerance) << "alpha";
}
// Holds the three colour components against the bounds, widened by the tolerance at both ends: for
// bounds of 0 to 1, a value of -0.00005 still passes.
inline void expectWithin(const Range<AColor>& bounds, const AColor& value, float tolerance = 1e-4f) {
    for (int i = 0; i < 3; i++) {
        EXPECT_GE(value.color[i], bounds.min.color[i] - tolerance) << "component " << i;
        EXPECT_LE(value.color[i], bounds.max.color[i] + tolerance) << "component " << i;
    }
}
inline void expectNear(const Vector& found, const Vector& expected, float tolerance = 1e-5f) {
    for (int i = 0; i < 3; i++) EXPECT_NEAR(found[i], expected[i], tolerance) << "component " << i;
}

} // namespace KUtils
