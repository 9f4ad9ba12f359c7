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

// The mean of subdivs x subdivs samples, of one when subdivs is 0 or the path has branched before. A light
// that was chosen among many takes the samples and the weight of that choice. mayWait: the caller
// passes the light on as it is, so an engine may add it later instead.
ReflectedLight gatherLight(KeloContext&, BRDFSampler&, LightSampler&, int subdivs, const LightChannels&,
                           IrradSample*, bool mayWait = false);

// Three mantissas and their exponent.
void colorToRGBE(const Color&, uint8_t out[4]);

} // namespace KUtils
