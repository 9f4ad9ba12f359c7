// Plug-ins for renders whose pixels and length are known beforehand.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/context.h>
#include <kelo/library.h>
#include <kelo/material.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>
#include <kelo/texture.h>

#include <chrono>
#include <cstdlib>
#include <thread>

using namespace KUtils;

namespace {

// One colour, whatever the light; it may take its time. Its red can come from an image. KELO_TEST_BLUE tells
// who painted.
class TestPaint : public WithInterfaces<KeloPlugin, MaterialInterface> {
public:
    explicit TestPaint(KeloPluginDesc* desc) : WithInterfaces(desc) {
        paramList.setParamCache("color", &color);
        paramList.setParamCache("microseconds", &microseconds);
    }
    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        if (const char* blue = std::getenv("KELO_TEST_BLUE")) color.b = float(std::atof(blue));
        KeloPluginParameter* image = paramList.getParam("red");
        red = queryInterface<BitmapInterface>(image ? image->getObject(0, 0) : nullptr);
    }
    void shade(KeloContext& ctx) override {
        if (microseconds) std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
        const float middle[] = {0.5f, 0.5f};
        AColor pixel(color, 1);
        if (red) red->getColor(pixel, middle, 0);
        ctx.result.set({pixel.color.r, color.g, color.b}, Color(), Color::white(), Color());
    }

private:
    Color color;
    int microseconds = 0;
    BitmapInterface* red = nullptr;
};

class TestImage : public KeloRenderSettings {
public:
    explicit TestImage(KeloPluginDesc* desc) : KeloRenderSettings(desc) {
        paramList.setParamCache("width", &width);
        paramList.setParamCache("height", &height);
        paramList.setParamCache("frames", &frames);
    }
    PluginBase* getPlugin() override { return this; }
    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        auto& output = *queryInterface<SequenceDataOutputOptions>(sequence);
        output.imgWidth = width;
        output.imgHeight = height;
        output.numFrames = frames;
        sequence->regionsGenerator.xc = sequence->regionsGenerator.yc = 8;
    }

private:
    int width, height, frames;
};

KeloPluginDesc& testPaint() {
    static PluginType<TestPaint> type("TestPaint", 7001, {MaterialInterface::ID}, [](auto& params) {
        params.addParamColor("color", {1, 1, 1});
        params.addParamInt("microseconds", 0);
        params.addParam("red", paramtype_object);
    });
    return type;
}

KeloPluginDesc& testImage() {
    static PluginType<TestImage> type("TestImage", 7002, {}, [](auto& params) {
        params.addParamInt("width", 32);
        params.addParamInt("height", 24);
        params.addParamInt("frames", 1);
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Test", "Plug-ins for tests of the host", testPaint, testImage)
