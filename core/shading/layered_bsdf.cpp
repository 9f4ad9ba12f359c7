// Layers of a material on top of each other: each gets the light that those above let through.

#include "core/shading/layers.h"

#include <kelo/bsdf.h>

namespace KUtils {

namespace {

// Lets forEachLayer carry both kinds of light through the stack at once, so each loses the same
// shares on the way. It has just the operators which that template uses.
struct LightPair {
    Color shadowed, unshadowed;

    LightPair& operator*=(const Color& k) {
        shadowed *= k;
        unshadowed *= k;
        return *this;
    }
    LightPair& operator+=(const LightPair& other) {
        shadowed += other.shadowed;
        unshadowed += other.unshadowed;
        return *this;
    }
    friend LightPair operator*(LightPair light, const Color& k) { return light *= k; }
};

} // namespace

LayeredBSDF::LayeredBSDF() = default;
LayeredBSDF::~LayeredBSDF() = default;

// Has to run before setBSDF, which writes into the layers made here. The address of ctx is kept
// for getBRDF and getSubBRDF, so ctx must live as long as they are called.
void LayeredBSDF::setNumBSDFs(KeloContext& ctx, int n, int) {
    context = &ctx;
    layers.setCount(n);
    std::fill(layers.begin(), layers.end(), Layer());
}

int LayeredBSDF::getNumBSDFs() const { return layers.count(); }
void LayeredBSDF::setTransparency(const Color& t) { transparency = t; }
void LayeredBSDF::setBSDF(int i, BSDFSampler* sampler, const Color& t, int side) {
    Layer& layer = layers[i]; // setNumBSDFs has cleared the rest
    layer.sampler = sampler;
    layer.transparency = t;
    layer.side = side;
}
BSDFSampler* LayeredBSDF::getBSDF(int i) const { return layers[i].sampler; }
void LayeredBSDF::setRenderChannels(const Table<int>& indices) { channels = indices; }

// Chooses the BRDF of each layer for one side. The methods below read layer.brdf and
// layer.through, so this comes before them, and a call for the other side replaces both.
BRDFSampler* LayeredBSDF::getBRDF(int side) {
    bool answers = false;
    for (Layer& layer : layers) {
        // A layer with side 1 swaps the sides: asked for 1, it gives its BRDF for 1 ^ 1 = 0.
        layer.brdf = layer.sampler ? layer.sampler->getBRDF(side ^ layer.side) : nullptr;
        answers |= layer.brdf != nullptr;
        if (!layer.brdf)
            layer.through =
                layer.passed(layer.sampler ? layer.sampler->getBSDFTransparency(*context) : Color::white());
    }
    return answers ? this : nullptr;
}

// The topmost volume wins. Samplers are asked, not BRDFs, so this does not depend on getBRDF.
KeloVolume* LayeredBSDF::getVolume(KeloContext& ctx) {
    for (Layer& layer : layers)
        if (KeloVolume* volume = layer.sampler ? layer.sampler->getVolume(ctx) : nullptr) return volume;
    return nullptr;
}

// Sends light down through the stack. visit(brdf, part) gets the part of the light that falls on one layer,
// and leaves in it what passes through. Layers without a BRDF on this side are not visited, they only dim the
// light.
template<class Light, class Visit> void LayeredBSDF::forEachLayer(Light& light, Visit visit) {
    const Color white = Color::white();
    // This part passes by all layers and returns at the end. With light 1, transparency 0.2 and
    // one layer of transparency 0.5, 0.8 enters, 0.4 falls on the layer and 0.4 passes it. If
    // visit leaves 0.1, the result is 0.4 + 0.1 + 0.2 = 0.7.
    const Light beside = light * transparency;
    light *= white - transparency;
    for (Layer& layer : layers) {
        if (layer.brdf) {
            // Must be taken before the next line dims the light.
            Light part = light * (white - layer.transparency);
            light *= layer.transparency;
            visit(*layer.brdf, part);
            light += part;
        } else {
            light *= layer.through;
        }
    }
    light += beside;
}

// light is changed too: on return it holds what has come through the whole stack.
Color LayeredBSDF::getDiffuseColor(Color& light) {
    Color sum;
    forEachLayer(light, [&](BRDFSampler& brdf, Color& part) { sum += brdf.getDiffuseColor(part); });
    return sum;
}

Color LayeredBSDF::getLightMult(Color& light) {
    Color sum;
    forEachLayer(light, [&](BRDFSampler& brdf, Color& part) { sum += brdf.getLightMult(part); });
    return sum;
}

Color LayeredBSDF::getTransparency(KeloContext& ctx) {
    Color left = Color::white();
    forEachLayer(left, [&](BRDFSampler& brdf, Color& part) { part *= brdf.getTransparency(ctx); });
    return left;
}

Color LayeredBSDF::getSelfIllumination(KeloContext& ctx) {
    Color sum, left = Color::white();
    forEachLayer(left, [&](BRDFSampler& brdf, Color& part) {
        // Added before part is dimmed: a layer's glow is weakened by the layers above it, not by
        // its own transparency.
        sum += part * brdf.getSelfIllumination(ctx);
        part *= brdf.getTransparency(ctx);
    });
    return sum;
}

Color LayeredBSDF::eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                        int flags) {
    Color sum;
    // Both lights go down as copies, and what is left of them is written back to the caller after
    // the last layer.
    LightPair lights{light, unshadowed};
    forEachLayer(lights, [&](BRDFSampler& brdf, LightPair& part) {
        sum += brdf.eval(ctx, L, part.shadowed, part.unshadowed, lightPdf, flags);
    });
    light = lights.shadowed;
    unshadowed = lights.unshadowed;
    return sum;
}

