#pragma once

// How a light lights a point: the samples of its sampler, what the surface answers to them, and what the
// light's render channels get of it.

#include <kelo/light.h>
#include <kelo/parameters.h>
#include <kelo/plugin.h>

#include <vector>

namespace KUtils {

// What a surface reflects of a light. Its parts are known apart where channels ask for them.
struct ReflectedLight {
    Color all, raw, diffuse, specular;
};

// Indices of the render channels that a light writes to.
struct LightChannels {
    std::vector<int> all, raw, diffuse, specular;

    static void describe(Parameters&);
    void read(KeloParameterList&); // at the begin of a render
    bool isEmpty() const { return all.empty() && raw.empty() && diffuse.empty() && specular.empty(); }
    void write(KeloContext&, const ReflectedLight&) const;
};

enum PortalMode : int {
    noPortal = 0,
    fullPortal = 1,   // light comes in from whatever lies behind
    simplePortal = 2, // from the environment
};

// The sampler of a light whose rays need no context where they only ask how much of them is blocked.
class PhotoLightSampler : public LightSampler {
public:
    KeloContext* beginSampling(KeloContext&, BRDFSampler*, uint32_t& sequenceID, int& flags) final;
    float sampleLight(KeloContext&, KeloContext& ray, float u) final;

    // The steps of the two above. Flags as there; false: no light at this point, no such sample.
    virtual bool begin(KeloContext&, BRDFSampler*, int& flags) = 0;
    virtual KeloContext* newRay(KeloContext&) = 0;
    virtual bool draw(KeloContext&, float u, float v, LightRay&) = 0;
    virtual void aim(KeloContext&, KeloContext& ray, const LightRay&);
    // What shadeSample finds for a ray of which so much is blocked.
    virtual void shade(const Color& blocked, LightSample&) = 0;

    uint32_t getSequenceID() const { return sequenceID; }
    virtual int getPortalMode() { return noPortal; }
    // From two numbers in [0, 1), without a context of its own if it can be. False: no light.
    bool takeSample(KeloContext&, float u, float v, int flags, LightSample&);
    using LightSampler::takeSample;

protected:
    uint32_t sequenceID = 0;
    bool shadows = false; // rays are traced
};

// The mean of subdivs x subdivs samples, of one when subdivs is 0 or the path has branched before. A light
// that was chosen among many takes the samples and the weight of that choice. mayWait: the caller
// passes the light on as it is, so an engine may add it later instead.
ReflectedLight gatherLight(KeloContext&, BRDFSampler&, PhotoLightSampler&, int subdivs, const LightChannels&,
                           IrradSample*, bool mayWait = false);

// Three mantissas and their exponent.
void colorToRGBE(const Color&, uint8_t out[4]);

} // namespace KUtils
