/*
 * Reads ranges of voxels per object from a block in a preview voxel, and turns a choice of names
 * or ids into one bit per voxel. read takes the words in a fixed order, so its skips have to match
 * the layout; selectVisibleVoxels then needs the records alone.
 */
#include "scenedata/klmesh/object_table.h"

namespace KUtils {

std::optional<MeshFileObjectTable> MeshFileObjectTable::read(MeshInterface& mesh) {
    int preview = mesh.getNumVoxels() - 1;
    while (preview >= 0 && !(mesh.getVoxelFlags(preview) & voxelPreview)) preview--;
    // preview is -1 if the search found none, and loading then gives null. The voxel stays held
    // while its bytes are read below.
    const HeldVoxel voxel(mesh, preview);
    if (!voxel || voxel->getBytes(objectTableChannel).empty()) return std::nullopt;

    // How many words to skip in the table and in each record: sums, counts and ranges that say nothing about
    // voxels.
    constexpr int tableWords = 5, recordWords = 4;
    BlockReader in(voxel->getBytes(objectTableChannel));
    const auto skip = [&](int words) {
        while (words--) in.takeWord();
    };
    MeshFileObjectTable table;
    skip(tableWords);
    for (uint32_t left = in.takeWord(); left > 0 && in.good; left--) {
        MeshFileObjectRecord record;
        record.id = int(in.takeWord());
        record.name = in.takeText();
        skip(recordWords);
        record.voxelStart = in.takeWord();
        record.voxelEnd = in.takeWord();
        if (in.good) table.records.push_back(std::move(record));
    }
    return table;
}

std::vector<bool> MeshFileObjectTable::selectVisibleVoxels(const std::set<std::string>& names,
                                                           const std::set<int>& ids, bool include,
                                                           int voxelCount) const {
    std::vector<bool> visible(size_t(voxelCount), !include);
    for (const MeshFileObjectRecord& record : records) {
        // Ranges exclude voxelEnd and are cut to voxelCount. Of 5 voxels, a match from 1 to 3
        // gives 0, 1, 1, 0, 0 with include, and 1, 0, 0, 1, 1 without.
        const uint32_t end = std::min(record.voxelEnd, uint32_t(voxelCount));
        if (record.voxelStart < end && (names.contains(record.name) || ids.contains(record.id)))
            std::fill(visible.begin() + record.voxelStart, visible.begin() + end, include);
    }
    return visible;
}

} // namespace KUtils
