
#include "sdk/params/animated_params.h"
#include "sdk/params/def_params.h"

#include <kelo/context.h>
#include <kelo/library.h>
#include <kelo/plugin.h>

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

struct Alpha : TextureFloatInterface {
    float getTexFloat(KeloContext&) override { return 0.125f; }
    void getTexFloatBounds(float& min, float& max) override { min = max = 0.125f; }
    PluginBase* getPlugin() override { return nullptr; }
};

struct Probe : KeloPlugin, TextureInterface {
    explicit Probe(KeloPluginDesc* desc) : KeloPlugin(desc) {
        paramList.setParamCache("ON", &on);
        paramList.setParamCache("subdivs", &subdivs);
        paramList.setParamCache("mult", &mult);
        paramList.setParamCache("span", &span);
        paramList.setParamCache("file", &file);
        paramList.setParamCache("tint", &tint);
        paramList.setParamCache("place", &place);
        paramList.setParamCache("map", &map);
        paramList.setParamCache("bare_map", &bareMap);
        paramList.setParamCache("amount", &amount);
        paramList.setParamCache("part", &part);
        paramList.setParamCache("parts", &parts);
        paramList.setParamCache("undeclared", &untouched);
        paramList.setOutputParamCache("color", this);
        paramList.setOutputParamCache("out_alpha", &alpha);
    }
    PluginBase* getPlugin() override { return this; }
    PluginInterface* newInterface(InterfaceID id) override {
        return id == TextureInterface::ID ? static_cast<TextureInterface*>(this)
                                          : KeloPlugin::newInterface(id);
    }
    AColor getTexColor(KeloContext&) override { return AColor(0, 0.5f, 1, 1); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        min = AColor(0, 0, 0, 1);
        max = AColor(0, 0.5f, 1, 1);
    }

    int on = -1, subdivs = -1, untouched = 42;
    float mult = -1;
    double span = -1;
    CharString file;
    Color tint;
    TraceTransform place;
    TextureInterface *map = nullptr, *bareMap = this;
    TextureFloatInterface* amount = nullptr;
    PluginBase* part = this;
    KeloPluginList parts;
    Alpha alpha;
};

KeloPluginDesc& probeType() {
    static PluginType<Probe> type("Probe", 77, {TextureInterface::ID}, [](auto& params) {
        params.addParamBool("on", true);
        params.addParamInt("subdivs", 8);
        params.addParamFloat("mult", 0.5f);
        params.addParamDouble("span", 2.25);
        params.addParamString("file", "none");
        params.addParamColor("tint", Color(1, 2, 3));
        params.addParamTransform("place", 1, Transform(Matrix::identity(), Vector(5, 0, 0)));
        params.addParamTexture("map", AColor(0.25f, 0.5f, 0.75f, 1));
        params.addParamTexture("bare_map");
        params.addParamTextureFloat("amount", 0.5f);
        params.addParamPlugin("part", 0);
        params.addParamPlugin("parts", 0, 0);
        params.addParamFloat("curve", 1, 0);
        params.addOutputParamTexture("color", "the colour");
        params.addOutputParamTextureFloat("out_alpha", "its alpha");
    });
    return type;
}

struct ParamList : testing::Test {
    void give(KeloPluginParameter& param, double time = 0) {
        EXPECT_TRUE(probe.setParameter(&param));
        probe.paramList.cacheParams(time, TracePoint(100, 0, 0));
    }
    Probe probe{&probeType()}, other{&probeType()};
    alignas(16) char contextRoom[64] = {};
    // textures of constants look at no context
    KeloContext& context = *reinterpret_cast<KeloContext*>(contextRoom);
};

} // namespace

TEST_F(ParamList, FieldsHoldTheDeclaredDefaultsFromTheirBindingOn) {
    EXPECT_EQ(probe.on, 1);
    EXPECT_EQ(probe.subdivs, 8);
    EXPECT_EQ(probe.mult, 0.5f);
    EXPECT_EQ(probe.span, 2.25);
    EXPECT_TRUE(probe.file == "none");
    EXPECT_EQ(probe.tint, Color(1, 2, 3));
    EXPECT_EQ(probe.place.offs, TracePoint(5, 0, 0));
    EXPECT_EQ(probe.part, nullptr);
    EXPECT_EQ(probe.parts.count, 0);
    EXPECT_EQ(probe.untouched, 42);
    EXPECT_EQ(probe.bareMap, nullptr);
    EXPECT_EQ(probe.map->getTexColor(context), AColor(0.25f, 0.5f, 0.75f, 1));
    EXPECT_EQ(queryInterface(probe.map->getPlugin(), 2010120102), nullptr)
        << "a constant has no GPU text of its own";
    EXPECT_EQ(probe.paramList.getParam("subdivs"), nullptr) << "nobody gave it";
}

