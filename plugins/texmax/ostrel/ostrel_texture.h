#pragma once

// The base classes and inputs that the textures of this folder share.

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
    // Also holds 0 and 1, because a curve may blend beyond the colours.
    static Range<AColor> boundsOf(std::span<const ColorSlot>);
    static AlphaKind findAlphaKind(std::span<const ColorSlot>);
    operator ColorInput() const { return {AColor(color), map}; }

    Color color;
    TextureInterface* map;
};

// A number that the intensity of a texture may scale.
struct MappedNumber {
    float operator()(KeloContext& ctx) const {
        return map ? value * ColorInput{{}, map}.alone(ctx).color.intensity() : value;
    }

    float value;
    TextureInterface* map;
};

// How far to move the point at which a texture is read: a step up the slope of another texture.
struct Distortion {
    void describe(Parameters&);
    Vector operator()(KeloContext& ctx) const {
        return on && map ? map.gradient(ctx) * strength(ctx) : Vector();
    }

    ColorInput map;
    MappedNumber strength;
    bool on;
};

// Holds one value for each render thread: get returns what the same thread has put last.
template<class Value> class HandOff {
public:
    void begin(int numThreads) { values = std::vector<std::unique_ptr<Value>>(size_t(numThreads)); }
    void put(const KeloContext& ctx, const Value& value) {
        if (size_t(ctx.threadIndex) >= values.size()) return;
        std::unique_ptr<Value>& own = values[size_t(ctx.threadIndex)];
        if (own)
            *own = value;
        else
            own = std::make_unique<Value>(value);
    }
    Value get(const KeloContext& ctx) const {
        const Value* own =
            size_t(ctx.threadIndex) < values.size() ? values[size_t(ctx.threadIndex)].get() : nullptr;
        return own ? *own : Value();
    }

private:
    std::vector<std::unique_ptr<Value>> values; // null: the thread has put none yet
};

// Lets the user send a texture's blend value through a curve: it leaves by the output "curve_output", and
// with "use_curve_input" on the texture takes "curve_input" in its place.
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

// A texture that computes its blend value first, and then lets a curve change it.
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
