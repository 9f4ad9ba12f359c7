/*
 * Stores the channels of a voxel and answers questions about its surface from them. addChannel
 * copies data in, sortChannels makes later lookups binary, and get() hands out typed views, which
 * are empty if the channel is missing or its elements have another size. The queries for triangles
 * build on getCorners, which reads three values through a face's index triple. With a point cloud
 * loaded, getPoints gives disks, and getSurfacePoint takes disk coordinates instead of weights.
 * Rays are passed on to the trees.
 */
#include "scenedata/klmesh/mesh_voxel.h"

#include "scenedata/klmesh/point_cloud.h"
#include "scenedata/klmesh/voxel_trees.h"

#include <cstring>

namespace KUtils {

namespace {

// A negative index turns into a huge size_t, so the one comparison rejects it too.
template<class T> const T* find(std::span<T> list, int index) {
    return size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

bool isFinite(const Vector& v) { return std::isfinite(v.lengthSqr()); }

} // namespace

MeshVoxel::MeshVoxel() : trees(std::make_unique<VoxelTrees>(*this)) {}
MeshVoxel::~MeshVoxel() = default;

void MeshVoxel::addChannel(const ChannelHeader& header, const void* data) {
    const size_t size = header.getByteSize();
    MeshChannel& channel = channels.emplace_back(header);
    // An empty channel gets a block too, because null data means not loaded. The append may move
    // the MeshChannel objects, so pointers from getChannel are no longer valid, but spans into
    // their data are.
    channel.data = std::make_unique_for_overwrite<std::byte[]>(size);
    if (size) std::memcpy(channel.data.get(), data, size);
    sorted = false;
}

void MeshVoxel::sortChannels() {
    // Stable, so of channels with the same id the first added stays first, and the binary search
    // finds the same one as the linear search.
    std::ranges::stable_sort(channels, {}, &MeshChannel::id);
    sorted = true;
}

const MeshChannel* MeshVoxel::getChannel(int id) const {
    const auto found = sorted ? std::ranges::lower_bound(channels, id, {}, &MeshChannel::id)
                              : std::ranges::find(channels, id, &MeshChannel::id);
    return found != channels.end() && found->id == id ? &*found : nullptr;
}

const MeshChannel* MeshVoxel::getMapChannel(int number) const {
    if (number != -1)
        return isAmong(number, 0, mostMapChannels) ? getChannel(mapVertexChannels + number) : nullptr;
    const MeshChannel* lowest = nullptr;
    for (const MeshChannel& channel : channels)
        if (isAmong(channel.id, mapVertexChannels, mostMapChannels) && (!lowest || channel.id < lowest->id))
            lowest = &channel;
    return lowest;
}

// Gaps count too: map channels 0 and 2 give 3.
int MeshVoxel::countListedMapChannels() const {
    int count = 0;
    for (const MeshChannel& channel : channels)
        if (isAmong(channel.id, mapVertexChannels, mostListedMapChannels))
            count = std::max(count, channel.id - mapVertexChannels + 1);
    return count;
}

std::span<const std::byte> MeshVoxel::getBytes(int id) const {
    const MeshChannel* channel = getChannel(id);
    return channel ? channel->getBytes() : std::span<std::byte>();
}

std::string_view MeshVoxel::getText(int id) const {
    const std::span<const std::byte> bytes = getBytes(id);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return text.substr(0, text.find('\0'));
}

// Missing channels pass, as an empty list has nothing that fails.
bool MeshVoxel::isWhole() const {
    return !damaged && std::ranges::all_of(get<Vector>(vertexChannel), isFinite) &&
           std::ranges::all_of(get<Vector>(normalChannel), isFinite);
}

uint64_t MeshVoxel::getMemUsage() const {
    uint64_t bytes = sizeof *this + uint64_t(trees->getMemUsage());
    for (const MeshChannel& channel : channels) bytes += sizeof channel + channel.getBytes().size();
    return extraction ? bytes + extraction->getMemUsage() : bytes;
}

void MeshVoxel::applyFaceMask(const std::vector<bool>& mask) {
    const auto channel = std::ranges::find(channels, faceChannel, &MeshChannel::id);
    if (channel == channels.end() || !channel->data || mask.size() < channel->count) return;
    // The span has to be taken before count becomes 0, as its length comes from count. Faces then
    // move down in place: mask 1, 0, 1 puts face 2 into place 1 and leaves count at 2. The writing
    // place does not get ahead of the reading one, so no face is lost unread.
    const std::span<IndexTriple> faces = channel->getElements<IndexTriple>();
    channel->count = 0;
    for (size_t face = 0; face < faces.size(); face++)
        if (mask[face]) faces[channel->count++] = faces[face];
}

std::span<const PtCloudDisk> MeshVoxel::getPoints() const {
    return isPointCloud() ? get<PtCloudDisk>(levelPointChannels + level) : std::span<PtCloudDisk>();
}

int64_t MeshVoxel::prepareTrees(ThreadManager* threadManager, VoxelMotion motion) {
    return trees->addUser(threadManager, motion);
}
int64_t MeshVoxel::releaseTrees(VoxelMotion motion) { return trees->removeUser(motion); }
bool MeshVoxel::intersectRay(RayQuery& ray, VoxelMotion motion, uint32_t callerTag) const {
    return trees->intersect(ray, motion, callerTag);
}

std::optional<CornerValues> MeshVoxel::getCorners(int valueChannel, int indexChannel, int face) const {
    const std::span<Vector> values = get<Vector>(valueChannel);
    const IndexTriple* triple = find(get<IndexTriple>(indexChannel), face);
    // Testing the largest index covers the three reads below.
    if (!triple || std::ranges::max(*triple) >= values.size()) return std::nullopt;
    return CornerValues{{values[(*triple)[0]], values[(*triple)[1]], values[(*triple)[2]]}};
}

std::optional<CornerValues> MeshVoxel::getMapCorners(int mapChannel, int face) const {
    const MeshChannel* channel = getMapChannel(mapChannel);
    if (!channel || isPointCloud()) return std::nullopt;
    // dependentID of a map channel is the id of its index triples, so a vertex can have different
    // uvw in different faces.
    return getCorners(channel->id, channel->dependentID, face);
}

const Transform* MeshVoxel::getPointMap(int mapChannel, int point) const {
    const MeshChannel* channel = getMapChannel(mapChannel);
    const int number = channel ? channel->id - mapVertexChannels : -1;
    if (!isPointCloud() || !isAmong(number, 0, levelMapCount)) return nullptr;
    // The same layout as in addLevel: with 3 maps per level, map 1 of level 2 is channel
    // levelMapChannels + 7.
    return find(get<Transform>(levelMapChannels + level * levelMapCount + number), point);
}

FaceInfo MeshVoxel::getFaceInfo(int face) const {
    const FaceInfo* info = find(get<FaceInfo>(faceInfoChannel), face);
    return info ? *info : FaceInfo();
}

Vector MeshVoxel::getSurfacePoint(int face, const float w[3]) const {
    if (const PtCloudDisk* disk = find(getPoints(), face)) return getDiskPoint(*disk, w);
    const std::optional<CornerValues> corners = getCorners(vertexChannel, faceChannel, face);
    return corners ? corners->at(w) : Vector();
}

Vector MeshVoxel::getSurfaceVelocity(int face, const float w[3]) const {
    const std::optional<CornerValues> velocities = getCorners(velocityChannel, faceChannel, face);
    return velocities ? velocities->at(w) : Vector();
}

// For a triangle the length is twice its area. Corners (0,0,0), (1,0,0), (0,1,0) give (0,0,1), or
// the opposite if isTurnedAround.
Vector MeshVoxel::getObjectGeomNormal(int face) const {
    Vector normal;
    if (const PtCloudDisk* disk = find(getPoints(), face))
        normal = disk->normal;
    else if (const std::optional<CornerValues> p = getCorners(vertexChannel, faceChannel, face))
        normal = cross((*p)[1] - (*p)[0], (*p)[2] - (*p)[0]);
    return isTurnedAround() ? -normal : normal;
}

bool MeshVoxel::isTurnedAround() const {
    constexpr size_t fifthWord = 4 * sizeof(uint32_t);
    const std::span<const std::byte> bytes = getBytes(orientationChannel);
    uint32_t turned = 0;
    // The word is at bytes 16 to 19; a shorter channel means not turned.
    if (bytes.size() >= fifthWord + sizeof turned) std::memcpy(&turned, &bytes[fifthWord], sizeof turned);
    return turned != 0;
}

std::optional<Vector> MeshVoxel::findStoredNormal(int face, const float w[3]) const {
    if (isPointCloud()) {
        const Vector* normal = find(get<Vector>(levelNormalChannels + level), face);
        return normal ? std::optional(*normal) : std::nullopt;
    }
    // Normals may have index triples of their own; otherwise they share those of the vertices.
    const int indices = getChannel(faceNormalChannel) ? faceNormalChannel : faceChannel;
    const std::optional<CornerValues> normals = getCorners(normalChannel, indices, face);
    const Vector normal = normals ? normals->at(w) : Vector();
    // A NaN or infinite result counts as no normal, so that getObjectShadingNormal falls back to
    // the geometric one.
    return normals && isFinite(normal) ? std::optional(normal) : std::nullopt;
}

Vector MeshVoxel::getObjectShadingNormal(int face, const float w[3]) const {
    const std::optional<Vector> stored = findStoredNormal(face, w);
    return stored ? *stored : getObjectGeomNormal(face);
}

} // namespace KUtils
