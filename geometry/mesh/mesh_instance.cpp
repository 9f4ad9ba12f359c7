#include "geometry/mesh/mesh_instance.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

PluginInterface* MeshInstance::newInterface(InterfaceID id) {
    constexpr InterfaceID ownMaterial = 0xBAD7832AA903;
    return id == ownMaterial ? material : WithInterfaces::newInterface(id);
}

// Keeps what an earlier call has prepared for as many samples.
void MeshInstance::prepareShadeData(KeloRenderer* renderer, const TraceTransform* placements,
                                    const double* when, int count) {
    if (count < 1) return;
    const bool blur = renderer->getSequenceData()->motionBlur.on;
    const int wanted = count == 1 && blur && isMeshMoving(*renderer->getFrameData()) ? 2 : count;
    if (!shadeData.empty() && getSampleCount() == wanted) return;
    if (!shadeData.empty()) clear(renderer);
    BaseMeshInstance::compile(renderer, placements, when, count);
    if (!getMesh(0)) return;
    moving = getSampleCount() > 1 && blur;
    for (int k = 0; k < (moving ? getSampleCount() - 1 : 1); k++)
        shadeData.push_back(std::make_unique<BaseMeshShadeData>(*this, Segment{k, moving}));
}

void MeshInstance::compile(KeloRenderer* renderer, const TraceTransform* placements, const double* when,
                           int count) {
    prepareShadeData(renderer, placements, when, count);
    generators.clear();
    // A source that moves needs two samples; with one there is nothing to show.
    auto* source = queryInterface<GeomMeshInterface>(owner);
    const bool blur = renderer->getSequenceData()->motionBlur.on;
    if (blur && getSampleCount() == 1 && source && source->hasVelocities()) return;
    for (int k = 0; k < int(shadeData.size()); k++) {
        if (moving)
            generators.push_back(
                std::make_unique<MovingMeshGeomGen>(*this, *shadeData[size_t(k)], Segment{k, true}));
        else
            generators.push_back(
                std::make_unique<StaticMeshGeomGen>(*this, *shadeData[size_t(k)], Segment()));
        generators.back()->registerGeometry(renderer);
    }
}

void MeshInstance::clear(KeloRenderer* renderer) {
    sampler = nullptr;
    generators.clear();
    shadeData.clear();
    BaseMeshInstance::clear(renderer);
}

void MeshInstance::setInstanceInfo(MaterialInterface* newMaterial, BSDFInterface* newBSDF, int newRenderID,
                                   VolumetricInterface* newVolumetric, Table<LightInterface*>* newLights,
                                   int newObjectID) {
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
    return shadeData[partAt((time - times.front()) / (times.back() - times.front()))].get();
}
KeloShadeInstance* MeshInstance::getShadeInstance(KeloContext& ctx) {
    return generators.empty() ? nullptr : generators[partAt(ctx.time)]->getHitShadeInstance();
}

int64_t MeshInstance::initGeometrySampler(float density) {
    sampler = std::make_unique<NormalMeshUtils>(*this, density);
    return sampler->getSampleCount();
}
void MeshInstance::sampleGeometry(int face, int, const float weights[3], GeometrySampleInterface* out) {
    if (face >= 0 && face < getFaceCount())
        NormalMeshUtils::fillSample(*this, face, weights, static_cast<NormalMeshGeometrySample&>(*out));
}

int MeshInstance::getFaceID(KeloContext& ctx) {
    MeshGeomGen* generator = getStaticGenerator();
    return generator ? generator->getFirstFaceID() + ctx.faceIndex : 0;
}

int MeshInstance::invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) {
    MeshGeomGen* generator = getStaticGenerator();
    if (!generator || !BaseMeshInstance::invertMapping(uvw, channel, out, radius)) return out.clearHead(), 0;
    out.shadeable = generator->getHitShadeable();
    out.shadeInstance = generator->getHitShadeInstance();
    out.shadeData = generator->getHitShadeData();
    out.volume = volume;
    out.hitFaceId = uint64_t(generator->getFirstFaceID() + out.faceIndex);
    return 1;
}

} // namespace KUtils
