#pragma once

// How a light lights a point: the samples of its sampler, what the surface answers to them, and what the
// light's render channels get of it.

#include <kelo/light.h>
#include <kelo/parameters.h>
#include <kelo/plugin.h>

#include <vector>

namespace KUtils {

// What a surface reflects of a light. The parts beside `all` are complete only where render channels ask for
// them.
struct ReflectedLight {
    Color all, raw, diffuse, specular;
};

// Indices of the render channels that a light writes to.
struct LightChannels {
    std::vector<int> all, raw, diffuse, specular;

    static void describe(Parameters&);
    void read(KeloParameterList&); // in renderBegin
    bool isEmpty() const { return all.empty() && raw.empty() && diffuse.empty() && specular.empty(); }
    void write(KeloContext&, const ReflectedLight&) const;
};

enum PortalMode : int {
    noPortal = 0,
    fullPortal = 1,   // light comes in from whatever lies behind
    simplePortal = 2, // light comes in from the environment alone
};

// The sampler of a light. Where a sample's ray only has to tell whether something blocks it, takeSample makes
// no context for the ray.
class PhotoLightSampler : public LightSampler {
public:
    KeloContext* beginSampling(KeloContext&, BRDFSampler*, uint32_t& sequenceID, int& flags) final;
    float sampleLight(KeloContext&, KeloContext& ray, float u) final;

    // The steps of beginSampling (begin, newRay) and of sampleLight (draw, aim). begin is false where the
    // light does not reach the point, draw where the sample has no light.
    virtual bool begin(KeloContext&, BRDFSampler*, int& flags) = 0;
    virtual KeloContext* newRay(KeloContext&) = 0;
    virtual bool draw(KeloContext&, float u, float v, LightRay&) = 0;
    virtual void aim(KeloContext&, KeloContext& ray, const LightRay&);
    // Fills the sample as shadeSample does for a ray of which the share `blocked` does not arrive.
    virtual void shade(const Color& blocked, LightSample&) = 0;

    uint32_t getSequenceID() const { return sequenceID; }
    virtual int getPortalMode() { return noPortal; }
    // Draws one sample from two numbers in [0, 1), and traces its ray if flags say so. False: it brings no
    // light.
    bool takeSample(KeloContext&, float u, float v, int flags, LightSample&);
    using LightSampler::takeSample;

protected:
    uint32_t sequenceID = 0;
    bool shadows = false; // rays are traced
};

// The mean of subdivs x subdivs samples; of one sample when subdivs is 0 or the path has branched before. For
// a light that was chosen among many, ctx.lightChoice gives their number and weight. mayWait: the caller adds
// the answer to the picture as it is, so an engine may trace the shadow rays later and add their light
// itself.
ReflectedLight gatherLight(KeloContext&, BRDFSampler&, PhotoLightSampler&, int subdivs, const LightChannels&,
                           IrradSample*, bool mayWait = false);

// Packs a colour into three mantissas with one exponent.
void colorToRGBE(const Color&, uint8_t out[4]);

} // namespace KUtils
