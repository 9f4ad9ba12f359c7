#pragma once

// Levels of detail of a voxel: its cube is cut into octants again and again, and in each octant one disk
// stands for the triangles there.

#include "scenedata/klmesh/format.h"

#include <kelo/raytree/triangle_tree.h>

#include <span>
#include <vector>

namespace KUtils {

// The part of the triangle p0, p0 + e1, p0 + e2 inside the box, or that of the parallelogram.
constexpr int mostClippedCorners = 10;
int clipTriangleToBox(const Vector& p0, const Vector& e1, const Vector& e2,
                      Vector corners[mostClippedCorners], bool parallelogram, const StaticBox&);

class PCTriProcessor {
public:
    // Both are borrowed. Faces with a corner that is not there take no part.
    PCTriProcessor(std::span<const IndexTriple> faces, std::span<const Vector> vertices);

    const StaticBox& getBox() const { return box; }
    const std::vector<uint32_t>& getFaces() const { return usable; }
    // The faces among those that cross the box; the one with the largest part in it gives the disk.
    std::vector<uint32_t> extract(const StaticBox&, const std::vector<uint32_t>& among, PtCloudDisk&) const;

private:
    std::span<const IndexTriple> faces;
    std::span<const Vector> vertices;
    std::vector<uint32_t> usable;
    StaticBox box;
};

class DiskExtractOctree {
public:
    DiskExtractOctree(const PCTriProcessor&, float minSize);

    int getLevelCount() const { return int(levels.size()); }
    const std::vector<PtCloudDisk>& getDisks(int level) const { return levels[size_t(level)]; }
    const StaticBox& getCube() const { return cube; }
    uint64_t getMemUsage() const;

private:
    void extract(const PCTriProcessor&, const StaticBox&, int level, const std::vector<uint32_t>& faces);

    StaticBox cube;
    std::vector<std::vector<PtCloudDisk>> levels;
};

// The ray tree over the disks of one level, which it borrows.
class pcDiskOctree {
public:
    pcDiskOctree(std::span<const PtCloudDisk>, ThreadManager*);

    int64_t getMemUsage() const { return tree.getMemUsage(); }
    // The nearest disk but the one to skip. None is met within its radius of the ray's origin: neighbours
    // overlap and would shadow each other.
    bool intersectRay(RayQuery&, int skip, raytree::TriangleHit&) const;

private:
    struct Leaf {
        static constexpr int size = 4;
        using Bounds = raytree::StillBounds;
        using Node = raytree::StillNode;

        int count = 0, disk[size];
    };

    std::span<const PtCloudDisk> disks;
    raytree::WideTree<Leaf> tree;
};

// From the coordinates that a hit on the disk has for weights.
Vector getDiskPoint(const PtCloudDisk&, const float coordinates[3]);

} // namespace KUtils
