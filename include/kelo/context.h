#pragma once

// KeloContext is one ray with its hit, its weights and its result. Every material, texture, light and volume
// gets it with each question. A context, its children and its samplers stay on one thread. A plug-in restores
// what it changes in a context, and whoever calls the plug-in may rely on that.

#include "kelo/ray.h"
#include "sdk/types/temporarily.h"

#include <optional>
#include <span>
#include <utility>

namespace KUtils {

// The result of shading a hit or a stretch of fog: what it adds, and how much of what lies behind it shows.
struct KELO_API ShadeResult {
    Color color;
    Color transparency;
    Color alpha;
    Color alphaTransparency; // share of the alpha behind
    Color backdrop; // what the camera sees here of the environment itself: cut-out pictures go without it
    Fragment* fragment = nullptr;               // receives the render channels; null: none wanted
    FragmentManager* fragmentManager = nullptr; // takes the fragment back; null: it is borrowed

    void clear(); // gives the fragment back
    void setTransparent() { set(Color(), Color::white(), Color(), Color::white()); }
    void setOpaqueBlack() { set(Color(), Color(), Color::white(), Color()); }
    void set(const Color& c, const Color& t, const Color& a, const Color& at) {
        color = c;
        transparency = t;
        alpha = a;
        alphaTransparency = at;
        backdrop = Color();
    }
    void setPassing(const Color& t) { set(Color(), t, t.whiteComplement(), t); } // adds no light
    void scale(const Color&);
    void composite(const ShadeResult& behind);
};

enum RayFlags : uint32_t {
    rayCamera = 0x1, // a camera hit has this and depth 0
    rayReflection = 0x2,
    rayRefraction = 0x4,
    rayShadow = 0x8,          // materials give transparency only
    rayGI = 0x10,             // diffuse bounce
    rayPhoton = 0x20,         // no engine here sends photons
    rayInside = 0x40,         // inside a translucent object
    rayNoMappingCache = 0x80, // the point is being moved: textures place themselves anew
    rayKeepSubdivs = 0x100,   // lights take as many samples as at a camera hit; nothing here asks for it
    rayNoSpecular = 0x200,    // lights make no highlights on what it hits
    rayDiffusePhoton = 0x400, // not one of caustics
    rayMapSample = 0x800,     // its light goes into an interpolation map
    rayGlossy = 0x1000,       // of a blurred reflection or refraction
    rayEnvironmentTexture = 0x2000, // a texture is asked for the environment
    rayNoEnvironmentFog = 0x4000,   // passes the fog around the scene
    rayEnvironment = 0x8000,        // a miss shows the environment
    rayTraced = 0x10000,            // every child
    rayEvaluation = 0x20000,        // a point without a ray: displacement, baking
    rayPrepass = 0x40000,           // of a pass before that of the picture; no engine here has one
    rayFreshWeight = 0x80000,       // the child starts with path weight 1
    rayLightsOnly = 0x100000,       // passes all surfaces but those of lights
    rayNoResultCache = 0x400000,    // textures compute their colour anew
    rayBackColour = 0x800000,       // scattered in fog: surfaces show it their back_color
    rayAskTransparency = 0x1000000, // only the transparency of the surface is wanted
    rayPhotonDensities = 0x4000000,
    rayRawTexture = 0x8000000, // a texture's colour without modifiers
    // Directions of the mapping (u and v in space): interpolated between vertices, or one for each face.
    rayFrameInterpolated = 0x40000000,
    rayFramePerFace = 0x80000000,

