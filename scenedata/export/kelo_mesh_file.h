#pragma once

// The meshes of the modeller on their way into a mesh file, or back from one: each is one voxel, a large one
// several.

#include "scenedata/export/kelo_mesh_data.h"
#include "scenedata/klmesh/mesh_interface.h"

#include <map>
#include <set>

namespace OrlKeloCore {

struct VoxelRecord {
    std::shared_ptr<KeloMeshData> data; // null: an empty record
    std::string name;
    KUtils::StaticBox box;
    int flags = 0;
    std::vector<std::string> names;

    bool operator==(const VoxelRecord&) const; // the name in any letter case
};

struct MeshExportSettings {
    std::wstring outputPath;
    bool fixedPreviewFaces = false; // else a mesh of n faces gives the preview about n^(2/3)
    int previewFaceCount = 0;       // shared among the meshes by their size
    int64_t totalFaceCount = 0;     // of all meshes; 0: they are counted here
};

class KeloMeshFile final : public KUtils::MeshInterface {
public:
    int getNumFrames() override { return 1; }
    int setCurrentFrame(float) override { return 0; }
    int getNumVoxels() override { return int(records.size()); }
    KUtils::StaticBox getVoxelBBox(int index) override; // outside the records: everything
    uint32_t getVoxelFlags(int index) override;         // outside the records: all
    KUtils::MeshVoxel* loadVoxel(int index, uint64_t* bytes, int tag) override; // a new one each time
    void releaseVoxel(KUtils::MeshVoxel*, uint64_t* bytes = nullptr) override;

    int addVoxelRecord(VoxelRecord); // its index
    // Without a box, that of its vertices.
    void addMesh(std::shared_ptr<KeloMeshData>, const char* name = nullptr,
                 std::vector<std::string> names = {}, const KUtils::StaticBox* box = nullptr);
    VoxelRecord getVoxelRecord(int index) const;
    VoxelRecord getPreviewRecord() const;
    int findVoxel(const VoxelRecord&) const; // -1: none
    void clear() { records.clear(); }

    bool load(const std::wstring& path); // appends the voxels of its first frame that has any
    // All meshes and a new preview of them. After a failure a file of that name is as it was.
    bool save(const MeshExportSettings&);
    bool makePreviewRecord(VoxelRecord& out, const MeshExportSettings&) const;
    static bool addVoxelToPreview(const KeloMeshData* source, KeloMeshData& preview,
                                  const MeshExportSettings&);

    bool collectMaterialIds(std::set<int>&) const; // false: no mesh has a list of them
    // For each id the prefix and its number.
    bool makeDefaultMultiMaterial(std::map<int, std::wstring>& names, const std::wstring& prefix) const;
    // The ids in use become 0, 1, 2, ...: the map receives those that change. How many there are, or -1 for
    // none.
    int buildMaterialRemap(std::map<int, int>&) const;
    int cleanMaterialIds(std::map<int, int>&); // and changes them

    // Null for a record without faces, or with indices beyond its lists.
    std::unique_ptr<KUtils::MeshVoxel> exportVoxel(const VoxelRecord&) const;
    // A voxel without triangles leaves the record as it is.
    static void importVoxel(const KUtils::MeshVoxel&, VoxelRecord& out,
                            const KUtils::StaticBox* box = nullptr, const int* flags = nullptr);

private:
    bool has(int index) const { return size_t(index) < records.size(); }
    void cutLargeMeshes();

    std::vector<VoxelRecord> records;
    std::vector<std::unique_ptr<KUtils::MeshVoxel>> handedOut;
};

} // namespace OrlKeloCore
