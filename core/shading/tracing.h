#pragma once

// Helpers around one ray, shared by the files of core/shading.

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <functional>

namespace KUtils {

// The data of the current render. Null in contexts that no renderer made.
inline const KeloSequenceData* sequenceOf(const KeloContext& ctx) {
    return ctx.renderer ? ctx.renderer->getSequenceData() : nullptr;
}

// Whether the camera sees the point directly or in mirrors, and not by diffuse rays.
inline bool isBeforeGI(const KeloContext& ctx) { return ctx.giDepth == 0 && !ctx.isOnDiffusePath(); }

// Whether the GI settings change the colours of the point's indirect light, which needs the sum of its rays.
inline bool isIndirectLightGraded(const KeloContext& ctx) {
    const auto& gi = sequenceOf(ctx)->gi;
    return ctx.giDepth == 0 && (gi.saturation != 1 || gi.contrast != 1);
}

// What the surface reflects of lights with storeWithIrradianceMap, where they count as indirect light.
Color reflectStoredLight(KeloContext&, BRDFSampler&);

// Visits the lights without bounds that shine on the hit object.
void forEachUnboundedLight(KeloContext&, const std::function<void(LightInterface&)>&);

// The chance with which a path goes on behind a diffuse or glossy bounce, where its next ray has this
// pathWeight.
float getSurvival(const Color& pathWeight);

// Finds what the ray meets, and makes it the context's hit. Returns false, and leaves the hit as it was, if
// that is nothing. Shadow rays pass what casts no shadow by the linker, which may be null.
bool findNextHit(KeloContext&, LightLinkerInterface*);
void passHit(KeloContext&); // finds what the ray meets behind its hit

// Whether this is a light's shadow ray that only asks how much is blocked. A portal's shadow ray also brings
// the light from behind the portal, so it is not plain.
bool isPlainShadowRay(KeloContext&);
// For these: whether something that no light passes is in the way. No answer where the ray has met something
// else, which is now the context's hit.
std::optional<bool> findBlocker(KeloContext&);

// The next number in [0, 1), for a choice that stands alone.
float drawChance(KeloContext&);

void releaseHit(KeloContext&);     // gives back heldResource
void releaseResults(KeloContext&); // gives back the fragments of result and volumeResult

} // namespace KUtils
