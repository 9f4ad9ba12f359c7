/*
 * Records instances while a GPU engine is set, builds trees over the triangles of the first set,
 * and packs both into arrays for devices. A begin call notes placement and the current triangle
 * count; the matching end call derives the instance's own count from it and adds material, light
 * state and key. The triangles must therefore be stored between the two. Static and moving
 * instances take the same path through Instances. Triangle numbers are positions in the first set,
 * and trees, records and packages all rely on them.
 */
#include "engines/rt/server/exporting_server.h"

#include "engines/rt/server/dynamic_tree.h"
#include "engines/rt/server/mesh_arrays.h"
#include "geometry/mesh/flattened.h"
#include "sdk/sampling/frames.h"

#include <kelo/material.h>

#include <cstdio>

namespace KUtils {

namespace {

constexpr InterfaceID materialOfInstance = 0xBAD7832AA903;
// For the tree of still triangles alone; the moving one is built without settings of its own.
constexpr KdSettings treeForDevices{.leafCoef = 1, .emptySide = 0.9f, .nodeCost = 0.4f, .faceCost = 0.3f};

// What devices want to know of one end of an instance's way.
struct Placement {
    // A negative determinant means that the placement mirrors, as a scale of (-1, 1, 1) does. The
    // normal matrix then changes its sign.
    explicit Placement(const TraceTransform& tm)
        : transform(tm.toTransform()),
          inverse(invertOnSurface(tm).toTransform()),
          mirrored(determinant(tm.m) < 0),
          normalMatrix(normalTransformMatrix(tm.m) * (mirrored ? -1.0f : 1.0f)) {}

