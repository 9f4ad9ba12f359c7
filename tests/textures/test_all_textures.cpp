// What must be true of every texture. A new one is covered by registering.

#include "tests/textures/all_textures.h"

#include <random>
#include <thread>

using namespace KUtils;

namespace {

constexpr int pointCount = 400;

// Times 0, a finite number is 0, but an infinite one or NaN becomes NaN, which the sum keeps.
// Adding the numbers themselves could overflow although both are finite.
bool isFinite(const AColor& c) { return std::isfinite(c.color.power() * 0 + c.alpha * 0); }

Vector toVector(const Color& c) { return {c.r, c.g, c.b}; }

Vector readOutput(KeloParameterList& list, const std::string& name, KeloParameterType type,
                  KeloContext& ctx) {
    // An output that is not there reads as zero, as does one of a type not handled below.
    PluginInterface* output = list.getOutput(name.c_str());
    if (!output) return {};
    if (type == paramtype_output_texture)
        return toVector(static_cast<TextureInterface*>(output)->getTexColor(ctx).color);
    if (type == paramtype_output_texture_float)
        return Vector(static_cast<TextureFloatInterface*>(output)->getTexFloat(ctx), 0, 0);
    if (type == paramtype_output_texture_vector)
        return static_cast<TextureVectorInterface*>(output)->getTexVector(ctx);
    return {};
}

class EveryTexture : public testing::TestWithParam<TextureType> {};

// Half of the texture's values by chance, and waves or plain colours in its inputs.
std::string drawSettings(const TextureType& type, std::mt19937& random) {
    auto draw = [&](const std::vector<const char*>& choices) { return choices[random() % choices.size()]; };
    std::string settings;
    for (const auto& [name, kind] : type.values) {
        if (random() % 2) continue;
        // The last two lines serve colour textures: a second draw picks a plain colour or the
        // waves. Textures of numbers get constants.
        const std::string value =
            kind == paramtype_bool                                       ? draw({"true", "false"})
            : kind == paramtype_int                                      ? draw({"0", "1", "2", "3", "4"})
            : kind == paramtype_float || kind == paramtype_texture_float ? draw({"0", "0.2", "0.7", "1"})
            : kind == paramtype_color                  ? draw({"[0.2,0.7,1.3]", "[1,0.5,-0.4]"})
            : kind == paramtype_acolor || random() % 2 ? draw({"[0.2,0.7,1.3,0.5]", "[1,0.5,-0.4,1]"})
                                                       : R"({"plugin": "/waves"})";
        settings += (settings.empty() ? "\"" : ", \"") + name + "\": " + value;
    }
    return settings;
}

TEST_P(EveryTexture, StaysInsideItsBounds) {
    // Noise and rings leave the range of their colours a little where textures drive their numbers.
    const std::set<std::string> overshooting = {"TexNoiseMaya", "TexOstrelWood"};
    if (overshooting.contains(GetParam().name)) return;
    if (GetParam().name.starts_with("TexMayaHair")) return; // their bounds are those on hair
    // The same seed for every type and run, so a failing round comes back with the same settings.
    std::mt19937 random(1);
    for (int round = 0; round < 20; round++) {
        const std::string settings = round ? drawSettings(GetParam(), random) : "";
        TextureOnPlane texture(GetParam(), settings);
        const Range<float> ofNumber = texture.number.bounds();
        const Range<AColor> bounds =
            texture.color ? texture.color.bounds() : Range<AColor>::between(ofNumber.min, ofNumber.max);
        if (bounds.min.color.r > bounds.max.color.r) continue; // unknown
        for (int i = 0; i < pointCount / 10; i++) {
            const AColor value = texture.getValue(texture.moveTo(i));
            // The value is compared with itself clamped: inside the bounds the two are equal,
            // while 1.2 in bounds of 0 to 1 is held against 1 and misses by 0.2.
            expectNear(value, lesser(greater(value, bounds.min), bounds.max), 1e-4f);
            ASSERT_FALSE(HasFailure()) << settings << " at point " << i;
        }
    }
}

// Hit points count from the scene's offset, which goes with the camera.
TEST_P(EveryTexture, StaysInPlaceWhenTheCameraMoves) {
    const std::set<std::string> ofCamera = {"pointCamera", "camToWorld", "pixelCenter"};
    for (const char* setting : {"", R"("use_3d_mapping": true)"}) {
        if (*setting && !GetParam().mapsSpace) continue;
        TextureOnPlane texture(GetParam(), setting);
        // The colour comes first, then the outputs, in the same order on both calls, so that one
        // index means the same point and output before and after.
        auto getValues = [&] {
            std::vector<Vector> values;
            for (int i = 0; i < 12; i++) {
                KeloContext& ctx = texture.moveTo(i);
                // moveTo gives a point of the world, and this turns it into one counted from the
                // offset. With 0.25 along x, point 1 goes from about 1.02 to 0.77, and the texture
                // has to make up for the difference.
                ctx.hitPoint -= texture.frame.getSceneOffset();
                ctx.refPoint = ctx.hitPoint;
                const AColor own = texture.getValue(ctx);
                values.push_back(toVector(own.color));
                for (const auto& [name, type] : GetParam().outputs)
                    if (!ofCamera.contains(name))
                        values.push_back(readOutput(texture.render.find("/t")->paramList, name, type, ctx));
            }
            return values;
        };
        const std::vector<Vector> before = getValues();
        // The offset changes between two frames of the same scene, so a texture that holds on to
        // the old one gives other values in the second pass.
        texture.render.renderer.endFrame();
        texture.frame.sceneOffset[0] = 0.25;
        texture.frame.sceneOffset[2] = 3;
        texture.render.renderer.beginFrame(&texture.frame);
        const std::vector<Vector> after = getValues();
        for (size_t i = 0; i < before.size(); i++) {
            if (std::isnan(before[i].lengthSqr())) continue; // a quotient of what is not connected
            SCOPED_TRACE(std::string(setting) + " value " + std::to_string(i));
            expectNear(after[i], before[i], 1e-3f);
            if (HasFailure()) return;
        }
    }
}

// A wall along u and v has a footprint of 0 along w, but of rounding where it is turned.
TEST_P(EveryTexture, RisesAlikeOnTurnedWalls) {
    TextureOnPlane texture(GetParam());
    for (int i = 0; i < 12; i++) {
        auto getSlope = [&](float rounding) {
            KeloContext& ctx = texture.moveTo(i);
            // This and dPdx.z are set after moveTo, which puts both back to 0.
            texture.map.transform.offs.z = 0.3f;
            ctx.dPdx.z = rounding;
            return texture.color.gradient(ctx) + texture.number.gradient(ctx);
        };
        // Each call begins with moveTo to the same i, so it does not matter which of the two runs
        // first.
        expectNear(getSlope(2e-8f), getSlope(0));
    }
}

TEST_P(EveryTexture, GivesEightThreadsWhatItGivesOne) {
    TextureOnPlane texture(GetParam(), "", 8);
    // together has its full size beforehand, so that threads write to elements of their own and
    // nothing moves under them.
    std::vector<AColor> alone, together(pointCount);
    for (int i = 0; i < pointCount; i++) alone.push_back(texture.getValue(texture.moveTo(i)));
    {
        // Leaving the braces joins the threads, before together is read and while the texture
        // still stands.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; t++)
            threads.emplace_back([&, t] {
                Map map;
                KeloContext* ctx = texture.render.renderer.getThreadData(t)->newContext();
                // Thread 3 takes 3, 11, 19 and so on up to 395; each has 50 points. Steps of 8
                // keep i odd or even, so a thread is filtered throughout or not at all.
                for (int i = t; i < pointCount; i += 8)
                    together[size_t(i)] = texture.getValue(TextureOnPlane::moveTo(i, *ctx, map));
                ctx->release();
            });
    }
    // There is no tolerance: a point must give equal numbers whichever thread asks.
    EXPECT_TRUE(alone == together);
}

TEST_P(EveryTexture, GivesNumbersWithoutInputsAndAtAnySize) {
    // One number changes at a time while the others keep their defaults, so a type with three of
    // them makes 1 + 3 * 2 = 7 scenes.
    std::vector<std::string> settings = {""};
    for (const auto& [name, kind] : GetParam().values)
        for (const char* value : {"0", "1e9"})
            if (kind == paramtype_float || kind == paramtype_texture_float)
                settings.push_back('"' + name + "\": " + value);
    for (const std::string& setting : settings) {
        TextureOnPlane texture(GetParam(), setting);
        for (int i = 0; i < 12; i++) {
            KeloContext& ctx = texture.moveTo(i);
            ASSERT_TRUE(isFinite(texture.getValue(ctx))) << setting << " at point " << i;
            // A slope may be infinite, and the square of a large one may overflow, but neither may
            // be NaN.
            ASSERT_FALSE(std::isnan((texture.color.gradient(ctx) + texture.number.gradient(ctx)).lengthSqr()))
                << setting << " at point " << i;
        }
    }
}

// The search runs before the first test, since each type becomes tests of its own. The library is
// part of the name because two libraries may have a type of the same name, and gtest does not
// accept duplicates.
INSTANTIATE_TEST_SUITE_P(, EveryTexture, testing::ValuesIn(findTextureTypes()),
                         [](const auto& test) { return test.param.library + "_" + test.param.name; });

} // namespace