    spawnLight = rayShadow,
    spawnDiffuse = rayEnvironment | rayGI,
    spawnMirror = rayEnvironment | rayReflection,
    spawnRefraction = rayEnvironment | rayRefraction,
    spawnGlossyReflection = spawnMirror | rayGlossy,
    spawnGlossyRefraction = spawnRefraction | rayGlossy,
    spawnScattering = rayEnvironment | rayBackColour,
    spawnCamera = rayTraced | rayEnvironment | rayCamera,
};

// Flags that hold for one ray and not for its children; they stand in flags2.
enum OwnRayFlags : uint32_t {
    ownAllChannels = rayCamera, // what it meets counts in all render channels
    ownReflection = rayReflection,
    ownDiffuse = rayGI,
    ownAlpha = 0x100,     // the surface that sends it reads its alpha: it never ends by chance
    ownContinued = 0x200, // goes on behind glass that its parent has met, and that shadow rays pass
};

enum SurfaceFlags : uint32_t {
    surfaceMatte = 0x8,
    surfaceRough = 0x10, // its BRDF is not Lambert's, but its diffuse rays still have a cosine's density
};

enum RayType : int { rayTypeNormal = 0, rayTypeDiffusePath = 3 };

enum HitKind : int {
    hitNothing = 0,
    hitSurface = 1,
    hitUnoriented = 2, // a point in a volume: it has no sides, and light comes from all around
    hitKindMask = 3,
};

// What has sent a ray. A light must know it when the ray meets its surface: the light's own samples have been
// to the same point, and the two share the light. See "How light is shared" in
// plugins/common/lights/area_light.h.
enum RayLobe : int {
    lobeSpecular,
    lobeDiffuse,
    lobeIndirect, // a diffuse ray from a point where the lights' samples bring all of their light
    lobePortal,   // a portal's sample, which looks for the light behind the portal
};

// How the samples of a light count at a point that asks only some of the lights, chosen by chance.
struct LightChoice {
    float weight = 1;
    int samples = 0; // how many to take; 0: the light decides that itself
};

struct RayLimits {
    int traceDepth = 0; // for reflected and refracted rays
    int giDepth = 0;
};

struct ContextRay {
    TracePoint origin;
    Vector dir;
};

// The way from a point to a light.
struct LightRay {
    TracePoint origin;
    Vector along;     // its length is the unit of distances on the way
    double reach = 1; // only what is nearer than this can block the light
};

// How origin and direction change from one image pixel to the next in x and y.
struct RayDerivs {
    Vector dOdx, dOdy, dDdx, dDdy;
};

// One entry of a path's list of volumes, see MediaFields::volumeList.
struct VolumeNode {
    KeloVolume* volume = nullptr;
    VolumeNode* next = nullptr;
    int count = 0;
    const KeloShadeData* object = nullptr; // by whose face the path has come in
};

// The way from the camera, and how much of what comes back along it counts.
struct PathFields {
    KeloRenderer* renderer = nullptr;
    KeloThreadData* threadData = nullptr;
    int threadIndex = 0;
    KeloContext* parent = nullptr; // null for camera rays
    int depth = 0;                 // 0 for camera rays
    int giDepth = 0;               // diffuse bounces
    int sssDepth = 0, transpDepth = 0;
    uint32_t rayFlags = 0;
    uint32_t flags2 = 0; // OwnRayFlags
    int rayType = rayTypeNormal;
    bool oneOfMany = false;   // the path has branched into many rays, and does not branch again
    bool alphaCounts = false; // in the colour that a texture is asked for now; see TextureInterface

    Color weight = Color::white();     // the share that the parent gave to the ray
    Color pathWeight = Color::white(); // how much the ray's light counts in the pixel
};

struct RayFields {
    TracePoint rayOrigin;
    TracePoint spawnOrigin; // the parent's hit, moved by the ray bias
    Vector rayDir;          // unit, towards the surface
    Vector traceVector;     // as the caller gave it; its length is the unit of distances
    double mint = 0, maxt = unlimited;
    uint64_t skipID = 0; // a face that is never hit
    Vector dOdx, dOdy, dDdx, dDdy;
    float rayProbability = unlimited; // density relative to the uniform hemisphere; 1e18 for a mirror
    RayLobe lobe = lobeSpecular;
    // How the ray shares light with the samples of portals on its way. portalProbability is the density of
    // the last portal's samples (0: they do not look for lights), portalShare how much of the light the
    // portals have left to the ray. On a shadow ray the share is 0 where no diffuse ray would pass.
    float portalProbability = 0, portalShare = 1;
    float wavelength = 0; // micrometres; 0: none
    double time = 0;      // [0, 1) over the motion interval
    double imageX = 0, imageY = 0;
    LightInterface* rayLight = nullptr; // the light that a shadow ray belongs to
};

// The point that is shaded.
struct HitFields {
    int hitKind = hitNothing;
    int slotIndex = 0;         // 2 * depth + side: index of per-thread caches
    uint32_t serial = 0;       // number of the shading point, key of every cache; 0: nothing evaluated yet
    uint32_t surfaceFlags = 0; // SurfaceFlags
    TracePoint hitPoint;       // textures move and restore it
    TracePoint refPoint;       // the hit itself
    double hitDistance = 0, camDistance = 0;
    Vector dPdx, dPdy;
    Vector normal;        // bumped by materials
    Vector surfaceNormal; // smooth, as the geometry gave it
    Vector geomNormal;    // of the face
    int backSide = 0;     // the ray came from behind geomNormal
    int normalFlipped = 0;
    int faceIndex = 0;
    float bary[3] = {};
    float surfaceS = 0, surfaceT = 0;
    Vector edge1, edge2; // of the base face, in the world
    int voxelIndex = 0;
    uint64_t hitID = 0;
    GenericPrimitive* hitPrimitive = nullptr;
    Shadeable* shadeable = nullptr;
    KeloShadeData* shadeData = nullptr;
    KeloShadeInstance* shadeInstance = nullptr;
    int objectKey = 0;                                  // render id of the hit object; 0: none
    KeloSurfaceProperties* surfaceProperties = nullptr; // null: the defaults
    Resource* heldResource = nullptr;
    int filteredTextures = 0;
    uint32_t toonTag = 0;
    LightChoice lightChoice; // of the light that is being asked about this point
};

// What the ray runs through, and what it sees where it leaves the scene.
struct MediaFields {
    KeloVolume* volume = nullptr;     // fills the object that was hit
    VolumeNode* volumeList = nullptr; // innermost first; a node with a negative count cancels a later one
    VolumeNode ownVolumeNode;
    TextureInterface* environmentTex = nullptr;
    int environmentPriority = INT32_MIN;
};

// The random numbers of this sample depend on these alone. The image loop sets them for camera rays.
struct SampleFields {
    uint32_t sampleIndex = 0, sampleSeed = 0, sampleDimension = 0;
};

// What a context knows, in one block: cleared, copied and put back as a whole.
struct ContextFields : PathFields, RayFields, HitFields, MediaFields, SampleFields {
    ShadeResult result;
    ShadeResult volumeResult; // fog between rayOrigin and the hit
    FragmentList* fragmentList = nullptr;
    // Of the camera hit's layer that reflects diffuse light, for the render channels.
    Color diffuseFilter, diffuseOpacity = Color::white();

