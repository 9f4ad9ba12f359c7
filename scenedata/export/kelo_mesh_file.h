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

    bool operator==(const VoxelRecord&) const; // compares `name` in any letter case
};

struct MeshExportSettings {
    std::wstring outputPath;
    bool fixedPreviewFaces = false; // false: of n faces of a mesh, the preview gets about n^(2/3)
    int previewFaceCount = 0;       // if fixed: shared among the meshes by their size
    int64_t totalFaceCount = 0;     // of all meshes; 0: save() counts them
};

class KeloMeshFile final : public KUtils::MeshInterface {
public:
    int getNumFrames() override { return 1; }
    int setCurrentFrame(float) override { return 0; }
    int getNumVoxels() override { return int(records.size()); }
    KUtils::StaticBox getVoxelBBox(int index) override; // an endless box if there is no such record
    uint32_t getVoxelFlags(int index) override;         // all flags if there is no such record
    KUtils::MeshVoxel* loadVoxel(int index, uint64_t* bytes, int tag) override; // a new one each time
    void releaseVoxel(KUtils::MeshVoxel*, uint64_t* bytes = nullptr) override;

    int addVoxelRecord(VoxelRecord); // returns its index
    // Without a box, the mesh gets that of its vertices.
    void addMesh(std::shared_ptr<KeloMeshData>, const char* name = nullptr,
                 std::vector<std::string> names = {}, const KUtils::StaticBox* box = nullptr);
    VoxelRecord getVoxelRecord(int index) const;
    VoxelRecord getPreviewRecord() const;
    int findVoxel(const VoxelRecord&) const; // -1: none
    void clear() { records.clear(); }

    bool load(const std::wstring& path); // appends the voxels of the file's first frame that has any
    // Writes all meshes, with a new preview. If that fails, an older file of that name stays as it was.
    bool save(const MeshExportSettings&);
    bool makePreviewRecord(VoxelRecord& out, const MeshExportSettings&) const;
    static bool addVoxelToPreview(const KeloMeshData* source, KeloMeshData& preview,
                                  const MeshExportSettings&);

    bool collectMaterialIds(std::set<int>&) const; // false: no mesh has a list of material ids
    // Names each material id in use: the prefix, then the id.
    bool makeDefaultMultiMaterial(std::map<int, std::wstring>& names, const std::wstring& prefix) const;
    // Numbers the material ids in use 0, 1, 2, ...: the map receives those that are to change, with their new
    // ones. Returns how many ids are in use, or -1 for none.
    int buildMaterialRemap(std::map<int, int>&) const;
    int cleanMaterialIds(std::map<int, int>&); // the same, and changes the ids in the records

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
