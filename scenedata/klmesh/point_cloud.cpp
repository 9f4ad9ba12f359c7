/*
 * Turns triangles into levels of disks and lets rays hit those disks. PCTriProcessor clips faces
 * to a cube and picks one disk for it, and DiskExtractOctree asks it for smaller and smaller
 * cubes. buildPointCloud keeps the result; fillLevelChannels, called after it, makes channels of
 * it, with normals and uvw maps. pcDiskOctree puts a list of disks into a ray tree. It reports a
 * hit as angle, distance and choice of tangent, which getDiskPoint turns back into a place.
 */
#include "scenedata/klmesh/point_cloud.h"

#include "scenedata/klmesh/mesh_voxel.h"

#include <cfloat>

namespace KUtils {

namespace {

// A polygon in the plane of a triangle. s and t run from 0 to 1 along two of the triangle's edges.
struct PlanePolygon {
    struct Point {
        float s, t;
    };

    // Keeps the side where a + b s + c t is not negative.
    void cut(float a, float b, float c) {
        // Emptied first, so a polygon wholly outside ends with no corners. An edge from p to q
        // then gives p if that is inside, and the crossing if its ends are on different sides.
        const PlanePolygon old = std::exchange(*this, {});
        for (int i = 0; i < old.count; i++) {
            const Point p = old.corner[i], q = old.corner[(i + 1) % old.count];
            const float atP = a + b * p.s + c * p.t, atQ = a + b * q.s + c * q.t;
            if (atP >= 0) add(p);
            if ((atP >= 0) == (atQ >= 0)) continue;
            // The signs differ here, so the divisor is not 0: values 1 and -3 give 0.25, a quarter
            // of the way to q.
            const float share = atP / (atP - atQ);
            add({p.s + (q.s - p.s) * share, p.t + (q.t - p.t) * share});
        }
    }
    void add(Point p) {
        if (count < mostClippedCorners) corner[count++] = p; // only rounding can give more
    }

