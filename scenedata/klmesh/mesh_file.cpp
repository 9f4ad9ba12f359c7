/*
 * Keeps the tables of all frames in memory and reads a voxel when its first user asks for it. An
 * index goes through the list of visible entries, which point into the tables, so the tables must
 * stay put until the file is closed. Users of the same entry at the same time offset share one
 * voxel, and the last release frees it.
 */
#include "scenedata/klmesh/mesh_file.h"

#include "sdk/text/wide_text.h"

namespace KUtils {

bool DefMeshFile::loadFile(const char* name) {
    closeFile();
    if (stream.openFile(name, fileRead, shareRead, openExisting)) return false;
    std::optional<MeshDirectory> directory = MeshDirectory::read(stream);
    if (!directory) {
        closeFile();
        return false;
    }
    frames = std::move(directory->frames);
    listVisibleVoxels();
    return true;
}

void DefMeshFile::closeFile() {
    loaded.clear();
    visible.clear();
    distanceThresholds.clear();
    voxelMask.clear();
    frames.clear();
    frame = 0;
    timeOffset = 0;
    if (stream.isOpen()) stream.close();
}

// Of two frames, time 2.75 gives frame 0 and an offset of 0.75; time -0.25 gives frame 1 and the
// same offset.
int DefMeshFile::setCurrentFrame(float time) {
    const double within = wrapAround(time, getNumFrames());
    const int before = std::exchange(frame, int(within));
    timeOffset = float(within - frame);
    if (frame != before) listVisibleVoxels();
    return frame;
}

void DefMeshFile::applyVoxelMask(std::vector<bool> mask) {
    voxelMask = std::move(mask);
    listVisibleVoxels();
}

// Masking shifts the indices: with the mask 1, 0, 1 on three plain voxels, index 1 is the third
// one stored.
void DefMeshFile::listVisibleVoxels() {
    visible.clear();
    if (frames.empty()) return;
    const VoxelTable& table = frames[size_t(frame)];
    for (size_t i = 0; i < table.size(); i++)
        if (voxelMask.size() < table.size() || voxelMask[i] || table[i].flags & voxelPreview)
            visible.push_back(&table[i]);
}

const VoxelEntry* DefMeshFile::findEntry(int index) const {
    return size_t(index) < visible.size() ? visible[size_t(index)] : nullptr;
}

StaticBox DefMeshFile::getVoxelBBox(int index) {
    const VoxelEntry* entry = findEntry(index);
    return entry ? entry->box : StaticBox();
}

uint32_t DefMeshFile::getVoxelFlags(int index) {
    const VoxelEntry* entry = findEntry(index);
    return entry ? entry->flags : 0;
}

// A threshold of 0 means that none is set: answers of 5, 3 and 4 leave 3, but after a 0 the next
// answer counts. Voxels already read keep theirs.
void DefMeshFile::setDistanceFunction(const DistanceFunction& distanceAt) {
    for (const VoxelEntry* entry : visible) {
        const float distance = distanceAt((Vector(entry->box.min) + Vector(entry->box.max)) * 0.5f);
        float& threshold = distanceThresholds[entry];
        if (distance < threshold || threshold == 0) threshold = distance;
    }
}

MeshVoxel* DefMeshFile::loadVoxel(int index, uint64_t* bytes, int tag) {
    if (bytes) *bytes = 0;
    const Key key{findEntry(index), timeOffset};
    if (!key.entry) return nullptr;
    std::unique_lock lock(loadedLock);
    Loaded& voxel = loaded[key];
    // Counting the user before the lock is let go keeps others from freeing the voxel while this
    // thread reads it. The reference stays valid, as a map doesn't move its elements.
    if (voxel.users++ == 0) voxel.key = key;
    lock.unlock();
    try {
        const uint64_t taken = read(voxel, index, tag);
        if (bytes) *bytes = taken;
    } catch (...) {
        releaseVoxel(&voxel);
        throw;
    }
    return &voxel;
}

// Reads a voxel for its first user; others wait for that. Returns the bytes of memory that this call took.
uint64_t DefMeshFile::read(Loaded& voxel, int index, int tag) {
    std::lock_guard lock(voxel.reading);
    if (voxel.isRead) return 0;
    const VoxelEntry& entry = *voxel.key.entry;
    voxel.index = index;
    voxel.tag = tag;
    // Several threads may be here at once, each with another voxel, so the map may only be
    // searched: operator[] could insert.
    if (const auto found = distanceThresholds.find(&entry); found != distanceThresholds.end())
        voxel.distanceThreshold = found->second;
    voxel.readFromStream(&stream, entry.offset, timeOffset, streamLock);
    if (entry.flags & voxelPreview) voxel.applyFaceMask(faceMask);
    voxel.isRead = true;
    if (onDamagedVoxel && !voxel.isWhole()) onDamagedVoxel(int(&entry - frames[size_t(frame)].data()));
    return voxel.getMemUsage();
}

void DefMeshFile::releaseVoxel(MeshVoxel* released, uint64_t* bytes) {
    // Takes the voxel out of the map under the lock, but frees it at the end of the function, when
    // the lock is gone.
    decltype(loaded)::node_type gone;
    if (auto* voxel = static_cast<Loaded*>(released)) {
        std::lock_guard lock(loadedLock);
        if (--voxel->users == 0) gone = loaded.extract(voxel->key);
    }
    if (bytes) *bytes = gone ? gone.mapped().getMemUsage() : 0;
}

std::unique_ptr<MeshFile> newDefaultMeshFile() { return std::make_unique<DefMeshFile>(); }

std::unique_ptr<MeshFile> newMeshFile(const char* fileName) {
    const std::wstring name = narrowToWide(fileName ? fileName : "");
    const size_t dot = name.rfind('.');
    if (name.empty() || (dot != name.npos && equalIgnoringCase(name.substr(dot + 1), L"abc"))) return nullptr;
    return newDefaultMeshFile();
}

} // namespace KUtils
