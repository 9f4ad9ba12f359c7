#pragma once

// The settings of a render as the host hands them to the core.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <string>
#include <vector>

// Environments that materials put in place of the scene's for the rays they send: a stack a render thread.
class EnvironmentOverrides : public EnvironmentOverridableInterface {
public:
    PluginBase* getPlugin() override { return nullptr; }
    void renderBegin(KUtils::KeloRenderer*) override;
    void renderEnd(KUtils::KeloRenderer*) override { stacks.clear(); }
    void frameBegin(KUtils::KeloRenderer*) override {}
    void frameEnd(KUtils::KeloRenderer*) override;
    void pushEnvironment(KUtils::KeloContext&, EnvironmentOverrideInterface*) override;
    void popEnvironment(KUtils::KeloContext&) override;
    EnvironmentOverrideInterface* getEnvironment(KUtils::KeloContext&) override;

private:
    // Each in cache lines of its own, with its entries: all threads write theirs at every hit.
    struct alignas(128) Stack : std::vector<EnvironmentOverrideInterface*> {};
    Stack* getStack(KUtils::KeloContext&);

    std::vector<Stack> stacks;
};

// Surfaces that hide objects from the rays they send: a table a render thread.
class ObjectExclusions : public ObjectExclusionHostInterface {
public:
    PluginBase* getPlugin() override { return nullptr; }
    void renderBegin(KUtils::KeloRenderer*) override;
    void renderEnd(KUtils::KeloRenderer*) override;
    void frameBegin(KUtils::KeloRenderer*) override;
    void frameEnd(KUtils::KeloRenderer*) override {}
    void setExclusion(KUtils::KeloContext&, ObjectExclusionInterface*) override;
    void releaseExclusion(KUtils::KeloContext&) override;

private:
    std::vector<KUtils::Table<Entry>> tables;
};

class SequenceData
    : public WithInterfaces<KUtils::KeloSequenceData, OrlSequenceDataEnvironment,
                            KUtils::SequenceDataOutputChannels, KUtils::SequenceDataOutputOptions,
                            KUtils::SequenceDataUnitsInfo, EnvironmentOverrides, ObjectExclusions,
                            KUtils::KeloRendererSceneAccess, KUtils::SequenceDataLightCacheRetraceOptions,
                            KUtils::SequenceDataCapabilitiesNotification, KUtils::SequenceDataDRUseLocalhost,
                            KUtils::SequenceDataLensEffectsParams> {
public:
    explicit SequenceData(KUtils::KeloScene* scene) : scene(scene) {}

    PluginInterface* newInterface(InterfaceID) override;
    void setDefaults();
    KUtils::KeloScene* getScene() override { return scene; }

    // Both interfaces below have these four hooks: each call reaches both.
    void renderBegin(KUtils::KeloRenderer*) override;
    void renderEnd(KUtils::KeloRenderer*) override;
    void frameBegin(KUtils::KeloRenderer*) override;
    void frameEnd(KUtils::KeloRenderer*) override;

    std::string receivedTexts[2]; // of a render server: its settings point at them

private:
    KUtils::KeloScene* const scene;
};

class FrameData : public KUtils::KeloFrameData {};
