// How a voxel is written as a block of a file, and read back.

#include "scenedata/klmesh/mesh_voxel.h"
#include "scenedata/klmesh/records.h"

#include <zlib.h>

#include <utility>

namespace KUtils {

namespace {

// Adds the header's fields and then the bytes as 32-bit words, modulo 2^32. Up to 3 bytes left at
// the end are added one by one: 6 bytes count as one word and two single bytes.
uint32_t checksumOf(const ChannelHeader& header, std::span<const std::byte> bytes) {
    uint32_t sum = header.elementSize + header.count + header.id + header.dependentID + header.flags;
    for (uint32_t word; bytes.size() >= sizeof word; bytes = bytes.subspan(sizeof word)) {
        std::memcpy(&word, bytes.data(), sizeof word);
        sum += word;
    }
    for (std::byte rest : bytes) sum += uint32_t(rest);
    return sum;
}

void writeCompressed(RecordWriter& out, std::span<const std::byte> bytes) {
    // `length` goes into compress as the room there is and comes out as the size used. Channels
    // are at most INT_MAX bytes, so the packed size fits the 32 bits written before it.
    uLongf length = compressBound(bytes.size());
    const auto packed = std::make_unique_for_overwrite<Bytef[]>(length);
    out.require(compress(packed.get(), &length, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()) ==
                Z_OK);
    out.put(uint32_t(length));
    out.putBytes(packed.get(), length);
}

// Whether packed bytes give exactly `size` bytes. Unpacks them piece by piece and keeps none.
bool inflatesTo(std::span<const Bytef> packed, uint64_t size) {
    z_stream stream = {};
    if (inflateInit(&stream) != Z_OK) return false;
    stream.next_in = const_cast<Bytef*>(packed.data());
    stream.avail_in = uInt(packed.size());
    int status = Z_OK;
    // Output past `size` ends the loop, so a stream that would grow without end costs at most one
    // more scratch buffer. Input that stops early ends it too, as inflate then reports an error
    // instead of Z_OK.
    for (Bytef scratch[1 << 15]; status == Z_OK && stream.total_out <= size;) {
        stream.next_out = scratch;
        stream.avail_out = sizeof scratch;
        status = inflate(&stream, Z_NO_FLUSH);
    }
    const bool whole = status == Z_STREAM_END && stream.total_out == size;
    inflateEnd(&stream);
    return whole;
}

// Unpacks bytes; null unless they give exactly `size`. If that is far more than packed bytes usually give,
// inflatesTo checks it before memory is taken for it.
std::unique_ptr<std::byte[]> inflateWhole(std::span<const Bytef> packed, uint64_t size) {
    // 1000 packed bytes may claim up to 16 * 1000 + 65536 = 81536 bytes before they are unpacked
    // twice. A higher gain is possible with zlib, so it is checked, not refused.
    constexpr uint64_t usualGain = 16, smallSize = 1 << 16;
    if (size > usualGain * packed.size() + smallSize && !inflatesTo(packed, size)) return nullptr;
    auto data = std::make_unique_for_overwrite<std::byte[]>(size);
    // Longer contents make uncompress fail, shorter ones leave `length` below `size`. For size 0
    // the array is empty but not null, so null is left to mean failure.
    uLongf length = size;
    const int status =
        uncompress(reinterpret_cast<Bytef*>(data.get()), &length, packed.data(), packed.size());
    return status == Z_OK && length == size ? std::move(data) : nullptr;
}

// The size that the elements of a channel must have; 0: any.
uint32_t elementSizeOf(int id) {
    switch (id) {
    case vertexChannel:
    case normalChannel:
    case velocityChannel:
        return sizeof(Vector);
    case faceChannel:
    case faceNormalChannel:
        return sizeof(IndexTriple);
    case faceInfoChannel:
        return sizeof(FaceInfo);
    case levelTableChannel:
        return sizeof(LevelRecord);
    }
    if (isAmong(id, levelPointChannels, mostLevels)) return sizeof(PtCloudDisk);
    if (isAmong(id, mapVertexChannels, mostMapChannels)) return sizeof(Vector);
    // Channels not named here, such as the extra and map channels of the levels, may have elements
    // of any size.
    return isAmong(id, mapFaceChannels, mostMapChannels) ? sizeof(IndexTriple) : 0;
}

// The list that a channel's indices point into, or noChannel.
int indexedBy(int id) {
    if (id == faceChannel) return vertexChannel;
    if (id == faceNormalChannel) return normalChannel;
    // Map faces and map vertices are paired by their offset: the third face channel points into
    // the third vertex channel.
    return isAmong(id, mapFaceChannels, mostMapChannels) ? id - mapFaceChannels + mapVertexChannels
                                                         : noChannel;
}

} // namespace

// Writes the number of channels, their headers, each channel's packed length and bytes, and last
// the checksums; Reader::readHeaders relies on this order. A voxel that was loaded as a point
// cloud and left channels out cannot be written, as each channel needs its data.
bool MeshVoxel::writeToStream(PStream* stream) const {
    RecordWriter out(*stream);
    std::vector<ChannelHeader> headers;
    std::vector<uint32_t> checksums;
    for (const MeshChannel& channel : channels) {
        out.require(channel.data && channel.getByteSize() <= INT_MAX);
        ChannelHeader& header = headers.emplace_back(channel);
        // Set in the copy of the header, not in the channel, and before the checksum, which
        // includes the flags.
        header.flags |= channelCompressed;
        checksums.push_back(checksumOf(header, channel.getBytes()));
    }
    out.require(!damaged);
    out.put(uint32_t(headers.size()));
    out.putAll(headers);
    for (const MeshChannel& channel : channels)
        if (out.good) writeCompressed(out, channel.getBytes());
    out.putAll(checksums);
    return out.good;
}

// Checksums are not compared: files with other sums have always been read.
class MeshVoxel::Reader {
public:
    Reader(MeshVoxel& voxel, PStream& stream) : voxel(voxel), stream(stream) {}

