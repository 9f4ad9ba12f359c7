/*
 * Connects one placement of a mesh file with the ray server, shading and sampling. compile
 * registers a single primitive, still or moving, and makes a shade instance for each motion
 * segment; clear undoes this. Hits are answered from those objects, and HitVoxel finds the voxel
 * behind a shaded point.
 */
#include "geometry/meshplugins/mesh_file/proxy_instance.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

void MeshFileInstance::compile(KeloRenderer* renderer, const TraceTransform* placements, const double* when,
                               int count) {
    clear(renderer);
    if (count < 1) return;
    ProxyInstance::compile(renderer, placements, when, count);
    id = uint32_t(renderID);
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    RayServerInterface2& server = *sequence.rayServer;
    const bool moves = sequence.motionBlur.on && getSampleCount() > 1;
    // Segments lie between neighbouring samples: 3 samples make 2 segments. A still instance gets
    // a single one.
    for (int k = 0; k < (moves ? getSampleCount() - 1 : 1); k++)
        shadeInstances.push_back(std::make_unique<MeshFileShadeInstance>(*this, Segment{k, moves}));

    const KeloFrameData& frame = *renderer->getFrameData();
    const auto interval = float(frame.frameEnd - frame.frameStart);
    // The share of a velocity that is covered during the interval: 2 frames per unit over an
    // interval of 0.25 give 0.5. It is negative when the file plays backwards, and never exceeds
    // one frame either way.
    const float velocityScale = std::clamp(proxy.playbackSpeed * interval, -1.0f, 1.0f);
    const VoxelSource source{*proxy.file, *this, sequence.threadManager, velocityScale};
    if (moves) {
        moving = std::make_unique<MovingMeshInterfacePrimitive>(source);
        server.addMovingPrimitive(moving.get(), this, server.newRayID());
    } else {
        still = std::make_unique<StaticMeshInterfacePrimitive>(source);
        server.addStaticPrimitive(still.get(), this, server.newRayID());
    }
}

void MeshFileInstance::clear(KeloRenderer* renderer) {
    // The sampler refers to the primitive, so it goes first.
    sampler = nullptr;
    still = nullptr;
    moving = nullptr;
    shadeInstances.clear();
    shadeData.forgetAttributes();
    ProxyInstance::clear(renderer);
}

MeshFileShadeInstance* MeshFileInstance::getShadeInstanceAt(double time) {
    // Without a moving primitive there is just the shade instance at 0, whatever the time. Before
    // compile and after clear the result is null.
    return shadeInstances.empty() ? nullptr : shadeInstances[moving ? size_t(getSegment(time)) : 0].get();
}

GenericPrimitive* MeshFileInstance::getPrimitive() {
    return moving ? static_cast<GenericPrimitive*>(moving.get()) : still.get();
}

int64_t MeshFileInstance::initGeometrySampler(float density) {
    sampler = getPrimitive() ? std::make_unique<ProxyMeshUtils>(*this, *getPrimitive(), density) : nullptr;
    return 0; // counts are known voxel by voxel
}

void MeshFileInstance::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    hit.shadeable = &shadeData;
    hit.shadeData = &shadeData;
    hit.shadeInstance = getShadeInstanceAt(ray.time);
    hit.volume = volume;
}

// The context of a ray's hit holds the voxel's primitive, which holds the voxel. Then HitVoxel need not hold
// the voxel itself.
MeshFileInstance::HitVoxel::HitVoxel(const MeshFileInstance& instance, const KeloContext& ctx) {
    voxel = instance.moving  ? instance.moving->getVoxelOf(ctx.heldResource)
            : instance.still ? instance.still->getVoxelOf(ctx.heldResource)
                             : nullptr;
    // The voxel that the context holds serves only if it is the one that was hit; otherwise it is
    // fetched from the file and held here.
    if (voxel && voxel->index == ctx.voxelIndex) return;
    static const MeshVoxel nothing;
    held.emplace(*instance.proxy.file, ctx.voxelIndex);
    // If the file cannot supply the voxel, an empty one stands in, so that operator-> never
    // returns null.
    voxel = *held ? held->get() : &nothing;
}

} // namespace KUtils
