/*
 * Turns a mesh instance into geometry that rays can hit, and answers shading, sampling and face
 * queries about it. Preparation comes first: it compiles the base class and makes the shade data,
 * one object for each motion segment. Geometry then takes one of two routes: compile makes
 * generators and registers them, or a build call puts on-demand meshes into a collector, where
 * they stay until the matching release call. Both routes fill the same generators list, so a build
 * call refuses when that list is not empty. Shade queries pick their entry of shadeData or
 * generators by time.
 */
#include "geometry/mesh/mesh_instance.h"

#include "geometry/mesh/dynamic_meshes.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

PluginInterface* MeshInstance::newInterface(InterfaceID id) {
    return id == ownMaterial ? material : WithInterfaces::newInterface(id);
}

// Does nothing when an earlier call has prepared the same number of samples.
void MeshInstance::prepareShadeData(KeloRenderer* renderer, const TraceTransform* placements,
                                    const double* when, int count) {
    if (count < 1) return;
    const bool blur = renderer->getSequenceData()->motionBlur.on;
    // Under motion blur a count of 1 for a moving mesh is matched against two samples, so a
    // repeated call with 1 can recognise an instance that already holds two. Other counts are
    // compared as they are.
    const int wanted = count == 1 && blur && isMeshMoving(*renderer->getFrameData()) ? 2 : count;
    if (!shadeData.empty() && getSampleCount() == wanted) return;
    if (!shadeData.empty()) clear(renderer);
    BaseMeshInstance::compile(renderer, placements, when, count);
    // Without a mesh shadeData stays empty: hasSomethingToShow then answers false, and the next
    // call tries again from the start.
    if (!getMesh(0)) return;
    moving = isInMotion(*renderer);
    // Segments lie between neighbouring samples: three samples in motion give segments 0 and 1,
    // while three samples of an instance at rest give the single segment 0.
    for (int k = 0; k < (moving ? getSampleCount() - 1 : 1); k++)
        shadeData.push_back(std::make_unique<BaseMeshShadeData>(*this, Segment{k, moving}));
}

// A mesh with velocities needs two samples under motion blur.
bool MeshInstance::hasSomethingToShow(KeloRenderer* renderer) const {
    const bool blur = renderer->getSequenceData()->motionBlur.on;
    return !shadeData.empty() && !(blur && getSampleCount() == 1 && source && source->hasVelocities());
}

std::unique_ptr<MeshGenerator> MeshInstance::makeGenerator(KeloRenderer* renderer, int part) {
    BaseMeshShadeData& data = *shadeData[size_t(part)];
    // Environment geometry goes into a ray server that takes triangles only, and waits for those of all its
    // meshes. And no ray finds the way into the space of a flattened object.
    const bool flattened =
        std::ranges::any_of(transforms, [](const TraceTransform& t) { return isFlattened(t.m); });
    // One flattened transform among all samples is enough to fall back to triangles. The test of
    // source also guards the dereference in the moving case below.
    const bool onDemand =
        source && source->isDynamicGeometry() && !source->isEnvironmentGeometry() && !flattened;
    if (onDemand && moving) return std::make_unique<MovingDMesh>(renderer, *this, *source, part, data);
    if (onDemand) return std::make_unique<StaticDMesh>(renderer, *this, data);
    if (moving) return std::make_unique<MovingMeshGeomGen>(*this, data, Segment{part, true});
    return std::make_unique<StaticMeshGeomGen>(*this, data, Segment());
}

void MeshInstance::compile(KeloRenderer* renderer, const TraceTransform* placements, const double* when,
                           int count) {
    prepareShadeData(renderer, placements, when, count);
    // Preparation may have returned early and left the generators of the last compile in place;
    // without this line the new ones would be added behind them and the index would no longer
    // match the segment.
    generators.clear();
    if (!hasSomethingToShow(renderer)) return;
    for (int part = 0; part < int(shadeData.size()); part++)
        generators.emplace_back(makeGenerator(renderer, part))->registerGeometry(renderer);
}

// Needs prepared shade data and an instance at rest. Returns what addToCollector reports, or 0
// when nothing was built, which includes a second call without a release in between.
int MeshInstance::buildStaticDynamicMesh(KeloRenderer* renderer, int thread,
                                         DynamicRaycaster<StaticBox>* collector, GeometryGenerator*,
                                         GeometryGenerator* inside) {
    if (moving || !generators.empty() || !hasSomethingToShow(renderer)) return 0;
    auto mesh = std::make_unique<StaticDMesh>(renderer, *this, *shadeData[0]);
    const int added = mesh->addToCollector(thread, *collector, inside, collector->newRayID());
    generators.push_back(std::move(mesh));
    inCollector = true;
    return added;
}