TEST_F(ParamList, GivenValuesReachTheFieldsWithTheNextCaching) {
    DefIntParam on("on", 4), subdivs("SubDivs", 3);
    probe.setParameter(&on);
    EXPECT_EQ(probe.on, 1);
    give(subdivs);
    EXPECT_EQ(probe.on, 4) << "switches may hold any number";
    EXPECT_EQ(probe.subdivs, 3);
    EXPECT_EQ(probe.paramList.getParam("subdivs"), &subdivs);
    EXPECT_EQ(probe.place.offs, TracePoint(-95, 0, 0)) << "placements stand relative to the scene offset";

    AnimatedFloat moving(true);
    moving.SetValue(0, 0);
    moving.SetValue(8, 2);
    DefAnimatedFloatParam span("span", moving);
    give(span, 0.5);
    EXPECT_EQ(probe.span, 2);

    probe.mult = 9;
    probe.paramList.cacheParams(0, {});
    EXPECT_EQ(probe.mult, 0.5f) << "fields that a plug-in changed are written again";

    DefIntParam unknown("nothing", 1);
    EXPECT_FALSE(probe.setParameter(&unknown));
    EXPECT_FALSE(probe.setParameter(nullptr));
}

TEST_F(ParamList, TextureFieldsTakeWhateverKindIsConnected) {
    DefPluginParam map("map", &other), amount("amount", &other), alphaMap("map", &other, "out_alpha"),
        none("map", nullptr);
    DefFloatParam grey("bare_map", 0.5f);
    give(map);
    EXPECT_EQ(probe.map, &other);
    give(amount);
    EXPECT_EQ(probe.amount->getTexFloat(context), 0.5f) << "a colour counts as its mean";
    EXPECT_EQ(probe.amount->getPlugin(), &other);
    give(alphaMap);
    EXPECT_EQ(probe.map->getTexColor(context), AColor(0.125f, 0.125f, 0.125f, 1));
    give(none);
    EXPECT_EQ(probe.map->getTexColor(context), AColor(0.25f, 0.5f, 0.75f, 1))
        << "unconnected: the default again";
    give(grey);
    EXPECT_EQ(probe.bareMap->getTexColor(context), AColor(0.5f, 0.5f, 0.5f, 1));
    DefIntParam whole("bare_map", 2);
    give(whole);
    EXPECT_EQ(probe.bareMap->getTexColor(context), AColor(2, 2, 2, 1));
    AColor min, max;
    probe.bareMap->getTexColorBounds(min, max);
    EXPECT_TRUE(min == max && max == AColor(2, 2, 2, 1)) << "materials ask these whether they are opaque";
}

TEST_F(ParamList, ListsOfPluginsKeepTheirGaps) {
    DefPluginListParam parts("parts");
    parts.addPlugin(&other);
    parts.addPlugin(nullptr);
    give(parts);
    ASSERT_EQ(probe.parts.count, 2);
    EXPECT_EQ(probe.parts.items[0], &other);
    EXPECT_EQ(probe.parts.items[1], nullptr);
    DefPluginParam one("parts", &other);
    give(one);
    EXPECT_EQ(probe.parts.count, 0);
}

TEST_F(ParamList, EnumeratesInOrderOfDeclaration) {
    DefFloatParam mult("mult", 1);
    DefIntParam on("on", 0);
    give(mult);
    give(on);
    EXPECT_EQ(probe.paramList.getParam(0), &on);
    EXPECT_EQ(probe.paramList.getParam(1), &mult);
    EXPECT_STREQ(probe.paramList.getParam(2)->getName(), "color");
    EXPECT_EQ(probe.paramList.getParam(4), nullptr);
    EXPECT_EQ(probe.paramList.getOutput("out_alpha"), &probe.alpha);
    EXPECT_EQ(probe.paramList.getOutput("mult"), nullptr);

    struct : EnumParamsCallback {
        int process(KeloPluginParameter*) override { return ++seen < 2; }
        int seen = 0;
    } stopAtSecond;
    probe.paramList.enumParams(&stopAtSecond);
    EXPECT_EQ(stopAtSecond.seen, 2);
}

TEST_F(ParamList, UnsetSingleValuesCanBeWrittenInPlace) {
    KeloPluginParameter* subdivs = probe.getParameter("subdivs");
    ASSERT_TRUE(subdivs);
    EXPECT_EQ(subdivs->getInt(0, 0), 8);
    EXPECT_FALSE(probe.paramList.isSet("subdivs")) << "reading a default gives nothing";
    queryInterface<KeloSettableParamInterface>(subdivs)->setInt(8, 0, 0);
    EXPECT_EQ(probe.paramList.getParam("subdivs"), subdivs);

    EXPECT_TRUE(probe.getParameter("file"));
    for (const char* name : {"curve", "parts", "part", "map", "place", "nothing"})
        EXPECT_EQ(probe.getParameter(name), nullptr) << name;
}
