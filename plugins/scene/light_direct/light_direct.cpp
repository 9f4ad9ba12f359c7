// Light from infinitely far, along the negative z axis of its placement: a sun. For soft shadows its rays
// spread over a disc of directions. Its textures lie in the plane of its x and y axes.

#include "plugins/common/lights/photo_light.h"
#include "plugins/common/lights/projection.h"
#include "plugins/common/lights/shapes.h"

#include <kelo/library.h>

namespace KUtils {

namespace {

// Lights each point from one direction, at a strength that does not fade with distance. The
// direction comes from getAxis, the z axis of the placement, which points towards the light;
// getLightVector, getShadowOrigin and getShadowTarget build on it. Colour, intensity and shadow
// colour come from a texture where one is given, else from the motion keys, and getShine puts them
// together for a shaded point. frameBegin and frameBeginHook store the axis and the plain colours
// that these methods read, so they must have run before.
enum ShadowRadiusMode : int { radiusAsSlope, radiusInDegrees };

// Drops the height, so that points on one line along the axis read the same place of a texture:
// (3, 4, 7) and (3, 4, -2) both give (3, 4, 0).
Transform projectAlongZ(const Vector& local) { return {Matrix::identity(), {local.x, local.y, 0}}; }

class MayaDirectLight : public WithInterfaces<PhotoPointLight, LightRecord> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);

    void frameBegin(KeloRenderer* renderer) override {
        PhotoPointLight::frameBegin(renderer);
        bumpedBelowSurfaceCheck = 1;
        // Length 1 whatever the scale of the placement. getAxis hands it out as long as the light
        // does not move.
        axis = normalize0(transforms[0].m.f[2]);
    }
    // The colours as the scene gave them, before the intensity is multiplied in.
    void frameBeginHook(KeloRenderer*) override { tints = colorKeys; }
    double getUnitsNormalizer(double) override { return 1; }

    Color getIllumination(KeloContext&) override { return Color::white(); }
    PointShine getShine(KeloContext& ctx) override {
        // Nothing reads this object, so it works through its construction and its lifetime. It
        // comes before the texture reads and lives until the return value is complete.
        const ProjectedSurface surface(ctx, getInverseTransform(ctx.time), projectAlongZ);
        // This holds the intensity, and the colour below is therefore taken from tints: colorKeys
        // would count the intensity twice.
        const float amount = intensityTex ? intensityTex->getTexFloat(ctx) : intensityKeys.at(ctx.time);
        return {getIllumination(ctx), readColor(ctx, colorTex, tints) * amount,
                readColor(ctx, shadowColorTex, shadowColorKeys)};
    }
    // Keeps every point, however little light arrives there.
    bool passesCutoff(KeloContext&, const PointShine&, BRDFSampler*) const override { return true; }

    Vector getLightVector(KeloContext& ctx) override { return getAxis(ctx.time); }
    TracePoint getShadowOrigin(const KeloContext& ctx) const override {
        // Moves the start to the side of the surface that faces the light. With normal (0, 0, 1),
        // axis (0, 0, -1) and a bias of 0.1 it goes 0.1 down, against the normal; otherwise the
        // ray would start on the dark side and meet its own surface.
        return ctx.hitPoint +
               ctx.normal * (dot(ctx.normal, getAxis(ctx.time)) < 0 ? -shadowBias : shadowBias);
    }
    Vector getShadowTarget(KeloContext& ctx, const TracePoint&, float u, float v, float& reach) override {
        // The light has no place where the ray could end, so whatever lies in its way casts a
        // shadow.
        reach = unlimited;
        if (!softShadows) return getAxis(ctx.time);
        constexpr float degree = pi / 180;
        const float size = getShadowRadius(ctx);
        // The radius is that of a disc at distance 1 along the axis. A slope is used as it is; 5
        // degrees become tan(5) = 0.087.
        const float radius = shadowRadiusMode == radiusInDegrees ? std::tan(size * degree) : size;
        const Matrix axes = transforms.at(ctx.time).m;
        // The axis has length 1 and the disc lies across it, so the sum points to one place of the
        // disc. It must be normalised again, as it is longer than 1 away from the centre.
        return normalize0(getAxis(ctx.time) + getPointOnDisc(axes.f[0], axes.f[1], u, v) * radius);
    }

