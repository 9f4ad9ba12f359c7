/*
 * Stores the placement behind a version word and turns it into a matrix. serialize() and
 * deserialize() must keep the same order of vectors and flags.
 */
#include "sdk/archive/transform_components.h"

#include "sdk/types/value_functions.h"

using KUtils::Matrix;

namespace OrlKeloCore {

bool TransformComponents::operator==(const TransformComponents& other) const {
    return rotation == other.rotation && scale == other.scale && offset == other.offset &&
           mirror == other.mirror;
}

bool TransformComponents::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    for (auto& vector : {rotation, scale, offset}) archive.writeVector(vector);
    for (int32_t flag : mirror) archive.writeInt(flag);
    return true;
}

bool TransformComponents::deserialize(QuickArchive& archive) {
    uint32_t version = 0;
    archive.readUInt(version);
    // Comes before the check, so a refused archive leaves the defaults, not the old values.
    setIdentity();
    if (version != versionWord(1)) return false;
    // Pointers, because a list of the vectors themselves would hold copies.
    for (auto* vector : {&rotation, &scale, &offset}) archive.readVector(*vector);
    for (int32_t& flag : mirror) archive.readInt(flag);
    return true;
}

Matrix TransformComponents::composeMatrix() const {
    auto turn = [&](int axis) {
        Matrix m = KUtils::makeRotMatrix(axis, -rotation[axis] * 0.017453292f);
        // A turn about an axis has 1 in this place, so the axis's scale can go there: 2 becomes -2
        // when mirrored.
        m.f[axis][axis] = mirror[size_t(axis)] ? -scale[axis] : scale[axis];
        return m;
    };
    return turn(0) * turn(1) * turn(2);
}

} // namespace OrlKeloCore
