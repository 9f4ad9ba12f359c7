#pragma once

// What the rays of one material see of the world: an environment of its own, and perhaps no other objects.

#include "plugins/common/materials/material.h"

namespace KUtils {

class OwnEnvironment final : public EnvironmentOverrideInterface {
public:
    explicit OwnEnvironment(PluginBase& material) : material(material) {}
    PluginBase* getPlugin() override { return &material; }

    void describe(Parameters&);
    void renderBegin(KeloRenderer*);
    void frameBegin(KeloRenderer*);

    bool overridesAny() const { return ownGI.on || ownReflection.on || ownRefraction.on; }
    // enter and leave enclose all rays of a shading point. A material without an override calls them too, to
    // hide that of the surface before.
    void enter(KeloContext& ctx) {
        if (host) host->pushEnvironment(ctx, overridesAny() ? this : nullptr);
    }
    void leave(KeloContext& ctx) {
        if (host) host->popEnvironment(ctx);
    }

    int evalOverride(KeloContext&, Color& out) override;

private:
    struct Override {
        bool on = false;
        Color color;
        TextureInterface* texture = nullptr;
        float mult = 1;
    };

    PluginBase& material;
    Override ownGI, ownBackground, ownReflection, ownRefraction;
    EnvironmentOverridableInterface* host = nullptr;
};

class ObjectExclusion final : public ObjectExclusionInterface {
public:
    explicit ObjectExclusion(PluginBase& material) : material(material) {}
    PluginBase* getPlugin() override { return &material; }

    void describe(Parameters&);
    void frameBegin(KeloRenderer*, int materialID);

    bool excludesAny() const { return ignoreObjects; }
    bool isShortCircuit() const { return shortCircuit; }
    void enter(KeloContext& ctx) {
        if (host && ignoreObjects) host->setExclusion(ctx, this);
    }
    void leave(KeloContext& ctx) {
        if (host && ignoreObjects) host->releaseExclusion(ctx);
    }

    // These are asked with the ray that has left the material and met something.
    int isExcluded(KeloContext&, int objectKey) override;
    int shortCircuits(KeloContext&) override;
    void shadeShortCircuit(KeloContext&, int objectKey) override;

private:
    bool hidesFrom(const KeloContext&) const;

    PluginBase& material;
    bool ignoreObjects = false, shortCircuit = false;
    int ownID = 0;
    ObjectExclusionHostInterface* host = nullptr;
};

} // namespace KUtils