    // Does all the reading from the stream, and runs under the caller's lock. The level is chosen
    // between headers and data because it decides which channels are worth reading. The level
    // table already has its data by then.
    void fetch(uint64_t position) {
        readHeaders(position);
        chooseLevel();
        for (Area& area : areas)
            if (!isDropped(area.channel.id) && !area.channel.data) fetch(area);
    }

    // Needs no stream. All channels are unpacked before the first index check, since a check looks
    // at the list of another channel.
    void unpack(float timeOffset) {
        for (Area& area : areas) unpack(area);
        // Areas refer to elements of voxel.channels, so they must be gone before sorting moves
        // those.
        areas.clear();
        voxel.sortChannels();
        for (MeshChannel& channel : voxel.channels) {
            if (!voxel.isPointCloud()) checkIndices(channel);
            voxel.damaged |= channel.fault != MeshChannel::none;
        }
        if (std::abs(timeOffset) > 1e-6f) move(timeOffset);
    }

private:
    // Where a channel's data lies in the file.
    struct Area {
        MeshChannel& channel;
        uint64_t position, length;
        std::vector<Bytef> packed = {}; // from fetch to unpack
    };

    void readHeaders(uint64_t position) {
        RecordReader in(stream, position);
        const auto count = in.take<uint32_t>();
        // A number of channels above noChannel cannot be right and is treated like a failed read.
        in.good = in.good && count <= noChannel;
        for (const ChannelHeader& header : in.takeAll<ChannelHeader>(count))
            voxel.channels.emplace_back(header).flags &= ~channelMemoryOnly;
        voxel.damaged = !in.good;
        // A second loop, because areas keep references to the channels: adding another channel
        // could move them all.
        for (MeshChannel& channel : voxel.channels) {
            // A compressed channel has its packed length in front of its bytes; for others the
            // header gives the length.
            const uint64_t length =
                channel.flags & channelCompressed ? in.take<uint32_t>() : channel.getByteSize();
            const uint64_t start = in.tell();
            // Skips the data even if the channel turns out unfit, so that the next one is found.
            in.skip(length);
            const uint32_t wanted = elementSizeOf(channel.id);
            // An empty channel may state any element size.
            const bool fits = !wanted || !channel.count || channel.elementSize == wanted;
            if (in.good && fits && channel.getByteSize() <= INT_MAX)
                areas.push_back({channel, start, length});
            else
                channel.fault = MeshChannel::unreadable;
        }
    }

    void fetch(Area& area) {
        RecordReader in(stream, area.position);
        MeshChannel& channel = area.channel;
        if (channel.flags & channelCompressed) {
            area.packed = in.takeAll<Bytef>(uint32_t(area.length));
            // Even an empty channel has some packed bytes, so none at all means that reading
            // failed. Unpacking is left for later, outside the lock.
            if (!area.packed.empty()) return;
        } else {
            channel.data = std::make_unique_for_overwrite<std::byte[]>(area.length);
            if (in.takeBytes(channel.data.get(), area.length)) return;
        }
        drop(channel, MeshChannel::unreadable);
    }

