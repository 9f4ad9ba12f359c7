/*
 * Renders small graphs of Counter textures and compares the value in a pixel, and the warnings,
 * with what is expected. A Counter adds its step, 1 by default, to what its inputs return, so the
 * value tells how many counters were reached. A test builds its graph with add, connect and give;
 * valueOf then runs a whole render and reads the first pixel. The messages gather in
 * render.progress, from which warnings picks those about parameters.
 */
#include "core/render/tests/test_render.h"

#include "core/params/typed_params.h"

using namespace KUtils;
using testing::HasSubstr;

namespace {

// One more than its inputs. Its outputs are its value, and a constant that asks nobody.
class Counter : public WithInterfaces<KeloPlugin, TextureFloatInterface> {
public:
    // Ties the fields to parameters by name. They have no initial values of their own, so
    // getTexFloat relies on the parameter list having filled them. The names must match those
    // declared in counterType.
    explicit Counter(KeloPluginDesc* desc) : WithInterfaces(desc) {
        paramList.setParamCache("input", &input);
        paramList.setParamCache("second", &second);
        paramList.setParamCache("others", &others);
        paramList.setParamCache("shadowSubdivs", &subdivs);
        paramList.setParamCache("step", &step);
        paramList.setParamCache("reference_mesh", &reference);
        paramList.setOutputParamCache("value", static_cast<TextureFloatInterface*>(this));
        paramList.setOutputParamCache("ten", static_cast<TextureFloatInterface*>(&ten));
    }
    float getTexFloat(KeloContext& ctx) override {
        float sum = step + input->getTexFloat(ctx) + second->getTexFloat(ctx);
        // The list may hold plug-ins that are no float textures; these add nothing to the sum.
        for (PluginBase* other : others)
            if (auto* texture = queryInterface<TextureFloatInterface>(other))
                sum += texture->getTexFloat(ctx);
        return sum;
    }
    void getTexFloatBounds(float&, float&) override {}

    TextureFloatInterface *input, *second;
    KeloPluginList others;
    PluginBase* reference;
    int subdivs;
    float step;
    DefFloatParam ten{"ten", 10.0f};
};

// The defaults make a Counter without connections worth 1: step 1 plus two inputs of 0. The type
// is static because the plug-in managers of several tests register the same object.
KeloPluginDesc& counterType() {
    static PluginType<Counter> type("Counter", 9200, {}, [](auto& params) {
        params.addParamTextureFloat("input", 0.0f);
        params.addParamTextureFloat("second", 0.0f);
        params.addParamPlugin("others", 0, 0);
        params.addParamPlugin("reference_mesh", 0);
        params.addParamInt("shadowSubdivs", 8);
        params.limitParam("shadowSubdivs", 10000);
        params.addParamFloat("step", 1);
        params.addOutputParamTextureFloat("value", "");
        params.addOutputParamTextureFloat("ten", "");
    });
    return type;
}

struct Repairs : testing::Test {
    Counter& add(const char* name = nullptr) {
        Counter& counter = render.add<Counter>(counterType());
        counter.setName(name);
        return counter;
    }
    // Sets the parameter and keeps it in parameters, since the plug-in is handed a bare pointer.
    // The returned pointer lets a test check later that the plug-in still has this very parameter.
    KeloPluginParameter* give(Counter& plugin, ParamPtr parameter) {
        EXPECT_TRUE(plugin.setParameter(parameter.get()));
        return parameters.emplace_back(std::move(parameter)).get();
    }
    // Makes user read from used. A null output refers to the plug-in itself, a name to one of its
    // outputs.
    KeloPluginParameter* connect(Counter& user, Counter& used, const char* output = nullptr,
                                 const char* name = "input") {
        return give(user, newSingle(name, PluginReference{&used, output}));
    }
    // What a render sees of the texture; -1: it fails.
    float valueOf(Counter& texture) {
        // The default scene has no objects, but the formula is evaluated for rays that hit nothing
        // too, so the texture's value reaches the pixels.
        render.renderer.light = [&](KeloContext& ctx) { return Color(texture.getTexFloat(ctx)); };
        const std::vector<Color> colors = render.renderColors();
        return colors.empty() ? -1 : colors[0].r;
    }
    std::string warnings() {
        std::string found;
        std::istringstream lines(render.progress.text);
        // Cuts off what stands before "Parameter" in a line, and skips lines without that word.
        for (std::string line; std::getline(lines, line);)
            if (const size_t start = line.find("Parameter"); start != line.npos)
                found += line.substr(start) + "\n";
        return found;
    }

