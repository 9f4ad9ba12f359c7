#include "engines/gpu/path_kernels.h"

#include "engines/gpu/source/kernel_source.h"
#include "sdk/text/format.h"

namespace KUtils::gpu {

namespace {

std::unique_ptr<Kernel> buildAsItIs(Device& device, const char* module, const char* name, const char* title,
                                    const Log& log) {
    debugPrintf("BUILDING %s kernel!\n", title);
    return device.buildKernel(loadKernelModule(module), name, log);
}

} // namespace

PathKernels::PathKernels(Device& device, const Log& log)
    : traceCurrentRay(device.getKernel("traceCurrentRay")),
      device(device),
      generatePrimaryRay(device.getKernel("generatePrimaryRay")),
      chooseLighting(device.getKernel("chooseLighting")),
      getResult(device.getKernel("getResult")),
      shadeDefaultMtl(device.getKernel("shadeDefaultMtl")),
      pointLightsShade(
          buildAsItIs(device, "pointlights_kernel.hker", "pointLightsShade", "pointLights", log)),
      lightHitShade(buildAsItIs(device, "lighthit_kernel.hker", "lightHitShade", "lightHit", log)),
      busy(device.allocate(sizeof(int), Device::readWrite)) {}

PathKernels::KernelPlugin PathKernels::makeModule(const KernelCode& code, std::span<KernelPlugin> old,
                                                  Queue& queue, const Log& log) {
    const auto same = std::ranges::find_if(
        old, [&](const KernelPlugin& m) { return m.kernel && m.code.source == code.source; });
    KernelPlugin module{
        code, same != old.end() ? std::move(same->kernel) : device.buildKernel(code.source, code.name, log),
        nullptr};
    if (const size_t bytes = code.floats.size() * sizeof(float)) {
        module.floats = device.allocate(bytes, Device::readOnly);
        queue.write(*module.floats, code.floats.data(), bytes);
        queue.finish();
    }
    return module;
}

void PathKernels::setSky(const KernelCode& code, Queue& queue, const Log& log) {
    log.info("Getting skyHit kernel source!\n");
    log.info("BUILDING skyHit kernel source!\n");
    sky = makeModule(code, {&sky, 1}, queue, log);
    log.info("Done building skyHit kernel!\n");
}

void PathKernels::setMaterials(const std::vector<const KernelCode*>& codes, Queue& queue, const Log& log) {
    std::vector<KernelPlugin> old = std::exchange(materials, {});
    for (const KernelCode* code : codes)
        materials.push_back(code ? makeModule(*code, old, queue, log) : KernelPlugin());
}

void PathKernels::setImages(const std::map<int, Image>& wanted) {
    std::erase_if(images, [&](const auto& entry) { return !wanted.contains(entry.first); });
    for (const auto& [index, image] : wanted)
        if (!images.contains(index)) images.emplace(index, device.newImage(toTexels(image)));
}

// Keeps the sky's kernel, as the next render mostly needs the same.
void PathKernels::releaseScene() {
    sky.floats.reset();
    materials.clear();
}

std::vector<KernelArgument> PathKernels::withOwnArguments(const KernelPlugin& module,
                                                          std::vector<KernelArgument> arguments) const {
    if (module.floats) arguments.emplace_back(*module.floats);
    for (int bitmap : module.code.bitmaps) arguments.emplace_back(*images.at(bitmap));
    return arguments;
}

// Follows all paths in rounds, until none is busy. The rounds end, because the kernels limit how many
// surfaces a path and each of its shadow rays may meet.
void PathKernels::run(Queue& queue, const Launch& all) {
    auto launch = [&](Kernel& kernel, const std::vector<KernelArgument>& arguments) {
        queue.launch(kernel, arguments, all.count, all.groupSize);
    };
    launch(*generatePrimaryRay, {all.paths, all.params, all.samples});
    for (int isBusy = 1; isBusy;) {
        static constexpr int no = 0;
        queue.write(*busy, &no, sizeof no);
        launch(*traceCurrentRay, {all.paths, all.params});
        launch(*sky.kernel, withOwnArguments(sky, {all.paths, all.params}));
        launch(*lightHitShade, {all.paths, all.params, all.lightTiles});
        launch(*pointLightsShade, {all.paths, all.params});
        for (int number = 0; const KernelPlugin& material : materials) {
            if (material.kernel)
                launch(*material.kernel, withOwnArguments(material, {all.paths, all.params, number}));
            number++;
        }
        launch(*shadeDefaultMtl, {all.paths, all.params});
        launch(*chooseLighting, {all.paths, all.params, *busy});
        queue.read(*busy, &isBusy, sizeof isBusy);
        queue.finish();
    }
    launch(*getResult, {all.paths, all.results});
}

} // namespace KUtils::gpu
