// A proxy: a mesh that stays in its klmesh file, and of which only the pieces are in memory that rays need.
// It is animated by frames inside the file, by a frame number in the file's name, or by both.

#include "geometry/mesh/shared_objects.h"
#include "geometry/meshplugins/mesh_file/gpu_instance.h"
#include "geometry/meshplugins/mesh_file/proxy_instance.h"
#include "geometry/meshplugins/mesh_file/whole_mesh.h"
#include "platform/file.h"
#include "scenedata/klmesh/object_table.h"
#include "sdk/text/format.h"
#include "sdk/text/numbers.h"

#include <kelo/core.h>
#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

class GeomMeshFile
    : public WithInterfaces<KeloStaticGeomSource, PrimaryVisibilityInterface, MeshInfoInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("file", fileName, "", "The proxy mesh file", "fileAsset=(klmesh)"_hint);
        table.add("anim_speed", animSpeed, 1, "Animated proxy playback speed");
        table.add("anim_type", animType, int(animLoop),
                  "Animated proxy playback type (0 - loop; 1 - once; 2 - ping-pong; 3 - still)");
        table.add("anim_offset", animOffset, 0, "Animated proxy initial frame offset");
        table.add(
            "anim_override", animOverride, false,
            "Controls if anim_start and anim_length are taken in consideration. Useful only, when the file "
            "name contains frame filter.");
        table.add("anim_start", animStart, 0, "Specifies the first frame of the animation sequence.");
        table.add("anim_length", animLength, 0, "Specifies the length of the animation sequence.");
        table.add("primary_visibility", primaryVisibility, true, "false to hide the mesh from the camera");
        table.add("scale", scale, 1, "Size scaling factor");
        table.add("flip_axis", flipAxis, false,
                  "true to transform the proxy from Maya to Max coordinate system");
        table.addUnbound<bool>(
            "smooth_uv_borders", true,
            "true to smooth UVs at mesh borders when rendering this mesh as a subdivision surface");
        table.addUnbound<bool>("smooth_uv", true,
                               "true to smooth UVs when rendering this mesh as a subdivision surface");
        table.add("compute_normals", computeNormals, true, "Stored only: true to calculate smooth normals");
        table.add("smooth_angle", smoothAngle, 30, "Stored only: smooth angle in degrees");
        table.add("compute_bbox", computeBBox, false,
                  "Stored only: true to compute the bounding box, false to read it from the file");
        table.add("num_preview_faces", previewFaces, 10000, "Stored only: number of faces in preview");
        table.add("use_face_sets", useFaceSets, true, "Stored only: turn on/off face sets");
        table.add("visibility_lists_type", listType, int(exclude),
                  "Specifies the type of both names and ids lists. 0 - exclude; 1 - include");
        table.addList("visibility_list_names", paramtype_string,
                      "Visibility list of object names. Either include or exclude");
        table.addList("visibility_list_ids", paramtype_int,
                      "Visibility list of object ids. Either include or exclude");
    }

    void renderBegin(KeloRenderer* renderer) override {
        onGPU = isRenderingOnGPU(renderer);
        forget();
        platform::allowManyOpenFiles(); // every proxy keeps its file open
    }
    void renderEnd(KeloRenderer*) override { forget(); }

    void frameBegin(KeloRenderer* renderer) override {
        paramList.cacheParams(0, TracePoint()); // the file is animated, the parameters are not
        KeloSequenceData& sequence = *renderer->getSequenceData();
        const KeloFrameData& frame = *renderer->getFrameData();
        frameTime = frame.t;
        gpuVoxels.reset();

        const double frameNumber = renderer->getTimeInFrames(frameTime);
        const std::string name = getFrameFileName(frameNumber);
        link(name, sequence);
        if (!proxy.file) return;
        proxy.animated =
            name != fileName.orEmpty() || (animOverride && animLength > 1) || proxy.file->getNumFrames() > 1;
        proxy.placement = (flipAxis ? Matrix({1, 0, 0}, {0, 0, 1}, {0, -1, 0}) : Matrix::identity()) * scale;
        passOnSettings(sequence);
        play(frameNumber, renderer->getTimeInFrames(frameTime + 1) - frameNumber);
        proxy.file->applyVoxelMask({});
        standsStill = sequence.motionBlur.on && proxy.file->getNumFrames() > 1 && !isMoving(frame.frameStart);
        loadedTime = sequence.motionBlur.on ? frame.frameStart : frameTime;
        loadedFrame = getFileFrame(loadedTime);
        // In a file that plays backwards, vertices move from the end of their velocity to its beginning. So
        // the frame before is loaded: its velocity ends where this frame is.
        if (sequence.motionBlur.on && !standsStill && !onGPU && proxy.playbackSpeed < 0)
            loadedFrame = std::max(loadedFrame - 1, 0.0f);
        proxy.file->setCurrentFrame(loadedFrame);
        applyVisibilityLists(frameTime);
    }

    KeloStaticGeometry* createInstance(MaterialInterface* material, BSDFInterface* bsdf, int renderID,
                                       VolumetricInterface* volumetric, Table<LightInterface*>* lights,
                                       const TraceTransform& baseTransform, int objectID,
                                       const char* userAttributes, int visible) override {
        if (!proxy.file) return nullptr;
        if (!onGPU)
            return new MeshFileInstance(proxy, this, material, bsdf, renderID, volumetric, lights,
                                        baseTransform, objectID, userAttributes, visible);
        std::shared_ptr<GPUMeshFileInfos> voxels = gpuVoxels.lock();
        if (!voxels) gpuVoxels = voxels = loadForGPU(proxy, loadedTime);
        return new GPUMeshFileInstance(voxels, proxy, this, material, bsdf, renderID, volumetric, lights,
                                       baseTransform, objectID, userAttributes, visible);
    }
    void deleteInstance(KeloStaticGeometry* instance) override { delete instance; }

    int getPrimaryVisibility() override { return primaryVisibility; }

    MeshInfo* getMeshInfo(double time) override {
        if (MeshInfo* mesh = meshes.find([=](MeshInfo& held) { return sameTime(held.getTime(), time); }))
            return mesh;
        MeshFileParams source{
            {}, proxy.file, proxy.file ? getFileFrame(time) : 0, loadedFrame, proxy.placement};
        source.mesh.smoothUVBorders = paramList.getParam("smooth_uv_borders");
        source.mesh.smoothUV = paramList.getParam("smooth_uv");
        source.mesh.meshName = getName() ? getName() : "";
        return meshes.add(std::make_unique<MeshFileMeshInfo>(source, time));
    }
    void releaseMeshInfo(MeshInfo* mesh) override { meshes.release(mesh); }

    // The file moves when its first voxel has velocities.
    bool isMoving(double time) override {
        MeshFile* file = proxy.file.get();
        if (!file) return false;
        file->setCurrentFrame(playAt(time));
        int first = 0;
        while (first < file->getNumVoxels() && !(file->getVoxelFlags(first) & voxelGeometry)) first++;
        const HeldVoxel voxel(*file, first);
        file->setCurrentFrame(loadedFrame);
        return voxel && voxel->getChannel(velocityChannel);
    }