    // Declared before render and so destroyed after it: the plug-ins are deleted while their
    // parameters still exist.
    std::vector<ParamPtr> parameters;
    TestRender render;
};

// Two rings are closed here: b lists a, which reads b, and c reads itself. With both links left
// out, a counts itself, b and c, which makes 3.
TEST_F(Repairs, RingsLoseTheirClosingLinkForTheRender) {
    Counter &a = add("a"), &b = add("b"), &c = add("c");
    connect(a, b);
    auto list = newList<PluginReference>("others", 2);
    list->setPlugin(0, &a);
    list->setPlugin(1, &c);
    KeloPluginParameter* closing = give(b, std::move(list));
    struct Later : WithInterfaces<DefPluginParam, MyInterpolatingInterface> { // itself, but not at first
        using WithInterfaces::WithInterfaces;
        int getNumKeyFrames() override { return 2; }
        double getKeyFrameTime(int i) override { return 5 * i; }
        PluginBase* getObject(int i, double time, const char** output) override {
            // At time 0 there is no reference and so no ring. The frame is at time 6, where c
            // refers to itself; a check at the first key alone would miss it.
            return time < 5 ? nullptr : DefPluginParam::getObject(i, time, output);
        }
    };
    give(c, std::make_unique<Later>("input", &c));
    render.setupFrame = [](KeloFrameData& frame) { frame.t = 6; };

    EXPECT_EQ(valueOf(a), 3);
    EXPECT_EQ(
        warnings(),
        "Parameter \"input\" of Counter \"c\" closes a ring of references: Counter \"c\" is left out\n"
        "Parameter \"others\" of Counter \"b\" closes a ring of references: Counter \"a\" is left out\n");
    // The link is left out for the render, but the parameter that the host has set stays in place.
    EXPECT_EQ(b.paramList.getParam("others"), closing);
}

// Covers links that lead back to their own plug-in and yet are kept without a warning.
TEST_F(Repairs, RingsThatAreMeantStayAndEnd) {
    Counter &texture = add(), &curve = add();
    connect(texture, curve);
    connect(curve, texture, "ten");
    connect(curve, curve, nullptr, "reference_mesh");
    // texture adds 1 to curve, and curve adds 1 to the constant 10. The output "ten" does not ask
    // texture for its value, so nothing runs in a circle.
    EXPECT_EQ(valueOf(texture), 12);
    EXPECT_EQ(curve.reference, &curve);

    // Now the ring runs through the output "value": 1 for texture and 1 for curve, twice round,
    // gives 4.
    connect(curve, texture, "value");
    EXPECT_EQ(valueOf(texture), 4) << "twice round, then the output answers zero";

    // Static because the plug-ins are deleted with the fixture, after the locals of the test body
    // are gone.
    static struct : TopLevelPluginInterface {
        PluginBase* getPlugin() override { return nullptr; }
    } asLight;
    Counter& light = add();
    light.addInterface(&asLight, 0);
    connect(light, curve);
    auto named = newList<PluginReference>("others", 1);
    named->setPlugin(0, &light);
    give(curve, std::move(named));
    // A new counter is rendered, worth 1, as light reads curve and curve lists light. The check is
    // that this ring is still in place after a render.
    EXPECT_EQ(valueOf(add()), 1);
    EXPECT_EQ(curve.others.items[0], &light);
    EXPECT_EQ(warnings(), "");
}

// The unsuitable input counts as its default 0, so counter is worth 1. Although other reads
// counter as well, the warning is expected once.
TEST_F(Repairs, ReferencesOfAnotherKindAreTold) {
    Counter &counter = add("a"), &other = add("b");
    struct Plain : KeloPlugin {
        using KeloPlugin::KeloPlugin;
        PluginBase* getPlugin() override { return this; }
    };
    static PluginType<Plain> plain("Plain", 9201, {});
    Plain& stranger = render.add<Plain>(plain);
    give(counter, newSingle("input", PluginReference{&stranger, nullptr}));
    connect(other, counter);
    EXPECT_EQ(valueOf(counter), 1);
    EXPECT_EQ(warnings(),
              "Parameter \"input\" of Counter \"a\" refers to Plain, which is no float texture\n");
}

TEST_F(Repairs, AChainTooLongForTheStackIsAnError) {
    Counter* last = &add();
    // Lengthens the chain at its far end: the counter that was last reads the new one, which then
    // becomes the last. first stays the head.
    const auto extend = [&](int count) {
        for (int i = 0; i < count; i++) {
            Counter& next = add();
            connect(*std::exchange(last, &next), next);
        }
    };
    Counter& first = *last;
    // One counter and 999 more give exactly 1000, the longest chain that still renders. The next
    // 99,000 make the render fail, which valueOf tells as -1.
    extend(999);
    EXPECT_EQ(valueOf(first), 1000);
    extend(99'000);
    EXPECT_EQ(valueOf(first), -1);
    EXPECT_THAT(render.progress.text, HasSubstr("chain of more than 1000 references"));
}

// Each counter reads the one before it twice, so 60 links make 2^60 paths to the first. A walk
// along every path would not end in reasonable time.
TEST_F(Repairs, ChainsThatNameEachLinkTwiceEnd) {
    for (const char* output : {(const char*)nullptr, "value"}) {
        Counter* last = &add();
        for (int i = 0; i < 60; i++) {
            Counter& next = add();
            connect(next, *last, output);
            connect(next, *last, output, "second");
            last = &next;
        }
        // The value goes 1, 3, 7 and so on up to 2^61 - 1, which a float rounds to 2^61. A second
        // render must give the same.
        for (int frame = 0; frame < 2; frame++) EXPECT_EQ(valueOf(*last), std::ldexp(1.0f, 61));
    }
}

TEST_F(Repairs, CountsAreBoundedAndNumbersFinite) {
    Counter& counter = add("a");
    give(counter, newSingle("shadowSubdivs", 65536));
    // 1e300 is finite as a double but beyond the range of a float. The default step 1 takes its
    // place, so the counter is worth 1.
    give(counter, newSingle("step", 1e300));
    EXPECT_EQ(valueOf(counter), 1);
    EXPECT_EQ(counter.subdivs, 10000);
    EXPECT_EQ(warnings(), "Parameter \"shadowSubdivs\" of Counter \"a\" is out of range: 10000 is used\n"
                          "Parameter \"step\" of Counter \"a\" is no finite number: the default is used\n");
}

} // namespace
