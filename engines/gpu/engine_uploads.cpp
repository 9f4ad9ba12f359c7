// What goes to the devices when a render begins, and after edits.

#include "engines/gpu/engine.h"
#include "engines/gpu/scene/geometry.h"
#include "engines/gpu/scene/lights.h"

#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils::gpu {

// --- geometry

void RTOpenCL_impl::uploadGeometryTree(RTRayserver* server) {
    if (!scene) return;
    scene->server = server;
    log.info("Transferring SD tree to %s devices...", backend.name);
    send(packStaticTree(*server, scene->block), "Error transferring SD tree to device %2$i (%1$d)",
         "SD tree transferred");
    if (!shades()) return;
    uploadMotionTree();
    uploadGeometry(&scene->renderer);
    uploadDynamicMeshes();
    uploadEnvironment();
    rebuildMaterialTable();
    if (scene->hasLights) uploadLights(&scene->renderer); // they know their nodes by number
}

void RTOpenCL_impl::uploadMotionTree() {
    RTRayserver& server = *scene->server;
    log.info("Transferring MB tree to %s devices...", backend.name);
    log.info("numNodeFaces=%d\n", server.getNumMBLeafRefs());
    log.info("numNodes=%d\n", server.getNumMBNodes());
    log.info("numFaces=%d\n", server.getNumMovingTriangles());
    send(packMotionTree(server, scene->block), "Error %d transferring MB tree to device %i");
    log.info("Successfuly transferred MB tree to %s devices...", backend.name);
}

void RTOpenCL_impl::uploadGeometry(KeloRenderer*) {
    if (!hasGeometry()) return;
    log.info("Transferring geometric data");
    const auto still = scene->server->getStaticScenePackage(0),
               moving = scene->server->getMovingScenePackage(0);
    scene->hasMeshLights = !still->lights.empty() || !moving->lights.empty();
    auto countNormals = [](const ScenePackage& package) {
        return std::to_string(package.mesh.vertices.size() / 3);
    };
    const std::string stillNormals = countNormals(*still), movingNormals = countNormals(*moving);

    log.info("Transferring vertex normals");
    send(packNormals(*still, false), "Error %d transferring vertex normals to device %i",
         stillNormals + " vertex normals transferred");
    log.info("Transferring MOVING vertex normals");
    send(packNormals(*moving, true), "Error %d transferring MOVING vertex normals to device %i",
         movingNormals + " MOVING vertex normals transferred");
    log.info("Transferring nodes and meshes");
    send(packNodes(*still, false), "Error %d transferring nodes and meshes to device %i",
         "Nodes and meshes transferred");
    log.info("Transferring MOVING nodes, meshes and perface node indices");
    send(packNodes(*moving, true), "Error %i in MOVING nodes and meshes to device %i",
         "Successfuly transferred MOVING nodes and meshes");
    log.info("Transferring map channels");
    send(packMapChannels(*still, false), "Error %d transferring map channels to device %i");
    log.info("Map channels transferred");
    log.info("Transferring moving map channels");
    send(packMapChannels(*moving, true), "Error %d transferring moving map channels to device %i");
    log.info("Moving Map channels transferred");
    scene->triangleIds = {std::move(still->triangleId), std::move(moving->triangleId)};
}

void RTOpenCL_impl::uploadDynamicMeshes() {
    const KeloSequenceData& sequence = *scene->renderer.getSequenceData();
    log.info("Building dynamic SD tree...\n");
    scene->server->dynamicTree->buildTree(log.progress, sequence.threadManager, sequence.numThreads, 0);
    send(packDynamicMeshes(*scene->server->dynamicTree), "Error %d transferring dynamic meshes to device %i");
    log.info("...done building dynamic SD tree\n");
}

// --- materials

void RTOpenCL_impl::addMaterial(RTMtlInterface* material) {
    if (!shades() || !material) return;
    scene->materials.add(*material);
    scene->haveMaterialsChanged = true;
}

void RTOpenCL_impl::removeMaterial(RTMtlInterface* material) {
    if (!shades()) return;
    if (scene->materials.remove(material))
        scene->haveMaterialsChanged = true;
    else if (const KeloPlugin* plugin = material ? getKeloPlugin(material->getPlugin()) : nullptr)
        log.detail("DELETING A NON_EXISTENT_MATERIAL '%s' ID=%d!", plugin->getName() ? plugin->getName() : "",
                   int(plugin->instanceID));
    else
        log.detail("DELETING A NON_EXISTENT_MATERIAL!");
}

// One that no triangle has is described when it gets one: most are the parts of others.
void RTOpenCL_impl::materialPluginChanged(PluginBase* plugin) {
    if (!shades()) return;
    if (Environment(*scene->renderer.getSequenceData()).uses(plugin)) scene->environment.reset();
    auto* material = queryInterface<RTMtlInterface>(plugin);
    if (scene->materials.contains(material)) addMaterial(material);
    scene->haveMaterialsChanged |= material != nullptr;
}

void RTOpenCL_impl::materialPluginRemoved(PluginBase* plugin) {
    removeMaterial(queryInterface<RTMtlInterface>(plugin));
    if (shades() && queryInterface<RTTexInterface>(plugin))
        scene->environment.reset(); // the next may have its address
}