    // photons
    Color power;
    float positionDensity = 0, directionDensity = 0;
    Vector lightDirection;

    // the progressive engine
    const RayLimits* limits = nullptr;    // of the path; null: those of the settings
    const RayQuery* knownHit = nullptr;   // hit that an engine has found already; tracing uses it up
    RTRayCallback* rayCallback = nullptr; // takes this point's rays for later; null: they are traced at once
};

class KELO_API KeloContext : public ContextFields {
public:
    KeloContext();
    KeloContext(const KeloContext&) = delete;
    KeloContext& operator=(const KeloContext&) = delete;

    virtual void init(KeloThreadData*);
    // Sets the ray's hit, and its HitKind. Without IntersectionData the context's fields describe the hit
    // already.
    virtual void setRayResult(int hitKind, const IntersectionData* hit);
    virtual void release(); // gives the context back to its thread's pool
    virtual void clear();   // as init, and gives it a serial
    // Sets up a ray, but does not trace it. The flags are added to those that the context has.
    virtual void setRay(double imageX, double imageY, const ContextRay&, int flags, double time, double mint,
                        double maxt, const RayDerivs*, const Color& weight);
    virtual KeloContext* newSameContext(); // a scratch copy; release() it
    // A child ray from this hit. Behind a diffuse or glossy bounce, tracing ends a ray by chance where its
    // weight is small, and makes up for it in those that go on.
    virtual KeloContext* newSpawnContext(const Color& weight, int rayFlags, const Vector& dir);
    virtual Color traceCurrentRay(); // fills result and hit, returns the colour
    virtual Color traceRay(const TracePoint& origin, const Vector& dir, double mint, double maxt,
                           uint64_t skipID);
    virtual Color traceRay(const TracePoint& from, const TracePoint& to, uint64_t skipID);
    virtual Color traceUnitRay(const TracePoint& origin, const Vector& unitDir, double mint, double maxt,
                               uint64_t skipID = 0);
    virtual Color traceDir(const Vector& dir, double mint, double maxt, uint64_t skipID); // from spawnOrigin
    virtual Color traceDir(const Vector& dir, double maxt);
    virtual Color traceUnitDir(const Vector& unitDir, double mint, double maxt, uint64_t skipID = 0);
    virtual Color evalLight(BSDFSampler*); // direct light on both sides
    virtual Color evalDiffuse();           // indirect diffuse light, unweighted
    virtual Fragment* getGBufferFragment() { return result.fragment; }
    virtual float getDMCValue(); // the next number in [0, 1)
    // flag 0 adds step to the count of the innermost volume; flag 1 enters (step >= 1) or leaves it
    virtual void enterLeaveVolume(KeloVolume*, int step, int flag);
    virtual KeloVolume* currentVolume(KeloVolume* exclude); // the path's innermost one but for exclude
    KeloVolume* getLeftVolume(); // what the path leaves behind the back of a face; null: it is in none
    // The index of refraction outside the object that was hit, next to its surface. None where the ray stays
    // in one medium there: of objects that overlap, the one entered last fills their common part.
    std::optional<float> getOuterIOR(bool leaves);
    virtual float getRelativeIOR(); // the hit object's index divided by that outside
    virtual int isFilteringRequired() { return filteredTextures; }
    virtual void flipNormal(); // to shade the other side; called in pairs
    virtual void spawnRay(KeloContext& child, const Color& weight, int rayFlags, const Vector& dir);
    // Of several, the one with the highest priority stays.
    virtual void setEnvironmentOverride(TextureInterface*, int priority, int mode);

