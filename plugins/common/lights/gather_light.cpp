/*
 * Adds up what a surface reflects of one light. gatherLight starts the light's sampler, settles
 * the number of samples, and then either takes a few of them in a plain loop or gives a LightRays
 * object to the renderer's sampling service, which draws them through it. Both ways use the same
 * PhotoLightSampler, whose begin has to succeed before anything is drawn. The sums come back as a
 * ReflectedLight, which LightChannels::write passes to the render channels that
 * LightChannels::read has found.
 */
#include "plugins/common/lights/gather_light.h"

#include <kelo/fragment.h>
#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

#include <bit>

namespace KUtils {

namespace {

// Ties a parameter's name to the member that holds its indices, so describe and read work from one
// table and cannot disagree about a list.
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
    LightRays(PhotoLightSampler& light, BRDFSampler& brdf, int flags, bool apart, bool stored)
        : light(light), brdf(brdf), flags(flags), apart(apart), stored(stored) {}

    // A sample without light returns early and leaves out and the sums as they are. So does a ray
    // that may wait, since its light goes to the engine through sendLater.
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& ray, float u, float&) override {
        if (mayWait && ctx.rayCallback) return sendLater(ctx, ray, u);
        LightSample sample;
        if (!light.takeSample(ctx, ray, u, flags, sample)) return;
        // The raw part leaves out the surface's reflectance and keeps just the cosine, cut off at
        // 0 for light from below the surface.
        sum.raw += sample.shadowed * std::max(0.0f, dot(sample.direction, ctx.normal));
        for (int k = 0; stored && k < 3; k++)
            gradient[k] += getGradient(sample.direction, ctx.normal) * sample.shadowed[k];

        if (!apart) {
            out = sample.reflect(ctx, brdf);
            return;
        }
        // Each part is reflected on its own and out is made from both, so the diffuse and specular
        // channels add up to the whole.
        const Color d = sample.reflect(ctx, brdf, sample.diffuse, evalDiffuseLight);
        const Color s = sample.reflect(ctx, brdf, sample.specular, evalSpecularLight);
        sum.diffuse += d;
        sum.specular += s;
        out = d + s;
    }
    // Scales what was summed here except sum.all: gatherLight hands that one to the sampling
    // service as its result and multiplies it separately.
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
    // The ray is marked transparent before shading, so the sample carries its unblocked light. The
    // weight of the light choice goes in here because the scaling at the end of gatherLight cannot
    // reach light that the engine adds later.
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
        // slope2 is the squared tangent of the angle to the normal: a cosine of 0.5 gives 1 / 0.25
        // - 1 = 3. Grazing light is capped at 10, also where the cosine is 0 and the division
        // gives infinity. Rounding may push slope2 just below 0, which must not reach the square
        // root.
        const float cosine = dot(dir, normal), slope2 = 1 / (cosine * cosine) - 1;
        return cross(normal, dir) * std::sqrt(slope2 > 0 ? std::min(slope2, 10.0f) : 0);
    }

    PhotoLightSampler& light;
    BRDFSampler& brdf;
    int flags;
    bool apart;  // sums diffuse and specular light apart
    bool stored; // gathers the gradient too, for the irradiance map
};

} // namespace

void LightChannels::describe(Parameters& table) {
    for (const ChannelList& list : channelLists)
        table.addUnbound<KeloPluginList>(list.name, RenderChannelInterface::ID, list.description);
}

// Clears each list first, so that reading again does not pile up indices. A missing parameter
// leaves its list empty; objects that are no render channels, or whose index is negative, are
// passed over.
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

KeloContext* PhotoLightSampler::beginSampling(KeloContext& ctx, BRDFSampler* brdf, uint32_t& id, int& flags) {
    if (!begin(ctx, brdf, flags)) return nullptr;
    // Read after begin, so that an id which begin sets is the one passed on.
    id = sequenceID;
    return newRay(ctx);
}

// Answers 0 both where the sample has no light, and the ray is not aimed, and where the light
// traces no shadow rays.
float PhotoLightSampler::sampleLight(KeloContext& ctx, KeloContext& ray, float u) {
    LightRay way;
    if (!draw(ctx, u, getDMCParam(ray, 1), way)) return 0;
    aim(ctx, ray, way);
    return shadows;
}

// way.reach counts in lengths of way.along, not in scene units: with a vector of length 4 and a
// reach of 0.5 the ray ends at distance 2. The derivatives need that distance, hence the product.
void PhotoLightSampler::aim(KeloContext& ctx, KeloContext& ray, const LightRay& way) {
    ray.rayOrigin = way.origin;
    ray.rayDir = normalize0(way.along);
    ray.traceVector = way.along;
    ray.mint = 0;
    ray.maxt = way.reach;
    setReflectDerivs(ctx, ray, ray.rayDir, meetingRays, float(way.along.length() * way.reach));
}

