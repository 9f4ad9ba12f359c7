#pragma once

// What rays see that leave the scene: four colours, and one image for all kinds of rays that have it.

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

    // The image is the background's. Answers its texels.
    Texels describe(RenderBlock&, Losses&) const;
    // The image is what the kernel has code for: the texture of indirect light.
    void describeForCode(RenderBlock&) const;

    std::array<EnvironmentSource, skyKinds> sources;
};

} // namespace KUtils::gpu
