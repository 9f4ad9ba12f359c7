#pragma once

// What materials and textures can ask about a hit on a mesh file: answered straight from the hit voxel.

#include "geometry/mesh/base_shade.h"

#include <shared_mutex>

namespace KUtils {

class MeshFileInstance;

class MeshFileShadeData
    : public WithInterfaces<BaseShadeData, MappedSurface, SurfaceInfoInterface, KeloSurfaceUserAttributes> {
public:
    explicit MeshFileShadeData(MeshFileInstance&);

    int getObjectID(KeloContext&) override; // the node's, or else the voxel's

    Transform getUVWTransform(KeloContext&, int channel) override;
    Vector getUVW(KeloContext&, int channel) override;
    double getLastVertexWeight(KeloContext&, int channel) override;

    int getMaterialID(KeloContext&) override;
    int getFaceValue(KeloContext&) override;
    int getEdgeMask(KeloContext&) override;

    const char* getUserAttribute(KeloContext&, const char* name) override; // the node's, or else the voxel's
    int getUserAttributeSetID(KeloContext&) override;                      // see UserAttributeSet
    void forgetAttributes() { attributeSets.clear(); }

private:
    // All user attributes at a hit. Equal sets have the same small number, in every proxy and frame: by it
    // textures keep the images that attributes choose.
    struct UserAttributeSet {
        explicit UserAttributeSet(UserAttributes);
        UserAttributes attributes;
        int number;
    };
    const UserAttributeSet& getUserAttributes(const KeloContext&);

    const MeshFileInstance& placed;
    std::shared_mutex mutex;
    std::map<int, UserAttributeSet> attributeSets; // by voxel; they outlive their voxel
};

class MeshFileShadeInstance final : public BaseShadeInstance {
public:
    MeshFileShadeInstance(MeshFileInstance&, Segment);

    Vector getObjectPoint(KeloContext&) override;
    Vector getVelocity(KeloContext&) override;
    Vector getWorldPosition(KeloContext&, int firstSample) override;
    Vector getWorldNormal(KeloContext&, int firstSample) override;
    Vector getSmoothNormal(KeloContext&, int firstSample) override;
    Vector getGeometricNormal(KeloContext&, int firstSample) override;

private:
    Vector fromWorld(const Vector& normal, int firstSample) const;
    Vector fromVoxel(const KeloContext&, const Vector& normal, int firstSample) const;

    const MeshFileInstance& placed;
};

} // namespace KUtils