void LayeredBSDF::multiplyLight(float k) {
    for (Layer& layer : layers)
        if (layer.brdf) layer.brdf->multiplyLight(k);
}

void LayeredBSDF::lightFinished(int addToChannels) {
    for (Layer& layer : layers)
        if (layer.brdf) layer.brdf->lightFinished(addToChannels);
}

int LayeredBSDF::getUseIrradianceMap() {
    return std::any_of(layers.begin(), layers.end(),
                       [](Layer& layer) { return layer.brdf && layer.brdf->getUseIrradianceMap(); });
}

// The topmost layer with a BRDF decides for the whole stack.
Vector LayeredBSDF::getDiffuseNormal(KeloContext& ctx) {
    for (Layer& layer : layers)
        if (layer.brdf) return layer.brdf->getDiffuseNormal(ctx);
    return ctx.normal;
}

void LayeredBSDF::traceForward(KeloContext& ctx, int doDiffuse) {
    const Color white = Color::white(), pathWeight = ctx.pathWeight;
    Layers stack(ctx);
    for (Layer& layer : layers) {
        const Color share = white - layer.transparency;
        const Color shown = stack.total.transparency * share;
        // A layer that adds neither colour nor alpha is not traced, which saves its rays.
        const bool counts = !shown.isBlack() || !(stack.total.alphaTransparency * share).isBlack();
        stack.begin();
        ShadeResult& result = ctx.result;
        if (layer.brdf && counts) {
            ctx.pathWeight = pathWeight * shown;
            layer.brdf->traceForward(ctx, doDiffuse);
            // Worked out from the layer's own result before it is scaled, and written back
            // afterwards, because light that passes beside the layer must not be dimmed by share.
            const Color passed = layer.passed(result.transparency),
                        passedAlpha = layer.passed(result.alphaTransparency);
            result.scale(share);
            result.transparency = passed;
            result.alphaTransparency = passedAlpha;
        } else {
            result.transparency = result.alphaTransparency = layer.brdf ? layer.transparency : layer.through;
        }
        stack.end();
    }
    // Each traced layer has set its own path weight, so the caller's is put back.
    ctx.pathWeight = pathWeight;
    ctx.result = stack.total;
    if (!transparency.isBlack()) {
        const Color share = white - transparency;
        ctx.result.scale(share);
        ctx.result.transparency += transparency;
        ctx.result.alphaTransparency += transparency;
    }
    // Comes last, so that the channels get the colour of the finished stack.
    if (ctx.result.fragment)
        for (int channel : channels) ctx.result.fragment->setChannelValue(channel, &ctx.result.color);
}

