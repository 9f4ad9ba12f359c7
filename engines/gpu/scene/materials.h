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
    // asCode: each has a kernel; else records.
    Materials(OCLBitmapTable& bitmaps, Losses& losses, bool asCode)
        : losses(losses), bitmaps(bitmaps), asCode(asCode) {}

    bool contains(RTMtlInterface* material) const { return indices.contains(material); }
    void add(RTMtlInterface&);    // or describes it anew
    bool remove(RTMtlInterface*); // the last one takes its place
    void describeAll();

    // What kernels know it by: its first record, or the number of its kernel. It is added where it is new.
    int getNumber(RTMtlInterface*);
    Uploads getTables() const;
    std::vector<const KernelCode*> getKernels() const; // by number; null for one without code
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

// Of the static and the moving triangles, one after the other.
using TriangleIds = std::array<std::vector<int>, 2>;

std::vector<RTMtlInterface*> getNodeMaterials(RTRayserver&); // one for each instance of any kind
// The materials of all triangles, and the records of the instances on demand.
Uploads bindMaterials(RTRayserver&, const TriangleIds&, Materials&, const Log&);

} // namespace KUtils::gpu
