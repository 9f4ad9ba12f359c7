// The glass or water that a camera stands in. Its rays begin inside, and don't meet where it begins.

#include "core/render/cameras.h"
#include "core/renderer_state.h"
#include "core/shading/tracing.h"

#include <kelo/bsdf.h>
#include <kelo/tracing.h>
#include <kelo/volume.h>

#include <algorithm>
#include <map>

namespace KUtils {

namespace {

KeloVolume* findVolume(KeloContext& hit) {
    if (hit.volume) return hit.volume;
    auto* surface = queryInterface<BSDFInterface>(hit.shadeData);
    BSDFSampler* sampler = surface ? surface->newBSDF(hit, 0) : nullptr;
    if (!sampler) return nullptr;
    KeloVolume* volume = sampler->getVolume(hit);
    surface->deleteBSDF(hit, sampler);
    return volume;
}

// The volumes that the ray leaves before it has entered them, the nearest first. Where the faces of an object
// have several materials, a ray may also have entered it by a face of another volume.
std::vector<VolumeNode> findLeft(KeloContext& ray) {
    constexpr int mostHits = 1000;
    std::vector<KeloVolume*> met;
    std::vector<VolumeNode> left;
    std::map<const KeloShadeData*, int> exits; // less the entries
    ray.renderer->findIntersection(ray);
    for (int i = 0; i < mostHits && ray.hasHit(); i++) {
        if (KeloVolume* const volume = findVolume(ray)) {
            exits[ray.shadeData] += ray.backSide ? 1 : -1;
            if (!std::ranges::count(met, volume)) {
                met.push_back(volume);
                if (ray.backSide) left.push_back({volume, nullptr, 1, ray.shadeData});
            }
        }
        passHit(ray);
    }
    std::erase_if(left, [&](const VolumeNode& node) { return exits[node.object] <= 0; });
    return left;
}

bool areOfOneBody(const VolumeNode& a, const VolumeNode& b) {
    return a.volume == b.volume || a.object == b.object;
}

// A body surrounds the camera on all sides. A single pane does not, though its back may be seen. Where a
// clipping plane cuts off what is near, the body must also reach beyond it in all corners of the picture.
constexpr int sides = 6, corners = 4;

void aimAtSide(KeloContext& ray, int side) {
    Vector along(0.11f, 0.17f, 0.23f); // not along walls
    along[side / 2] = side % 2 ? 1 : -1;
    const TracePoint& camera = ray.renderer->getFrameData()->camToWorld.offs;
    ray.setRay(0, 0, {camera, normalize0(along)}, spawnCamera, 0, 0, unlimited, nullptr, Color::white());
}

void aimAtCorner(KeloContext& ray, int corner) {
    const KeloFrameData& frame = *ray.renderer->getFrameData();
    const double x = corner % 2 ? frame.bmp_width : 0, y = corner / 2 ? frame.bmp_height : 0;
    setCameraRay(ray, *ray.renderer, {x, y});
    ray.maxt = unlimited;
}

} // namespace

void findCameraVolumes(KeloRenderer& renderer) {
    const KeloFrameData& frame = *renderer.getFrameData();
    std::vector<VolumeNode>& nodes = renderer.getState()->cameraVolumes;
    nodes.clear();
    if (frame.infiniteProj) return; // its rays begin far behind the camera

    const bool isClipped = frame.clippingPlanes && !looksAround(renderer.getSequenceData()->camera.type);
    std::vector<VolumeNode> around;
    for (int i = 0; i < (isClipped ? sides + corners : sides); i++) {
        KeloContext* ray = renderer.getThreadData(0)->newContext();
        i < sides ? aimAtSide(*ray, i) : aimAtCorner(*ray, i - sides);
        const std::vector<VolumeNode> left = findLeft(*ray);
        ray->release();
        if (i == 0) around = left;
        std::erase_if(around, [&](const VolumeNode& node) {
            return std::ranges::none_of(left,
                                        [&](const VolumeNode& other) { return areOfOneBody(node, other); });
        });
        if (around.empty()) return;
    }
    nodes = around;
    for (size_t i = 1; i < nodes.size(); i++) nodes[i - 1].next = &nodes[i];
}

} // namespace KUtils