bool PhotoLightSampler::takeSample(KeloContext& ctx, float u, float v, int flags, LightSample& sample) {
    LightRay way;
    if (!draw(ctx, u, v, way)) return false;
    const int portal = getPortalMode();
    // Empty means that the ray's own trace must tell. False also stands for shadows that nobody
    // asked for.
    std::optional<bool> blocked = false;
    if (portal == fullPortal)
        blocked.reset(); // the ray is traced in any case, for the light behind the portal
    else if (flags & evalShadowRays)
        blocked = ctx.isBlocked(way);
    // A blocked sample is dropped only where it can bring nothing. Otherwise it goes on to shade,
    // which gets the blocked share as a colour.
    if (blocked && *blocked && (portal || isOnlyDimmed())) return false;
    if (blocked && !portal) {
        shade(Color(*blocked), sample);
        return true;
    }
    // Only portals come this far. A simple one has passed its shadow test and is shaded without a
    // trace.
    KeloContext* ray = newRay(ctx);
    aim(ctx, *ray, way);
    if (!blocked) ray->traceCurrentRay();
    shadeSample(*ray, sample);
    ray->release();
    return true;
}

// How many samples of a light its subdivs ask for at a point that the camera sees. The pixel's own samples
// share them, as far as that leaves the mean as it is: where single samples are colour mapped, noisier ones
// come out darker, and a matte shows the ratio of two means.
static int countSamples(const KeloContext& ctx, int subdivs) {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const bool shares = sequence.dmcSampler.adaptive_amount > 0 && !sequence.colorMapping.subpixel_mapping &&
                        !(ctx.surfaceFlags & surfaceMatte);
    // With 8 subdivs and 6 sharers, 64 / 6 = 10 is rounded up to 16. If the sharers outnumber the
    // samples the quotient is 0, which bit_ceil turns into 1.
    const int all = subdivs * subdivs, sharers = shares ? sequence.imageSampler.getLeastSamples() : 1;
    return sharers > 1 ? int(std::bit_ceil(unsigned(all / sharers))) : all; // such numbers are spread evenly
}

ReflectedLight gatherLight(KeloContext& ctx, BRDFSampler& brdf, PhotoLightSampler& light, int subdivs,
                           const LightChannels& channels, IrradSample* stored, bool mayWait) {
    int flags = 0;
    if (!light.begin(ctx, &brdf, flags)) return {};
    const bool keepsSubdivs = ctx.rayFlags & rayKeepSubdivs;
    // With 0 subdivs the number in the light choice is ignored below as well, so a branched path
    // does not branch again.
    if (!keepsSubdivs && ctx.takesOneSample()) subdivs = 0;
    const LightChoice choice = ctx.lightChoice;
    const int wanted = choice.samples && subdivs ? choice.samples : countSamples(ctx, subdivs);
    const int count = std::max(wanted, light.getNumSamples(ctx, 0));

    // The sampling service may stop early, which pays off with many samples. A few are all taken, and need no
    // contexts where only their sum is asked for.
    constexpr int few = 4;
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const bool waits = mayWait && ctx.rayCallback, isPlain = !stored && channels.isEmpty();
    // The plain loop takes exactly count samples and keeps only reflected.all. So it is left to
    // cases with no multiplier on subdivs, no channels, no irradiance sample and no ray that may
    // wait.
    if (count <= few && sequence.dmcSampler.subdivs_mult == 1 && isPlain && !waits && !keepsSubdivs &&
        !LightSampler::showsShadows(ctx)) {
        std::pair<float, float> numbers[few];
        const std::span taken(numbers, size_t(std::max(count, 1)));
        ctx.drawPairs(light.getSequenceID(), taken);
        ReflectedLight reflected;
        for (const auto& [u, v] : taken) {
            LightSample sample;
            if (light.takeSample(ctx, u, v, flags, sample)) reflected.all += sample.reflect(ctx, brdf);
        }
        // Divides by the samples taken, not by those that brought light, as the dark ones belong
        // to the mean. A weight of 2 over 4 samples gives 0.5.
        const float share = choice.weight / float(taken.size());
        if (share != 1) brdf.multiplyLight(share);
        reflected.all *= share;
        return reflected;
    }

    LightRays rays(light, brdf, flags, !channels.diffuse.empty() || !channels.specular.empty(),
                   stored != nullptr);
    // A ray can be put off only if its sole effect is to let the light through or not; a light
    // that still adds something when blocked needs the answer now.
    rays.mayWait = mayWait && ctx.rayCallback && flags & evalShadowRays && light.isOnlyDimmed() &&
                   ctx.rayCallback->takesShadowRays();
    KeloContext* ray = light.newRay(ctx);
    if (keepsSubdivs) ray->rayFlags |= rayFreshWeight;
    sequence.samplingService->sample(rays.sum.all, &rays, ctx, *ray, count, light.getSequenceID());
    ray->release();
    // Both steps are needed, since multResult does not touch sum.all.
    if (choice.weight != 1) {
        rays.multResult(choice.weight);
        rays.sum.all *= choice.weight;
    }
    if (!channels.raw.empty())
        rays.sum.raw *= brdf.getTransparency(ctx).whiteComplement(); // surfaces behind add their own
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
    // frexp gives a fraction from 0.5 up to 1, so the largest mantissa lies between 64 and 127 and
    // fits a signed byte. Gradients have negative parts, which wrap: (1, 0.5, -0.25) has the scale
    // 64 and becomes 64, 32, 240 with the exponent 129.
    const float scale = std::frexp(largest, &exponent) / largest * 128;
    for (int i = 0; i < 3; i++) out[i] = uint8_t(int(c[i] * scale));
    out[3] = uint8_t(exponent + 128);
}

} // namespace KUtils
