#include "core/shading/light_channels.h"

#include "core/shading/tracing.h"

namespace KUtils {

namespace {

struct LightParts {
    Color specular;
    // What a white matte surface would reflect (raw), and what objects in the way take from it (rawShadow).
    Color raw, rawShadow;

    void add(const LightParts& other, float k) {
        specular += other.specular * k;
        raw += other.raw * k;
        rawShadow += other.rawShadow * k;
    }
};

// Stands between the lights and the surface's BRDF: passes all calls on, and adds up the light for the
// channels.
class LightMeter final : public BRDFSampler {
public:
    LightMeter(KeloContext& ctx, BRDFSampler& surface)
        : surface(surface), normal(surface.getDiffuseNormal(ctx)) {}

    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        const Color arriving = light, whole = unshadowed;
        const auto reflect = [&](int part) {
            if (!(flags & part)) return Color();
            light = arriving;
            unshadowed = whole;
            return surface.eval(ctx, L, light, unshadowed, lightPdf, part);
        };
        const Color diffuse = reflect(evalDiffuseLight);
        const Color specular = reflect(evalSpecularLight);
        const float cosine = flags & evalDiffuseLight ? std::max(0.0f, dot(L, normal)) : 0;
        ofLight.add({specular, arriving * cosine, (whole - arriving) * cosine}, 1);
        return diffuse + specular;
    }
    void multiplyLight(float k) override {
        ofLight.add(std::exchange(ofLight, {}), k);
        surface.multiplyLight(k);
    }
    void lightFinished(int addToChannels) override {
        total.add(std::exchange(ofLight, {}), 1);
        surface.lightFinished(addToChannels);
    }

    Color getDiffuseColor(Color& light) override { return surface.getDiffuseColor(light); }
    Vector getDiffuseNormal(KeloContext&) override { return normal; }
    // Lights skip a surface that reflects too little. Here a black one reflects all, as it has raw light too.
    Color getLightMult(Color& light) override {
        const Color arriving = light, reflected = surface.getLightMult(light);
        return reflected.isBlack() ? arriving : reflected;
    }
    int getUseIrradianceMap() override { return surface.getUseIrradianceMap(); }
    Color getTransparency(KeloContext& ctx) override { return surface.getTransparency(ctx); }
    void traceForward(KeloContext& ctx, int doDiffuse) override { surface.traceForward(ctx, doDiffuse); }

    LightParts total;

private:
    BRDFSampler& surface;
    Vector normal;
    LightParts ofLight;
};

void write(Fragment& fragment, ChannelAlias alias, const Color& value) { fragment.setValue(alias, &value); }

bool wantsAny(const KeloContext& ctx, std::initializer_list<ChannelAlias> aliases) {
    Fragment* fragment = ctx.depth == 0 ? ctx.result.fragment : nullptr;
    return fragment && std::ranges::any_of(aliases, [&](int alias) { return fragment->getValuePtr(alias); });
}

} // namespace

bool wantsLightApart(const KeloContext& ctx) {
    return wantsAny(ctx, {channelLighting, channelSpecular, channelShadow, channelRawLight, channelRawShadow,
                          channelTotalLight, channelRawTotalLight});
}

bool wantsFoundLightApart(const KeloContext& ctx) {
    return wantsAny(ctx, {channelLighting, channelGI, channelRawGI, channelRawTotalLight});
}

Color evalLightApart(KeloContext& ctx, BRDFSampler& brdf) {
    LightMeter meter(ctx, brdf);
    const Color light = sequenceOf(ctx)->globalLightManager->evalLight(ctx, meter);
    const LightParts& parts = meter.total;
    Color white = Color::white();
    const Color diffuse = brdf.getDiffuseColor(white);
    const Color opacity = brdf.getTransparency(ctx).whiteComplement(); // surfaces behind add their own

    Fragment& fragment = *ctx.result.fragment;
    write(fragment, channelLighting, light - parts.specular);
    write(fragment, channelTotalLight, light - parts.specular);
    write(fragment, channelSpecular, parts.specular);
    write(fragment, channelShadow, parts.rawShadow * diffuse);
    write(fragment, channelRawLight, parts.raw * opacity);
    write(fragment, channelRawTotalLight, parts.raw * opacity);
    write(fragment, channelRawShadow, parts.rawShadow * opacity);
    return light;
}

void writeIndirectLight(KeloContext& ctx, const Color& light) {
    Fragment& fragment = *ctx.result.fragment;
    write(fragment, channelGI, light * ctx.diffuseFilter);
    write(fragment, channelTotalLight, light * ctx.diffuseFilter);
    write(fragment, channelRawGI, light * ctx.diffuseOpacity);
    write(fragment, channelRawTotalLight, light * ctx.diffuseOpacity);
}

// Moves the light that diffuse rays have found on lights from the GI channels to the direct light. Raw Light
// needs none of it: evalLightApart has already written all that the lights' samples bring.
void moveToDirectLight(KeloContext& ctx, const Color& found) {
    Fragment& fragment = *ctx.result.fragment;
    write(fragment, channelLighting, found * ctx.diffuseFilter);
    write(fragment, channelGI, -found * ctx.diffuseFilter);
    write(fragment, channelRawGI, -found * ctx.diffuseOpacity);
    write(fragment, channelRawTotalLight, -found * ctx.diffuseOpacity);
}

void mergeChannels(Fragment& receiver, Fragment& ofRay, const Color& weight) {
    // All others, such as Lighting and GI, are only written where the camera looks.
    for (const ChannelAlias alias : {channelReflection, channelReflectionFilter, channelRawReflection,
                                     channelRefraction, channelRefractionFilter, channelRawRefraction,
                                     channelSelfIllumination, channelAtmosphere, channelBackground})
        if (const auto* light = static_cast<const Color*>(ofRay.getValuePtr(alias)))
            write(ofRay, alias, -*light); // writing adds to what is there: this leaves zero
    receiver.add(&ofRay, weight, mergeSamples);
}

void completeBumpNormal(KeloContext& ctx, BSDFSampler& sampler) {
    const auto* written = static_cast<Vector*>(ctx.result.fragment->getValuePtr(channelBumpNormal));
    if (!written || *written != Vector()) return;
    BRDFSampler* front = sampler.getBRDF(normalSide);
    BRDFSampler* brdf = front ? front : sampler.getBRDF(reverseSide);
    const Vector normal = brdf ? brdf->getDiffuseNormal(ctx) : ctx.normal;
    const bool facesAway = dot(normal, ctx.geomNormal) * dot(ctx.rayDir, ctx.geomNormal) > 0;
    writeBumpNormal(ctx, facesAway ? -normal : normal, 1 - ctx.result.transparency.intensity());
}

} // namespace KUtils
