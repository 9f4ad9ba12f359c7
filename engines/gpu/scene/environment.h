#pragma once

// What rays see that leave the scene. Each of the four kinds of rays has its colour; one image serves all
// kinds that see it.

#include "engines/gpu/device.h"
#include "engines/gpu/losses.h"
#include "engines/gpu/records.h"

#include <kelo/environment.h>

namespace KUtils::gpu {

struct Environment {
    explicit Environment(KeloSequenceData&);
    Environment() = default;
    bool operator==(const Environment&) const;
    bool uses(const PluginBase* texture) const;

    // Fills in the block for kernels that read an image, and returns its texels. It is the background's, or
    // else that of the first kind of rays that has one.
    Texels describe(RenderBlock&, Losses&) const;
    // Fills in the block for the sky's own kernel, which has code in place of an image: that of the texture
    // which indirect light sees.
    void describeForCode(RenderBlock&) const;

    std::array<EnvironmentSource, skyKinds> sources;
};

} // namespace KUtils::gpu
