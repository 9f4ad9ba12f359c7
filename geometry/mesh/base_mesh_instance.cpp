/*
 * Keeps the meshes of one placed instance, one for each motion sample, and answers questions about
 * them. compile asks the plugin's mesh source for a mesh at each sample time, then fills the
 * record for GPU engines, whose pointers lead into the instance's own arrays. The queries read
 * what the last compile left there. Meshes are borrowed: releaseMeshes hands them back to their
 * source before a new compile, on clear and on destruction.
 */
#include "geometry/mesh/base_mesh_instance.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

KeloPluginParameter* getParam(PluginBase* plugin, const char* name) {
    KeloPlugin* owner = getKeloPlugin(plugin);
    return owner ? owner->paramList.getParam(name) : nullptr;
}

// Null on either side counts as different, so getNextMesh falls back to the current mesh after the
// last sample.
bool sameCounts(MeshInfo* a, MeshInfo* b) {
    return a && b && a->getNumVertices() == b->getNumVertices() && a->getNumFaces() == b->getNumFaces();
}

// Equal pointers, two nulls among them, match without a look at the items; one null alone does not
// match.
bool areSame(const Vector* a, const Vector* b, int count) {
    return a == b || (a && b && std::equal(a, a + count, b));
}

bool sameMapping(MeshInfo* a, MeshInfo* b) {
    bool same = a->getNumMapChannels() == b->getNumMapChannels();
    for (int i = 0; same && i < a->getNumMapChannels(); i++) {
        const auto &one = *a->getMapChannel(i), &other = *b->getMapChannel(i);
        same = one.vertexCount == other.vertexCount && areSame(one.vertices, other.vertices, one.vertexCount);
    }
    return same;
}

bool sameShape(MeshInfo* a, MeshInfo* b) {
    if (a == b) return true;
    return sameCounts(a, b) && a->getNumNormals() == b->getNumNormals() &&
           areSame(a->getVertices(), b->getVertices(), a->getNumVertices()) &&
           areSame(a->getNormals(), b->getNormals(), a->getNumNormals()) && sameMapping(a, b);
}

} // namespace

// Runs as the initializer of referenceMeshSource and also writes referenceTransform. That member
// must stay declared before it, or its own initializer would set the identity again afterwards.
MeshInfoInterface* BaseMeshInstance::findReferenceMesh() {
    if (KeloPluginParameter* placement = getParam(owner, "reference_transform"))
        referenceTransform = placement->getTransform(0, 0);
    KeloPluginParameter* reference = getParam(owner, "reference_mesh");
    return reference ? queryInterface<MeshInfoInterface>(reference->getObject(0, 0)) : nullptr;
}

bool BaseMeshInstance::isMeshMoving(const KeloFrameData& frame) const {
    KeloPluginParameter* velocities = getParam(owner, "velocities");
    return (velocities && velocities->getCount(frame.t) > 0) ||
           (meshSource && meshSource->isMoving(frame.frameStart));
}

// A mesh with velocities moves even where its node stands still: then it gets a sample at either end of the
// motion interval.
void BaseMeshInstance::compile(KeloRenderer* renderer, const TraceTransform* placements, const double* when,
                               int count) {
    if (!meshSource || count < 1) return;
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    const KeloFrameData& frame = *renderer->getFrameData();
    // Two equal placements give the change of shape an interval to run over. Both arrays are
    // local, so the pointers set below are good only until this call returns.
    const TraceTransform twice[2] = {placements[0], placements[0]};
    const double interval[2] = {frame.frameStart, frame.frameEnd};
    if (count == 1 && sequence.motionBlur.on && isMeshMoving(frame)) {
        placements = twice;
        when = interval;
        count = 2;
    }
    // Must come before the loop below, which appends: old meshes left in the list would take the
    // places of the first samples.
    releaseMeshes();
    BaseInstance::compile(renderer, placements, when, count);
    for (double time : times) {
        // Null is stored too, so that item k stays the mesh of sample k.
        meshes.push_back(meshSource->getMeshInfo(time));
        if (meshes.back()) meshes.back()->update(sequence.progress);
    }
    if (referenceMeshSource) referenceMesh = referenceMeshSource->getMeshInfo(frame.t);
    if (referenceMesh) referenceMesh->update(sequence.progress);
    // Filled last, because the pointers must be taken once the arrays have their final size. The
    // count is 2 here if a single placement was doubled above.
    dynamicRecord = {this, material, count, transforms.data(), inverseTransforms.data(), meshes.data()};
}

void BaseMeshInstance::setInstanceInfo(MaterialInterface* newMaterial, BSDFInterface* newBSDF,
                                       int newRenderID, VolumetricInterface* newVolumetric,
                                       Table<LightInterface*>* newLights, int newObjectID) {
    BaseInstance::setInstanceInfo(newMaterial, newBSDF, newRenderID, newVolumetric, newLights, newObjectID);
    dynamicRecord.material = newMaterial;
}

void BaseMeshInstance::clear(KeloRenderer* renderer) {
    releaseMeshes();
    BaseInstance::clear(renderer);
}

void BaseMeshInstance::releaseMeshes() {
    for (MeshInfo* mesh : meshes)
        if (mesh) meshSource->releaseMeshInfo(mesh);
    meshes.clear();
    // The exchange leaves null behind, so a second call, as from clear and then the destructor,
    // releases nothing twice.
    if (referenceMesh) referenceMeshSource->releaseMeshInfo(std::exchange(referenceMesh, nullptr));
}

MeshInfo* BaseMeshInstance::getNextMesh(int sample) const {
    MeshInfo *mesh = getMesh(sample), *next = getMesh(sample + 1);
    return sameCounts(mesh, next) ? next : mesh;
}

WorldTriangle BaseMeshInstance::getWorldTriangle(int face) const {
    const Vector* vertices = meshes[0]->getVertices();
    const int* corner = meshes[0]->getFaces() + 3 * face;
    return WorldTriangle::place(transforms[0], vertices[corner[0]], vertices[corner[1]], vertices[corner[2]]);
}

bool BaseMeshInstance::hasFixedTopology() const {
    // A null first mesh gives false. An empty list gives true, and then meshes[0] is not touched.
    return std::all_of(meshes.begin(), meshes.end(),
                       [this](MeshInfo* mesh) { return sameCounts(mesh, meshes[0]); });
}

bool BaseMeshInstance::isInMotion(const KeloRenderer& renderer) const {
    if (!renderer.getSequenceData()->motionBlur.on) return false;
    // Comparing with sample 0 is enough: if every sample equals it, no two neighbours differ.
    for (int k = 1; k < getSampleCount(); k++)
        if (transforms[k] != transforms[0] || !sameShape(getMesh(0), getMesh(k))) return true;
    return false;
}

int BaseMeshInstance::invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) {
    if (MeshInfo* mesh = getMesh(0))
        return mesh->invertMapping(uvw, channel, out, transforms[0], normalMatrices[0], radius);
    out.clearHead();
    return 0;
}

} // namespace KUtils
