#pragma once

// A mesh file that is open: its tables are in memory, and a voxel is while somebody holds it.

#include "scenedata/klmesh/mesh_interface.h"
#include "sdk/files/file_stream.h"

#include <functional>
#include <map>

namespace KUtils {

// Any thread may load and release voxels. All other functions need the file for themselves.
class MeshFile : public MeshInterface {
public:
    virtual bool loadFile(const char* name) = 0; // false leaves it empty
    virtual void closeFile() = 0;                // only after all voxels have been released

    // How large a disk may be at a place: voxels of the current frame that have levels of detail will load
    // the one that fits their middle. Of several calls the smallest answer counts.
    using DistanceFunction = std::function<float(const Vector&)>;
    virtual void setDistanceFunction(const DistanceFunction&) = 0;
    // From now on frames have only the voxels whose bit is set, and their previews. Bits count the voxels as
    // they are stored; a frame with more voxels than bits keeps all.
    virtual void applyVoxelMask(std::vector<bool>) = 0;
    virtual void setFaceMask(std::vector<bool>) = 0; // for the faces of the preview

    // Settings for formats that leave these choices to their reader. In a klmesh file they have been made.
    virtual void setFrameRate(float perSecond) {}
    virtual void setSmoothNormals(int on, float angleDegrees) {}
    virtual void setComputeBBox(int on) {}
    virtual void setNumPreviewFaces(int count) {}
    virtual void setUseFaceSets(int on) {}

    // Called when a voxel could not be read whole, on the thread that loads it, with its number in the file.
    std::function<void(int voxel)> onDamagedVoxel;
};

// The reader of klmesh files. It doesn't map them into memory: if somebody cut a mapped file short, the
// process would end.
class DefMeshFile final : public MeshFile {
public:
    bool loadFile(const char* name) override;
    void closeFile() override;

    int getNumFrames() override { return int(frames.size()); }
    // Time starts again after the last frame. Its fraction moves the vertices along their velocities.
    int setCurrentFrame(float time) override;
    int getNumVoxels() override { return int(visible.size()); }
    StaticBox getVoxelBBox(int index) override;
    uint32_t getVoxelFlags(int index) override;
    // Loads damaged voxels, too, without what could not be read.
    MeshVoxel* loadVoxel(int index, uint64_t* bytes, int tag) override;
    void releaseVoxel(MeshVoxel*, uint64_t* bytes = nullptr) override;

    void setDistanceFunction(const DistanceFunction&) override;
    void applyVoxelMask(std::vector<bool>) override;
    void setFaceMask(std::vector<bool> mask) override { faceMask = std::move(mask); }

private:
    struct Key {
        const VoxelEntry* entry;
        float timeOffset;
        auto operator<=>(const Key&) const = default;
    };
    struct Loaded : MeshVoxel {
        Key key;
        int users = 0;
        std::mutex reading;
        bool isRead = false;
    };

    const VoxelEntry* findEntry(int index) const;
    void listVisibleVoxels();
    uint64_t read(Loaded&, int index, int tag);

    PFileStream stream;
    std::mutex streamLock;
    std::vector<VoxelTable> frames;
    std::map<const VoxelEntry*, float> distanceThresholds;
    std::vector<bool> voxelMask, faceMask;

    int frame = 0;
    float timeOffset = 0;
    std::vector<const VoxelEntry*> visible; // of the current frame

    std::mutex loadedLock; // never held while a voxel is read or freed
    std::map<Key, Loaded> loaded;
};

std::unique_ptr<MeshFile> newDefaultMeshFile();
// The reader for a file's format; the file isn't opened. Null without a name or a reader.
std::unique_ptr<MeshFile> newMeshFile(const char* fileName);

} // namespace KUtils
