// A ramp of colours, driven by a shape on the map, by the normal, by the place or by another texture.

#include "plugins/texmax/formulas.h"
#include "plugins/texmax/ostrel/ostrel_texture.h"
#include "plugins/texmax/ramp_keys.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// The values are the numbers that "type" carries, so their order cannot change without changing
// what a stored number means.
enum Source : int { fromUVW, fromNormal, fromPlace, fromLight, fromMap };
enum Shape : int { linear, radial, rectangle, diagonal, pong, spiral, sweep, tartan, spherical, box };
// getFacing and getPlace rely on this order: they tell object, world and camera axes apart by >=,
// and find the coordinate as (axis - localX) % 3. For worldY that is (5 - 1) % 3 = 1, the y
// coordinate.
enum Axis : int { view, localX, localY, localZ, worldX, worldY, worldZ, cameraX, cameraY, cameraZ };
enum Interpolation : int { straight, smooth, nearest, left, right };

// The angle between (u, v) and the v axis, to either side, in right angles.
float getAngle(float u, float v) { return std::atan2(std::abs(u), v) * (2 / pi); }

// The shapes are laid out in the unit square or cube: d is 0 at its middle and 1 at its border. So
// radial gives 1 at the middle, 0 at (1, 0.5) and about -0.41 in a corner, where lookUp falls back
// to the first key's colour.
float getShape(int shape, const Vector& p) {
    const Vector d = vabs(p - Vector(0.5f, 0.5f, 0.5f)) * 2;
    switch (shape) {
    case linear:
        return p.x;
    case radial:
        return 1 - std::hypot(d.x, d.y);
    case rectangle:
        return 1 - std::max(d.x, d.y);
    case diagonal:
        return 1 - std::abs(p.x - p.y);
    case pong:
        // The angle is 0.5 on the diagonal, which gives 1, and 0 or 1 on the two axes, which both
        // give 0.
        return 1 - std::abs(2 * getAngle(p.x, p.y) - 1);
    case spiral: {
        // getAngle covers half a turn as 0 to 2, so a quarter of it is a share of the full turn.
        // The left half counts backwards from 1 to close the circle: (1, 0.5) gives 0.25 and (0,
        // 0.5) gives 0.75.
        const float turns = getAngle(p.x - 0.5f, p.y - 0.5f) / 4;
        return p.x > 0.5f ? turns : 1 - turns;
    }
    case sweep:
        return getAngle(p.x, p.y);
    case tartan:
        // The smaller distance makes a cross: the value is 1 along both middle lines and falls to
        // 0 at the corners.
        return 1 - std::min(d.x, d.y);
    case spherical:
        return 1 - d.length();
    case box:
        return 1 - std::max({d.x, d.y, d.z});
    default:
        return 0;
    }
}

// Gives the size of one coordinate of the normal in the chosen space, so that opposite sides of an
// object get the same value. Axis numbers outside the enum give 0 before they can reach the % 3
// index.
float getFacing(KeloContext& ctx, int axis) {
    const Vector& n = ctx.normal;
    if (axis == view) return std::abs(dot(ctx.rayDir, n));
    if (axis < localX || axis > cameraZ) return 0;
    const Vector turned = axis >= cameraX  ? ctx.renderer->getFrameData()->worldToCam.m * n
                          : axis >= worldX ? n
                                           : getObjectSteps(ctx) * n;
    return std::abs(turned[(axis - localX) % 3]);
}

// Gives a coordinate of the hit point in the units of the chosen space, not limited to 0 to 1. The
// ramp therefore spans one unit, and lookUp holds the last key's colour beyond it. A view axis is
// read as world Z.
float getPlace(KeloContext& ctx, int axis) {
    if (axis == view) axis = worldZ;
    if (axis < localX || axis > cameraZ) return 0;
    const TracePoint& hit = ctx.hitPoint;
    const Vector place = axis >= cameraX  ? Vector(ctx.renderer->getFrameData()->worldToCam * hit)
                         : axis >= worldX ? Vector(getWorldPoint(ctx, hit))
                                          : getObjectPoint(ctx, hit);
    // Camera z changes sign, so a hit at z = -5 in camera space gives 5.
    return axis == cameraZ ? -place.z : place[(axis - localX) % 3];
}

