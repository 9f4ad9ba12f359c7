// The records of materials and their textures, as host and device see them.

#ifndef KELO_TEX_INSTRUCTIONS
#define KELO_TEX_INSTRUCTIONS
#include "instrcodes.cl"

enum { ownColor = -1, objectSpaceChannel = -3, textureStackSize = 32 };

enum SlotFlags {
    slotInvertsColor = 0x1,
    slotIsNormalMap = 0x2,
    slotIsMayaBump = 0x8,
    slotInvertsAlpha = 0x20,
    slotAlphaIsIntensity = 0x40,
    slotAlphaIsOpaque = 0x80,
    slotOfSecondHost = 0x100,
    slotHasValue = 0x200,
    slotBlendsColor = 0x400,
};

enum ColorSpace { linearSpace, gammaSpace, screenSpace };

// Places in `transform` of a TextureOperation's record, which holds these values instead.
enum { blendKind, blendDirection, blendType, blendFresnelIor, blendNear, blendFar, blendRefractIor,
       blendExplicitDir /* three numbers */ };

// One step of a texture's postfix program.
typedef struct {
    float color[4];
    int bitmap; // the index of an image, or ownColor or a TextureOperation
    float bitmapMult;
    float transform[12];
    int addressing; // two bits each: crop of u, v and w, then their wrap
    int flags, mapChannel;
    float colorMult;
    int colorSpace;
    float gamma;
    int next; // the next step's index in the table of all further steps; -1: none
} TextureSlot;

enum MaterialSlot {
    diffuseSlot,
    reflectionSlot,
    refractionSlot,
    emissionSlot,
    opacitySlot,
    weightSlot,
    transparencySlot,
    bumpAmountSlot,
    metalReflectionSlot,
    metalFlakesSlot,
    reflectionGlossinessSlot,
    hilightGlossinessSlot,
    refractionGlossinessSlot,
    metalGlossinessSlot,
    metalFlakesGlossinessSlot,
    bumpSlot,
    metalFlakesNormalsSlot,
    exitColorSlot,
    materialSlots
};

enum MaterialFlags {
    mtlAffectsShadows = 0x1,
    mtlDoubleSided = 0x2,
    mtlFresnel = 0x4,
    mtlLocksGlossiness = 0x8,
    mtlReflectsOnBack = 0x10,
    mtlClampsColors = 0x20,
    mtlVisibleToCamera = 0x100,
    mtlVisibleToReflections = 0x200,
    mtlVisibleToRefractions = 0x400,
    mtlVisibleToGI = 0x800,
    mtlVisibleToShadows = 0x1000,
    mtlFixesDarkEdges = 0x2000,
    mtlHasFog = 0x4000,
    mtlHasMetal = 0x8000,
    mtlHasExitColor = 0x10000,
    mtlEmissionNoGI = 0x20000,
    mtlHasFacets = 0x40000, // rough glass is made of small faces; else it scatters what it has bent
    mtlShinesOnBack = 0x80000, // also into a sheet, and so through its other side
    mtlLimitsHilight = 0x100000, // beyond reflectionDepth there is none
};

enum LayerKind { singleLayer, coatedLayer, twoSidedLayer };
enum { mostSubMaterials = 256 };

// One layer of a material. A material's records stand one behind the other, each layer before its own
// children.
typedef struct {
    TextureSlot slots[materialSlots];
    float reflectionIor, refractionIor;
    int flags, brdfType, glossyAsDiffuse;
    int reflectionDepth, refractionDepth; // -1: that of the settings
    float fogExtinction[3]; // exp(-extinction * length) of the light passes
    int layerKind;
    int nextLayer; // its sibling, counted from the material's first record; -1: none
    float solidBelow; // diffuse paths take what is less transparent for solid
    int subMaterials[mostSubMaterials];
} MaterialRecord;

// Neighbouring tiles share a row or column, so that the four texels of a lookup lie in one.
enum { tileSize = 256, tileStep = 255 };
typedef struct {
    int firstTile; // -1: it has no texels
    int width, height, zero;
} BitmapEntry;

static inline int countInputs(int bitmap) {
    switch (bitmap) {
    case takeIntensity:
    case takeAlpha:
    case whiteOnBackSide:
    case multiplyByLightColor:
    case correctColorAdvanced:
    case correctColor:
    case convertToHSV:
    case invertColor:
    case passOn:
    case multiplyByAlpha:
    case divideByAlpha:
        return 1;
    case mixByMap:
        return 3;
    case joinChannels:
    case combineScaledColors:
        return 4;
    default:
        return bitmap < ownColor ? 2 : 0;
    }
}
static inline int takesNextAsData(int bitmap) {
    return bitmap == blendByNoise || bitmap == correctColorAdvanced;
}

#endif
