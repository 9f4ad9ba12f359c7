#pragma once

// One mesh of the modeller, as lists that the core can read as parameters.

#include "scenedata/values/stored_params.h"

namespace OrlKeloCore {

class KeloMeshData : public OrlithSerializable {
public:
    // Makes new, empty lists: vertices, faces and those asked for. The others become null.
    void setup(bool withMapChannels, bool withFaceNormals, bool withFaceMtlIDs, bool withNormals);
    std::shared_ptr<KeloMeshData> clone() const; // shares nothing, and always has a list of normals

    // Each appends to its list, or does nothing if that is null.
    void addVertex(const KUtils::Vector&);
    void addNormal(const KUtils::Vector&);
    void addFaceNormal(int a, int b, int c);
    void addFace(int a, int b, int c);
    void addFaceMtlID(int id);

    bool serialize(QuickArchive&) override; // all but the name
    bool deserialize(QuickArchive&) override;

    // Any of these lists may be null.
    std::shared_ptr<DefSerialVectorListParam> vertices, normals;
    std::shared_ptr<DefSerialIntListParam> faces, face_normals; // three indices a face
    std::shared_ptr<DefSerialIntListParam> face_mtlIDs;
    std::shared_ptr<DefGeomMapChannel> map_channels;
    std::string name;
};

} // namespace OrlKeloCore
