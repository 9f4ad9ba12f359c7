#pragma once

// One piece of a mesh in memory: a list of channels, and the ray trees over them while they are needed. Any
// channel may be missing or shorter than another; the queries answer a default then.

#include "scenedata/klmesh/format.h"

#include <kelo/ray.h>

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

class PStream;

namespace KUtils {

class DiskExtractOctree;
class VoxelTrees;

struct MeshChannel : ChannelHeader {
    enum Fault { none, unreadable, badIndex };

    explicit MeshChannel(const ChannelHeader& header) : ChannelHeader(header) {}

    std::unique_ptr<std::byte[]> data; // null: not loaded
    Fault fault = none;                // why `data` is null

    std::span<std::byte> getBytes() const { return {data.get(), data ? getByteSize() : 0}; }
    template<class T> std::span<T> getElements() const {
        return {reinterpret_cast<T*>(data.get()), data && elementSize == sizeof(T) ? count : 0};
    }
};

// The values that a list has for the corners of one face.
struct CornerValues : std::array<Vector, 3> {
    Vector at(const float w[3]) const { return (*this)[0] * w[0] + (*this)[1] * w[1] + (*this)[2] * w[2]; }
};

enum class VoxelMotion { still, moving }; // moving: vertices go their velocity between the ray times 0 and 1

class MeshVoxel {
public:
    // What getLevel() returns if the triangles are loaded. noLevels: there was no level to choose.
    static constexpr int fullDetail = -1, noLevels = -2;

    MeshVoxel();
    MeshVoxel(const MeshVoxel&) = delete;
    ~MeshVoxel();

    // --- channels

    template<class T> void addChannel(int id, int dependentID, uint32_t flags, std::span<const T> elements) {
        addChannel({sizeof(T), uint32_t(elements.size()), uint16_t(id), uint16_t(dependentID), flags},
                   elements.data());
    }
    void addChannel(const ChannelHeader&, const void* data); // copies it
    void sortChannels();

    std::span<const MeshChannel> getChannels() const { return channels; }
    const MeshChannel* getChannel(int id) const;
    const MeshChannel* getMapChannel(int number) const; // -1: the lowest
    template<class T> std::span<T> get(int id) const {
        const MeshChannel* channel = getChannel(id);
        return channel ? channel->getElements<T>() : std::span<T>();
    }
    std::span<const std::byte> getBytes(int id) const;
    std::string_view getText(int id) const; // up to the first zero byte
    int getNumFaces() const { return int(get<IndexTriple>(faceChannel).size()); }

    bool isDamaged() const { return damaged; } // something could not be read
    bool isWhole() const; // nothing is damaged, and no vertex or normal is NaN or infinite
    uint64_t getMemUsage() const;

    // --- files

    // False when a write fails, or a channel lacks its data.
    bool writeToStream(PStream*) const;
    // Reads a new voxel, whose vertices then move on by timeOffset frames. Several threads may share the
    // stream: the lock is held while bytes are fetched, not while they are unpacked.
    void readFromStream(PStream*, uint64_t position, float timeOffset, std::mutex& streamLock);
    // Keeps the faces whose bit is set; a mask shorter than the faces changes nothing.
    void applyFaceMask(const std::vector<bool>&);

    // --- levels of detail

    bool isPointCloud() const { return level >= 0; } // one level was loaded instead of the triangles
    int getLevel() const { return level; }
    std::span<const PtCloudDisk> getPoints() const;
    // buildPointCloud makes levels from the triangles, down to disks of about minSize. fillLevelChannels then
    // adds their channels.
    void buildPointCloud(float minSize);
    void fillLevelChannels();
    const DiskExtractOctree* getExtraction() const { return extraction.get(); }

    // --- rays, in the voxel's space

    // The ray trees live from their first user's prepareTrees to their last user's releaseTrees. Both return
    // the bytes of memory that the call took or freed.
    int64_t prepareTrees(ThreadManager*, VoxelMotion);
    int64_t releaseTrees(VoxelMotion);
    // Only between prepareTrees and releaseTrees. Face or disk i is known to rays as (tag << 32) + i + 1. A
    // hit on a disk has coordinates in place of weights: angle, distance from the centre, and which tangent
    // the angle is measured from.
    bool intersectRay(RayQuery&, VoxelMotion, uint32_t tag) const;

    // --- the surface at a hit; normals are of any length

    std::optional<CornerValues> getCorners(int valueChannel, int indexChannel, int face) const;
    std::optional<CornerValues> getMapCorners(int mapChannel, int face) const;
    const Transform* getPointMap(int mapChannel, int point) const; // from the voxel's space to uvw
    FaceInfo getFaceInfo(int face) const;
    std::optional<Vector> findStoredNormal(int face, const float w[3]) const;
    bool isTurnedAround() const; // geometric normals look against the order of the corners
    Vector getSurfacePoint(int face, const float w[3]) const;
    Vector getSurfaceVelocity(int face, const float w[3]) const;
    Vector getObjectGeomNormal(int face) const;
    Vector getObjectShadingNormal(int face, const float w[3]) const;

    int index = 0; // among the voxels of its frame
    int tag = 0;   // as given to loadVoxel
    // readFromStream takes the first level whose disks are larger than this, or the triangles if even the
    // finest level's disks are far larger.
    float distanceThreshold = 0;

private:
    class Reader;
    int countListedMapChannels() const; // the highest number + 1
    void addLevel(int level, std::span<const PtCloudDisk>);

    std::vector<MeshChannel> channels;
    bool sorted = false, damaged = false;
    int level = fullDetail;
    int levelMapCount = 0;
    std::unique_ptr<DiskExtractOctree> extraction;
    std::unique_ptr<VoxelTrees> trees;
};

} // namespace KUtils