    // The callback that the asking material may set as rayCallback while it gathers light, so that an engine
    // traces its rays later. The material must be one that weighs its rays (BSDFInterface::weighsItsRays).
    // Null where its colour does not go straight to the pixel, or no engine takes rays.
    virtual RTRayCallback* getRayCallback(const MaterialInterface& asker) { return nullptr; }

    // Traces the ray, or leaves it to the parent's rayCallback and returns black. Only for senders that read
    // nothing but the colour, and let it count just as the path weight says.
    Color traceNowOrLater();
    int canContinue() const; // the ray may go on behind this transparent hit
    void newSerial();        // for a new shading point: call it after changing fields that caches depend on
    // Starts this ray on the surface that the parent has hit.
    void copyRayState(const KeloContext& parent);
    bool isInside(const VolumeNode&) const; // the path has not left this volume of its list
    void setDir(const Vector& unitDir) { rayDir = traceVector = unitDir; }
    // Indirect diffuse light times the surface's colour. Materials should prefer it to evalDiffuse: it ends
    // the paths of dark surfaces sooner.
    Color reflectDiffuse(const Color& color, const Color& transparency);
    // The same for a path that sends one ray from each hit: returns this ray, whose light counts times its
    // weight. Null: no light is to be gathered.
    KeloContext* newDiffuseRay(const Color& color);
    // Whether something is in a light's way to this point. No answer where only a traced ray can tell: it
    // meets something that lets light pass, or runs through fog.
    std::optional<bool> isBlocked(const LightRay&);
    // Fills out with two random numbers for each sample. The ID comes from SamplingService::newSequenceID.
    void drawPairs(uint32_t sequenceID, std::span<std::pair<float, float>>);
    // For a ray that goes on behind glass which shadow rays pass too: it meets lights as the ray before it
    // would have.
    void continueRay(const KeloContext& before);
    // Whether the lights' samples and the diffuse rays of this point share the lights. False where settings
    // or the surface would change the light that such rays find: then the samples bring all of it.
    bool diffuseRaysFindLights() const;

    bool isCameraHit() const { return (rayFlags & rayCamera) && depth == 0; }
    bool isShadowRay() const { return rayFlags & rayShadow; }
    bool isBlurred() const { return giDepth > 0 || rayFlags & rayGlossy; } // seen by diffuse or glossy rays
    bool hasHit() const { return (hitKind & hitKindMask) != hitNothing; }
    bool isUnoriented() const { return (hitKind & hitKindMask) == hitUnoriented; }
    bool isOnDiffusePath() const { return rayType == rayTypeDiffusePath; }
    bool takesOneSample() const { return oneOfMany || isOnDiffusePath(); } // of lights, glossy layers and GI
    bool countsInAllChannels() const { return flags2 & ownAllChannels; }
};

class KELO_API KeloContext2 : public KeloContext {};

// What the core keeps for one render thread, on cache lines of its own.
class KELO_API KeloThreadData {
public:
    KeloThreadData(KeloRenderer*, int threadIndex);
    ~KeloThreadData();

    alignas(64) KeloRenderer* renderer;
    int threadIndex;

    KeloContext* newContext(); // cleared; release() gives it back
    void releaseContext(KeloContext*);
    uint32_t newSerial() { return ++serial ? serial : ++serial; }

private:
    struct Pool;
    Pool* pool;
    uint32_t serial = 0;
};

// An engine that collects rays, traces them later with many others, and adds to the pixel what they bring. It
// copies the rays that it gets.
class KELO_API RTRayCallback {
public:
    virtual void addRay(const KeloContext&) = 0;
    // light: what the sender reflects if nothing is in the way.
    virtual void addShadowRay(const KeloContext&, const Color& light) = 0;
    virtual bool takesShadowRays() = 0;
};

} // namespace KUtils