    Transform transform, inverse;
    // Must stay declared before normalMatrix, whose initializer reads it: members are initialized
    // in the order of their declaration.
    bool mirrored;
    Matrix normalMatrix;
};

// The instance's own plug-in is asked first, then its owner's. Null means that neither is a light.
RTLightInterface* findLight(const GPUInstance& record) {
    if (auto* own = queryInterface<RTLightInterface>(record.instance)) return own;
    return record.owner ? queryInterface<RTLightInterface>(record.owner->getPlugin()) : nullptr;
}

void copyBox(const StaticBox& box, float out[6]) {
    std::copy_n(box.min, 3, out);
    std::copy_n(box.max, 3, out + 3);
}

// Appends a mesh to the arrays which all meshes of the package share, and returns where its parts
// begin. Channels the start mesh lacks keep the record's default index.
PackageMesh appendMesh(const GPUMesh& mesh, ScenePackage& package) {
    PackageMesh record;
    record.firstIndex = appendNormals(*mesh.start, package.mesh);
    record.channelCount = std::min(mesh.start->getNumMapChannels(), gpuMapChannels);
    const auto channels = findGPUChannels(*mesh.start);
    for (size_t c = 0; c < gpuMapChannels; c++)
        if (channels[c]) record.channelFirstIndex[c] = appendMapping(*channels[c], package.channel[c]);
    // Static meshes have no end, and their end indices keep the defaults.
    if (!mesh.end) return record;

    // Both ends are read with the same faces.
    MeshInfoBase& end = mesh.end->getNumFaces() == mesh.start->getNumFaces() ? *mesh.end : *mesh.start;
    record.endFirstIndex = appendNormals(end, package.endMesh);
    const auto endChannels = findGPUChannels(end);
    // The start decides which channels exist. Where the end lacks one of them, the start's mapping
    // is written again, so that both ends can be read.
    for (size_t c = 0; c < gpuMapChannels; c++)
        if (channels[c])
            record.endChannelFirstIndex[c] =
                appendMapping(endChannels[c] ? *endChannels[c] : *channels[c], package.endChannel[c]);
    return record;
}

} // namespace

// The dynamic tree is made with the first engine and kept when the engine goes. A set engine thus
// implies a tree, which the addDynamic calls count on.
void ExportingServer::setGPUInterface(RTOpenCLInterface* engine) {
    gpu = engine;
    if (gpu && !dynamicTree) dynamicTree = newDynamicTree();
}

// --- trees

int ExportingServer::buildAccelerators(int threadCount, ResourceManager* resources,
                                       ProgressCallback* progress, ThreadManager* threadManager) {
    GeometryServer::buildAccelerators(threadCount, resources, progress, threadManager);
    if (!gpu) return 1;
    if (progress) progress->InfoMsg("Building SDTree for GPU");
    // Both trees number their triangles by position in the first set, the same numbers that
    // triangleInstance and triangleId of a package are indexed with.
    GeometrySet::Triangles& triangles = set.sets[0];
    stillTree.build(
        progress, threadManager, threadCount, triangles.still.count(),
        [&triangles](int i) { return triangles.still.getTriangle(i); }, treeForDevices);
    movingTree.build(progress, threadManager, threadCount, triangles.moving.count(),
                     [&triangles](int i) { return triangles.moving.getTriangle(i); });
    return 1;
}

// Drops the trees only; instance records and materials stay, unlike in freeMem.
void ExportingServer::resetTrees() {
    GeometryServer::resetTrees();
    stillTree.clear();
    movingTree.clear();
}

void ExportingServer::freeMem() {
    GeometryServer::freeMem();
    stillTree.clear();
    movingTree.clear();
    // The maps hold positions in records and meshes, so they have to be emptied along with them.
    for (Instances* instances : {&still, &moving}) {
        instances->records.clear();
        instances->meshes.clear();
        instances->meshIndices.clear();
        instances->byKey.clear();
    }
    materials.clear();
    updates.clear();
    clearNodeRecords();
    if (dynamicTree) dynamicTree->clear();
}

// Devices know only the first set.
void ExportingServer::setDynamicSetMode(int on) {
    if (!gpu) GeometryServer::setDynamicSetMode(on);
}

// Here and in the getters below, an index out of range gives -1 or null.
int ExportingServer::getLeafFaceIndex(int i) {
    return i >= 0 && i < getNumLeafFaceRefs() ? stillTree.getFaces()[size_t(i)] : -1;
}
const SDNode* ExportingServer::getTreeNode(int i) {
    return i >= 0 && i < getNumTreeNodes() ? stillTree.getNode(i) : nullptr;
}
void ExportingServer::getStaticTreeBox(float box[6]) { copyBox(stillTree.getBox(), box); }

void ExportingServer::getMBTreeBox(float box[6]) { copyBox(movingTree.getBox(), box); }
const SimpleMovingTriangle* ExportingServer::getMovingTriangle(int i) {
    return i >= 0 && i < getNumMovingTriangles() ? &set.sets[0].moving[i] : nullptr;
}
const MBNode* ExportingServer::getMBNode(int i) {
    return i >= 0 && i < getNumMBNodes() ? movingTree.getNode(i) : nullptr;
}
// j counts within the leaf: with first at 12, j = 2 reads entry 14 of the leaf list. The node must
// not be null.
int ExportingServer::getMBLeafFaceIndex(const MBNode* node, int j) {
    return j >= 0 && j < node->count ? movingTree.getFaces()[size_t(node->first + j)] : -1;
}

// --- instances

int ExportingServer::countTriangles(const Instances& instances) {
    // While geometry is being added, this is also the number the next triangle will get.
    return instances.moving ? getNumMovingTriangles() : getNumStaticTriangles();
}

// Fills what is known before the triangles arrive. The reference points into a vector and holds
// only until another record is added.
GPUInstance& ExportingServer::beginInstance(Instances& instances, const GPUMesh& mesh,
                                            const TraceTransform& tm, int firstId) {
    // The size before the push is the new mesh's position. A start mesh seen before keeps its
    // entry, with the end it first came with.
    const auto [entry, isNew] = instances.meshIndices.try_emplace(mesh.start, int(instances.meshes.size()));
    if (isNew) instances.meshes.push_back(mesh);
    const Placement placement(tm);
    GPUInstance& record = instances.records.emplace_back();
    record.firstTriangle = countTriangles(instances);
    record.firstId = firstId;
    record.mesh = entry->second;
    record.mirrored = placement.mirrored;
    record.normalMatrix = placement.normalMatrix;
    record.inverse = placement.inverse;
    record.transform = placement.transform;
    return record;
}

void ExportingServer::beginStaticInstance(MeshInfoBase* mesh, const TraceTransform* tm, int firstId) {
    // The listener is told even when there is no engine.
    if (listener) listener->onBeginStaticInstance(mesh, tm, firstId);
    if (gpu) beginInstance(still, {mesh, nullptr}, *tm, firstId);
}

void ExportingServer::beginMovingInstance(MeshInfoBase* start, MeshInfoBase* end, const TraceTransform* tm0,
                                          const TraceTransform* tm1, int firstId) {
    if (!gpu) return;
    GPUInstance& record = beginInstance(moving, {start, end}, *tm0, firstId);
    const Placement last(*tm1);
    record.endMirrored = last.mirrored;
    record.endNormalMatrix = last.normalMatrix;
    record.endInverse = last.inverse;
    record.endTransform = last.transform;
    // The rotations are taken from the normal matrices, so both of these must be in place, with
    // their sign.
    record.rotation = matrixToQuaternion(record.normalMatrix);
    record.endRotation = matrixToQuaternion(record.endNormalMatrix);
}

// Completes the record begun last, so begin and end must come in pairs that are not nested.
void ExportingServer::endInstance(Instances& instances, PluginBase* instance, uint64_t key) {
    if (!gpu) return;
    RTMtlInterface* material = addMaterial(queryInterface(instance, materialOfInstance));
    // The material has been listed by now; without a record there is nothing to complete.
    if (instances.records.empty()) return;
    GPUInstance& record = instances.records.back();
    const KeloPlugin* named = material ? getKeloPlugin(material->getPlugin()) : nullptr;
    record.materialId = named ? int(named->instanceID) : DeviceInstance::noMaterial;
    // If the instance began at triangle 120 and the set now holds 132, it has 12.
    record.triangleCount = countTriangles(instances) - record.firstTriangle;
    // findLight reads instance and owner, so both are set before it is asked.
    record.instance = instance;
    record.owner = instanceOwner;
    // A light's geometry gets a mark in place of its material, and the real id moves aside: 7
    // becomes hiddenMaterialId 7.
    if (findLight(record))
        record.hiddenMaterialId = std::exchange(record.materialId, DeviceInstance::lightGeometry);
    // The first record under a key keeps it; later ones with the same key cannot be reached by
    // updates.
    instances.byKey.try_emplace(key, int(instances.records.size()) - 1);
}

void ExportingServer::endStaticInstance(PluginBase* instance, uint64_t key) {
    endInstance(still, instance, key);
}
void ExportingServer::endMovingInstance(PluginBase* instance, uint64_t key) {
    endInstance(moving, instance, key);
}

// A change of material is queued in updates and leaves the record as it is, while a null newMtl
// takes the material off the record at once. Unknown keys and a null oldMtl are ignored.
void ExportingServer::updateInstance(Instances& instances, uint64_t key, MaterialInterface* oldMtl,
                                     MaterialInterface* newMtl) {
    const auto found = instances.byKey.find(key);
    if (!gpu || !oldMtl || found == instances.byKey.end()) return;
    if (newMtl)
        updates.push_back({found->second, instances.moving, oldMtl, newMtl});
    else
        instances.records[size_t(found->second)].materialId = DeviceInstance::noMaterial;
}

void ExportingServer::updateStaticInstance(uint64_t key, MaterialInterface* oldMtl,
                                           MaterialInterface* newMtl) {
    updateInstance(still, key, oldMtl, newMtl);
}
void ExportingServer::updateMovingInstance(uint64_t key, MaterialInterface* oldMtl,
                                           MaterialInterface* newMtl) {
    updateInstance(moving, key, oldMtl, newMtl);
}

void ExportingServer::addDynamicStaticMesh(const DynamicGeometryRecord* record) {
    if (!gpu) return;
    dynamicTree->storeDynamicMesh(record);
    if (!addMaterial(record->material)) std::puts("WARNING: mesh not stored!");
}

void ExportingServer::addDynamicMovingMesh(const DynamicGeometryRecord* record, int sample,
                                           const MovingBox* box) {
    if (!gpu) return;
    dynamicTree->storeDynamicMovingMesh(record, sample, box);
    if (!addMaterial(record->material)) std::puts("WARNING: mesh not stored!");
}

void ExportingServer::addNodeRecord(PluginBase* instance, MaterialInterface* oldMtl,
                                    MaterialInterface* newMtl) {
    if (gpu) nodeRecords.push_back({instance, oldMtl, newMtl});
}

// --- materials

RTMtlInterface* ExportingServer::addMaterial(PluginInterface* material) {
    // Null covers both a missing material and one whose plug-in lacks the interface. Only others
    // are listed, each once, in the order they were first met.
    auto* described = material ? queryInterface<RTMtlInterface>(material->getPlugin()) : nullptr;
    if (described && std::ranges::find(materials, described) == materials.end())
        materials.push_back(described);
    return described;
}

// Asks the plug-in for its interface, so it must still be alive. The list holds no nulls, so a
// plug-in without the interface removes nothing.
void ExportingServer::forgetMaterial(PluginBase* plugin) {
    std::erase(materials, queryInterface<RTMtlInterface>(plugin));
}

// --- packages

std::unique_ptr<ScenePackage> ExportingServer::makePackage(const Instances& instances, uint32_t flags) {
    auto package = std::make_unique<ScenePackage>();
    const std::vector<GPUInstance>& records = instances.records;
    // lightInstances and lights run in parallel: entry n of one belongs to entry n of the other.
    for (size_t i = 0; i < records.size(); i++)
        if (RTLightInterface* light = findLight(records[i])) {
            package->lightInstances.push_back(int(i));
            package->lights.push_back(light);
        }
    if (flags & ScenePackage::lightsOnly) return package;

    package->instances.assign(records.begin(), records.end());
    package->materials = materials;
    // Keeps the order of instances.meshes, since each record refers to its mesh by position.
    for (const GPUMesh& mesh : instances.meshes) package->meshes.push_back(appendMesh(mesh, *package));
    // Triangles that no record covers keep -1.
    const int triangles = countTriangles(instances);
    package->triangleInstance.assign(size_t(triangles), -1);
    // A record that begins at 12 with 4 triangles puts its index at 12 to 15.
    for (size_t i = 0; i < records.size(); i++)
        std::fill_n(package->triangleInstance.begin() + records[i].firstTriangle, records[i].triangleCount,
                    int(i));
    GeometrySet::Triangles& stored = set.sets[0];
    for (int i = 0; i < triangles; i++)
        package->triangleId.push_back(int(instances.moving ? stored.moving[i].id : stored.still[i].id));
    return package;
}

// Null while no engine is set.
std::unique_ptr<ScenePackage> ExportingServer::getStaticScenePackage(uint32_t flags) {
    return gpu ? makePackage(still, flags) : nullptr;
}
std::unique_ptr<ScenePackage> ExportingServer::getMovingScenePackage(uint32_t flags) {
    return makePackage(moving, flags);
}

} // namespace KUtils