private:
    enum ListType { exclude = 0, include = 1 };
    static constexpr int longestName = 1024;

    void forget() {
        proxy = {};
        linkedName.reset();
    }

    // Where there is a file of the plain name, a "%" in that is no place for the frame's number.
    std::string getFrameFileName(double frame) const {
        char plain[longestName];
        copyString(plain, fileName.orEmpty(), sizeof plain);
        if (std::strchr(plain, '%') && checkAssetPath(plain, sizeof plain, nullptr, false))
            return fileName.orEmpty();
        const int start = animOverride ? animStart : 0, length = animOverride ? animLength : INT_MAX;
        const double shown =
            length < 2 ? 0 : computeAnimFrame(frame, animType, start, length, animOffset, animSpeed, nullptr);
        char name[longestName];
        formatInt(fileName.orEmpty(), std::abs(shown) <= INT_MAX ? int(std::floor(shown)) : 0, name,
                  sizeof name);
        return name;
    }

    // Sets which frame of the file shows at a frame of the scene, and how fast the file plays there.
    void play(double frame, double framesPerUnit) {
        const int count = proxy.file->getNumFrames();
        double speed = 1;
        const auto playedAt = [&](double when) {
            return computeAnimFrame(when, animType, 0, count, animOffset, animSpeed, &speed);
        };
        playedFrame = count > 1 ? playedAt(frame) : 0;
        const bool hasStopped = animType == animOnce && count > 1 && playedAt(frame + 1e-3) == playedFrame;
        proxy.playbackSpeed = hasStopped ? 0 : float(speed * framesPerUnit);
    }

    float getFileFrame(double time) const { return playAt(standsStill ? frameTime : time); }

    // Around the frame's time the file plays on evenly: a loop does not blur from its end to its beginning.
    float playAt(double time) const {
        const float last = std::nextafter(float(proxy.file->getNumFrames()), 0.0f);
        return std::clamp(float(playedFrame + (time - frameTime) * proxy.playbackSpeed), 0.0f,
                          std::max(last, 0.0f));
    }

    // Loads the file of that name, unless it was the last one. So a file that failed to load is not tried
    // again: it stays as one without voxels. proxy.file is null without a name or a reader for the file's
    // format.
    void link(const std::string& name, KeloSequenceData& sequence) {
        std::unique_ptr<MeshFile> file = newMeshFile(name.c_str());
        ProgressCallback* progress = sequence.progress;
        auto* missing = queryInterface<SequenceDataMissingAssets>(&sequence);
        char path[longestName];
        copyString(path, name.c_str(), sizeof path);
        const bool found =
            file && checkAssetPath(path, sizeof path, progress, missing && missing->misc_abortOnMissingAsset);
        if (linkedName == path) return;

        linkedName = path;
        // "found" is also false for files that a render server must not read.
        const bool loaded = found && file->loadFile(path);
        if (progress && loaded) {
            progress->InfoMsg("Mesh file \"%s\" linked successfully.\n", path);
            file->onDamagedVoxel = [progress, name = *linkedName,
                                    told = std::make_shared<std::once_flag>()](int voxel) {
                std::call_once(*told, [&] {
                    progress->WarningMsg(
                        "Voxel %i of mesh file \"%s\" is damaged: what cannot be read is left out\n", voxel,
                        name.c_str());
                });
            };
        } else if (progress) {
            progress->WarningMsg("Could not load mesh file \"%s\"\n", path);
        }
        proxy.file = std::move(file);
    }

    void passOnSettings(KeloSequenceData& sequence) {
        auto* units = queryInterface<SequenceDataUnitsInfo>(&sequence);
        proxy.file->setSmoothNormals(computeNormals, smoothAngle);
        proxy.file->setComputeBBox(computeBBox);
        proxy.file->setNumPreviewFaces(previewFaces);
        proxy.file->setUseFaceSets(useFaceSets);
        proxy.file->setFrameRate(units && units->seconds_scale > 1e-6f ? 1 / units->seconds_scale : 24);
    }

    void applyVisibilityLists(double time) {
        MeshFile& file = *proxy.file;
        KeloPluginParameter *nameList = paramList.getParam("visibility_list_names"),
                            *idList = paramList.getParam("visibility_list_ids");
        if (!nameList && !idList) return;
        std::set<std::string> names;
        std::set<int> ids;
        for (int i = 0; nameList && i < nameList->getCount(time); i++)
            if (const char* name = nameList->getString(i, time)) names.insert(name);
        for (int i = 0; idList && i < idList->getCount(time); i++) ids.insert(idList->getInt(i, time));
        if (const std::optional<MeshFileObjectTable> objects = MeshFileObjectTable::read(file))
            file.applyVoxelMask(
                objects->selectVisibleVoxels(names, ids, listType == include, file.getNumVoxels()));
    }

    CharString fileName;
    float animSpeed, animOffset, scale, smoothAngle;
    int animType, animStart, animLength, previewFaces, listType;
    bool animOverride, primaryVisibility, flipAxis, computeNormals, computeBBox, useFaceSets;

    bool onGPU = false;
    ProxyFrame proxy;
    std::optional<std::string> linkedName; // the path that link() saw last in this render
    double frameTime = 0, playedFrame = 0; // playedFrame of the file shows at frameTime
    bool standsStill = false; // while the shutter is open: no velocities lead from this frame to the next
    double loadedTime = 0;    // the time for which the file was set to loadedFrame
    float loadedFrame = 0;
    std::weak_ptr<GPUMeshFileInfos> gpuVoxels; // in memory while there are instances
    SharedObjects<MeshInfo> meshes;
};

KeloPluginDesc& geomMeshFile() {
    static PluginType<GeomMeshFile> type("GeomMeshFile", 2004121310, {StaticGeomSourceInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomMeshFile", "Static .klmesh geometry plugin for Kelo", KUtils::geomMeshFile)
