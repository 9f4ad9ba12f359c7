// A ramp of any number of colours, laid over the map in one of several shapes, or driven by the surface's
// facing or by another texture.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/ramp_keys.h"
#include "plugins/texmax/ramp_noise.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <numbers>

using namespace KUtils;

namespace {

constexpr float rightAngle = pi / 2;

enum Shape : int {
    fourCorner,
    box,
    diagonal,
    lighting,
    linear,
    mapped,
    normal,
    pong,
    radial,
    spiral,
    sweep,
    tartan
};
enum Interpolation : int { stepped, straight, expUp, expDown, smooth, bump, spike };

class TexGradRamp : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        keys.describe(table);
        table.add("texture_map", map.texture, noDefault, "the texture used for mapped gradient ramp");
        table.add(
            "gradient_type", shape, fourCorner,
            "0:four corner, 1:box, 2:diagonal, 3:lighting, 4:linear, 5:mapped, 6:normal, 7:pong, 8:radial, "
            "9:spiral, 10:sweep, 11:tartan");
        table.add("interpolation", interpolations, straight,
                  "0:none, 1:linear, 2:expUp, 3:expDown, 4:smooth, 5:bump, 6:spike");
        table.add("noise_amount", shift.amount, 0, "Distortion noise amount");
        table.add("noise_type", shift.type, noiseRegular, "0:regular, 1:fractal, 2:turbulence");
        table.add("noise_size", shift.size, 1, "default = 1.0");
        table.add("noise_phase", shift.phase, 0, "default = 0.0");
        table.add("noise_levels", shift.levels, 4, "default = 4.0");
        table.add("noise_treshold_low", shift.low, 0, "default = 0.0f");
        table.add("noise_treshold_high", shift.high, 0, "default = 1.0f");
        table.add("noise_smooth", shift.smooth, 0, "default = 0.0f");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        if (interpolations.empty()) { // the scene may give one number instead of a list
            const double time = renderer->getFrameData()->t;
            KeloPluginParameter* given = paramList.getParam("interpolation");
            interpolations = {given && given->getCount(time) < 0 ? given->getInt(0, time) : straight};
        }
        keys.frameBegin(interpolations);
        shift.prepare();
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        if (shape < fourCorner || shape > tartan || shape == lighting || (shape == mapped && !map)) return {};
        if (keys.size() < 2) return keys.getOnlyColor(ctx, alphaKind);
        const float n = shift(*noise, uvw.x, uvw.y, 0);
        if (shape == pong) return lookUpPong(ctx, 1 - uvw.x, uvw.y, n);
        if (shape == sweep) return lookUpSweep(ctx, uvw.x, uvw.y, n);
        return lookUp(ctx, getPosition(ctx, uvw.x, uvw.y) + n);
    }

    AlphaKind findAlphaKind() override { return keys.findAlphaKind(); }

    // A ramp whose last stretch is a step starts anew beyond its end; any other keeps its last colour.
    bool repeats() const { return keys[keys.size() - 2].interpolation == stepped; }

    float getPosition(KeloContext& ctx, float u, float v) const {
        const float x = 2 * std::abs(u - 0.5f), y = 2 * std::abs(v - 0.5f);
        auto ending = [this](float distance) { return distance > 1 ? !repeats() : distance; };
        switch (shape) {
        case fourCorner:
            return u * u;
        case box:
            return std::max(x, y);
        case diagonal:
            return ending(std::abs(v - u) * std::numbers::sqrt2_v<float>);
        case mapped:
            return map.alone(ctx).color.intensity();
        case normal:
            return -dot(ctx.rayDir, ctx.normal);
        case radial:
            return ending(std::sqrt(x * x + y * y));
        case spiral:
            return std::atan2(u - 0.5f, 0.5f - v) / (4 * rightAngle) + 0.5f;
        case tartan:
            return 1 - std::min(x, y);
        default:
            return u;
        }
    }

    AColor lookUp(KeloContext& ctx, float t) const {
        if (t > 1 && repeats()) t = fraction(t);
        size_t next = 0;
        while (next < keys.size() && keys[next].position < t) next++;
        return next == 0 ? getColor(ctx, keys[0].color) : blendFrom(ctx, next - 1, t);
    }

    // For the shape "pong": two fans of rays, which meet on a diagonal of the map. A ray's slope is its
    // position on the ramp.
    AColor lookUpPong(KeloContext& ctx, float x, float y, float n) const {
        const float a = x + y <= 1 ? x : 1 - y, b = x + y <= 1 ? y : 1 - x;
        float slope = b / (1 - a) + n;
        if (slope > 1 && !repeats()) slope = 1;
        return blendFrom(ctx, findRay(a, slope, std::identity()), slope);
    }

    // For the shape "sweep": one fan of rays around the origin. A ray's angle is its position on the ramp, 1
    // for a right angle.
    AColor lookUpSweep(KeloContext& ctx, float x, float y, float n) const {
        float angle = std::atan(x / y) + std::atan(n);
        if (angle >= rightAngle && !repeats()) angle = rightAngle - 1e-4f;
        const float slope = std::tan(angle);
        const size_t key = findRay(y, slope, [](float position) { return std::tan(position * rightAngle); });
        return blendFrom(ctx, key, std::atan(slope) / rightAngle);
    }

    // Every key of the ramp is a ray of the fan too. Finds the key whose ray passes nearest before the point,
    // at the height of the point.
    template<class SlopeOf> size_t findRay(float along, float slope, SlopeOf slopeOf) const {
        size_t found = 0;
        float nearest = -1e18f;
        for (size_t i = 0; i < keys.size(); i++) {
            const float passesAt = 1 - slope * (1 - along) / slopeOf(keys[i].position);
            if (passesAt < along && passesAt > nearest) {
                nearest = passesAt;
                found = i;
            }
        }
        return found;
    }

    AColor blendFrom(KeloContext& ctx, size_t key, float position) const {
        const RampKey& from = keys[key];
        if (key + 1 == keys.size() || from.interpolation == stepped) return getColor(ctx, from.color);
        if (from.interpolation < stepped || from.interpolation > spike) return {};
        const RampKey& to = keys[key + 1];
        float f = (position - from.position) / (to.position - from.position);
        if (from.interpolation == expUp) f = f * f;
        if (from.interpolation == expDown) f = 1 - (1 - f) * (1 - f);
        if (from.interpolation == smooth) f = smoothCurve(f);
        return getMix(ctx, from.color, to.color, std::isfinite(f) ? f : 0); // NaN at a fan's origin
    }

    void getBounds(AColor& min, AColor& max) override { keys.getBounds(alphaFromIntensity).get(min, max); }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    RampKeys keys;
    std::vector<int> interpolations;
    ColorInput map;
    int shape;
    RampNoise shift;
};

} // namespace

KeloPluginDesc& texGradRamp() {
    static PluginType<TexGradRamp> type("TexGradRamp", 200806241, {TextureInterface::ID});
    return type;
}