// drawRay may pick any layer with a BRDF, so one that cannot draw rays rules out the whole stack.
// Layers without a BRDF do not matter.
bool LayeredBSDF::drawsRay() {
    return std::ranges::all_of(layers, [](Layer& layer) { return !layer.brdf || layer.brdf->drawsRay(); });
}

// Draws one layer by chance, and a ray from it. The chance follows how much of the light that reaches a layer
// it can reflect. getLightMult leaves out what a sharp mirror shows, so a part of the light that the layer
// does not let through counts too.
KeloContext* LayeredBSDF::drawRay(KeloContext& ctx) {
    // One pass and one random number are enough: each layer replaces the one drawn so far with the
    // chance of its share in the sum up to there. If two layers reflect 1 and 3, the second has
    // chance 3/4. With u = 0.8 the first stays, and u becomes (0.8 - 0.75) / 0.25 = 0.2, ready for
    // another layer.
    BRDFSampler* drawn = nullptr;
    Color share;
    float ofDrawn = 0, ofAll = 0, u = layers.count() > 1 ? ctx.getDMCValue() : 0;
    Color left = Color::white();
    forEachLayer(left, [&](BRDFSampler& brdf, Color& part) {
        // A copy, because getLightMult may change its argument, and part is still needed.
        Color arriving = part;
        const Color passed = part * brdf.getTransparency(ctx);
        const float kept = std::max(0.0f, (part - passed).intensity());
        const float reflected = brdf.getLightMult(arriving).intensity() + kept / 4;
        if (reflected > 0) {
            ofAll += reflected;
            const float chance = reflected / ofAll; // 1 for the first layer that reflects
            if (u < chance) {
                drawn = &brdf;
                share = part;
                ofDrawn = reflected;
                u /= chance;
            } else {
                u = (u - chance) / (1 - chance);
            }
        }
        part = passed;
    });
    if (!drawn) return nullptr;
    // Divides by the chance of the draw: of 1 and 3, the first layer counts 4 times, the second
    // 4/3 times.
    share *= ofAll / ofDrawn;
    const Temporarily pathWeight(ctx.pathWeight, ctx.pathWeight * share);
    KeloContext* ray = drawn->drawRay(ctx);
    if (ray) ray->weight *= share;
    return ray;
}

// Counts single layers: one that is itself a stack counts with all of its own.
int LayeredBSDF::getNumSubBRDFs() {
    int n = 0;
    for (Layer& layer : layers)
        if (layer.brdf) n += std::max(1, layer.brdf->getNumSubBRDFs());
    return n;
}

// Numbers run through the layers in order, as getNumSubBRDFs counts them. The weight is that of
// the part within its layer, times the light that reaches the layer. If i is out of range, the
// result is null and weight stays as it was.
BRDFSampler* LayeredBSDF::getSubBRDF(int i, float& weight) {
    BRDFSampler* found = nullptr;
    Color left = Color::white();
    forEachLayer(left, [&](BRDFSampler& brdf, Color& part) {
        const int subs = brdf.getNumSubBRDFs();
        if (!found && i >= 0 && i < std::max(1, subs)) {
            weight = 1;
            found = subs ? brdf.getSubBRDF(i, weight) : &brdf;
            weight *= part.intensity();
        }
        // Makes i relative to the next layer. With counts 3, 1 and 2, i = 4 becomes 1, then 0: the
        // first part of the third layer. Once its layer is passed, i is negative and matches no
        // other.
        i -= std::max(1, subs);
        part *= brdf.getTransparency(*context);
    });
    return found;
}

} // namespace KUtils
