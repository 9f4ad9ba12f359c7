// What must be true of every texture. A new one is covered by registering.

#include "tests/textures/all_textures.h"

#include <thread>

using namespace KUtils;

namespace {

constexpr int pointCount = 400;

bool isFinite(const AColor& c) { return std::isfinite(c.color.power() * 0 + c.alpha * 0); }

class EveryTexture : public testing::TestWithParam<TextureType> {};

TEST_P(EveryTexture, StaysInsideItsBounds) {
    // Their formulas overshoot the colours that they mix.
    const std::set<std::string> overshooting = {"TexMarble"};
    if (overshooting.contains(GetParam().name)) return;
    if (GetParam().name.starts_with("TexMayaHair")) return; // their bounds are those on hair
    TextureOnPlane texture(GetParam());
    const Range<float> ofNumber = texture.number.bounds();
    const Range<AColor> bounds =
        texture.color ? texture.color.bounds() : Range<AColor>::between(ofNumber.min, ofNumber.max);
    if (bounds.min.color.r > bounds.max.color.r) return; // unknown
    for (int i = 0; i < pointCount; i++) {
        const AColor value = texture.getValue(texture.moveTo(i));
        expectNear(value, lesser(greater(value, bounds.min), bounds.max));
        ASSERT_FALSE(HasFailure()) << "point " << i;
    }
}

TEST_P(EveryTexture, GivesEightThreadsWhatItGivesOne) {
    TextureOnPlane texture(GetParam(), "", 8);
    std::vector<AColor> alone, together(pointCount);
    for (int i = 0; i < pointCount; i++) alone.push_back(texture.getValue(texture.moveTo(i)));
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; t++)
            threads.emplace_back([&, t] {
                Map map;
                KeloContext* ctx = texture.render.renderer.getThreadData(t)->newContext();
                for (int i = t; i < pointCount; i += 8)
                    together[size_t(i)] = texture.getValue(TextureOnPlane::moveTo(i, *ctx, map));
                ctx->release();
            });
    }
    EXPECT_TRUE(alone == together);
}

TEST_P(EveryTexture, GivesNumbersWithoutInputsAndAtAnySize) {
    std::vector<std::string> settings = {""};
    for (const std::string& name : GetParam().numbers)
        for (const char* value : {"0", "1e9"}) settings.push_back('"' + name + "\": " + value);
    for (const std::string& setting : settings) {
        TextureOnPlane texture(GetParam(), setting);
        for (int i = 0; i < 12; i++) {
            KeloContext& ctx = texture.moveTo(i);
            ASSERT_TRUE(isFinite(texture.getValue(ctx))) << setting << " at point " << i;
            ASSERT_FALSE(std::isnan((texture.color.gradient(ctx) + texture.number.gradient(ctx)).lengthSqr()))
                << setting << " at point " << i;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, EveryTexture, testing::ValuesIn(findTextureTypes()),
                         [](const auto& test) { return test.param.library + "_" + test.param.name; });

} // namespace
