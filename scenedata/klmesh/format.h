#pragma once

// A klmesh file holds a mesh in pieces, the voxels, which can be read one by one. Numbers are little-endian.
//
//   header   "klmesh\0", u32 version, u64 offset of the tables; in old files "kelo" and the offset
//   voxels   u32 n, n channel headers, the data of each channel, n u32 checksums;
//            data are a u32 length and a zlib stream, or raw
//   tables   one a frame: u32 k, k entries of u64 offset, box, u32 flags;
//            a count of 0 or the file's end ends them
//
// Rays find a voxel by its box alone: whoever writes velocities makes the box hold all places that the
// vertices reach within two frames.

#include "kelo/box.h"

#include <array>
#include <bit>

namespace KUtils {

static_assert(std::endian::native == std::endian::little, "records are stored as they lie in memory");

enum VoxelFlags : uint32_t {
    voxelGeometry = 1,
    voxelPreview = 2, // a coarse form of the whole mesh, for the modeller to show
};

enum MeshChannelFlags : uint32_t {
    channelPerVertex = 0x1,
    channelPerFace = 0x2,
    channelBytes = 0x4,
    channelFaceInfo = 0x8,
    channelCompressed = 0x10,
    channelMemoryOnly = 0x400, // means nothing in a file
};

enum MeshChannelID : int {
    vertexChannel = 0,
    faceChannel = 1,
    orientationChannel = 3, // a fifth word other than 0 turns the geometric normals around
    normalChannel = 4,
    faceNormalChannel = 5,
    faceInfoChannel = 6,
    velocityChannel = 7, // how far the vertices move in a frame
    setNamesChannel = 8,
    objectIDChannel = 9,
    levelTableChannel = 10,
    objectTableChannel = 12,
    userAttributesChannel = 13,
    levelPointChannels = 100,  // + level
    levelNormalChannels = 200, // + level
    levelExtraChannels = 512,  // + level
    mapVertexChannels = 1000,  // + map channel
    mapFaceChannels = 2000,    // + map channel
    levelMapChannels = 3000,   // + level * map channels + map channel
    nameChannel = 5000,
    nameListChannel = 5001,
    noChannel = 0xFFFF,
};

constexpr int mostLevels = levelNormalChannels - levelPointChannels;
constexpr int mostMapChannels = mapFaceChannels - mapVertexChannels;
// Only map channels below this number have maps for levels, or go into whole meshes.
constexpr int mostListedMapChannels = 100;

constexpr bool isAmong(int id, int first, int count) { return id >= first && id < first + count; }

struct ChannelHeader {
    uint32_t elementSize = 0, count = 0;
    uint16_t id = 0;
    // For a list of values: the channel with the faces' indices into it.
    uint16_t dependentID = noChannel;
    uint32_t flags = 0;

    uint64_t getByteSize() const { return uint64_t(elementSize) * count; }
};

using IndexTriple = std::array<uint32_t, 3>;

struct FaceInfo {
    uint32_t value = 0;
    uint32_t edges = 7; // the lowest three bits: which are visible
    int32_t materialID = 0;

    int getEdgeMask() const { return int(edges & 7); }
};

// Levels of detail are clouds of disks that stand in for the triangles; level 0 is the finest.
struct LevelRecord {
    float smallestArea = 0; // of the level's disks
    StaticBox box;
};

struct PtCloudDisk {
    Vector normal, centre;
    float radius = 0;
    uint32_t face = 0; // the largest of those that the disk stands for
};

#pragma pack(push, 4)
struct VoxelEntry {
    uint64_t offset = 0;
    StaticBox box;
    uint32_t flags = 0;
};
#pragma pack(pop)

static_assert(sizeof(ChannelHeader) == 16 && sizeof(LevelRecord) == 28 && sizeof(PtCloudDisk) == 32 &&
              sizeof(VoxelEntry) == 36 && sizeof(Transform) == 48);

} // namespace KUtils
