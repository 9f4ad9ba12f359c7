/*
 * Packs normals and mappings into flat arrays that many meshes can share. Each call appends three
 * floats per vertex and three indices per face, shifted past what is there already, and returns
 * the position of its first index.
 */
#include "engines/rt/server/mesh_arrays.h"

#include <span>

namespace KUtils {

namespace {

int append(std::span<const Vector> vertices, const int* indices, int faceCount,
           ScenePackage::Arrays& arrays) {
    // Indices count vertices, not floats: with 12 floats stored, the new ones begin at 4, and a
    // face's index 2 becomes 6.
    const int firstVertex = int(arrays.vertices.size() / 3);
    const int firstIndex = int(arrays.indices.size());
    for (const Vector& v : vertices) arrays.vertices.insert(arrays.vertices.end(), {v.x, v.y, v.z});
    if (vertices.empty()) arrays.vertices.resize(arrays.vertices.size() + 3); // something to point at
    for (size_t i = 0; i < 3 * size_t(faceCount); i++) {
        // A negative index turns into a huge size_t, so one comparison catches both ends. Bad or
        // missing indices point to the first new vertex.
        const bool valid = indices && size_t(indices[i]) < vertices.size();
        arrays.indices.push_back(firstVertex + (valid ? indices[i] : 0));
    }
    return firstIndex;
}

} // namespace

int appendNormals(MeshInfoBase& mesh, ScenePackage::Arrays& arrays) {
    // Comes before the normals are read, as it may change them.
    mesh.makeFlatNormals();
    const std::span<const Vector> normals(mesh.getNormals(), size_t(mesh.getNumNormals()));
    return append(normals, mesh.getFaceNormals(), mesh.getNumFaces(), arrays);
}

int appendMapping(const ::MapChannel& mapping, ScenePackage::Arrays& arrays) {
    return append({mapping.vertices, size_t(mapping.vertexCount)}, mapping.faces, mapping.faceCount, arrays);
}

std::array<const ::MapChannel*, gpuMapChannels> findGPUChannels(MeshInfoBase& mesh) {
    std::array<const ::MapChannel*, gpuMapChannels> found{};
    for (int i = 0; i < std::min(mesh.getNumMapChannels(), gpuMapChannels); i++) {
        const ::MapChannel* mapping = mesh.getMapChannel(i);
        if (!mapping || mapping->vertexCount <= 0 || mapping->faceCount != mesh.getNumFaces()) continue;
        // Sorted by channel number, not by place in the mesh; the first of two with the same
        // number wins.
        if (mapping->channel >= 0 && mapping->channel < gpuMapChannels && !found[size_t(mapping->channel)])
            found[size_t(mapping->channel)] = mapping;
    }
    return found;
}

} // namespace KUtils
