/*
 * Shares one engine among plug-in instances: the first registration makes it and the last removal
 * drops it, while an instance fetches it on its first request and ends the render in its
 * destructor.
 */
#include "engines/gpu/engine_plugin.h"

namespace KUtils::gpu {

RTOpenCL::~RTOpenCL() {
    if (engine) engine->endRender();
}

PluginInterface* RTOpenCL::newInterface(InterfaceID id) {
    if (id != RTOpenCLInterface::ID) return KeloPlugin::newInterface(id);
    if (!engine) engine = static_cast<RTOpenCLPluginDesc*>(getDesc())->getEngine();
    return engine.get();
}

void RTOpenCLPluginDesc::registerParameters(PluginHost* host) {
    const std::lock_guard lock(mutex);
    if (registrations++ == 0) engine = std::make_shared<RTOpenCL_impl>(backend);
    PluginType::registerParameters(host);
}

void RTOpenCLPluginDesc::unregisterParameters(PluginHost* host) {
    const std::lock_guard lock(mutex);
    // An instance that holds the engine keeps it alive beyond this.
    if (--registrations == 0) engine.reset();
    PluginType::unregisterParameters(host);
}

std::shared_ptr<RTOpenCL_impl> RTOpenCLPluginDesc::getEngine() {
    const std::lock_guard lock(mutex);
    return engine && !engine->isTaken ? engine : std::make_shared<RTOpenCL_impl>(backend);
}

} // namespace KUtils::gpu
