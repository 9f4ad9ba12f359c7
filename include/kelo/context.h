#pragma once

// One ray with its hit, its weights and its result: what every material, texture, light and volume is asked
// with. A context, its children and its samplers stay on one thread. What a plug-in changes in a context it
// restores; whoever calls a plug-in may rely on it.

#include "kelo/ray.h"

#include <optional>
#include <span>
#include <type_traits>
#include <utility>

namespace KUtils {

// Changes a field for as long as it lives, also when something throws:
//     const Temporarily inShadow(ctx.rayFlags, ctx.rayFlags | rayShadow);
template<class T> class Temporarily {
public:
    explicit Temporarily(T& field) : field(field), before(field) {} // the caller changes it
    Temporarily(T& field, const std::type_identity_t<T>& value) : Temporarily(field) { field = value; }
    Temporarily(const Temporarily&) = delete;
    ~Temporarily() { field = before; }

private:
    T& field;
    const T before;
};

// What a hit or a segment adds, and how much of what lies behind it shows.
struct KELO_API ShadeResult {
    Color color;
    Color transparency;
    Color alpha;
    Color alphaTransparency;                    // share of the alpha behind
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
    }
    void setPassing(const Color& t) { set(Color(), t, t.whiteComplement(), t); } // adds no light
    void scale(const Color&);
    void composite(const ShadeResult& behind);
};

enum RayFlags : uint32_t {
    rayCamera = 0x1, // a camera hit has this and depth 0
    rayReflection = 0x2,
    rayRefraction = 0x4,
    rayShadow = 0x8, // materials give transparency only
    rayGI = 0x10,    // diffuse bounce
    rayPhoton = 0x20,
    rayInside = 0x40, // inside a translucent object
    rayNoMappingCache = 0x80,
    rayKeepSubdivs = 0x100,
    rayNoSpecular = 0x200,
    rayDiffusePhoton = 0x400,
    rayMapSample = 0x800,
    rayGlossy = 0x1000,
    rayEnvironmentTexture = 0x2000,
    rayNoEnvironmentFog = 0x4000,
    rayEnvironment = 0x8000, // a miss shows the environment
    rayTraced = 0x10000,     // every child
    rayEvaluation = 0x20000, // a point without a ray: displacement, baking
    rayPrepass = 0x40000,
    rayFreshWeight = 0x80000, // the child starts with path weight 1
    rayLightsOnly = 0x100000, // passes all surfaces but those of lights
    rayNoResultCache = 0x400000,
    rayBackColour = 0x800000,
    rayAskTransparency = 0x1000000,
    rayPhotonDensities = 0x4000000,
    rayRawTexture = 0x8000000, // a texture's colour without modifiers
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

// What holds for one ray and not for its children.
enum OwnRayFlags : uint32_t {
    ownAllChannels = rayCamera, // what it meets counts in all render channels
    ownReflection = rayReflection,
    ownDiffuse = rayGI,
    ownAlpha = 0x100,     // its sender reads its alpha: it is never ended by chance
    ownContinued = 0x200, // it goes on from where its parent has met glass that shadow rays pass
};

enum SurfaceFlags : uint32_t {
    surfaceMatte = 0x8,
    surfaceRough = 0x10, // it answers to light samples by another law than its diffuse rays follow
};

enum RayType : int { rayTypeNormal = 0, rayTypeDiffusePath = 3 };

enum HitKind : int {
    hitNothing = 0,
    hitSurface = 1,
    hitUnoriented = 2, // a point in a volume: it has no sides, and light comes from all around
    hitKindMask = 3,
};

// A light is found twice: by its own samples and by rays that meet it. This says who sent such a ray.
enum RayLobe : int {
    lobeSpecular,
    lobeDiffuse,
    lobeIndirect, // diffuse, from a point where the lights' samples bring all their light
    lobePortal,   // the sample of a portal, on its way behind it
};

// What a light's samples stand for when the light was chosen among many.
struct LightChoice {
    float weight = 1;
    int samples = 0; // 0: not chosen, it takes as many as it likes
};

struct RayLimits {
    int traceDepth = 0; // of reflected and refracted rays
    int giDepth = 0;
};

struct ContextRay {
    TracePoint origin;
    Vector dir;
};

// The way from a point to a light.
struct LightRay {
    TracePoint origin;
    Vector along;     // distances count in its length
    double reach = 1; // as far as something may be in the way
};

// How origin and direction change from one image pixel to the next in x and y.
struct RayDerivs {
    Vector dOdx, dOdy, dDdx, dDdy;
};

struct VolumeNode {
    KeloVolume* volume = nullptr;
    VolumeNode* next = nullptr;
    int count = 0;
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
    bool oneOfMany = false; // the path has branched into many rays, and does not branch again

