#pragma once

// The plug-in type of the OpenCL library and of the CUDA library. Its instances hand out the library's
// engine, which keeps its devices and programs from render to render, as long as any plug-in manager has the
// type.

#include "engines/gpu/engine.h"

#include <kelo/library.h>

namespace KUtils::gpu {

class RTOpenCL final : public KeloPlugin {
public:
    using KeloPlugin::KeloPlugin;
    ~RTOpenCL() override;
    PluginBase* getPlugin() override { return this; }
    PluginInterface* newInterface(InterfaceID) override;

private:
    std::shared_ptr<RTOpenCL_impl> engine;
};

class RTOpenCLPluginDesc final : public PluginType<RTOpenCL> {
public:
    RTOpenCLPluginDesc(const char* name, PluginID id, const Backend& backend)
        : PluginType(name, id, {RTOpenCLInterface::ID}), backend(backend) {}

    void registerParameters(PluginHost*) override;
    void unregisterParameters(PluginHost*) override;
    // Returns the library's engine, or a new one for a render that begins while another render uses that.
    std::shared_ptr<RTOpenCL_impl> getEngine();

private:
    const Backend backend;
    std::mutex mutex;
    int registrations = 0;
    std::shared_ptr<RTOpenCL_impl> engine;
};

} // namespace KUtils::gpu