    void getEmissionDensity(KeloContext&, float& position, float& direction) override {
        // Light from a single direction has no finite density. Both stay unlimited even where
        // softShadows spreads the shadow rays.
        position = direction = unlimited;
    }

    RTLightData* newRTLightData(OCLData*) override {
        // Takes the colour and the intensity of the first motion key, multiplied here because
        // tints lacks the intensity.
        return newDirectRecord(*this, tints[0] * intensityKeys[0]);
    }

private:
    Vector getAxis(double time) const {
        // The axis at a time between two keys need not have length 1, so it is normalised for each
        // call.
        return transforms.moving() ? normalize0(transforms.at(time).m.f[2]) : axis;
    }
    static Color readColor(KeloContext& ctx, TextureInterface* texture, const MotionKeys<Color>& plain) {
        return texture ? texture->getTexColor(ctx).color : plain.at(ctx.time);
    }

    int shadowRadiusMode = radiusAsSlope;
    Vector axis; // while the light stands still
    // Filled in frameBeginHook; getShine and newRTLightData multiply the intensity in themselves.
    MotionKeys<Color> tints;
};

// Not built on the table of PhotoPointLight: this light has fewer parameters than the others, in another
// order.
void MayaDirectLight::describe(Parameters& table) {
    // The entries fill the fields of the base class, so its methods find their values there
    // although its own table is not used.
    table.add("color", color, Color::white(), "Color of the light");
    table.add("color_tex", colorTex, noDefault,
              "A color texture that if present will override the color parameter");
    table.add("intensity", intensity, 1, "Light intensity");
    table.add("intensity_tex", intensityTex, noDefault,
              "A float texture that if present will override the intensity parameter");
    table.add("transform", transform, inWorld(), "The placement of the light; it shines along its -Z axis");
    table.add(
        "shadowBias", shadowBias, 0,
        "Shadow offset from the surface. Helps to prevent polygonal shadow artifacts on low-poly surfaces.");
    table.add("photonSubdivs", photonSubdivs, IntDefault(500, mostSubdivs),
              "Stored only: the square root of the number of photons for diffuse light");
    table.add("causticSubdivs", causticSubdivs, IntDefault(1000, mostSubdivs),
              "Stored only: the square root of the number of photons for caustics");
    table.add("shadows", shadows, true, "true if the light casts shadows and false otherwise");
    table.add("shadowRadius", shadowRadius, 0,
              "The size of the light; 0.0 is a point light, larger values produces soft (area) shadows");
    // Scenes store the number, so the order of the names in ShadowRadiusMode must not change.
    table.add("shadowRadiusMode", shadowRadiusMode, radiusAsSlope,
              "The units for the shadow radius (0 - radians; 1 - degrees)");
    table.add("shadowRadius_tex", shadowRadiusTex, noDefault,
              "A float texture that if present will override the shadows radius parameter");
    table.add("shadowSubdivs", shadowSubdivs, IntDefault(8, mostSubdivs),
              "The square root of the number of light samples in a pixel, for soft shadows");
    table.add("storeWithIrradianceMap", storeWithIrradianceMap, false,
              "true if the light counts as indirect light where GI is on");
    table.add("shadowColor", shadowColor, Color(),
              "The shadow color. Anything but black is not physically accurate.");
    table.add("shadowColor_tex", shadowColorTex, noDefault,
              "A color texture that if present will override the shadowColor parameter");
    table.add(
        "enabled", enabled, true,
        "true if the light is casting light (turned on) and false otherwise; it only makes sense to use this "
        "parameter if it is animated, or if another object depends on this node but it must not be rendered");
    table.add("affectDiffuse", affectDiffuse, true,
              "true if the light produces diffuse lighting and false otherwise");
    table.add("affectSpecular", affectSpecular, true,
              "true if the light produces specular hilights and false otherwise");
    table.add("nsamples", nsamples, IntDefault(0, mostMotionSamples),
              "Number of parameter samples for motion blur.");
    channels.describe(table);
}

} // namespace

KeloPluginDesc& mayaLightDirect() {
    static PluginType<MayaDirectLight> type("MayaLightDirect", 0x778257a0, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("MayaLightDirect", "Maya Direct light plugin for Kelo", KUtils::mayaLightDirect)
