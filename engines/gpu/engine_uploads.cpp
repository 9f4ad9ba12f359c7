// What the engine sends to the devices when a render begins, and after edits.

#include "engines/gpu/engine.h"
#include "engines/gpu/scene/geometry.h"
#include "engines/gpu/scene/light_cache.h"
#include "sdk/files/paths.h"

#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <cstdio>

namespace KUtils::gpu {

// --- the light cache

// A missing file is no reason to warn: nothing here writes a light map, and no kernel reads it.
void RTOpenCL_impl::uploadLightCache() {
    constexpr const char* path = "c:\\cornell.kllmap";
    constexpr const char* notLoaded = "Lightmap failed to load. Filling arrays with default data\n";
    GPULightCache cache;
    const bool isLoaded = cache.load(path);
    if (isLoaded)
        std::printf("Lightmap successfuly loaded\n");
    else if (fileExistsUtf8(path))
        log.warn(notLoaded);
    else
        log.info(notLoaded);
    // Runs after a failed load as well; the devices then get the cache as load has left it.
    onAllDevices("Error %d transferring the light cache to device %i",
                 [&](OCLTraceDevice& device) { device.uploadLightCache(cache.samples, cache.nodes); });
    if (!isLoaded) return;
    std::printf("GPU light cache: %d samples stored\n", int(cache.samples.size()));
    std::printf("GPU light cache: %d nodes stored\n", int(cache.nodes.size()));
}

// --- geometry

void RTOpenCL_impl::uploadGeometryTree(RTRayserver* server) {
    // The order matters. The server is stored first, because uploadGeometry returns at once
    // without it. The material table comes last, because it needs the triangle ids from
    // uploadGeometry and the sky's bitmaps from uploadEnvironment.
    if (!scene) return;
    scene->server = server;
    uploadStaticTree();
    // Devices that only intersect rays need nothing beyond the static tree.
    if (!shades()) return;
    uploadMotionTree();
    uploadGeometry(&scene->renderer);
    uploadDynamicMeshes();
    tellOfHiddenThings(scene->renderer, scene->losses, mode == engineMultiKernel);
    uploadEnvironment();
    rebuildMaterialTable();
    scene->areLightsCurrent = false; // their records name nodes by number, and these numbers are new
}

void RTOpenCL_impl::uploadStaticTree() {
    log.info("Transferring SD tree to %s devices...", backend.name);
    // This format has room for the device's number alone. With tellsStatus left on, the status
    // would be printed in its place.
    const Failure failure("Error transferring SD tree to device %i", false);
    for (int device : send(packStaticTree(*scene->server, scene->block), failure))
        log.info("SD tree transferred to device %i", device);
}

void RTOpenCL_impl::uploadMotionTree() {
    RTRayserver& server = *scene->server;
    log.info("Transferring MB tree to %s devices...", backend.name);
    log.info("numNodeFaces=%d\n", server.getNumMBLeafRefs());
    log.info("numNodes=%d\n", server.getNumMBNodes());
    log.info("numFaces=%d\n", server.getNumMovingTriangles());
    // The list is empty only if no device took the tree, so the message means that at least one
    // has it.
    if (!send(packMotionTree(server, scene->block, log), "Error %d transferring MB tree to device %i")
             .empty())
        log.info("Successfuly transferred MB tree to %s devices...", backend.name);
}

// Ignores its argument and works with the scene's own renderer and server. Without a server, or
// where this engine does not shade, it does nothing.
void RTOpenCL_impl::uploadGeometry(KeloRenderer*) {
    if (!hasGeometry()) return;
    log.info("Transferring geometric data");
    const auto still = scene->server->getStaticScenePackage(0);
    const auto moving = scene->server->getMovingScenePackage(0);
    // Kept for hasMeshLights(), which answers after the packages are gone.
    scene->hasMeshLights = !still->lights.empty() || !moving->lights.empty();
    uploadNormals(*still);
    uploadMovingNormals(*moving);
    uploadNodes(*still, *moving);
    uploadMapChannels(*still, *moving);
    uploadMovingTriangles();
    // The ids are moved out only now, after the calls above have had the complete packages.
    // uploadMaterials later hands them to bindMaterials.
    scene->triangleIds = {std::move(still->triangleId), std::move(moving->triangleId)};
}

void RTOpenCL_impl::uploadNormals(ScenePackage& still) {
    log.info("Transferring vertex normals");
    // Serves the messages only. Entries are counted in threes, so 36 of them are reported as 12.
    const int count = int(still.mesh.vertices.size() / 3);
    for (int device : send(packNormals(still, false), "Error %d transferring vertex normals to device %i"))
        log.info("%d vertex normals transferred to device %i", count, device);
}

void RTOpenCL_impl::uploadMovingNormals(ScenePackage& moving) {
    log.info("Transferring MOVING vertex normals");
    const int count = int(moving.mesh.vertices.size() / 3);
    for (int device :
         send(packNormals(moving, true), "Error %d transferring MOVING vertex normals to device %i"))
        log.info("%d MOVING vertex normals transferred to device %i", count, device);
}

void RTOpenCL_impl::uploadNodes(const ScenePackage& still, const ScenePackage& moving) {
    log.info("Transferring nodes and meshes");
    for (int device : send(packNodes(still, false), "Error %d transferring nodes and meshes to device %i"))
        log.info("Nodes and meshes transferred to device %i", device);
    log.info("Transferring MOVING nodes, meshes and perface node indices");
    // Sent on its own, after the still nodes. A device that failed on those is lost by now and is
    // skipped here.
    for (int device : send(packNodes(moving, true), "Error %i in MOVING nodes and meshes to device %i"))
        log.info("Successfuly transferred MOVING nodes and meshes to device %i", device);
}

void RTOpenCL_impl::uploadMapChannels(const ScenePackage& still, const ScenePackage& moving) {
    log.info("Transferring map channels");
    // Reported once for all devices, as soon as one of them has the data; those that failed have
    // printed their own message.
    if (!send(packMapChannels(still, false), "Error %d transferring map channels to device %i").empty())
        log.info("Map channels transferred");
    log.info("Transferring moving map channels");
    if (!send(packMapChannels(moving, true), "Error %d transferring moving map channels to device %i")
             .empty())
        log.info("Moving Map channels transferred");
}

void RTOpenCL_impl::uploadMovingTriangles() {
    log.info("Transferring moving triangles");
    log.info("Moving triangles count = %d", scene->server->getNumMovingTriangles());
    send(packMovingTriangles(*scene->server, scene->block),
         "Error %d transferring moving triangles to device %i");
}

void RTOpenCL_impl::uploadDynamicMeshes() {
    const KeloSequenceData& sequence = *scene->renderer.getSequenceData();
    log.info("Building dynamic SD tree...\n");
    // The tree has to be built before it is packed in the next step. It belongs to the server and
    // is built with the render's own threads.
    scene->server->dynamicTree->buildTree(log.progress, sequence.threadManager, sequence.numThreads, 0);
    send(packDynamicMeshes(*scene->server->dynamicTree), "Error %d transferring dynamic meshes to device %i");
    log.info("...done building dynamic SD tree\n");
}

// --- materials

void RTOpenCL_impl::addMaterial(RTMtlInterface* material) {
    // Describes the material but sends nothing. The flag makes the next updateNodes rebuild the
    // table, so many additions cost one upload.
    if (!shades() || !material) return;
    scene->materials.add(*material);
    scene->haveMaterialsChanged = true;
}

void RTOpenCL_impl::removeMaterial(RTMtlInterface* material) {
    if (!shades()) return;
    // Only a material that was known changes the table. Any other is just noted in the log, with
    // its name and ID if it has a plug-in to ask.
    if (scene->materials.remove(material))
        scene->haveMaterialsChanged = true;
    else if (const KeloPlugin* plugin = material ? getKeloPlugin(material->getPlugin()) : nullptr)
        log.detail("DELETING A NON_EXISTENT_MATERIAL '%s' ID=%d!", plugin->getName() ? plugin->getName() : "",
                   int(plugin->instanceID));
    else
        log.detail("DELETING A NON_EXISTENT_MATERIAL!");
}

// A material that no triangle has yet is described only when one gets it: most of these are parts of others.
void RTOpenCL_impl::materialPluginChanged(PluginBase* plugin) {
    if (!shades()) return;
    // Asks an environment made from the present settings, not the one last sent. Emptying the
    // stored one forces uploadEnvironment to send again, since an empty optional equals no value.
    if (Environment(*scene->renderer.getSequenceData()).uses(plugin)) scene->environment.reset();
    auto* material = queryInterface<RTMtlInterface>(plugin);
    if (scene->materials.contains(material)) addMaterial(material);
    // Set even for a material that has not been described, so that updateNodes looks at the
    // bindings again. A plug-in that is no material leaves the flag as it was.
    scene->haveMaterialsChanged |= material != nullptr;
}

void RTOpenCL_impl::materialPluginRemoved(PluginBase* plugin) {
    removeMaterial(queryInterface<RTMtlInterface>(plugin));
    if (shades() && queryInterface<RTTexInterface>(plugin))
        scene->environment.reset(); // a new texture may get the address of the deleted one
}

void RTOpenCL_impl::clearMaterialsChanged() {
    // After this, updateNodes rebuilds the table only if the nodes' materials differ from those
    // last sent.
    if (scene) scene->haveMaterialsChanged = false;
}

void RTOpenCL_impl::updateNodes(int skip) {
    if (skip || !hasGeometry()) return;
    // The flag covers edits to materials. The comparison covers a node that was given another
    // material, which sets no flag; it is made only if the flag is not set.
    if (scene->haveMaterialsChanged || scene->nodeMaterials != getNodeMaterials(*scene->server))
        rebuildMaterialTable();
}

void RTOpenCL_impl::freeSceneData() {
    // Drops records that the server keeps on the host; what the devices hold stays. The server is
    // null until uploadGeometryTree has run.
    if (!scene || !scene->server) return;
    scene->server->updates.clear();
    scene->server->clearNodeRecords();
}

// Materials go before bitmaps, because the list of bitmaps in use is taken from scene->materials,
// which uploadMaterials works on first. The last two lines set the state that updateNodes compares
// with.
void RTOpenCL_impl::rebuildMaterialTable() {
    uploadMaterials();
    uploadMaterialBitmaps();
    scene->nodeMaterials = getNodeMaterials(*scene->server);
    scene->haveMaterialsChanged = false;
}

void RTOpenCL_impl::uploadMaterials() {
    constexpr const char* failure = "Error %d transferring materials to device %i";
    // Sends the binding of triangles to materials first and the materials' own tables after it. A
    // device that fails on one step is lost and skips the next.
    send(bindMaterials(*scene->server, scene->triangleIds, scene->materials, log), failure);
    send(scene->materials.getTables(), failure);
    // Here the materials are kernels as well as tables, and each device gets them through its own
    // queue.
    if (mode == engineMultiKernel)
        onAllDevices(failure, [&](OCLTraceDevice& device) {
            device.pathKernels->setMaterials(scene->materials.getKernels(), *device.queue, log);
        });
}

// --- images

void RTOpenCL_impl::uploadBitmaps(int force) {
    if (!hasGeometry()) return;
    // With force, everything counts as changed: the emptied environment differs from any new one,
    // and all materials are described anew before the table is rebuilt. Without it, only a changed
    // environment and changed bitmaps are sent.
    if (force) scene->environment.reset();
    uploadEnvironment();
    if (force) scene->materials.describeAll();
    force ? rebuildMaterialTable() : uploadMaterialBitmaps();
}

void RTOpenCL_impl::uploadEnvironment() {
    constexpr const char* failure = "Error %d transferring the environment to device %i";
    const Environment now(*scene->renderer.getSequenceData());
    // Stores the new environment and compares it with the former one in one step. The first call
    // of a scene finds an empty optional and so always sends.
    if (std::exchange(scene->environment, now) == now) return;
    if (mode == engineMultiKernel) {
        now.describeForCode(scene->block);
        const KernelCode code = composeSkyKernel(now.sources[giSky], bitmaps.table);
        log.info("... done building skyHitKernel\n");
        // uploadMaterialBitmaps adds these to the bitmaps of the materials. It must therefore run
        // after this method, or the sky's images would be missing from the set.
        scene->skyBitmaps = code.bitmaps;
        onAllDevices(failure,
                     [&](OCLTraceDevice& device) { device.pathKernels->setSky(code, *device.queue, log); });
    } else {
        // Outside the multi-kernel mode the environment goes to the devices as one image instead
        // of code.
        const Texels texels = now.describe(scene->block, scene->losses);
        onAllDevices(failure, [&](OCLTraceDevice& device) {
            device.uploadImages(OCLTraceDevice::backgroundMap, texels);
        });
    }
}

ImageSizes RTOpenCL_impl::getImageSizes() const {
    constexpr int smallest = 16;
    ImageSizes sizes{0, {INT_MAX, INT_MAX}};
    // One set of images serves all devices, so the smallest limit counts: with widths of 16384 and
    // 8192 the result is 8192.
    for (const auto& device : devices)
        for (int i = 0; i < 2; i++)
            sizes.largest[i] = std::min(sizes.largest[i], device->device->largestImage[i]);
    // `fixed` stays 0 unless the user asks for resizing to more than 16 texels. A wish for 4096
    // where the largest height is 2048 gives 2048; a wish for 16 is ignored.
    if (mode == engineSingleKernel && textureOptions.resizes && textureOptions.size > smallest)
        sizes.fixed = std::min({textureOptions.size, sizes.largest[0], sizes.largest[1]});
    return sizes;
}

LoadThreads RTOpenCL_impl::getLoadThreads() const {
    const KeloSequenceData& sequence = *scene->renderer.getSequenceData();
    return {sequence.threadManager, sequence.numThreads};
}

void RTOpenCL_impl::uploadMaterialBitmaps() {
    std::vector<int> used = scene->materials.getBitmaps();
    used.insert(used.end(), scene->skyBitmaps.begin(), scene->skyBitmaps.end());
    // If keep returns false, the devices go on with the images they have.
    if (!bitmaps.keep(used, getImageSizes(), getLoadThreads(), log)) return;
    // The single kernel reads all bitmaps from one volume of tiles, whereas the path kernels take
    // them as separate images.
    if (mode == engineSingleKernel) return uploadBitmapVolume(bitmaps, OCLTraceDevice::materialTiles);
    onAllDevices("Error %d transferring bitmaps to device %i",
                 [&](OCLTraceDevice& device) { device.pathKernels->setImages(bitmaps.images); });
}

// Images of lights never go as bytes: these would cut off all that is brighter than 1.
void RTOpenCL_impl::uploadBitmapVolume(const Bitmaps& used, OCLTraceDevice::ImageSlot slot) {
    const bool ofLights = slot == OCLTraceDevice::lightTiles;
    // Floats are the fallback for a backend that does not take any format. Where it does, an
    // option of byteTexels gives bytes for materials but halves for lights, and halfTexels gives
    // halves for both.
    TexelFormat format = floatTexels;
    if (backend.takesAnyTexelFormat && textureOptions.format != floatTexels)
        format = ofLights || textureOptions.format == halfTexels ? halfTexels : byteTexels;
    // The tiles are cut once, outside the loop over the devices, and every device gets the same
    // volume.
    const Tiles tiles = cutIntoTiles(used.images, used.table.count(), format, getLoadThreads().manager);
    onAllDevices("Error %d transferring bitmaps to device %i", [&](OCLTraceDevice& device) {
        device.uploadImages(slot, tiles.texels);
        // The directory belongs to exactly these tiles. Both go in one action, so a device either
        // has the matching pair or is lost.
        device.upload({{ofLights ? Argument::lightBitmaps : Argument::bitmaps, tiles.directory}});
    });
}

// --- lights

void RTOpenCL_impl::uploadLights(KeloRenderer*) {
    if (!hasGeometry()) return;
    // Packing comes first because it yields the list of bitmaps that the lights use. These have a
    // set of their own, so a change of material bitmaps does not touch them.
    const PackedLights lights =
        packLights(scene->renderer, *scene->server, lightBitmaps.table, log, scene->losses);
    if (lightBitmaps.keep(lights.bitmaps, getImageSizes(), getLoadThreads(), log))
        uploadBitmapVolume(lightBitmaps, OCLTraceDevice::lightTiles);
    // The lists go out even if no image has changed, since the lights themselves may have.
    uploadLightLists(lights);
    log.info("Total number of lights added by updateLights(): %i", lights.count);
}

void RTOpenCL_impl::uploadLightLists(const PackedLights& lights) {
    for (int device : send(lights.uploads, "Error %d transferring point lights to device %i"))
        log.info("%d point lights transferred to device %i", lights.count, device);
    // Each launch copies scene->block, so these counts reach the kernels with the next packet.
    // They are set even if a device has failed, as that one gets no more work.
    scene->block.hasLights = lights.count > 0;
    scene->block.lightCount = lights.count;
    scene->block.domeCount = lights.domeCount;
    // Set last, because it lets renderSamplePacket start work again after uploadGeometryTree has
    // stopped it.
    scene->areLightsCurrent = true;
}

} // namespace KUtils::gpu
