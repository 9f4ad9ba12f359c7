// What all plug-ins of a kind have in common: which interfaces they answer, and how they read their
// parameters.

#include <kelo/geometry.h>
#include <kelo/material.h>
#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

namespace KUtils {

// A null host is ignored. Otherwise the descriptor itself is registered first, then its parameter
// list, if it has one, with this descriptor as the owner.
void KeloPluginDesc::registerParameters(PluginHost* host) {
    if (!host) return;
    // The cast is not checked at run time, so every host that comes in here has to be a
    // KeloPluginHost.
    static_cast<KeloPluginHost*>(host)->registerPluginDesc(this);
    if (paramListDesc) paramListDesc->registerParameters(host, this);
}

void KeloPluginDesc::unregisterParameters(PluginHost* host) {
    if (host) static_cast<KeloPluginHost*>(host)->unregisterPluginDesc(this);
}

// Without a renderer or its frame data nothing is cached. Values are cached before the sequence is
// looked at, so a renderer without sequence data still gets them.
void KeloPluginInterface::frameBegin(KeloRenderer* renderer) {
    const KeloFrameData* frame = renderer ? renderer->getFrameData() : nullptr;
    if (!frame) return;
    paramList.cacheParams(frame->t, frame->getSceneOffset());
    const KeloSequenceData* sequence = renderer->getSequenceData();
    if (!sequence || sequence->options.mtl_doMaps) return;
    // With mtl_doMaps off, only materials and BSDFs lose their textures; plug-ins of other kinds
    // keep theirs.
    if (queryInterface<MaterialInterface>(getPlugin()) || queryInterface<BSDFInterface>(getPlugin()))
        paramList.dropTextures();
}

int KeloPluginInterface::setParameter(KeloPluginParameter* parameter) {
    return paramList.setParam(parameter);
}

KeloPluginParameter* KeloPluginInterface::getParameter(const char* name) {
    return paramList.getOrMakeParam(name);
}

// Each class below tests its own ids and passes the rest to its base, so a request for
// KeloPluginInterface::ID ends here. The cast picks which base's part of the object the pointer
// addresses; a new interface needs its own line with its own cast.
PluginInterface* KeloPlugin::newInterface(InterfaceID id) {
    if (id == KeloPluginInterface::ID) return static_cast<KeloPluginInterface*>(this);
    return PluginBase::newInterface(id);
}

PluginInterface* KeloRenderSettings::newInterface(InterfaceID id) {
    if (id == RenderSettingsInterface::ID) return static_cast<RenderSettingsInterface*>(this);
    if (id == TopLevelPluginInterface::ID) return static_cast<TopLevelPluginInterface*>(this);
    return KeloPlugin::newInterface(id);
}

// RenderViewExtension is what isSettings and isRenderView ask for.
PluginInterface* RenderViewBase::newInterface(InterfaceID id) {
    if (id == RenderViewExtension::ID) return static_cast<RenderViewExtension*>(this);
    return KeloPlugin::newInterface(id);
}

PluginInterface* RenderChannelBase::newInterface(InterfaceID id) {
    if (id == RenderChannelInterface::ID) return static_cast<RenderChannelInterface*>(this);
    return KeloPlugin::newInterface(id);
}

PluginInterface* KeloGeomGen::newInterface(InterfaceID id) {
    if (id == GeomGenInterface::ID) return static_cast<GeomGenInterface*>(this);
    return KeloPlugin::newInterface(id);
}

PluginInterface* KeloStaticGeomSource::newInterface(InterfaceID id) {
    if (id == StaticGeomSourceInterface::ID) return static_cast<StaticGeomSourceInterface*>(this);
    return KeloPlugin::newInterface(id);
}

} // namespace KUtils
