#pragma once

// Levels of detail of a voxel: its cube is cut into octants again and again, and in each octant one disk
// stands for the triangles there.

#include "scenedata/klmesh/format.h"

#include <kelo/raytree/triangle_tree.h>

#include <span>
#include <vector>

namespace KUtils {

// Cuts the triangle p0, p0 + e1, p0 + e2, or the parallelogram with these corners, to its part inside a box.
// Writes that part's corners and returns how many they are.
constexpr int mostClippedCorners = 10;
int clipTriangleToBox(const Vector& p0, const Vector& e1, const Vector& e2,
                      Vector corners[mostClippedCorners], bool parallelogram, const StaticBox&);

// Finds the triangles that cross a box, and the disk that stands for them there.
class PCTriProcessor {
public:
    // Keeps views of both lists. Faces with an index beyond the vertices are left out.
    PCTriProcessor(std::span<const IndexTriple> faces, std::span<const Vector> vertices);

    const StaticBox& getBox() const { return box; }
    const std::vector<uint32_t>& getFaces() const { return usable; }
    // Returns the faces of `among` that cross the box. The one with the largest part in it gives the disk.
    std::vector<uint32_t> extract(const StaticBox&, const std::vector<uint32_t>& among, PtCloudDisk&) const;

private:
    std::span<const IndexTriple> faces;
    std::span<const Vector> vertices;
    std::vector<uint32_t> usable;
    StaticBox box;
};

// The disks of all levels, made by cutting the cube around a mesh into octants.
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

// The ray tree over the disks of one level, of which it keeps a view.
class pcDiskOctree {
public:
    pcDiskOctree(std::span<const PtCloudDisk>, ThreadManager*);

    int64_t getMemUsage() const { return tree.getMemUsage(); }
    // Finds the nearest disk, without number `skip`. Disks are not hit at a distance below their radius:
    // neighbours overlap and would shadow each other.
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

// The point on a disk with the coordinates that a hit has in place of weights.
Vector getDiskPoint(const PtCloudDisk&, const float coordinates[3]);

} // namespace KUtils
