#pragma once

// How plug-ins write the settings of a render before it begins.

#include "kelo/plugin.h"

namespace KUtils {

// Writes settings before a render, and again after every edit of a progressive one.
class KELO_API RenderSettingsInterface : public Interface<0x77770010> {
public:
    virtual void setupSequence(KeloSequenceData*) {}
    virtual void setupFrame(KeloFrameData*) {}
};

class KELO_API RenderViewExtension : public Interface<0x77770004> {
public:
    virtual void setupSequence(KeloSequenceData*) {}
    virtual void setupFrame(KeloFrameData*) {}
};

// Answered by views. A plug-in that projects through a second view has it fill records of the plug-in's own.
class KELO_API KeloSetupForProjectionInterface
    : public Interface<0x77B0995E, "EXT_KELO_SETUP_FOR_PROJECTION"> {
public:
    virtual void setupSequence(KeloSequenceData*) {}
    virtual void setupFrame(KeloFrameData*) {}
};

class KELO_API RenderChannelInterface : public Interface<0x77836B59> {
public:
    virtual void registerChannel(KeloSequenceData*) {}
    virtual int getChannelIndex() { return -1; } // -1: not registered
};

class KELO_API KeloRenderSettings : public KeloPlugin,
                                    public RenderSettingsInterface,
                                    public TopLevelPluginInterface {
public:
    using KeloPlugin::KeloPlugin;
    PluginInterface* newInterface(InterfaceID) override;
};

class KELO_API RenderViewBase : public KeloPlugin, public RenderViewExtension {
public:
    using KeloPlugin::KeloPlugin;
    PluginInterface* newInterface(InterfaceID) override;
};

class KELO_API RenderChannelBase : public KeloPlugin, public RenderChannelInterface {
public:
    using KeloPlugin::KeloPlugin;
    PluginInterface* newInterface(InterfaceID) override;
};

} // namespace KUtils