    int count = 0;
    // A cut adds at most one corner to a convex polygon, so a box leaves a parallelogram at most 4
    // + 6 = 10.
    Point corner[mostClippedCorners] = {};
};

StaticBox cubeAround(const Vector& centre, float halfSide) {
    StaticBox cube;
    cube.add(centre - Vector(halfSide, halfSide, halfSide));
    cube.add(centre + Vector(halfSide, halfSide, halfSide));
    return cube;
}

Vector centreOf(const StaticBox& box) { return (Vector(box.min) + Vector(box.max)) * 0.5f; }

// A triangle's edges from its first corner, and a vector at right angles to both, as columns.
Matrix frameOf(const CornerValues& p) {
    const Vector e1 = p[1] - p[0], e2 = p[2] - p[0];
    return {e1, e2, cross(e1, e2)};
}

Transform mapBetween(const CornerValues& from, const CornerValues& to) {
    // Takes the edges of one triangle to those of the other; the shift below then brings the first
    // corners together.
    const Matrix m = frameOf(to) * inverse0(frameOf(from));
    return {m, to[0] - m * from[0]};
}

// The smooth normal of a disk: that of its face where a line from the disk's centre along its normal meets
// the face.
Vector blendNormals(const PtCloudDisk& disk, const CornerValues& p, const CornerValues& normals) {
    const Vector e1 = p[1] - p[0], e2 = p[2] - p[0], to = disk.centre - p[0];
    const float volume = mixed(e1, e2, disk.normal);
    // The divisor of Cramer's rule for u and v. A face without area, or one turned against the
    // disk's normal, would give useless weights, so the plain normal is used.
    if (volume < 1e-8f) return disk.normal;
    const float u = mixed(to, e2, disk.normal) / volume, v = mixed(e1, to, disk.normal) / volume;
    const float w[3] = {1 - u - v, u, v};
    return normals.at(w);
}

// Angles on a disk count from this tangent, or from otherTangent if the disk looks along y.
Vector usualTangent(const Vector& normal) { return cross(normal, {0, 1, 0}); }
constexpr Vector otherTangent{1, 0, 0};

// atan2 gives 0 to pi, and the side to which across points gives the sign. The tangent's length
// doesn't matter, as it scales both arguments. With normal (0,0,1) the tangent is (-1,0,0), and a
// hit at (0,-2,0) from the centre gives pi/2, 2 and 1.
void getDiskCoordinates(const PtCloudDisk& disk, const Vector& fromCentre, float out[3]) {
    const bool usual = usualTangent(disk.normal).length() >= 1e-10f;
    const Vector tangent = usual ? usualTangent(disk.normal) : otherTangent,
                 across = cross(tangent, fromCentre);
    const float angle = fromCentre == Vector() ? 0 : std::atan2(across.length(), dot(tangent, fromCentre));
    out[0] = dot(across, disk.normal) < 0 ? -angle : angle;
    out[1] = fromCentre.length();
    out[2] = usual ? 1 : -1;
}

bool meetDisk(const PtCloudDisk& disk, const RayQuery& ray, raytree::WalkRay& segment, Vector& fromCentre) {
    const TracePoint direction(Vector(ray.direction)),
        toCentre = TracePoint(disk.centre) - TracePoint(ray.origin);
    const auto height = [&](const TracePoint& p) {
        return p.x * disk.normal.x + p.y * disk.normal.y + p.z * disk.normal.z;
    };
    const double slope = height(direction), distance = height(toCentre) / slope;
    // A slope of 0 has made distance infinite or NaN by now; a ray along the disk's plane is a
    // miss.
    if (std::abs(slope) < 1e-7 || !(distance > segment.start && distance < segment.end)) return false;
    const TracePoint way = direction * distance, aside = way - toCentre;
    // aside leads from the centre to the hit. Hits closer to the ray's origin than one radius
    // don't count: with radius 0.5, a disk met at 0.3 is passed through.
    if (!(aside.length() <= disk.radius) || way.length() < disk.radius) return false;
    segment.end = distance;
    fromCentre = Vector(aside);
    return true;
}

} // namespace

int clipTriangleToBox(const Vector& p0, const Vector& e1, const Vector& e2,
                      Vector corners[mostClippedCorners], bool parallelogram, const StaticBox& box) {
    PlanePolygon polygon = parallelogram ? PlanePolygon{4, {{0, 0}, {1, 0}, {1, 1}, {0, 1}}}
                                         : PlanePolygon{3, {{0, 0}, {1, 0}, {0, 1}}};
    for (int axis = 0; axis < 3 && polygon.count; axis++) {
        polygon.cut(p0[axis] - box.min[axis], e1[axis], e2[axis]);
        polygon.cut(box.max[axis] - p0[axis], -e1[axis], -e2[axis]);
    }
    for (int i = 0; i < polygon.count; i++)
        corners[i] = p0 + e1 * polygon.corner[i].s + e2 * polygon.corner[i].t;
    return polygon.count;
}

PCTriProcessor::PCTriProcessor(std::span<const IndexTriple> faces, std::span<const Vector> vertices)
    : faces(faces), vertices(vertices) {
    for (uint32_t face = 0; face < faces.size(); face++) {
        // Faces with an index beyond the vertices are dropped here, because extract reads the
        // vertices of the faces it is given without a check.
        if (std::ranges::max(faces[face]) >= vertices.size()) continue;
        usable.push_back(face);
        for (uint32_t vertex : faces[face]) box.add(vertices[vertex]);
    }
}

std::vector<uint32_t> PCTriProcessor::extract(const StaticBox& octant, const std::vector<uint32_t>& among,
                                              PtCloudDisk& disk) const {
    std::vector<uint32_t> inside;
    // Below 0, so that even a piece without area fills disk.
    float largest = -1;
    for (auto face = among.rbegin(); face != among.rend(); ++face) {
        const auto [a, b, c] = faces[*face];
        const Vector e1 = vertices[b] - vertices[a], e2 = vertices[c] - vertices[a];
        Vector p[mostClippedCorners], sum, area;
        const int count = clipTriangleToBox(vertices[a], e1, e2, p, false, octant);
        if (count < 3) continue;
        inside.push_back(*face);
        for (int k = 0; k < count; k++) sum += p[k];
        for (int k = 1; k < count - 1; k++) area += cross(p[k] - p[0], p[k + 1] - p[0]);
        if (!(area.length() > largest)) continue;
        largest = area.length();
        // The normal is that of the whole triangle, the centre is the mean of the clipped corners,
        // and the radius is the full side of the cube.
        disk = {normalize0(cross(e1, e2)), sum / float(count), octant.max[0] - octant.min[0], *face};
    }
    return inside;
}

DiskExtractOctree::DiskExtractOctree(const PCTriProcessor& processor, float minSize) {
    constexpr size_t mostMade = 8;
    const StaticBox& box = processor.getBox();
    const Vector extent = box.isEmpty() ? Vector() : Vector(box.max) - Vector(box.min);
    // The 1 gives a mesh without extent, or an empty one, a cube of side 1.
    const float side = std::max({extent.x, extent.y, extent.z}) + 1;
    cube = cubeAround(centreOf(box), side / 2);
    levels.resize(1);
    // An extent of 7 gives side 8, and with minSize 2 the sizes 8, 4 and 2 add three levels to the
    // first. Their disks have radii 8, 4, 2 and, in level 0, 1. mostMade ends the loop if minSize
    // is 0 or tiny.
    for (float size = side; size >= minSize && levels.size() < mostMade; size /= 2) levels.emplace_back();
    extract(processor, cube, getLevelCount() - 1, processor.getFaces());
}

void DiskExtractOctree::extract(const PCTriProcessor& processor, const StaticBox& box, int level,
                                const std::vector<uint32_t>& faces) {
    PtCloudDisk disk;
    const std::vector<uint32_t> inside = processor.extract(box, faces, disk);
    if (inside.empty()) return;
    levels[size_t(level)].push_back(disk);
    if (level == 0) return;
    // A quarter of the side is half the side of a child, and also how far its centre lies off
    // along an axis: side 8 gives children of side 4 at -2 and 2. They search just the faces found
    // here.
    const float h = (box.max[1] - box.min[1]) / 4;
    for (float x : {-h, h})
        for (float y : {-h, h})
            for (float z : {-h, h})
                extract(processor, cubeAround(centreOf(box) + Vector(x, y, z), h), level - 1, inside);
}

uint64_t DiskExtractOctree::getMemUsage() const {
    uint64_t bytes = 0;
    for (const auto& disks : levels) bytes += disks.size() * sizeof(PtCloudDisk);
    return bytes;
}

void MeshVoxel::buildPointCloud(float minSize) {
    const PCTriProcessor processor(get<IndexTriple>(faceChannel), get<Vector>(vertexChannel));
    extraction = std::make_unique<DiskExtractOctree>(processor, minSize);
}

void MeshVoxel::fillLevelChannels() {
    if (!extraction) return;
    // Old levels have to go first: getChannel would find them before the new ones, and there may
    // have been more of them.
    std::erase_if(channels, [](const MeshChannel& old) {
        return old.id == levelTableChannel || isAmong(old.id, levelPointChannels, mostLevels) ||
               isAmong(old.id, levelNormalChannels, mostLevels) ||
               isAmong(old.id, levelExtraChannels, mostLevels) ||
               (old.id >= levelMapChannels && old.id < nameChannel);
    });
    std::vector<LevelRecord> table;
    for (int k = 0; k < extraction->getLevelCount(); k++) {
        LevelRecord& record = table.emplace_back(LevelRecord{FLT_MAX, extraction->getCube()});
        for (const PtCloudDisk& disk : extraction->getDisks(k))
            record.smallestArea = std::min(record.smallestArea, 3.141592f * disk.radius * disk.radius);
        addLevel(k, extraction->getDisks(k));
    }
    addChannel<LevelRecord>(levelTableChannel, noChannel, 0, table);
}

void MeshVoxel::addLevel(int k, std::span<const PtCloudDisk> disks) {
    addChannel(levelPointChannels + k, noChannel, channelPerVertex, disks);
    const auto placesOf = [this](const PtCloudDisk& disk) {
        return getCorners(vertexChannel, faceChannel, int(disk.face)).value_or(CornerValues());
    };
    std::vector<Vector> normals;
    for (const PtCloudDisk& disk : disks) {
        const std::optional<CornerValues> smooth =
            getCorners(normalChannel, faceNormalChannel, int(disk.face));
        normals.push_back(smooth ? blendNormals(disk, placesOf(disk), *smooth) : disk.normal);
    }
    addChannel<Vector>(levelNormalChannels + k, noChannel, channelPerVertex, normals);

    // Gaps are counted, so ids have the same stride at each level: with 3 maps, map 2 of level 1
    // is levelMapChannels + 5. A missing map leaves its id unused.
    const int mapCount = countListedMapChannels();
    for (int m = 0; m < mapCount; m++) {
        if (!getMapChannel(m)) continue;
        std::vector<Transform> maps;
        for (const PtCloudDisk& disk : disks) {
            const std::optional<CornerValues> uvw = getMapCorners(m, int(disk.face));
            maps.push_back(uvw ? mapBetween(placesOf(disk), *uvw) : Transform());
        }
        addChannel<Transform>(levelMapChannels + k * mapCount + m, noChannel, channelPerVertex, maps);
    }
}

pcDiskOctree::pcDiskOctree(std::span<const PtCloudDisk> disks, ThreadManager* threadManager) : disks(disks) {
    std::vector<Leaf::Bounds> items;
    for (size_t i = 0; i < disks.size(); i++) {
        // Needs unit length, or the root below could get a negative number. For radius 2 and
        // normal (0,0,1) the box reaches about 2.001 along x and y, and 0.063 along z.
        const Vector normal = normalize0(disks[i].normal), &centre = disks[i].centre;
        Leaf::Bounds bounds;
        for (int axis = 0; axis < 3; axis++) {
            // 1.001 keeps the box from being flat, or too small by rounding.
            const float reach = disks[i].radius * std::sqrt(1.001f - normal[axis] * normal[axis]);
            bounds.lo[axis] = centre[axis] - reach;
            bounds.hi[axis] = centre[axis] + reach;
        }
        if (!bounds.isWithinReach()) continue;
        bounds.setIndex(int(i));
        items.push_back(bounds);
    }
    tree.build(items, threadManager, getDefaultNumThreads(), nullptr,
               [](Leaf& leaf, const auto* item, int count) {
                   for (leaf.count = 0; leaf.count < count; leaf.count++)
                       leaf.disk[leaf.count] = item[leaf.count].index();
               });
}

bool pcDiskOctree::intersectRay(RayQuery& ray, int skip, raytree::TriangleHit& hit) const {
    // An accepted disk sets this and hit.face together and shortens walkRay, so that later ones
    // must be nearer. After the walk both belong to the nearest disk.
    Vector fromCentre;
    const auto visit = [&](const Leaf& leaf, raytree::WalkRay& walkRay) {
        bool any = false;
        for (int index : std::span(leaf.disk, size_t(leaf.count))) {
            if (index == skip || !meetDisk(disks[size_t(index)], ray, walkRay, fromCentre)) continue;
            hit.face = index;
            any = true;
        }
        return any;
    };
    raytree::WalkRay walkRay(ray, raytree::bothSides);
    if (!tree.root || !raytree::walk<Leaf>(tree.root, walkRay, visit, hit)) return false;
    hit.distance = walkRay.end;
    getDiskCoordinates(disks[size_t(hit.face)], fromCentre, hit.bary);
    return true;
}

// Undoes getDiskCoordinates. For normal (0,0,1), the coordinates pi/2, 2 and 1 make across
// (0,-1,0), and the point is the centre plus (0,-2,0).
Vector getDiskPoint(const PtCloudDisk& disk, const float coordinates[3]) {
    const float angle = coordinates[0], distance = coordinates[1];
    const Vector tangent = coordinates[2] >= 0 ? normalize0(usualTangent(disk.normal)) : otherTangent;
    const Vector across = cross(normalize0(disk.normal), tangent);
    return disk.centre + (tangent * std::cos(angle) + across * std::sin(angle)) * distance;
}

} // namespace KUtils
