#pragma once

// What the material hands to the node that it is on: how to displace the geometry, and what fills it.

#include "plugins/common/helper_plugin.h"
#include "plugins/common/material_interfaces.h"
#include "plugins/common/materials/material.h"

namespace KUtils {

class DisplacementProvider final : public OrlDisplacementProviderInterface {
public:
    explicit DisplacementProvider(PluginBase& material) : material(material) {}
    PluginBase* getPlugin() override { return &material; }

    void describe(Parameters&);
    void frameBegin(const KeloSequenceData&);

    int hasDisplacement() override { return on; }
    void getDisplacementSettings(OrlDisplacementSettings* out) override { *out = settings; }

private:
    PluginBase& material;
    bool on = false;
    OrlDisplacementSettings settings;
};

// The volume inside the object: that of a layer, or one VolumeMulti for those of several layers.
class VolumeProvider final : public OrlVolumeProviderInterface {
public:
    explicit VolumeProvider(PluginBase& material) : material(material) {}
    PluginBase* getPlugin() override { return &material; }

    void describe(Parameters&);
    void frameBegin(KeloRenderer*, const KeloPluginList& layers);
    void renderEnd(KeloRenderer*);

    int hasVolumes() override { return !disabled && count > 0; }
    PluginBase* getProvidedVolume() override { return provided; }
    bool isDisabled() const { return disabled; }
    KeloVolume* getVolume() const { return volume; } // null: the layers are asked for theirs

private:
    PluginBase& material;
    bool disabled = false;
    int count = 0;
    PluginBase* provided = nullptr;
    KeloVolume* volume = nullptr;
    HelperPlugin volumeCombiner;
};

} // namespace KUtils
