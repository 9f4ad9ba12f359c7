#pragma once

// How a texture is placed, in the terms of its editor: rotation, scale, offset and mirroring.

#include "sdk/archive/quick_archive.h"

namespace OrlKeloCore {

class TransformComponents : public OrlithSerializable {
public:
    KUtils::Vector rotation; // degrees
    KUtils::Vector scale{1, 1, 1};
    KUtils::Vector offset;
    std::array<int32_t, 3> mirror{}; // non-zero turns the axis round

    bool operator==(const TransformComponents& other) const;
    void setIdentity() { *this = {}; }
    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override;

    KUtils::Matrix composeMatrix() const; // turns about z first, then y, then x
    KUtils::Transform toTransform() const { return {composeMatrix(), offset}; }
};

} // namespace OrlKeloCore
