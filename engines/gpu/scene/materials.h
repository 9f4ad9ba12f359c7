#pragma once

// The materials that devices know, and which of them each triangle has.

#include "engines/common/ray_server.h"
#include "engines/gpu/losses.h"
#include "engines/gpu/scene/material_descriptor.h"
#include "engines/gpu/source/compose.h"

#include <unordered_map>

namespace KUtils::gpu {

class Materials {
public:
    // asCode: each material has a kernel of its own; otherwise it has records, which the one kernel reads.
    Materials(OCLBitmapTable& bitmaps, Losses& losses, bool asCode)
        : losses(losses), bitmaps(bitmaps), asCode(asCode) {}

    bool contains(RTMtlInterface* material) const { return indices.contains(material); }
    void add(RTMtlInterface&);    // a known one is described anew
    bool remove(RTMtlInterface*); // the last material moves into the gap
    void describeAll();

    // Returns the number by which kernels know the material: that of its first record, or of its kernel. Adds
    // the material where it is new.
    int getNumber(RTMtlInterface*);
    Uploads getTables() const;
    std::vector<const KernelCode*> getKernels() const; // by number; null: the material has no code
    std::vector<int> getBitmaps() const;

    Losses& losses;

private:
    struct Entry {
        RTMtlInterface* material;
        MaterialDescription description = {};
        std::optional<KernelCode> code = {};
        std::vector<int> bitmaps = {};
        int firstRecord = 0;
    };
    void renumber();

    OCLBitmapTable& bitmaps;
    const bool asCode;
    std::vector<Entry> entries;
    std::unordered_map<RTMtlInterface*, size_t> indices;
};

// The ids of the static triangles, then those of the moving ones.
using TriangleIds = std::array<std::vector<int>, 2>;

std::vector<RTMtlInterface*> getNodeMaterials(RTRayserver&); // one for each instance, stored or on demand
// Packs the materials of all triangles, and the records of the instances on demand.
Uploads bindMaterials(RTRayserver&, const TriangleIds&, Materials&, const Log&);

} // namespace KUtils::gpu
