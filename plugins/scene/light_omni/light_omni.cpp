// OmniLight shines from a point into all directions. So does AmbientLight, but a share of its light casts no
// shadows.

#include "plugins/common/lights/photo_light.h"
#include "plugins/common/lights/shapes.h"

#include <kelo/library.h>

namespace KUtils {

namespace {

// Computes light from a single point for direct lighting, shadow rays, photons and the GPU record.
// getPosition gives the place at a time; the vector to the light, the fade with distance, the
// shadow rays and the photons all start from it. AmbientLight keeps this, but evalDirectLight
// scales the gathered light down to one share and adds the rest without shadows. The two shares
// sum to the full light.
constexpr float twoPi = 6.2831855f;

class OmniLight : public WithInterfaces<PhotoPointLight, LightRecord> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        PhotoPointLight::describe(table);
        table.add(
            "decay", decay, 2,
            "How light fades with distance: 0 not at all, 1 by the distance, 2 by its square, as in nature");
    }

    int getLightKind() override { return lightKindPoint; }
    // 4 pi squared: the solid angle 4 pi of a full sphere, times pi.
    double getUnitsNormalizer(double) override { return twoPi * twoPi; }

    std::optional<LightBounds> getBounds() override { return decay == 2 ? getPointBounds() : std::nullopt; }

    // Not normalised: getIllumination takes the distance from its length.
    Vector getLightVector(KeloContext& ctx) override { return Vector(getPosition(ctx.time) - ctx.hitPoint); }
    Vector getShadowTarget(KeloContext& ctx, const TracePoint& from, float u, float v, float&) override {
        const TracePoint centre = getPosition(ctx.time);
        const Vector toCentre(centre - from);
        if (!softShadows) return toCentre;
        // For soft shadows the light is a disc that always faces the shaded point.
        const auto [x, y] = makeQuickBasis(toCentre / std::sqrt(std::max(dot(toCentre, toCentre), 1e-30f)));
        // The vector to the centre keeps its full length, so the radius is in scene units and
        // softens shadows less the farther the light is.
        return toCentre + getPointOnDisc(x, y, u, v) * getShadowRadius(ctx);
    }
    Color getIllumination(KeloContext& ctx) override {
        const double distance2 = getLightVector(ctx).lengthSqr();
        // A point exactly at the light gets black instead of an infinite value; written this way,
        // the test catches NaN as well.
        if (!(distance2 > 0)) return {};
        // The exponent is halved because the distance is already squared: decay 1 at distance 4
        // gives 16 to the power -0.5 = 0.25. The usual decay of 2 goes without the slow pow.
        return Color(float(decay == 2 ? 1 / distance2 : std::pow(distance2, -decay / 2)));
    }

    void getEmissionDensity(KeloContext&, float& position, float& direction) override {
        position = 1;
        // Photons spread over the whole sphere, which is half as dense as over a hemisphere.
        // getPhotonDensity and emitPhotons use the same 0.5 and must change with it.
        direction = 0.5f;
    }
    void getPhotonDensity(KeloContext&, const Vector&, float& out) override { out = 0.5f; }
    void emitPhotons(KeloContext& photon, float powerScale) override {
        // An even height between -1 and 1 gives even directions over the sphere: 0.25 becomes a
        // height of 0.5.
        const float z = 1 - 2 * photon.getDMCValue(), turn = photon.getDMCValue();
        const float time = drawPhotonTime(photon);
        emit(photon, getPosition(time), getDirectionAboutZ(z, turn), time);
        // The 2 is 1 / the direction density of 0.5.
        photon.power = evalColor(photon) * (2 * getPhotonMult(photon) * powerScale);
        setDensities(photon, 1, 0.5f, {});
    }

    RTLightData* newRTLightData(OCLData*) override {
        if (!enabled) return nullptr;
        return newOmniRecord(*this, colorKeys.at(0), {diffuseContribution, specularContribution});
    }

private:
    TracePoint getPosition(double time) const { return transforms.at(time).offs; }

    float decay = 2;
};

class AmbientLight : public OmniLight {
public:
    using OmniLight::OmniLight;

    void describe(Parameters& table) {
        OmniLight::describe(table);
        table.add("ambient_shade", ambientShade, 0.45f, "The share of the light that casts shadows (0 to 1)");
    }

    std::optional<LightBounds> getBounds() override { return {}; } // light without shadows reaches everything

    void evalDirectLight(Color& out, KeloContext& ctx, BRDFSampler& brdf, IrradSample* stored) override {
        ReflectedLight sum;
        // If the light does not answer, the sum stays empty but is still written to the channels
        // and to out.
        if (answers(ctx, stored)) {
            const float shade = ambientShade ? ambientShade->getTexFloat(ctx) : 0;
            sum = gather(ctx, brdf, stored);
            // Scales what the BRDF has added up, too: so the ambient part comes after it.
            brdf.multiplyLight(shade);
            // With a shade of 0.45, the remaining 0.55 arrives without shadows and without the
            // fade with distance.
            const Color arriving = evalColor(ctx) * (1 - shade);
            Color light = arriving, unshadowed = arriving;
            // The normal serves as the direction to the light, so the ambient part does not depend
            // on where the light stands. Only diffuse reflection is asked for, hence nothing is
            // added to sum.specular.
            const Color ambient = brdf.eval(ctx, ctx.normal, light, unshadowed, unlimited, evalDiffuseLight);
            // Must come before the ambient part is added, or that would be scaled down as well.
            for (Color* part : {&sum.all, &sum.raw, &sum.diffuse, &sum.specular}) *part *= shade;
            sum.all += ambient;
            sum.diffuse += ambient;
            sum.raw += arriving * brdf.getTransparency(ctx).whiteComplement();
        }
        channels.write(ctx, sum);
        out = sum.all;
    }

private:
    TextureFloatInterface* ambientShade = nullptr;
};

} // namespace

KeloPluginDesc& lightOmni() {
    static PluginType<OmniLight> type("LightOmni", 0x77742c06, {LightInterface::ID});
    return type;
}

KeloPluginDesc& lightAmbient() {
    static PluginType<AmbientLight> type("LightAmbient", 0x77827d84, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("LightOmni", "Omni and ambient lights", KUtils::lightAmbient, KUtils::lightOmni)
