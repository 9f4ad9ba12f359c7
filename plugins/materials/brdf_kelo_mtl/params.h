#pragma once

// The material's parameters, and what they come to at one shading point.

#include "plugins/common/materials/interpolation_map.h"
#include "plugins/common/materials/reflection_lobes.h"

#include <kelo/parameters.h>
#include <kelo/texture.h>
#include <kelo/volume.h>

namespace KUtils {

// What becomes of light that has come through the object: it lights the surface from inside (matt, inward),
// or part of it goes on through as through frosted glass (mixed). With translucencyInward, rays also enter
// along the normal, whatever the IOR.
enum TranslucencyMode : int { translucencyNone, translucencyInward, translucencyMixed, translucencyMatt };

struct KeloMtlParams {
    void describe(Parameters&);

    TextureFloatInterface* opacity = nullptr;
    TextureInterface* diffuse = nullptr;
    TextureFloatInterface* roughness = nullptr;
    TextureInterface* selfIllumination = nullptr;
    int selfIlluminationGI;

    int brdfType;
    TextureInterface* reflect = nullptr;
    TextureFloatInterface *reflectGlossiness = nullptr, *hilightGlossiness = nullptr;
    int hilightGlossinessLock;
    int fresnel;
    TextureFloatInterface* fresnelIor = nullptr;
    int fresnelIorLock;
    int reflectSubdivs, reflectTrace, reflectDepth;
    Color reflectExitColor;
    float hilightSoften;
    float dimDistance;
    int dimDistanceOn;
    float dimDistanceFalloff;
    int reflectAffectAlpha;

    TextureFloatInterface *anisotropy = nullptr, *anisotropyRotation = nullptr;
    int anisotropyDerivation, anisotropyAxis;
    PluginBase* anisotropyUVWGen = nullptr;

    TextureInterface* refract = nullptr;
    TextureFloatInterface *refractIor = nullptr, *refractGlossiness = nullptr;
    int refractSubdivs, refractTrace, refractDepth;
    Color refractExitColor;
    int refractExitColorOn, refractAffectAlpha, refractAffectShadows;
    int dispersionOn;
    float dispersion;

    Color fogColor;
    TextureInterface* fogColorTex = nullptr;
    float fogMult, fogBias;
    int fogUnitScaleOn;

    int translucency;
    TextureInterface* translucencyColor = nullptr;
    float translucencyLightMult, translucencyScatterDir, translucencyScatterCoeff, translucencyThickness;

    int doubleSided, reflectOnBack, glossyRaysAsGI;
    float cutoff;
    int useIrradianceMap, energyMode, fixDarkEdges;
    TextureInterface* environmentOverride = nullptr;
    int environmentPriority;

    InterpolationMapParams reflectMap, refractMap;
};

// The parameters, and what follows from them for a frame.
struct KeloMtlFrame : KeloMtlParams {
    const ReflectionModel* model = nullptr; // null: brdfType names none
    float constantIor = 1.6f;               // where refractIor is null
    UVWGenInterface* uvwGen = nullptr;
    KeloVolume* volume = nullptr; // inside refractive objects
    RefIMap reflectIMap{reflectMap}, refractIMap{refractMap};
};

// The material at one point, whatever looks at it. Its colours are scaled by the opacity.
struct KeloMtlPoint {
    Color transparency;
    Color diffuse, reflect, refract, translucency, selfIllumination;
    float roughness = 0;
    float reflectGlossiness = 1, hilightGlossiness = 1, refractGlossiness = 1; // 1: sharp
    float ior = 1, fresnelIor = 1;
    float anisotropy = 0, rotation = 0; // degrees
    bool refracts = false;              // it has an inside
    bool matt = false;                  // only the diffuse layer shows
};

} // namespace KUtils
