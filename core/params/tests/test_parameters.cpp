#include "sdk/params/def_params.h"

#include <kelo/context.h>
#include <kelo/library.h>

#include <gmock/gmock.h>

using namespace KUtils;
using testing::ElementsAre;

namespace {

struct Ramp : WithInterfaces<KeloPlugin> {
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("smooth", smooth, true, "Whether it bends", "displayName=(Smooth)"_hint);
        table.add("placement", placement, inWorld());
        table.add("positions", positions, 0.5f);
        table.add("colors", colors, AColor(1, 0, 0, 1));
        table.add("amounts", amounts);
    }

    bool smooth;
    TraceTransform placement;
    std::vector<float> positions;
    std::vector<TextureInterface*> colors;
    std::vector<TextureFloatInterface*> amounts;
};

struct ParameterTable : testing::Test {
    PluginType<Ramp> type{"Ramp", 1, {}};
    std::unique_ptr<Ramp> ramp{static_cast<Ramp*>(type.newPlugin(nullptr))};
    KeloContext ctx;
};

TEST_F(ParameterTable, DeclaresOnceAndBindsEveryInstance) {
    ASSERT_EQ(type.paramListDesc->getNumParams(), 5);
    const auto& smooth = type.paramListDesc->getParamDecl(0);
    EXPECT_EQ(smooth.type, paramtype_bool);
    EXPECT_STREQ(smooth.hint, "displayName=(Smooth)");
    EXPECT_EQ(type.paramListDesc->getParamDecl(3).count, 0);
    EXPECT_TRUE(ramp->smooth);
    EXPECT_TRUE(ramp->positions.empty());

    DefIntParam off("smooth", 0);
    ramp->setParameter(&off);
    ramp->paramList.cacheParams(0, TracePoint(1, 2, 3));
    EXPECT_FALSE(ramp->paramList.getBound<bool>("smooth"));
    EXPECT_EQ(ramp->placement.offs.y, -2);
    EXPECT_THROW(ramp->paramList.getBound<float>("smooth"), std::logic_error);
}

TEST_F(ParameterTable, ListsFollowTheSceneAndHoldTexturesOfAnyKind) {
    DefFloatListParam positions("positions"), amounts("amounts");
    for (float value : {0.25f, 0.75f}) {
        positions.setFloat(value, -1, 0);
        amounts.setFloat(value, -1, 0);
    }
    DefFloatParam grey("", 0.5f);
    DefPluginListParam colors("colors");
    colors.addPlugin(&grey);
    colors.addPlugin(nullptr);
    for (KeloPluginParameter* list :
         std::initializer_list<KeloPluginParameter*>{&positions, &amounts, &colors})
        ramp->setParameter(list);
    ramp->paramList.cacheParams(0, {});

    EXPECT_THAT(ramp->positions, ElementsAre(0.25f, 0.75f));
    ASSERT_EQ(ramp->amounts.size(), 2u);
    EXPECT_EQ(ramp->amounts[1]->getTexFloat(ctx), 0.75f);
    ASSERT_EQ(ramp->colors.size(), 2u);
    EXPECT_EQ(ramp->colors[0]->getTexColor(ctx), AColor(0.5f, 0.5f, 0.5f, 1));
    EXPECT_EQ(ramp->colors[1]->getTexColor(ctx), AColor(1, 0, 0, 1)); // the default

    positions.setCount(0, 0);
    ramp->paramList.cacheParams(0, {});
    EXPECT_TRUE(ramp->positions.empty());
}

} // namespace
