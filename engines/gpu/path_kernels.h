#pragma once

// The kernels of engineMultiKernel on one device. In this mode each material has a kernel of its own, and
// paths are followed in rounds that run one kernel after the other.

#include "engines/gpu/device.h"
#include "engines/gpu/scene/bitmaps.h"
#include "engines/gpu/source/compose.h"

namespace KUtils::gpu {

class PathKernels {
public:
    PathKernels(Device&, const Log&);

    // setSky and setMaterials compile only new code, setImages sends only new images.
    void setSky(const KernelCode&, Queue&, const Log&);
    void setMaterials(const std::vector<const KernelCode*>&, Queue&, const Log&);
    void setImages(const std::map<int, Image>&);
    void releaseScene();

    struct Launch {
        const DeviceBuffer &paths, &params, &samples, &results, &lightTiles;
        int count, groupSize;
    };
    void run(Queue&, const Launch&);

    const std::unique_ptr<Kernel> traceCurrentRay;

private:
    struct KernelPlugin {
        KernelCode code;
        std::unique_ptr<Kernel> kernel;
        std::unique_ptr<DeviceBuffer> floats;
    };
    KernelPlugin makeModule(const KernelCode&, std::span<KernelPlugin> old, Queue&, const Log&);
    std::vector<KernelArgument> withOwnArguments(const KernelPlugin&, std::vector<KernelArgument>) const;

    Device& device;
    const std::unique_ptr<Kernel> generatePrimaryRay, chooseLighting, getResult, shadeDefaultMtl,
        pointLightsShade, lightHitShade;
    const std::unique_ptr<DeviceBuffer> busy;
    KernelPlugin sky;
    std::vector<KernelPlugin> materials; // by the materials' numbers; a material without code has no kernel
    std::map<int, std::unique_ptr<DeviceBuffer>> images;
};

} // namespace KUtils::gpu
