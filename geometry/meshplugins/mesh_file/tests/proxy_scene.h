/*
 * Builds scene descriptions as JSON text and test voxels from a Sheet, and offers small probes for
 * the results. A test writes voxels to a file, names that file in a proxy description, and then
 * measures depths or counts messages. The Proxies fixture supplies the folder and the usual path.
 */
#pragma once

// Scenes with a proxy, and files for them.

#include "geometry/meshplugins/tests/surfaces.h"
#include "scenedata/klmesh/tests/mesh_files.h"

namespace KUtils {

// The plug-in "proxy"; params begins with a comma.
inline std::string proxyOf(const std::string& path, const std::string& params = "") {
    return R"({"type": "GeomMeshFile", "name": "proxy", "params": {"file": ")" + path + "\"" + params + "}}";
}
inline std::string placedProxyOf(const std::string& path, const std::string& params = "",
                                 const std::string& nodeParams = R"("visible": true)") {
    return proxyOf(path, params) + "," + node("proxy", nodeParams);
}

// The mesh of that name, smoothed.
inline std::string smoothedOf(const std::string& mesh, const std::string& name,
                              const std::string& nodeParams = R"("visible": true)") {
    // The mesh is described first, because the smoothing plug-in refers to it by name.
    return mesh +
           R"(, {"type": "GeomStaticSmoothedMesh", "name": "smooth", "params": {"mesh": {"plugin": ")" +
           name + R"("}, "use_globals": false, "view_dep": false, "edge_length": 0.05}},)" +
           node("smooth", nodeParams);
}

// The sheet in strips, each a voxel with vertices of its own.
inline std::vector<TestVoxel> inStrips(const Sheet& sheet, size_t count, bool withVelocities = false) {
    // Needs at least one face per strip, as the least and greatest vertex of an empty strip do not
    // exist.
    std::vector<TestVoxel> voxels;
    const size_t faceCount = sheet.faces.size() / 3;
    for (size_t strip = 0; strip < count; strip++) {
        // Rounding down at both ends leaves no gap and no overlap: 5 faces in 2 strips give 0 to 2
        // and 2 to 5.
        const size_t first = faceCount * strip / count, end = faceCount * (strip + 1) / count;
        const auto [least, greatest] =
            std::ranges::minmax(std::span(&sheet.faces[3 * first], 3 * (end - first)));
        const auto partOf = [=](const std::vector<Vector>& all) {
            // Takes the whole run from the least to the greatest vertex used, so neighbours may
            // both hold a vertex. Face indices are then counted from least.
            return std::vector(&all[least], &all[greatest] + 1);
        };
        std::vector<IndexTriple> faces(end - first);
        std::vector<FaceInfo> infos;
        for (size_t face = first; face < end; face++) {
            for (size_t k = 0; k < 3; k++)
                faces[face - first][k] = uint32_t(sheet.faces[3 * face + k] - least);
            infos.push_back({0, uint32_t(face % 8), sheet.materialIDs[face]});
        }
        TestVoxel& voxel = voxels.emplace_back().withTriangles(partOf(sheet.vertices), faces);
        voxel.with(normalChannel, partOf(sheet.normals))
            .with(faceNormalChannel, faces)
            .with(faceInfoChannel, infos);
        voxel.withMap(1, partOf(sheet.uvws), faces);
        if (withVelocities) voxel.withVelocities(partOf(sheet.velocities));
    }
    return voxels;
}

// How far below z = 10 the surface is there; 0: there is none.
inline double depthAt(MeshScene& scene, float x, float y, double time = 0) {
    double depth = 0;
    scene.trace(
        {x, y, 10}, {0, 0, -1}, [&](KeloContext& ctx) { depth = ctx.hitDistance; }, time);
    // The ray starts at z = 10, so a surface at height 3 gives 7, and 10 minus the result is the
    // height.
    return depth;
}

inline int countOf(const std::string& text, const std::string& part) {
    int count = 0;
    // Going on by one character also counts parts that overlap.
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) count++;
    return count;
}

struct Proxies : testing::Test {
    TestFolder folder;
    const std::string path = folder / "proxy.klmesh";
};

} // namespace KUtils
