#pragma once

// What a ray sees that leaves the scene, and the plug-ins that change that, or hide objects, for some rays.

#include "kelo/ray_server.h"
#include "kelo/volume.h"

namespace KUtils {

struct EnvironmentSource {
    Color color;
    TextureInterface* texture = nullptr;
    float mult = 1;
};

class KELO_API SequenceDataBgMap : public Interface<2005022401, "EXT_SDATA_BGMAP"> {
public:
    void setDefaults() { background = gi = reflection = refraction = EnvironmentSource(); }
    Color getEnvironmentColor(KeloContext&) const;

    EnvironmentSource background, gi, reflection, refraction;
};

// A second ray server for the objects that make up the environment.
class KELO_API SequenceDataEnvironmentGeometry
    : public Interface<2009050801, "EXT_SDATA_ENVIRONMENTGEOMETRY"> {
public:
    virtual RayServerInterface2* getRayServer() = 0;
    virtual void objectAdded() = 0; // once per object; the last one builds the trees
    virtual void shadeEnvironment(KeloContext&) = 0;
    virtual void reset() = 0;
};

// Volumes around everything: they act on camera, reflection and refraction rays.
class KELO_API SequenceDataEnvironmentVolumes : public Interface<2008120801> {
public:
    Table<KeloVolume*> volumes;
};

} // namespace KUtils

// computeEnvironment is compiled into every library that makes such an object.
class OrlSequenceDataEnvironment : public KUtils::SequenceDataBgMap {
public:
    static constexpr InterfaceID ID = 200701291038;
    InterfaceID getInterfaceID() override { return ID; }
    const char* getInterfaceName() override { return "EXT_ORL_SEQUENCE_ENV"; }
    KELO_API virtual KUtils::Color computeEnvironment(KUtils::KeloContext&) const;
};

class EnvironmentOverrideInterface : public OrlSequenceDataEnvironment {
public:
    static constexpr InterfaceID ID = 0x77A14E9B;
    InterfaceID getInterfaceID() override { return ID; }
    const char* getInterfaceName() override { return "EXT_ENVIRONMENT_OVERRIDE"; }
    virtual int evalOverride(KUtils::KeloContext&, KUtils::Color& out) = 0; // 0: not for this ray
};

// Keeps a stack of environment overrides for each render thread.
class EnvironmentOverridableInterface : public Interface<2007070100, "EXT_ENVIRONMENT_OVERRIDABLE"> {
public:
    virtual void renderBegin(KUtils::KeloRenderer*) = 0;
    virtual void renderEnd(KUtils::KeloRenderer*) = 0;
    virtual void frameBegin(KUtils::KeloRenderer*) = 0;
    virtual void frameEnd(KUtils::KeloRenderer*) = 0;
    virtual void pushEnvironment(KUtils::KeloContext&, EnvironmentOverrideInterface*) = 0;
    virtual void popEnvironment(KUtils::KeloContext&) = 0;
    virtual EnvironmentOverrideInterface* getEnvironment(KUtils::KeloContext&) = 0; // the top, or null
};

// Hides objects from the rays that a surface sends.
class ObjectExclusionInterface : public Interface<0x77A2143D, "EXT_OBJECT_EXCLUSION"> {
public:
    virtual int isExcluded(KUtils::KeloContext&, int objectKey) = 0;
    // Shades the hit in its material's place.
    virtual void shadeShortCircuit(KUtils::KeloContext&, int objectKey) = 0;
    virtual int shortCircuits(KUtils::KeloContext&) = 0;
};

class ObjectExclusionHostInterface : public Interface<200711081131, "EXT_OBJECT_EXCLUSION_HOST"> {
public:
    // A surface that hides objects has its entry at table[ctx.slotIndex], valid while its key equals
    // ctx.serial.
    struct Entry {
        uint32_t key = 0;
        ObjectExclusionInterface* handler = nullptr;
    };
    virtual void renderBegin(KUtils::KeloRenderer*) = 0;
    virtual void renderEnd(KUtils::KeloRenderer*) = 0;
    virtual void frameBegin(KUtils::KeloRenderer*) = 0;
    virtual void frameEnd(KUtils::KeloRenderer*) = 0;
    virtual void setExclusion(KUtils::KeloContext&, ObjectExclusionInterface*) = 0;
    virtual void releaseExclusion(KUtils::KeloContext&) = 0;

    // Who hides objects from the rays that this point sends; null: nobody.
    ObjectExclusionInterface* findExclusion(const KUtils::KeloContext& sender) const {
        if (!exclusionTables) return nullptr;
        const auto& table = exclusionTables[sender.threadIndex];
        if (sender.slotIndex < 0 || sender.slotIndex >= table.count()) return nullptr;
        const Entry& entry = table[sender.slotIndex];
        return entry.key == sender.serial ? entry.handler : nullptr;
    }

    KUtils::Table<Entry>* exclusionTables = nullptr; // one for each render thread; null outside a render
};