class TexOstrelGrad : public OstrelTexture {
public:
    using OstrelTexture::OstrelTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        keys.describe(table);
        table.add("texture_map", map.texture, noDefault, "the texture used for mapped gradient ramp");
        table.add(
            "gradient_type", shape, linear,
            "0:1D linear, 1:2D radial, 2:2D rectangle, 3:2D diagonal, 4:2D Pong, 5:2D Spiral, 6:2D Sweep, "
            "7:2D tartan, 8:3D Spherical, 9:3D Box");
        table.add("interpolation", interpolation, straight,
                  "0:linear, 1:smooth, 2:solid nearest, 3:solid left, 4:solid right");
        table.addUnbound<float>("noise_amount", 0, "Distortion noise amount");
        table.addUnbound<int>("noise_type", 0, "0:regular, 1:fractal, 2:turbulence");
        table.addUnbound<float>("noise_size", 1, "default = 1.0");
        table.addUnbound<float>("noise_phase", 0, "default = 0.0");
        table.addUnbound<float>("noise_levels", 4, "default = 4.0");
        table.addUnbound<float>("noise_treshold_low", 0, "default = 0.0f");
        table.addUnbound<float>("noise_treshold_high", 1, "default = 1.0f");
        table.addUnbound<float>("noise_smooth", 0, "default = 0.0f");
        table.add("type", source, fromUVW,
                  "0:UVW, 1:Normal, 2:Distance, 3:Light, 4:Map, 5:Random, 6:Particle age, 7:Particle speed, "
                  "8:Particle size");
        table.add("normal_type", axis, view,
                  "0:View, 1:Local X, 2:Local Y, 3:Local Z, 4:World X, 5:World Y, 6:World Z, 7:Camera X, "
                  "8:Camera Y, "
                  "9:Camera Z, 10:To Object, 11:Object Z");
        table.add("normal_function", normalFunction, perpendicular, "0:Perpendicular, 1:Towards, 2:Fresnel");
        curve.describe(table, "If curve is used the gradient value will be taken from this texture");
    }

    void renderBegin(KeloRenderer* renderer) override {
        MappedTexture::renderBegin(renderer);
        // Makes room for each render thread. Before this, put would drop the UVW and get would
        // return a default Vector.
        latestUVW.begin(renderer->getSequenceData()->numThreads);
    }
    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        keys.frameBegin({interpolation});
    }

private:
    static constexpr int perpendicular = 0; // the other functions of the normal give 0

    // Runs when curve_output is evaluated and is handed nothing but the context, which is why the
    // UVW has to come from latestUVW.
    float getValue(KeloContext& ctx) const {
        switch (source) {
        case fromUVW:
            return getShape(shape, latestUVW.get(ctx));
        case fromNormal:
            return normalFunction == perpendicular ? getFacing(ctx, axis) : 0;
        case fromPlace:
            return getPlace(ctx, axis);
        case fromMap:
            return map.alone(ctx).color.intensity();
        default:
            return 0;
        }
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The UVW must be stored before curve(ctx) runs, because getValue reads it back on the
        // same thread. With fewer than two keys lookUp is skipped, as it needs a pair to blend.
        latestUVW.put(ctx, uvw);
        return keys.size() < 2 ? keys.getOnlyColor(ctx, alphaKind) : lookUp(ctx, curve(ctx));
    }

    // For values from the last key to 1, the blend of the last two keys goes on.
    AColor lookUp(KeloContext& ctx, float v) const {
        // Written as !(v > 0) so that a NaN also takes the first key's colour and does not reach
        // the search below.
        if (!(v > 0) || v < keys[0].position) return getColor(ctx, keys[0].color);
        if (v >= 1) return getColor(ctx, keys.back().color);
        // The search stops at the last key, so a and b both exist. With keys at 0, 0.3 and 0.8, v
        // = 0.5 ends at upper = 2 and t = 0.2 / 0.5 = 0.4; v = 0.9 keeps the same pair with t =
        // 1.2.
        size_t upper = 1;
        while (upper + 1 < keys.size() && v >= keys[upper].position) upper++;
        const RampKey &a = keys[upper - 1], &b = keys[upper];
        // Two keys at one position would divide by zero; t = 1 picks the upper one instead.
        const float t = b.position > a.position ? (v - a.position) / (b.position - a.position) : 1;
        switch (interpolation) {
        case straight:
            return getMix(ctx, a.color, b.color, t);
        case smooth:
            return getMix(ctx, a.color, b.color, smoothCurve(saturated(t)));
        case nearest:
            // A value halfway between two keys takes the upper one.
            return getColor(ctx, (v - a.position >= b.position - v ? b : a).color);
        case right:
            return getColor(ctx, b.color);
        default:
            return getColor(ctx, a.color);
        }
    }

    AlphaKind findAlphaKind() override { return keys.findAlphaKind(); }
    void getBounds(AColor& min, AColor& max) override { keys.getBounds(alphaFromIntensity).get(min, max); }

    RampKeys keys;
    ColorInput map;
    int source, shape, axis, normalFunction, interpolation;
    HandOff<Vector> latestUVW;
    // The lambda holds this, so a copy of the object would go on reading the original's members.
    CurveDetour curve{[this](KeloContext& ctx) { return getValue(ctx); }};
};

} // namespace

KeloPluginDesc& texOstrelGrad() {
    static PluginType<TexOstrelGrad> type("TexOstrelGrad", 201108241, {TextureInterface::ID});
    return type;
}