    static void unpack(Area& area) {
        // Nothing is packed if the channel was stored plain, left out, not readable or, like the
        // level table, unpacked before.
        if (area.packed.empty()) return;
        area.channel.data = inflateWhole(std::exchange(area.packed, {}), area.channel.getByteSize());
        if (!area.channel.data) area.channel.fault = MeshChannel::unreadable;
    }

    static void drop(MeshChannel& channel, MeshChannel::Fault fault) {
        channel.data = nullptr;
        channel.fault = fault;
    }

    // Levels go from fine to coarse, and the first with a smallest area above the threshold is
    // taken. With areas of 12, 50 and 200, a threshold of 2 gives full detail, as 12 / 4 = 3 is
    // above it; 3 gives level 0, 20 gives level 1, and 1000 the last level. Without a usable table
    // or the level's points, it stays at noLevels and the triangles are used.
    void chooseLevel() {
        voxel.level = noLevels;
        const auto area =
            std::ranges::find(areas, levelTableChannel, [](Area& one) { return one.channel.id; });
        if (area == areas.end()) return;
        fetch(*area);
        unpack(*area);
        const std::span<const LevelRecord> levels = area->channel.getElements<LevelRecord>();
        if (levels.empty() || levels.size() > mostLevels) return;
        levelCount = int(levels.size());

        const float threshold = voxel.distanceThreshold;
        // Full detail needs the vertices; a voxel stored with points alone goes on to its finest
        // fitting level.
        if (0.25f * levels[0].smallestArea > threshold && voxel.getChannel(vertexChannel)) {
            voxel.level = fullDetail;
            return;
        }
        int level = 0;
        while (level < levelCount - 1 && !(levels[size_t(level)].smallestArea > threshold)) level++;
        if (!voxel.getChannel(levelPointChannels + level)) return;
        voxel.level = level;
        voxel.levelMapCount = voxel.countListedMapChannels();
    }

    // A point cloud needs neither the triangles nor the other levels.
    bool isDropped(int id) const {
        if (!voxel.isPointCloud()) return false;
        for (int first : {levelPointChannels, levelExtraChannels})
            if (isAmong(id, first, levelCount)) return id != first + voxel.level;
        // The map channels of the levels lie one level after the other. With 3 levels of 2 maps,
        // level 1 keeps offsets 2 and 3 and drops 0, 1, 4 and 5.
        const int maps = voxel.levelMapCount;
        if (isAmong(id, levelMapChannels, levelCount * maps))
            return !isAmong(id, levelMapChannels + voxel.level * maps, maps);
        constexpr int ofTriangles[] = {vertexChannel,     faceChannel,       normalChannel,
                                       faceNormalChannel, faceInfoChannel,   velocityChannel,
                                       setNamesChannel,   mapVertexChannels, mapFaceChannels};
        return std::ranges::count(ofTriangles, id) > 0;
    }

    // One index beyond its list drops the whole channel: with 4 vertices, 3 is the largest
    // allowed. If the list itself could not be read, its size is 0 and its faces go too.
    void checkIndices(MeshChannel& channel) const {
        const int list = indexedBy(channel.id);
        const std::span<const IndexTriple> faces = channel.getElements<IndexTriple>();
        if (list == noChannel || faces.empty()) return;
        uint32_t largest = 0;
        for (const IndexTriple& face : faces) largest = std::max({largest, face[0], face[1], face[2]});
        if (largest >= voxel.get<Vector>(list).size()) drop(channel, MeshChannel::badIndex);
    }

    void move(float time) {
        const std::span<Vector> vertices = voxel.get<Vector>(vertexChannel);
        const std::span<const Vector> velocities = voxel.get<Vector>(velocityChannel);
        // Vertices without a velocity stay where they are.
        for (size_t i = 0; i < std::min(vertices.size(), velocities.size()); i++)
            vertices[i] += velocities[i] * time;
    }

    MeshVoxel& voxel;
    PStream& stream;
    std::vector<Area> areas; // of the channels that can be read
    int levelCount = 0;
};

void MeshVoxel::readFromStream(PStream* stream, uint64_t position, float timeOffset, std::mutex& streamLock) {
    channels.clear();
    sorted = false;
    Reader reader(*this, *stream);
    {
        // Held for reading alone, so other threads can use the stream while this one unpacks.
        std::lock_guard lock(streamLock);
        reader.fetch(position);
    }
    reader.unpack(timeOffset);
}

} // namespace KUtils