void RTOpenCL_impl::clearMaterialsChanged() {
    if (scene) scene->haveMaterialsChanged = false;
}

void RTOpenCL_impl::updateNodes(int skip) {
    if (skip || !hasGeometry()) return;
    if (scene->haveMaterialsChanged || scene->nodeMaterials != getNodeMaterials(*scene->server))
        rebuildMaterialTable();
}

void RTOpenCL_impl::freeSceneData() {
    if (!scene || !scene->server) return;
    scene->server->updates.clear();
    scene->server->clearNodeRecords();
}

void RTOpenCL_impl::rebuildMaterialTable() {
    constexpr const char* failure = "Error %d transferring materials to device %i";
    send(bindMaterials(*scene->server, scene->triangleIds, scene->materials, log), failure);
    send(scene->materials.getTables(), failure);
    if (mode == engineMultiKernel)
        onAllDevices(failure, [&](OCLTraceDevice& device, int) {
            device.pathKernels->setMaterials(scene->materials.getKernels(), *device.queue, log);
        });
    uploadMaterialBitmaps();
    scene->nodeMaterials = getNodeMaterials(*scene->server);
    scene->haveMaterialsChanged = false;
}

// --- images

void RTOpenCL_impl::uploadBitmaps(int force) {
    if (!hasGeometry()) return;
    if (force) scene->environment.reset();
    uploadEnvironment();
    if (force) scene->materials.describeAll();
    force ? rebuildMaterialTable() : uploadMaterialBitmaps();
}

void RTOpenCL_impl::uploadEnvironment() {
    constexpr const char* failure = "Error %d transferring the environment to device %i";
    const Environment now(*scene->renderer.getSequenceData());
    if (std::exchange(scene->environment, now) == now) return;
    if (mode == engineMultiKernel) {
        now.describeForCode(scene->block);
        const KernelCode code = composeSkyKernel(now.sources[giSky], scene->bitmaps.table);
        log.info("... done building skyHitKernel\n");
        scene->skyBitmaps = code.bitmaps;
        onAllDevices(failure, [&](OCLTraceDevice& device, int) {
            device.pathKernels->setSky(code, *device.queue, log);
        });
    } else {
        const Texels texels = now.describe(scene->block);
        onAllDevices(failure, [&](OCLTraceDevice& device, int) {
            device.uploadImages(OCLTraceDevice::backgroundMap, texels);
        });
    }
}

ImageSizes RTOpenCL_impl::getImageSizes() const {
    constexpr int smallest = 16;
    ImageSizes sizes{0, {INT_MAX, INT_MAX}};
    for (const auto& device : devices)
        for (int i = 0; i < 2; i++)
            sizes.largest[i] = std::min(sizes.largest[i], device->device->largestImage[i]);
    if (mode == engineSingleKernel && textureOptions.resizes && textureOptions.size > smallest)
        sizes.fixed = std::min({textureOptions.size, sizes.largest[0], sizes.largest[1]});
    return sizes;
}

void RTOpenCL_impl::uploadMaterialBitmaps() {
    std::vector<int> used = scene->materials.getBitmaps();
    used.insert(used.end(), scene->skyBitmaps.begin(), scene->skyBitmaps.end());
    if (!scene->bitmaps.keep(used, getImageSizes(), log)) return;
    if (mode == engineSingleKernel) return uploadTiles(scene->bitmaps, OCLTraceDevice::materialTiles);
    onAllDevices("Error %d transferring bitmaps to device %i",
                 [&](OCLTraceDevice& device, int) { device.pathKernels->setImages(scene->bitmaps.images); });
}

// Bytes would cut the brightness of lights.
void RTOpenCL_impl::uploadTiles(const Bitmaps& bitmaps, OCLTraceDevice::ImageSlot slot) {
    const bool ofLights = slot == OCLTraceDevice::lightTiles;
    TexelFormat format = floatTexels;
    if (backend.takesAnyTexelFormat && textureOptions.format != floatTexels)
        format = ofLights || textureOptions.format == halfTexels ? halfTexels : byteTexels;
    const Tiles tiles = cutIntoTiles(bitmaps.images, bitmaps.table.count(), format);
    onAllDevices("Error %d transferring bitmaps to device %i", [&](OCLTraceDevice& device, int) {
        device.uploadImages(slot, tiles.texels);
        device.upload({{ofLights ? Argument::lightBitmaps : Argument::bitmaps, tiles.directory}});
    });
}

// --- lights

void RTOpenCL_impl::uploadLights(KeloRenderer*) {
    if (!hasGeometry()) return;
    const PackedLights lights = packLights(scene->renderer, *scene->server, scene->lightBitmaps.table, log);
    if (scene->lightBitmaps.keep(lights.bitmaps, getImageSizes(), log))
        uploadTiles(scene->lightBitmaps, OCLTraceDevice::lightTiles);
    send(lights.uploads, "Error %d transferring point lights to device %i",
         std::to_string(lights.count) + " point lights transferred");
    log.info("Total number of lights added by updateLights(): %i", lights.count);
    scene->block.hasLights = lights.count > 0;
    scene->block.lightCount = lights.count;
    scene->block.domeCount = lights.domeCount;
    scene->hasLights = true;
}

} // namespace KUtils::gpu
