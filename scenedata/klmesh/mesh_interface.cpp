/*
 * Writes meshes as klmesh streams and reads their tables back. A stream is opened, gets its voxels
 * one after the other, and ends with the tables, whose offset is then put into the header;
 * MeshStreamState carries the entries and the place of that offset from call to call. Until the
 * end a new file has the offset 0, which the reader refuses. Two functions at the end map time to
 * frames.
 */
#include "scenedata/klmesh/mesh_interface.h"

#include "sdk/files/file_stream.h"
#include "sdk/files/replacement_file.h"

namespace KUtils {

namespace {

constexpr std::array<char, 7> magic = {'k', 'l', 'm', 'e', 's', 'h', 0};
constexpr std::array<char, 4> oldMagic = {'k', 'e', 'l', 'o'};
constexpr uint32_t fileVersion = 0x1000;

// Leaves the reader at the offset of the tables: at byte 4 in old files, otherwise at 11, behind
// the name and the version. Versions above fileVersion are refused.
bool readHeader(RecordReader& in) {
    if (in.take<std::array<char, 4>>() == oldMagic) return true;
    in.seek(0);
    return in.take<std::array<char, 7>>() == magic && in.take<uint32_t>() <= fileVersion && in.good;
}

// Squares are never negative, so an infinity can't cancel out in the sum, and a NaN carries
// through.
bool isFinite(const StaticBox& box) {
    return std::isfinite(Vector(box.min).lengthSqr() + Vector(box.max).lengthSqr());
}

// Reads in runs: bytes that are no table are recognised before they have taken much memory.
bool readTable(RecordReader& in, uint32_t count, VoxelTable& table) {
    constexpr uint32_t run = 4096;
    if (count > INT_MAX || !in.holds(uint64_t(count) * sizeof(VoxelEntry))) return false;
    while (table.size() < count && in.good)
        for (VoxelEntry entry : in.takeAll<VoxelEntry>(std::min(run, count - uint32_t(table.size())))) {
            if (entry.offset >= in.getSize() || !isFinite(entry.box)) return false;
            table.push_back(entry);
        }
    return in.good;
}

void writeTables(MeshStreamState& state, bool endWithZero) {
    RecordWriter& out = state.out;
    const uint64_t tableOffset = out.tell();
    for (const VoxelTable& table : state.directory.frames) {
        out.put(uint32_t(table.size()));
        out.putAll(table);
    }
    // The zero decides what a later append does: behind it openStream() begins a new frame,
    // without it the new voxels join the last one.
    if (endWithZero) out.put(uint32_t(0));
    const uint64_t end = out.tell();
    out.seek(state.directory.offsetPlace);
    out.put(tableOffset);
    out.seek(end);
    out.flush();
}

} // namespace

std::optional<MeshDirectory> MeshDirectory::read(PStream& stream) {
    RecordReader in(stream, 0);
    if (!readHeader(in)) return std::nullopt;
    MeshDirectory directory;
    directory.offsetPlace = in.tell();
    directory.tableOffset = in.take<uint64_t>();
    if (directory.tableOffset < in.tell()) return std::nullopt; // its writer never came to the end
    in.seek(directory.tableOffset);
    while (in.holds(sizeof(uint32_t)) && !directory.endsWithZero) {
        const auto count = in.take<uint32_t>();
        directory.endsWithZero = count == 0;
        if (count > 0 && !readTable(in, count, directory.frames.emplace_back())) return std::nullopt;
    }
    // A lone zero is a valid file without frames; tables that hold nothing at all are an error.
    if (!in.good || (directory.frames.empty() && !directory.endsWithZero)) return std::nullopt;
    return directory;
}

StaticBox MeshInterface::computeBBox() {
    StaticBox box;
    for (int i = 0; i < getNumVoxels(); i++) box.add(getVoxelBBox(i));
    return box;
}

bool MeshInterface::writeToStream(PStream* stream) {
    const std::unique_ptr<MeshStreamState> state = openStream(stream, false);
    if (!state) return false;
    for (int i = 0; i < getNumVoxels(); i++)
        if (!addVoxel(HeldVoxel(*this, i).get(), getVoxelBBox(i), getVoxelFlags(i), *state)) return false;
    writeTables(*state, false);
    return state->out.good;
}

bool MeshInterface::saveToFile(const char* name) {
    ReplacementFile file;
    PFileStream stream;
    if (!name || file.create(name) || stream.create(file.path(), 0)) return false;
    const bool written = writeToStream(&stream);
    // Closing comes first, so that it happens after a failed write, too, and its own error still
    // keeps the old file from being replaced.
    return stream.close() == 0 && written && file.replace() == 0;
}

std::unique_ptr<MeshStreamState> MeshInterface::openStream(PStream* stream, bool append) {
    auto state = std::make_unique<MeshStreamState>(*stream);
    MeshDirectory& directory = state->directory;
    RecordWriter& out = state->out;
    if (append) {
        std::optional<MeshDirectory> stored = MeshDirectory::read(*stream);
        if (!stored) return nullptr;
        directory = std::move(*stored);
        out.seek(directory.tableOffset); // the tables will stand behind the new voxels
    } else {
        out.put(magic);
        out.put(fileVersion);
        directory.offsetPlace = out.tell();
        out.put(uint64_t(0));
    }
    if (!append || directory.endsWithZero) directory.frames.emplace_back();
    return out.good ? std::move(state) : nullptr;
}

bool MeshInterface::addVoxel(const MeshVoxel* voxel, const StaticBox& box, uint32_t flags,
                             MeshStreamState& state) {
    state.directory.frames.back().push_back({state.out.tell(), box, flags});
    // The conditions stop at the first that fails: after one error no further voxel is written.
    state.out.require(state.out.good && voxel && isFinite(box) && voxel->writeToStream(&state.stream));
    return state.out.good;
}

// An empty frame gets an empty voxel, as a table without entries would end the list of tables.
bool MeshInterface::beginFrame(MeshStreamState& state) {
    if (state.directory.frames.back().empty()) {
        const MeshVoxel nothing;
        addVoxel(&nothing, StaticBox(), 0, state);
    }
    state.directory.frames.emplace_back();
    return state.out.good;
}

// If the last frame has no voxels, its count of 0 already ends the list, and a reader won't see
// that frame.
bool MeshInterface::finishStream(std::unique_ptr<MeshStreamState> state) {
    writeTables(*state, true);
    return state->out.good;
}

// The result is at least 0 and below the period: -0.5 in a period of 4 gives 3.5. A tiny negative
// value can round up to the period itself and then gives 0, as does a period of 0, for which fmod
// returns NaN.
double wrapAround(double value, double period) {
    const double rest = std::fmod(value, period), wrapped = rest < 0 ? rest + period : rest;
    return period > 0 && wrapped < period ? wrapped : 0;
}

double computeAnimFrame(double time, int type, int start, int length, double offset, double speed,
                        double* outSpeed) {
    const double played = speed * (time - start) + offset, last = double(length) - 1;
    // The lower limit is applied last, so a length of 0, where last is -1, gives 0.
    const auto within = [=](double frame) { return std::max(std::min(frame, last), 0.0); };
    // Looping is what remains if no type below matches: with start 10, length 5 and speed 1, time
    // 17 has played 7 frames and gives 10 + 2 = 12.
    double frame = start + wrapAround(played, length), speedThere = speed;
    if (type == animOnce) {
        frame = start + within(played);
    } else if (type == animPingPong) {
        // There and back takes 2 * last frames, as neither end is shown twice. With length 5 that
        // is 8, and a way of 6 lies on the way back, 8 - 6 = 2 frames from the first.
        const double way = wrapAround(played, 2 * last);
        // At the last frame it turns: what counts is the way that it goes next.
        const bool back = speed < 0 ? way > last : last > 0 && way >= last;
        frame = (back ? 2 * last - way : way) + start * speed;
        speedThere = back ? -speed : speed;
    } else if (type == animStill) {
        frame = within(start + offset);
        speedThere = 0;
    }
    if (outSpeed) *outSpeed = speedThere;
    return frame;
}

} // namespace KUtils
