// The ray as materials and lights handle it: set-up, hit, children, volumes of the path.

#include "core/render/sample_sequence.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>

namespace KUtils {

namespace {

// The ray flags that a child takes over from its parent: all but these four.
constexpr uint32_t inheritedFlags = ~(rayNoEnvironmentFog | rayEnvironment | rayFreshWeight | rayBackColour);
constexpr uint32_t specularFlags = rayReflection | rayRefraction;

const ContextFields freshFields = [] {
    ContextFields fields;
    fields.result.setTransparent();
    fields.volumeResult.setTransparent();
    return fields;
}();

// Contexts that no renderer made have no threadData. They take children and serials from this pool.
[[gnu::cold, gnu::noinline]] KeloThreadData& getSparePool() {
    static thread_local KeloThreadData spare(nullptr, 0);
    return spare;
}
KeloThreadData& poolOf(const KeloContext& ctx) { return ctx.threadData ? *ctx.threadData : getSparePool(); }

Vector unitDirection(const Vector& v) {
    float size = v.length();
    return size < 1e-12f ? Vector() : v / size;
}

// As normalize0, in single precision where that is enough.
inline Vector unitNormal(const Vector& v) {
    const float size2 = dot(v, v);
    return size2 > 1e-30f && size2 < 1e30f ? v / std::sqrt(size2) : normalize0(v);
}

// Sets dPdx and dPdy: how far the hit point moves from one image pixel to the next, within the surface's
// tangent plane.
void setFootprint(KeloContext& ctx, double distance) {
    const Vector& along = ctx.rayDir;
    Vector height; // dot(p, height) tells how far p is from the plane, along the ray
    if (ctx.hitKind == hitSurface) {
        const float cosine = dot(along, ctx.geomNormal);
        height = ctx.geomNormal / (std::abs(cosine) < 0.0001f ? std::copysign(0.0001f, cosine) : cosine);
    }
    const auto meet = [&](const Vector& origin, const Vector& direction) {
        const Vector p = origin + direction * float(distance);
        return p - along * dot(p, height);
    };
    ctx.dPdx = meet(ctx.dOdx, ctx.dDdx);
    ctx.dPdy = meet(ctx.dOdy, ctx.dDdy);
}

} // namespace

void releaseResults(KeloContext& ctx) {
    if (ctx.result.fragment) ctx.result.clear();
    if (ctx.volumeResult.fragment) ctx.volumeResult.clear();
}

void releaseHit(KeloContext& ctx) {
    if (!ctx.heldResource) return;
    const KeloSequenceData* sequence = sequenceOf(ctx);
    if (sequence && sequence->resourceManager)
        sequence->resourceManager->releaseResource(ctx.threadIndex, ctx.heldResource);
    ctx.heldResource = nullptr;
}

KeloContext::KeloContext() : ContextFields(freshFields) {}

void KeloContext::init(KeloThreadData* data) {
    releaseHit(*this);
    releaseResults(*this);
    static_cast<ContextFields&>(*this) = freshFields;
    threadData = data;
    if (!data) return;
    renderer = data->renderer;
    threadIndex = data->threadIndex;
}

void KeloContext::clear() {
    KeloContext::init(threadData);
    newSerial();
}

void KeloContext::release() {
    releaseHit(*this);
    releaseResults(*this);
    if (threadData) threadData->releaseContext(this);
}

void KeloContext::newSerial() { serial = poolOf(*this).newSerial(); }

void KeloContext::setRay(double x, double y, const ContextRay& ray, int flags, double when, double from,
                         double to, const RayDerivs* derivs, const Color& contribution) {
    imageX = x;
    imageY = y;
    rayFlags |= uint32_t(flags);
    flags2 = uint32_t(flags) & (ownAllChannels | ownReflection | ownDiffuse);
    time = when;
    rayOrigin = spawnOrigin = hitPoint = refPoint = ray.origin;
    traceVector = ray.dir;
    rayDir = unitDirection(ray.dir);
    normal = surfaceNormal = geomNormal = -rayDir;
    mint = from;
    maxt = to;
    RayDerivs change = derivs ? *derivs : RayDerivs();
    dOdx = change.dOdx;
    dOdy = change.dOdy;
    dDdx = change.dDdx;
    dDdy = change.dDdy;
    weight = pathWeight = contribution;
    rayProbability = unlimited;
}

void KeloContext::setRayResult(int kind, const IntersectionData* hit) {
    releaseHit(*this);
    newSerial();
    hitKind = kind;
    surfaceProperties = nullptr;
    surfaceFlags = 0;
    toonTag = 0;
    normalFlipped = 0;
    result.setTransparent();

    if (!hasHit()) {
        hitDistance = maxt;
        hitPoint = refPoint = rayOrigin + TracePoint(traceVector) * maxt;
        normal = surfaceNormal = geomNormal = -rayDir;
        volume = nullptr;
        shadeable = nullptr;
        shadeData = nullptr;
        shadeInstance = nullptr;
        hitPrimitive = nullptr;
        hitID = 0;
        objectKey = 0;
    } else if (hit) {
        hitDistance = hit->hitDistance;
        hitPoint = TracePoint(hit->point);
        refPoint = TracePoint(hit->point);
        surfaceNormal = Vector(hit->smoothNormal);
        geomNormal = Vector(hit->geomNormal);
        faceIndex = hit->faceIndex;
        voxelIndex = hit->voxelIndex;
        for (int i = 0; i < 3; i++) bary[i] = hit->bary[i];
        surfaceS = bary[1];
        surfaceT = bary[2];
        edge1 = Vector(hit->e1);
        edge2 = Vector(hit->e2);
        hitPrimitive = hit->primitive;
        hitID = hit->hitFaceId;
        shadeable = hit->shadeable;
        shadeData = hit->shadeData;
        shadeInstance = hit->shadeInstance;
        surfaceProperties = hit->surfaceProperties;
        volume = hit->volume;
        heldResource = hit->heldResource;
        auto* data = queryInterface<DefaultKeloShadeData>(shadeData);
        objectKey = data ? data->getRenderID() : 0;
    }
    if (hasHit()) {
        geomNormal = unitNormal(geomNormal);
        normal = surfaceNormal = unitNormal(surfaceNormal);
    }
    backSide = hasHit() && dot(rayDir, geomNormal) > 0;
    slotIndex = 2 * depth + (isUnoriented() ? 0 : backSide);
    const double distance = hitDistance * dot(traceVector, rayDir);
    setFootprint(*this, distance);
    camDistance = (parent ? parent->camDistance : 0) + distance;

    if (const KeloSequenceData* sequence = sequenceOf(*this)) {
        const auto& options = sequence->options;
        filteredTextures = options.mtl_filterMaps && (!depth || options.mtl_filterMapsForSecondaryRays);
    }
}

KeloContext* KeloContext::newSameContext() {
    KeloThreadData& pool = poolOf(*this);
    KeloContext* copy = pool.newContext();
    static_cast<ContextFields&>(*copy) = *this;
    copy->threadData = &pool;
    copy->heldResource = nullptr;
    copy->rayCallback = nullptr;
    copy->result.fragment = copy->volumeResult.fragment = nullptr;
    copy->result.fragmentManager = copy->volumeResult.fragmentManager = nullptr;
    if (volumeList == &ownVolumeNode) copy->volumeList = &copy->ownVolumeNode;
    copy->sampleSeed = samples::derive(~sampleSeed, sampleDimension++);
    copy->newSerial();
    return copy;
}

KeloContext* KeloContext::newSpawnContext(const Color& share, int flags, const Vector& dir) {
    KeloContext* child = poolOf(*this).newContext();
    spawnRay(*child, share, flags, dir);
    return child;
}

void KeloContext::spawnRay(KeloContext& child, const Color& share, int flags, const Vector& dir) {
    child.renderer = renderer;
    child.threadIndex = threadIndex;
    child.parent = this;
    // A diffuse ray does not inherit its parent's reflection and refraction flags: what it meets is no mirror
    // image, even where the point that sends it is seen in a mirror.
    const bool diffuse = (flags & (rayGI | rayShadow | specularFlags)) == rayGI;
    child.rayFlags = uint32_t(flags) | (rayFlags & inheritedFlags) | rayTraced;
    if (diffuse) child.rayFlags &= ~specularFlags;
    // What a mirror behind glass shows is a reflection.
    if (flags & rayReflection) child.rayFlags &= ~uint32_t(rayRefraction);
    child.flags2 = uint32_t(flags) & (ownReflection | ownDiffuse);
    child.lobe = !diffuse ? lobeSpecular : diffuseRaysFindLights() ? lobeDiffuse : lobeIndirect;
    child.depth = depth + 1;
    child.giDepth = giDepth + ((flags & rayGI) != 0);
    child.sssDepth = sssDepth + ((flags & rayBackColour) != 0);
    child.slotIndex = 2 * child.depth;
    child.rayType = rayType;
    child.oneOfMany = oneOfMany;
    child.limits = limits;
    child.time = time;
    child.wavelength = wavelength;
    child.imageX = imageX;
    child.imageY = imageY;
    child.camDistance = camDistance;
    child.environmentTex = environmentTex;
    child.environmentPriority = environmentPriority;

    child.weight = share;
    child.pathWeight = flags & rayFreshWeight ? Color::white() : pathWeight * share;

    const KeloSequenceData* sequence = sequenceOf(*this);
    float bias = sequence ? sequence->options.ray_bias : 0;
    child.spawnOrigin = hitPoint + dir * bias;
    child.rayOrigin = child.hitPoint = child.refPoint = child.spawnOrigin;
    child.setDir(dir);
    child.normal = child.surfaceNormal = child.geomNormal = -dir;
    child.skipID = hitID;

    child.sampleIndex = sampleIndex;
    child.sampleSeed = samples::derive(~sampleSeed, sampleDimension++);
    child.sampleDimension = samples::firstShading;

    child.volumeList = volumeList;
    bool through = dot(dir, geomNormal) * dot(rayDir, geomNormal) > 0;
    if (!volume || !through) return;
    const bool leaves = backSide != normalFlipped;
    child.enterLeaveVolume(leaves ? getLeftVolume() : volume, leaves ? -1 : 1, 1);
    child.ownVolumeNode.object = shadeData;
}

void KeloContext::copyRayState(const KeloContext& from) {
    rayOrigin = spawnOrigin;
    skipID = from.hitID;
    mint = 0;
}

void KeloContext::continueRay(const KeloContext& before) {
    flags2 |= ownContinued;
    rayProbability = before.rayProbability;
    lobe = before.lobe;
    portalProbability = before.portalProbability;
    portalShare = before.portalShare;
}

Color KeloContext::traceCurrentRay() { return renderer ? renderer->traceRay(*this) : Color(); }

Color KeloContext::traceRay(const TracePoint& origin, const Vector& dir, double from, double to,
                            uint64_t skip) {
    rayOrigin = origin;
    traceVector = dir;
    rayDir = unitDirection(dir);
    mint = from;
    maxt = to;
    if (skip) skipID = skip;
    return traceCurrentRay();
}

Color KeloContext::traceRay(const TracePoint& from, const TracePoint& to, uint64_t skip) {
    return KeloContext::traceRay(from, Vector(to - from), 0, 1, skip);
}

Color KeloContext::traceUnitRay(const TracePoint& origin, const Vector& dir, double from, double to,
                                uint64_t skip) {
    rayOrigin = origin;
    setDir(dir);
    mint = from;
    maxt = to;
    if (skip) skipID = skip;
    return traceCurrentRay();
}

Color KeloContext::traceDir(const Vector& dir, double from, double to, uint64_t skip) {
    return KeloContext::traceRay(spawnOrigin, dir, from, to, skip);
}

Color KeloContext::traceDir(const Vector& dir, double to) {
    return KeloContext::traceRay(spawnOrigin, dir, 0, to, 0);
}

Color KeloContext::traceUnitDir(const Vector& dir, double from, double to, uint64_t skip) {
    return KeloContext::traceUnitRay(spawnOrigin, dir, from, to, skip);
}

int KeloContext::canContinue() const {
    const KeloSequenceData* sequence = sequenceOf(*this);
    return sequence && transpDepth < sequence->options.mtl_transpMaxLevels;
}

void KeloContext::flipNormal() {
    normal = -normal;
    surfaceNormal = -surfaceNormal;
    geomNormal = -geomNormal;
    backSide = !backSide;
    normalFlipped = !normalFlipped;
}

void KeloContext::setEnvironmentOverride(TextureInterface* texture, int priority, int) {
    if (priority == INT32_MIN || priority < environmentPriority) return;
    environmentTex = texture;
    environmentPriority = priority;
}

// A pane may be frosted on one side, and the inner faces of a bulb may have another material than the outer
// ones: a ray then leaves by a face in whose volume it has never been. It leaves what it has entered through
// the same object or, where the inner faces are an object of their own, what bends light as they do. That
// need not be the innermost volume: where water fills a glass, rays enter it before they leave the glass. Fog
// that does not bend light has no such walls: it goes on behind a single pane.
KeloVolume* KeloContext::getLeftVolume() {
    KeloVolume *innermost = nullptr, *alike = nullptr, *ofObject = nullptr;
    for (const VolumeNode* node = volume ? volumeList : nullptr; node; node = node->next) {
        if (!isInside(*node)) continue;
        if (node->volume == volume) return volume;
        if (!ofObject && node->object == shadeData) ofObject = node->volume;
        const float ior = node->volume->getIOR(*this);
        if (ior == 1) continue;
        if (!innermost) innermost = node->volume;
        if (!alike && ior == volume->getIOR(*this)) alike = node->volume;
    }
    return ofObject ? ofObject : alike ? alike : innermost;
}

// volumeList is shared with the parent rays, so a ray only ever puts its ownVolumeNode in front. A volume
// that it enters has count 1 there. One that it leaves has count -1, which cancels the next entry of that
// volume in the list.
void KeloContext::enterLeaveVolume(KeloVolume* medium, int step, int flag) {
    if (!medium) return;
    bool innermost = volumeList && volumeList->volume == medium && volumeList->count > 0;
    if (!flag) {
        if (!innermost) return;
        ownVolumeNode = *volumeList;
        ownVolumeNode.count += step;
        volumeList = &ownVolumeNode;
    } else if (step < 1 && innermost) {
        volumeList = volumeList->next;
    } else if (step >= 1 || currentVolume(nullptr)) {
        ownVolumeNode = {medium, volumeList == &ownVolumeNode ? ownVolumeNode.next : volumeList,
                         step < 1 ? -1 : 1};
        volumeList = &ownVolumeNode;
    }
}

KeloVolume* KeloContext::currentVolume(KeloVolume* exclude) {
    for (VolumeNode* node = volumeList; node; node = node->next)
        if (node->volume != exclude && isInside(*node)) return node->volume;
    return nullptr;
}

// Whether the ray is still in the volume of this node: no node in front of it cancels the entry.
bool KeloContext::isInside(const VolumeNode& entry) const {
    if (entry.count <= 0) return false;
    int exits = 0;
    for (const VolumeNode* node = volumeList; node && node != &entry; node = node->next)
        if (node->volume == entry.volume) exits = std::max(0, exits + (node->count > 0 ? -1 : 1));
    return !exits;
}

std::optional<float> KeloContext::getOuterIOR(bool leaves) {
    KeloVolume* innermost[2] = {};
    int count = 0;
    for (VolumeNode* node = volumeList; node && count < 2; node = node->next)
        if (isInside(*node)) innermost[count++] = node->volume;

    if (leaves && innermost[0] && innermost[0] != getLeftVolume()) return {};
    KeloVolume* outside = innermost[leaves];
    if (outside && outside == volume) return {};
    return outside ? outside->getIOR(*this) : 1;
}

float KeloContext::getRelativeIOR() {
    const std::optional<float> outer = getOuterIOR(backSide != normalFlipped);
    return outer ? (volume ? volume->getIOR(*this) : 1) / *outer : 1;
}

} // namespace KUtils
