#pragma once

// What materials tell other plug-ins beside how they shade.

#include <kelo/forward.h>

// Finds an interface in a material that wraps others, or in those others.
class RecursiveNewInterfaceProvider : public Interface<0x2ED9107C95, "EXT_RECURSIVE_NEW_INTERFACE_PROVIDER"> {
public:
    virtual PluginInterface* newInterfaceRecursive(InterfaceID) {
        return nullptr;
    } // the material's own answer, else that of the materials it wraps
};

// Finds an interface on the material itself, or else on a material inside it.
inline PluginInterface* findInMaterial(PluginBase* material, InterfaceID id) {
    auto* searchable = queryInterface<RecursiveNewInterfaceProvider>(material);
    return searchable ? searchable->newInterfaceRecursive(id) : queryInterface(material, id);
}
template<class T> T* findInMaterial(PluginBase* material) {
    return static_cast<T*>(findInMaterial(material, T::ID));
}

struct OrlDisplacementSettings {
    KUtils::TextureInterface* colorTex = nullptr; // one of the two is set, or none
    KUtils::TextureFloatInterface* floatTex = nullptr;
    float mult = 0, shift = 0, waterLevel = 0, edgeLength = 0;
    int useGlobals = 0, viewDependent = 0, continuity = 0, maxSubdivs = 0;
    PluginBase* texture = nullptr; // the plug-in that colorTex or floatTex belongs to
};

class OrlDisplacementProviderInterface : public Interface<0x2EC72C18D0, "EXT_ORL_DISPLACEMENT_PROVIDER"> {
public:
    virtual int hasDisplacement() = 0;
    virtual void getDisplacementSettings(OrlDisplacementSettings*) = 0;
};

class OrlVolumeProviderInterface : public Interface<0x2EC72C18D2, "EXT_ORL_VOLUME_PROVIDER"> {
public:
    virtual int hasVolumes() = 0;
    virtual PluginBase* getProvidedVolume() = 0;
};

// A material tells its layers whether it shows the environment in the place of excluded objects.
class ShortCircuitReflectRefractInterface
    : public Interface<0x2ED28F47C9, "EXT_SHORT_CIRCUIT_REFLECT_REFRACT"> {
public:
    virtual void setShortCircuit(int) = 0;
};

class ToonMaterialInterface : public Interface<200808251143, "EXT_TOON_MATERIAL_INTERFACE"> {
public:
    virtual void applyToon(KUtils::KeloContext&) = 0;
};
