/*
 * Checks how voxels answer rays, first through trees over their triangles, then as point clouds,
 * whose disks replace the triangles at a distance. The voxels are made in memory; where loading
 * matters, they are written to a file in a test folder and read back with DefMeshFile and
 * HeldVoxel. Trees have to be prepared before the first ray is sent. The shapes are simple enough
 * for the expected hits to be worked out by hand.
 */
#include "scenedata/klmesh/tests/mesh_files.h"

#include <gmock/gmock.h>

#include <random>

using namespace KUtils;

namespace {

RayQuery rayAlong(const Vector& from, const Vector& along, float time = 0) {
    const TracePoint origin(from);
    RayQuery ray;
    ray.set(&origin.x, &along.x, 0, 1e18, time);
    return ray;
}

TEST(VoxelRays, HaveATreeForEachKindOfUser) {
    // A velocity of 2 along z lifts the triangle by 1.5 at time 0.75, so the ray from height 10
    // meets it after 8.5 in the moving tree and after 10 in the still one.
    const TestVoxel made = triangleAt(0).withVelocities({{0, 0, 2}, {0, 0, 2}, {0, 0, 2}});
    MeshVoxel& voxel = *made.voxel;
    const int64_t bytes = voxel.prepareTrees(nullptr, VoxelMotion::still);
    EXPECT_GT(bytes, 0);
    EXPECT_EQ(voxel.prepareTrees(nullptr, VoxelMotion::still), 0);
    EXPECT_GT(voxel.prepareTrees(nullptr, VoxelMotion::moving), 0);
    // The still tree has two users here, so this release frees nothing. The last one, after the
    // loop, returns the size that building reported.
    EXPECT_EQ(voxel.releaseTrees(VoxelMotion::still), 0);
    for (VoxelMotion motion : {VoxelMotion::still, VoxelMotion::moving}) {
        RayQuery ray = rayAlong({0.25f, 0.5f, 10}, {0, 0, -1}, 0.75f);
        ASSERT_TRUE(voxel.intersectRay(ray, motion, 3));
        EXPECT_EQ(ray.hitDistance, motion == VoxelMotion::still ? 10 : 8.5);
        EXPECT_EQ(Vector(ray.hitBary), Vector(0.25f, 0.25f, 0.5f));
        // A face id contains the user's tag, so skipping the id found with tag 3 hides the face
        // from tag 3 but not from tag 4.
        ray.skipFaceId = ray.hitFaceId;
        EXPECT_FALSE(voxel.intersectRay(ray, motion, 3));
        EXPECT_TRUE(voxel.intersectRay(ray, motion, 4)) << "the same face of another user";
    }
    EXPECT_EQ(voxel.releaseTrees(VoxelMotion::still), bytes);

    const TestVoxel resting = triangleAt(0).withVelocities({{}, {}, {}});
    EXPECT_EQ(resting.voxel->prepareTrees(nullptr, VoxelMotion::moving), bytes);
    EXPECT_EQ(resting.voxel->prepareTrees(nullptr, VoxelMotion::still), 0) << "one tree serves both";
}

TEST(VoxelRays, PassTrianglesThatCannotBeSorted) {
    // Sums of heights near 3e38 overflow a float, 1e-44 is denormal, and NaN has no place in any
    // order.
    for (const float awkward : {3e38f, -3e38f, 1e-44f, INFINITY, NAN}) {
        std::vector<Vector> vertices;
        std::vector<IndexTriple> faces;
        for (uint32_t i = 0; i < 40; i++) {
            // The odd triangles get the awkward height. Number 20 stays at height 0 and is the
            // only one that covers (20.25, 0.25), so it must be found in spite of its neighbours.
            const float x = float(i), z = i % 2 ? awkward : 0;
            vertices.insert(vertices.end(), {{x, 0, z}, {x + 1, 0, z}, {x, 1, z}});
            faces.push_back({3 * i, 3 * i + 1, 3 * i + 2});
        }
        const TestVoxel made = TestVoxel().withTriangles(vertices, faces).withVelocities({{0, 1, 0}});
        for (VoxelMotion motion : {VoxelMotion::still, VoxelMotion::moving}) {
            made.voxel->prepareTrees(nullptr, motion);
            RayQuery ray = rayAlong({20.25f, 0.25f, 1}, {0, 0, -1});
            EXPECT_TRUE(made.voxel->intersectRay(ray, motion, 1) && ray.hitFaceIndex == 20) << awkward;
        }
    }
}

TEST(PointClouds, ClipTrianglesToOctants) {
    StaticBox box;
    box.add(Vector(0, 0, -1));
    box.add(Vector(1, 1, 1));
    Vector p[mostClippedCorners];
    // The second and third arguments are edges that start at the first corner, not corners
    // themselves.
    EXPECT_EQ(clipTriangleToBox({2, 0, 0}, {1, 0, 0}, {0, 1, 0}, p, false, box), 0);
    // With the flag set, the edges span a parallelogram. This one reaches from 0.25 to 0.75 both
    // ways, lies inside the box and keeps its 4 corners.
    EXPECT_EQ(clipTriangleToBox({0.25f, 0.25f, 0}, {0.5f, 0, 0}, {0, 0.5f, 0}, p, true, box), 4);
    // The triangle's corners are (0.5, 0), (1.5, 0) and (0.5, 1). The box ends at x = 1, which
    // replaces the second corner by two.
    ASSERT_EQ(clipTriangleToBox({0.5f, 0, 0}, {1, 0, 0}, {0, 1, 0}, p, false, box), 4);
    EXPECT_THAT(std::vector(p, p + 4), testing::UnorderedElementsAre(Vector(0.5f, 0, 0), Vector(1, 0, 0),
                                                                     Vector(1, 0.5f, 0), Vector(0.5f, 1, 0)));

    // Face 0 is the larger triangle, with an area of 4.05, but only about 0.1 of it lies in the
    // box. Face 1 lies inside with its whole 0.405, so the disk takes its face, normal and centre.
    const Vector vertices[] = {{0.9f, 0, 0}, {9, 0, 0},       {0.9f, 1, 0},
                               {0, 0, 0.5f}, {0, 0.9f, 0.5f}, {0.9f, 0, 0.5f}};
    const IndexTriple faces[] = {{0, 1, 2}, {3, 4, 5}};
    const PCTriProcessor processor(faces, vertices);
    PtCloudDisk disk;
    EXPECT_EQ(processor.extract(box, processor.getFaces(), disk).size(), 2u);
    EXPECT_TRUE(disk.face == 1 && disk.radius == 1 && disk.normal == Vector(0, 0, -1))
        << "the larger part counts";
    EXPECT_LT(length(disk.centre - Vector(0.3f, 0.3f, 0.5f)), 1e-6f);

    // The cube's side is 10.
    for (auto [minSize, levels] : {std::pair(11.0f, 1), {10.0f, 2}, {2.0f, 4}, {0.0f, 8}})
        EXPECT_EQ(DiskExtractOctree(processor, minSize).getLevelCount(), levels) << minSize;
}

// A slanted square, 7 wide, whose uv is half of (x, y) and whose normals lean with x.
TestVoxel slope() {
    const std::vector<IndexTriple> faces = {{0, 1, 2}, {0, 2, 3}};
    const std::vector<Vector> uvws = {{0, 0, 0}, {3.5f, 0, 0}, {3.5f, 3.5f, 0}, {0, 3.5f, 0}};
    return TestVoxel()
        .withTriangles({{0, 0, 0}, {7, 0, 0}, {7, 7, 3.5f}, {0, 7, 3.5f}}, faces)
        .with<Vector>(normalChannel, {{0, 0, 1}, {7, 0, 1}, {7, 0, 1}, {0, 0, 1}})
        .with(faceNormalChannel, faces)
        .withMap(0, uvws, faces)
        .withMap(1, uvws, faces);
}

TEST(PointClouds, LoadTheLevelThatFitsTheDistance) {
    const TestVoxel made = slope();
    made.voxel->buildPointCloud(2.5f); // disks of radius 2, 4 and 8
    made.voxel->fillLevelChannels();
    TestFolder folder;
    writeMeshFile(folder / "slope", {{made}});
    // The limits fit 12.57, the area of a disk of radius 2. A quarter of it, 3.14, is above 3 but
    // not above 4, and 13 is past the area itself, which leads to the next level.
    const struct {
        float threshold;
        int level;
    } cases[] = {{0, MeshVoxel::fullDetail}, {3, MeshVoxel::fullDetail}, {4, 0}, {13, 1}, {1000, 2}};
    for (const auto& one : cases) {
        DefMeshFile file;
        ASSERT_TRUE(file.loadFile((folder / "slope").c_str()));
        // Any point but the middle of the square would give 0 and so full detail; the cases with a
        // point level depend on the right middle being passed.
        file.setDistanceFunction([&](const Vector& middle) { return middle.x == 3.5f ? one.threshold : 0; });
        file.setDistanceFunction([&](const Vector&) { return 2 * one.threshold; });
        const HeldVoxel voxel(file, 0);
        EXPECT_EQ(voxel->getLevel(), one.level) << one.threshold;
        EXPECT_FALSE(voxel->isDamaged());
        if (one.level != 1) continue;
        // Channels that were left out stay in the list without data.
        std::vector<int> loaded;
        for (const MeshChannel& channel : voxel->getChannels())
            if (channel.data) loaded.push_back(channel.id);
        EXPECT_THAT(loaded, testing::ElementsAre(10, 101, 200, 201, 202, 1001, 2001, 3002, 3003));
    }
}

TEST(PointClouds, StandInForTheirTriangles) {
    TestFolder folder;
    const TestVoxel wall = TestVoxel().withTriangles({{0, 0, 0}, {0, 0, 7}, {7, 0, 0}}, {{0, 1, 2}});
    writeMeshFile(folder / "slope", {{slope().onlyPoints(0.2f), wall.onlyPoints(0.2f)}});
    DefMeshFile file;
    ASSERT_TRUE(file.loadFile((folder / "slope").c_str()));
    const HeldVoxel voxel(file, 0);
    ASSERT_EQ(voxel->getLevel(), 0);
    voxel->prepareTrees(nullptr, VoxelMotion::still);

    std::mt19937 numbers(1);
    std::uniform_real_distribution<float> place(-1, 8);
    for (int i = 0; i < 2000; i++) {
        // Positive outside the square: the distance past its furthest exceeded side. Inside, each
        // ray must hit.
        const float x = place(numbers), y = place(numbers), beyond = std::max({-x, -y, x - 7, y - 7});
        RayQuery ray = rayAlong({x, y, 10}, {0, 0, -2});
        if (!voxel->intersectRay(ray, VoxelMotion::still, 1)) {
            ASSERT_GT(beyond, 0) << "a hole at " << x << ", " << y;
            continue;
        }
        // Halving 8 until it is below 0.2 gives disks of radius 0.125, which may stick out by that
        // much.
        ASSERT_LT(beyond, 0.126f);
        const Vector point = voxel->getSurfacePoint(ray.hitFaceIndex, ray.hitBary);
        // Distances count in lengths of the ray's direction, here 2. At y = 4 the surface is at
        // height 2, and the ray meets it at (10 - 2) / 2 = 4.
        ASSERT_NEAR(ray.hitDistance, (10 - y / 2) / 2, 1e-5);
        ASSERT_LT(length(point - Vector(x, y, y / 2)), 1e-5f);
        ASSERT_LT(length(*voxel->getPointMap(1, ray.hitFaceIndex) * point - Vector(x, y, 0) / 2), 1e-4f);
        ASSERT_NEAR(voxel->getObjectShadingNormal(ray.hitFaceIndex, ray.hitBary).x, x, 0.126f);
        // This ray starts 0.01 above the surface and goes down through the overlapping disks, yet
        // has to miss: hits so close to its start must not count.
        RayQuery onwards = rayAlong(point + Vector(0, 0, 0.01f), {0, 0, -1});
        ASSERT_FALSE(voxel->intersectRay(onwards, VoxelMotion::still, 1)) << "neighbours cast no shadow";
    }

    // Disks that look along y, met beside their centre and in it.
    const HeldVoxel upright(file, 1);
    upright->prepareTrees(nullptr, VoxelMotion::still);
    for (const Vector& to : {Vector(1.01f, 0, 2.02f), upright->getPoints()[0].centre}) {
        RayQuery ray = rayAlong(to + Vector(0, 1, 0), {0, -1, 0});
        ASSERT_TRUE(upright->intersectRay(ray, VoxelMotion::still, 1));
        // A hit on a disk has -1 as its third weight; the point must be found again from the rest,
        // even at the centre.
        EXPECT_EQ(ray.hitBary[2], -1);
        EXPECT_LT(length(upright->getSurfacePoint(ray.hitFaceIndex, ray.hitBary) - to), 1e-5f);
    }
}

TEST(PointClouds, NeedALevelToShow) {
    TestFolder folder;
    // The first table has no records, the second has one whose points are not in the file. Both
    // voxels must fall back to their triangle.
    writeMeshFile(folder / "levels", {{triangleAt(0).with<LevelRecord>(levelTableChannel, {}),
                                       triangleAt(0).with<LevelRecord>(levelTableChannel, {{}})}});
    DefMeshFile file;
    ASSERT_TRUE(file.loadFile((folder / "levels").c_str()));
    for (int i = 0; i < 2; i++) EXPECT_EQ(HeldVoxel(file, i)->getNumFaces(), 1) << i;
}

} // namespace
