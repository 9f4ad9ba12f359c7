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
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

using namespace KUtils;

namespace {

// One colour, whatever the light; it may take its time. Its red can come from an image. KELO_TEST_BLUE tells
// who painted: a render server makes the file that is named as its sign, and a workstation waits for that.
class TestPaint : public WithInterfaces<KeloPlugin, MaterialInterface> {
public:
    // Ties the members to their parameters by address. The names must match those that testPaint()
    // declares.
    explicit TestPaint(KeloPluginDesc* desc) : WithInterfaces(desc) {
        paramList.setParamCache("color", &color);
        paramList.setParamCache("microseconds", &microseconds);
    }
    void frameBegin(KeloRenderer* renderer) override {
        // The base goes first, so that the blue from the environment is written last.
        KeloPlugin::frameBegin(renderer);
        const char* blue = std::getenv("KELO_TEST_BLUE");
        if (blue) color.b = float(std::atof(blue));
        // The variable's mere presence makes this process a server, even when its value is 0 or no
        // number.
        isServer = blue;
        KeloPluginParameter* file = paramList.getParam("sign");
        // Without the parameter the sign stays empty, and shade() then waits for nobody.
        sign = file ? file->getString(0, 0) : "";
        KeloPluginParameter* image = paramList.getParam("red");
        red = queryInterface<BitmapInterface>(image ? image->getObject(0, 0) : nullptr);
    }
    void shade(KeloContext& ctx) override {
        // The first thread to shade does the meeting while the others block here until it is over.
        // The flag is never reset, so it happens once in the plug-in's life and not once a frame.
        if (!sign.empty()) std::call_once(met, [this] { meet(); });
        if (microseconds) std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
        const float middle[] = {0.5f, 0.5f};
        // Starts from the plug-in's own colour, which supplies the red when there is no image.
        // With one, only the red of its middle is taken over.
        AColor pixel(color, 1);
        if (red) red->getColor(pixel, middle, 0);
        ctx.result.set({pixel.color.r, color.g, color.b}, Color(), Color::white(), Color());
    }

private:
    // The server finds its own file at once. A workstation looks up to 60000 times, a millisecond
    // apart, so after about a minute it goes on without a server instead of hanging. A file left
    // by an earlier run would end the wait too early, so the name must be unused.
    void meet() const {
        // The temporary stream creates the file and closes it in the same statement.
        if (isServer) std::ofstream{sign};
        for (int i = 0; i < 60000 && !std::filesystem::exists(sign); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    Color color;
    int microseconds = 0;
    bool isServer = false;
    std::string sign;
    std::once_flag met;
    BitmapInterface* red = nullptr;
};

// Sets the size and number of frames of a render, so that tests know its length beforehand.
class TestImage : public KeloRenderSettings {
public:
    explicit TestImage(KeloPluginDesc* desc) : KeloRenderSettings(desc) {
        paramList.setParamCache("width", &width);
        paramList.setParamCache("height", &height);
        paramList.setParamCache("frames", &frames);
    }
    PluginBase* getPlugin() override { return this; }
    void setupSequence(KeloSequenceData* sequence) override {
        // Must come before the members are read: they have no values of their own until the
        // parameters at time 0 are copied into them.
        paramList.cacheParams(0, TracePoint());
        // The result is used without a check, so the sequence data must offer this interface, as
        // the host's does.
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
    // Built at the first call and shared by later ones. The defaults stand here: white, without
    // delay, image or sign.
    static PluginType<TestPaint> type("TestPaint", 7001, {MaterialInterface::ID}, [](auto& params) {
        params.addParamColor("color", {1, 1, 1});
        params.addParamInt("microseconds", 0);
        params.addParam("red", paramtype_object);
        params.addParamString("sign", "");
    });
    return type;
}

KeloPluginDesc& testImage() {
    // The scene records in test_dr_scene.cpp name this type by its number, 7002, so the two must
    // agree.
    static PluginType<TestImage> type("TestImage", 7002, {}, [](auto& params) {
        params.addParamInt("width", 32);
        params.addParamInt("height", 24);
        params.addParamInt("frames", 1);
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Test", "Plug-ins for tests of the host", testPaint, testImage)