int MeshInstance::buildMovingDynamicMeshes(KeloRenderer* renderer, int thread,
                                           DynamicRaycaster<MovingBox>* collector, GeometryGenerator* inside,
                                           GeometryGenerator*) {
    // MovingDMesh takes the source by reference, so a null source has to be refused here; the
    // static variant does without it.
    if (!moving || !source || !generators.empty() || !hasSomethingToShow(renderer)) return 0;
    // The IDs are reserved as one block, so that segment k gets firstID + k: three segments with a
    // first ID of 8 use 8, 9 and 10.
    const int segments = int(shadeData.size()), firstID = collector->newRayIDs(segments);
    for (int k = 0; k < segments; k++) {
        auto mesh = std::make_unique<MovingDMesh>(renderer, *this, *source, k, *shadeData[size_t(k)]);
        mesh->addToCollector(thread, *collector, inside, firstID + k);
        generators.push_back(std::move(mesh));
    }
    inCollector = true;
    return 1;
}

void MeshInstance::releaseStaticDynamicMesh(KeloRenderer*, int thread,
                                            DynamicRaycaster<StaticBox>* collector) {
    // The test of moving comes first, so a call meant for the other kind leaves the flag alone.
    // The exchange lowers the flag, which makes a second release do nothing. The cast below relies
    // on the flag being raised only after a StaticDMesh was stored.
    if (moving || !std::exchange(inCollector, false)) return;
    static_cast<StaticDMesh&>(*generators[0]).removeFromCollector(thread, *collector);
    generators.clear();
}

void MeshInstance::releaseMovingDynamicMeshes(KeloRenderer*, int thread,
                                              DynamicRaycaster<MovingBox>* collector) {
    if (!moving || !std::exchange(inCollector, false)) return;
    for (auto& mesh : generators) static_cast<MovingDMesh&>(*mesh).removeFromCollector(thread, *collector);
    generators.clear();
}

// The generators were given references to the shade data, so they go before it, and the base
// class, on whose meshes everything rests, comes last. With inCollector lowered, a release call
// that follows returns at once instead of reaching into the empty list.
void MeshInstance::clear(KeloRenderer* renderer) {
    sampler = nullptr;
    generators.clear();
    inCollector = false;
    shadeData.clear();
    BaseMeshInstance::clear(renderer);
}

void MeshInstance::setInstanceInfo(MaterialInterface* newMaterial, BSDFInterface* newBSDF, int newRenderID,
                                   VolumetricInterface* newVolumetric, Table<LightInterface*>* newLights,
                                   int newObjectID) {
    // Read before the base class takes the new values, because the generators are told both the
    // old and the new material.
    MaterialInterface* before = material;
    BaseMeshInstance::setInstanceInfo(newMaterial, newBSDF, newRenderID, newVolumetric, newLights,
                                      newObjectID);
    for (auto& generator : generators) generator->changeMaterial(before, newMaterial);
}

KeloShadeData* MeshInstance::getShadeData(KeloContext& ctx) {
    return shadeData.empty() ? nullptr : shadeData[partAt(ctx.time)].get();
}
KeloShadeData* MeshInstance::getShadeData(double time) {
    if (shadeData.empty()) return nullptr;
    // Turns an absolute time into a fraction of the sampled span: 11 between 10 and 12 gives 0.5.
    // With a single sample the division has no meaningful result, but partAt ignores the fraction
    // when nothing moves.
    return shadeData[partAt((time - times.front()) / (times.back() - times.front()))].get();
}
KeloShadeInstance* MeshInstance::getShadeInstance(KeloContext& ctx) {
    return generators.empty() ? nullptr : generators[partAt(ctx.time)]->getHitShadeInstance();
}

int64_t MeshInstance::initGeometrySampler(float density) {
    sampler = std::make_unique<NormalMeshUtils>(*this, density);
    return sampler->getSampleCount();
}
// The sample must come from newGeometrySample, as the cast is unchecked. A face out of range
// leaves it untouched.
void MeshInstance::sampleGeometry(int face, int, const float weights[3], GeometrySampleInterface* out) {
    if (face >= 0 && face < getFaceCount())
        NormalMeshUtils::fillSample(*this, face, weights, static_cast<NormalMeshGeometrySample&>(*out));
}

int MeshInstance::getFaceID(KeloContext& ctx) {
    MeshGenerator* generator = getStaticGenerator();
    return generator ? generator->getFaceID(ctx.faceIndex) : 0;
}

int MeshInstance::invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) {
    MeshGenerator* generator = getStaticGenerator();
    // A moving instance has no static generator and so fails before the base class is asked. Each
    // failure clears the head of the record and returns 0.
    if (!generator || !BaseMeshInstance::invertMapping(uvw, channel, out, radius)) {
        out.clearHead();
        return 0;
    }
    generator->fillHitRecord(out);
    out.hitFaceId = uint64_t(generator->getFaceID(out.faceIndex));
    return 1;
}

} // namespace KUtils
