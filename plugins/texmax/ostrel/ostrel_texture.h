#pragma once

// What the textures of this family are made of.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/common/textures/outputs.h"

#include <span>

namespace KUtils {

class OstrelTexture : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

protected:
    void getBounds(AColor& min, AColor& max) override { Range<AColor>::between(0, 1).get(min, max); }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }
};

// A texture, or else a colour.
struct ColorSlot {
    static void describe(Parameters&, std::span<ColorSlot> upToThree);
    // With 0 and 1, as a curve may go beyond the colours.
    static Range<AColor> boundsOf(std::span<const ColorSlot>);
    AColor operator()(KeloContext& ctx) const { return map ? map->getTexColor(ctx) : AColor(color); }

    Color color;
    TextureInterface* map;
};

// A number that the intensity of a texture may scale.
struct MappedNumber {
    float operator()(KeloContext& ctx) const {
        return map ? value * map->getTexColor(ctx).color.intensity() : value;
    }

    float value;
    TextureInterface* map;
};

// A step up the slope of a texture.
struct Distortion {
    void describe(Parameters&);
    Vector operator()(KeloContext& ctx) const {
        return on && map ? map.gradient(ctx) * strength(ctx) : Vector();
    }

    ColorInput map;
    MappedNumber strength;
    bool on;
};

// What each render thread has put there last.
template<class Value> class HandOff {
public:
    void begin(int numThreads) { slots.assign(size_t(numThreads), {}); }
    void put(const KeloContext& ctx, const Value& value) {
        if (size_t(ctx.threadIndex) < slots.size()) slots[size_t(ctx.threadIndex)].value = value;
    }
    Value get(const KeloContext& ctx) const {
        return size_t(ctx.threadIndex) < slots.size() ? slots[size_t(ctx.threadIndex)].value : Value();
    }

private:
    struct alignas(128) Slot {
        Value value{};
    };
    std::vector<Slot> slots;
};

// A blend value leaves its texture through an output, and may come back reshaped by a curve.
class CurveDetour {
public:
    explicit CurveDetour(std::function<float(KeloContext&)> getValue)
        : output({std::move(getValue), Range<float>::unbounded}) {}
    void describe(Parameters&, const char* ofInput);
    float operator()(KeloContext& ctx) { return taken ? input(ctx) : output.getTexFloat(ctx); }

private:
    bool taken;
    Output<float> output;
    FloatInput input;
};

// A texture that works its blend value out first, and keeps it for the curve.
class CurvedTexture : public OstrelTexture {
public:
    using OstrelTexture::OstrelTexture;
    void renderBegin(KeloRenderer*) override;

protected:
    void describeCurve(Parameters&);
    float reshape(KeloContext&, float value);

private:
    HandOff<float> latest;
    CurveDetour curve{[this](KeloContext& ctx) { return latest.get(ctx); }};
};

} // namespace KUtils
