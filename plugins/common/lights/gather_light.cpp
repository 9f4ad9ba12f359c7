#include "plugins/common/lights/gather_light.h"

#include <kelo/fragment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

namespace KUtils {

namespace {

struct ChannelList {
    const char *name, *description;
    std::vector<int> LightChannels::*indices;
};
constexpr ChannelList channelLists[] = {
    {"channels", "Render channels the result of this light will be written to", &LightChannels::all},
    {"channels_raw", "Render channels the raw diffuse result of this light will be written to",
     &LightChannels::raw},
    {"channels_diffuse", "Render channels the diffuse result of this light will be written to",
     &LightChannels::diffuse},
    {"channels_specular", "Render channels the specular result of this light will be written to",
     &LightChannels::specular},
};

class LightRays final : public AdaptiveColorSampler {
public:
    LightRays(LightSampler& light, BRDFSampler& brdf, int flags, bool apart, bool stored)
        : light(light), brdf(brdf), flags(flags), apart(apart), stored(stored) {}

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& ray, float u, float&) override {
        if (mayWait && ctx.rayCallback) return sendLater(ctx, ray, u);
        LightSample sample;
        if (!light.takeSample(ctx, ray, u, flags, sample)) return;
        sum.raw += sample.shadowed * std::max(0.0f, dot(sample.direction, ctx.normal));
        for (int k = 0; stored && k < 3; k++)
            gradient[k] += getGradient(sample.direction, ctx.normal) * sample.shadowed[k];

        if (apart) {
            const Color d = sample.reflect(ctx, brdf, sample.diffuse, evalDiffuseLight);
            const Color s = sample.reflect(ctx, brdf, sample.specular, evalSpecularLight);
            sum.diffuse += d;
            sum.specular += s;
            out = d + s;
        } else {
            out = sample.reflect(ctx, brdf);
        }
    }
    void multResult(float k) override {
        brdf.multiplyLight(k);
        sum.raw *= k;
        sum.diffuse *= k;
        sum.specular *= k;
        for (Vector& g : gradient) g *= k;
    }

    ReflectedLight sum;
    Vector gradient[3];
    bool mayWait = false;

private:
    void sendLater(KeloContext& ctx, KeloContext& ray, float u) const {
        if (light.sampleLight(ctx, ray, u) == 0) return;
        LightSample sample;
        ray.result.setTransparent();
        light.shadeSample(ray, sample);
        const Color reflected = sample.reflect(ctx, brdf) * ctx.lightChoice.weight;
        if (reflected != Color()) ctx.rayCallback->addShadowRay(ray, reflected);
    }

    // How the light changes when the normal turns.
    static Vector getGradient(const Vector& dir, const Vector& normal) {
        const float cosine = dot(dir, normal), slope2 = 1 / (cosine * cosine) - 1;
        return cross(normal, dir) * std::sqrt(slope2 > 0 ? std::min(slope2, 10.0f) : 0);
    }

    LightSampler& light;
    BRDFSampler& brdf;
    int flags;
    bool apart;  // diffuse from specular light
    bool stored; // for the irradiance map, which wants the gradient
};

} // namespace

void LightChannels::describe(Parameters& table) {
    for (const ChannelList& list : channelLists)
        table.addUnbound<KeloPluginList>(list.name, RenderChannelInterface::ID, list.description);
}

void LightChannels::read(KeloParameterList& params) {
    for (const ChannelList& list : channelLists) {
        std::vector<int>& indices = this->*list.indices;
        indices.clear();
        KeloPluginParameter* param = params.getParam(list.name);
        for (int i = 0; param && i < param->getCount(0); i++) {
            auto* channel = queryInterface<RenderChannelInterface>(param->getObject(i, 0));
            if (channel && channel->getChannelIndex() >= 0) indices.push_back(channel->getChannelIndex());
        }
    }
}

void LightChannels::write(KeloContext& ctx, const ReflectedLight& light) const {
    if (!ctx.result.fragment) return;
    const std::pair<const std::vector<int>&, const Color&> parts[] = {
        {all, light.all}, {raw, light.raw}, {diffuse, light.diffuse}, {specular, light.specular}};
    for (auto& [indices, value] : parts)
        for (int channel : indices) ctx.result.fragment->setChannelValue(channel, &value);
}

ReflectedLight gatherLight(KeloContext& ctx, BRDFSampler& brdf, LightSampler& light, int subdivs,
                           const LightChannels& channels, IrradSample* stored, bool mayWait) {
    uint32_t sequenceID = 0;
    int flags = 0;
    KeloContext* ray = light.beginSampling(ctx, &brdf, sequenceID, flags);
    if (!ray) return {};
    if (ctx.rayFlags & rayKeepSubdivs)
        ray->rayFlags |= rayFreshWeight;
    else if (ctx.takesOneSample())
        subdivs = 0;
    const LightChoice choice = ctx.lightChoice;
    const int wanted = choice.samples && subdivs ? choice.samples : subdivs * subdivs;
    const int count = std::max(wanted, light.getNumSamples(ctx, 0));

    LightRays rays(light, brdf, flags, !channels.diffuse.empty() || !channels.specular.empty(),
                   stored != nullptr);
    rays.mayWait = mayWait && ctx.rayCallback && flags & evalShadowRays && light.isOnlyDimmed() &&
                   ctx.rayCallback->takesShadowRays();
    SamplingService& service = *ctx.renderer->getSequenceData()->samplingService;
    service.sample(rays.sum.all, &rays, ctx, *ray, count, sequenceID);
    ray->release();
    if (choice.weight != 1) {
        rays.multResult(choice.weight);
        rays.sum.all *= choice.weight;
    }
    if (stored) {
        colorToRGBE(rays.sum.all, stored->raw);
        for (int k = 0; k < 3; k++) {
            const Vector& g = rays.gradient[k];
            colorToRGBE({g.x, g.y, g.z}, stored->gradient[k]);
        }
    }
    return rays.sum;
}

void colorToRGBE(const Color& c, uint8_t out[4]) {
    const float largest = std::max({std::abs(c.r), std::abs(c.g), std::abs(c.b)});
    std::fill_n(out, 4, uint8_t(0));
    if (!(largest >= 1e-32f) || !std::isfinite(largest)) return;
    int exponent;
    const float scale = std::frexp(largest, &exponent) / largest * 128;
    for (int i = 0; i < 3; i++) out[i] = uint8_t(int(c[i] * scale));
    out[3] = uint8_t(exponent + 128);
}

} // namespace KUtils