    Color weight = Color::white();     // as given at spawning
    Color pathWeight = Color::white(); // the share of the camera's pixel
};

struct RayFields {
    TracePoint rayOrigin;
    TracePoint spawnOrigin; // the parent's hit, moved by the ray bias
    Vector rayDir;          // unit, towards the surface
    Vector traceVector;     // as passed; distances count in its length
    double mint = 0, maxt = unlimited;
    uint64_t skipID = 0; // a face that is never hit
    Vector dOdx, dOdy, dDdx, dDdy;
    float rayProbability = unlimited; // density relative to the uniform hemisphere; 1e18 for a mirror
    RayLobe lobe = lobeSpecular;
    // Of the last portal on the way: the density of its samples (0: they do not look for lights), and how
    // much of this ray it has let pass. On a shadow ray the share is 0 where no diffuse ray would pass.
    float portalProbability = 0, portalShare = 1;
    float wavelength = 0; // micrometres; 0: none
    double time = 0;      // [0, 1) over the motion interval
    double imageX = 0, imageY = 0;
    LightInterface* rayLight = nullptr; // of a shadow ray
};

// The point that is shaded.
struct HitFields {
    int hitKind = hitNothing;
    int slotIndex = 0;         // 2 * depth + side: index of per-thread caches
    uint32_t serial = 0;       // of the shading point, the key of every cache; 0: nothing evaluated yet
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
    LightChoice lightChoice; // while a light is asked about this point
};

// What the ray runs through, and what it sees where it leaves the scene.
struct MediaFields {
    KeloVolume* volume = nullptr;     // inside the hit surface
    VolumeNode* volumeList = nullptr; // the path is in them, innermost first; a negative count takes one back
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
    Color diffuseFilter; // of a camera hit with channels: its diffuse answer to white

    // photons
    Color power;
    float positionDensity = 0, directionDensity = 0;
    Vector lightDirection;

    // the progressive engine
    const RayLimits* limits = nullptr;    // of the path; null: those of the settings
    const RayQuery* knownHit = nullptr;   // the ray server's answer, until the ray is traced
    RTRayCallback* rayCallback = nullptr; // while this point's rays may wait
};

class KELO_API KeloContext : public ContextFields {
public:
    KeloContext();
    KeloContext(const KeloContext&) = delete;
    KeloContext& operator=(const KeloContext&) = delete;

    virtual void init(KeloThreadData*);
    // Makes this the hit, of a HitKind. Null takes the fields that are there.
    virtual void setRayResult(int hitKind, const IntersectionData* hit);
    virtual void release(); // back to the thread data
    virtual void clear();   // and gives it a serial
    // Sets up, never traces; flags are OR-ed in.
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
    virtual KeloVolume* currentVolume(KeloVolume* exclude); // the innermost other volume of the path
    // The index of refraction outside the object that was hit, next to its surface. None where the ray stays
    // in one medium there: of objects that overlap, the one entered last fills their common part.
    std::optional<float> getOuterIOR(bool leaves);
    virtual float getRelativeIOR(); // of that object to what is outside
    virtual int isFilteringRequired() { return filteredTextures; }
    virtual void flipNormal(); // to shade the other side; called in pairs
    virtual void spawnRay(KeloContext& child, const Color& weight, int rayFlags, const Vector& dir);
    virtual void setEnvironmentOverride(TextureInterface*, int priority,
                                        int mode); // the highest priority stays

    // Not null where all that the material gives goes straight to the pixel. If it weighs its rays, it may
    // make this the rayCallback while it gathers light.
    virtual RTRayCallback* getRayCallback(const MaterialInterface& asker) { return nullptr; }

    // For a sender that reads nothing but the colour, which counts just as the path weight says. Black when
    // an engine takes the ray for later.
    Color traceNowOrLater();
    int canContinue() const; // the ray may go on behind this transparent hit
    void newSerial();        // a new shading point at changed fields
    void copyRayState(const KeloContext& parent);
    bool isInside(const VolumeNode&) const; // of this path's list: not left again since
    void setDir(const Vector& unitDir) { rayDir = traceVector = unitDir; }
    // Indirect diffuse light times the colour. Rather than evalDiffuse: dark surfaces end their paths sooner.
    Color reflectDiffuse(const Color& color);
    // The same for a path that takes one way only: a ray whose light counts with its weight. Null: there is
    // none.
    KeloContext* newDiffuseRay(const Color& color);
    // Whether something is in a light's way to this point. None where only a traced ray can tell: it meets
    // something that lets light pass, or runs through fog.
    std::optional<bool> isBlocked(const LightRay&);
    // Two numbers for each of a few samples, with the number that the sampling service gave for them.
    void drawPairs(uint32_t sequenceID, std::span<std::pair<float, float>>);
    // For a ray that goes on where shadow rays pass too: it meets lights as the ray before it would have.
    void continueRay(const KeloContext& before);
    // False where the settings of indirect light would change the light that diffuse rays find on lights.
    bool diffuseRaysFindLights() const;

    bool isCameraHit() const { return (rayFlags & rayCamera) && depth == 0; }
    bool isShadowRay() const { return rayFlags & rayShadow; }
    bool hasHit() const { return (hitKind & hitKindMask) != hitNothing; }
    bool isUnoriented() const { return (hitKind & hitKindMask) == hitUnoriented; }
    bool isOnDiffusePath() const { return rayType == rayTypeDiffusePath; }
    bool takesOneSample() const { return oneOfMany || isOnDiffusePath(); } // of lights, glossy layers and GI
    bool countsInAllChannels() const { return flags2 & ownAllChannels; }
};

class KELO_API KeloContext2 : public KeloContext {};

// The core's objects of one render thread, on cache lines of their own.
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

// An engine that traces rays later, with many others, and adds to the pixel what they bring. It copies them.
class KELO_API RTRayCallback {
public:
    virtual void addRay(const KeloContext&) = 0;
    // light: what the sender reflects if nothing is in the way.
    virtual void addShadowRay(const KeloContext&, const Color& light) = 0;
    virtual bool takesShadowRays() = 0;
};

} // namespace KUtils
