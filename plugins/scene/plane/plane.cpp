/*
 * Creates planes without edges and answers the rays that meet them. PlaneSource::createInstance
 * makes a PlaneInstance, which holds one PlanePrimitive; the primitive in turn holds the shading
 * objects and refers back to the instance for its transforms. Compiling the instance applies the
 * plane's frame, derives the normal and registers the primitive with the ray server, so it has to
 * come before the first ray. After that, intersect records the nearest hit in the ray and
 * setIntersectionData works out the rest from the hit point. The intersection and the shading read
 * the first placement alone.
 */
#include "plugins/scene/plane/plane.h"

#include "geometry/mesh/base_shade.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

class PlaneShadeData : public WithInterfaces<BaseShadeData, MappedSurface> {
public:
    using WithInterfaces::WithInterfaces;

    Transform getUVWTransform(KeloContext& ctx, int) override {
        constexpr float uvwPerUnit = 0.01f;
        const TraceTransform& toPlane = instance.inverseTransforms[0];
        // The matrix scales directions, and the offset is the shaded point itself in the plane's
        // frame: 250 units along x give u = 2.5.
        return {toPlane.m * uvwPerUnit, Vector(toPlane * ctx.refPoint) * uvwPerUnit};
    }
};

class PlanePrimitive : public InfinitePrimitive {
public:
    explicit PlanePrimitive(BaseInstance& instance)
        : instance(instance), shadeData(instance), shadeInstance(instance, Segment()) {}

    // Called when the instance has its placement.
    void compile() {
        const auto& [x, y, z] = getPlacement().m.f;
        const Vector upright = normalize0(cross(x, y));
        // The sign of the dot product keeps the normal on the third axis's side even in a mirrored
        // frame. With x = (1,0,0), y = (0,1,0) and z = (0.5,0,2) it is (0,0,2).
        normal = upright * dot(upright, z);
    }

    int intersect(RayQuery& ray) override {
        constexpr double horizon = 1e8;
        if (ray.skipFaceId == id) return 0;
        const auto alongNormal = [&](const TracePoint& v) {
            return v.x * normal.x + v.y * normal.y + v.z * normal.z;
        };
        // Height and climb both carry the normal's length, which cancels in the division. With
        // normal (0,0,2), an origin 3 above the plane and direction (0,0,-1), they are 6 and -2,
        // so the distance is 3.
        const double height = alongNormal(TracePoint(ray.origin) - getPlacement().offs);
        const double climb = alongNormal(TracePoint(Vector(ray.direction)));
        const double distance = -height / climb;
        // The negated test also turns away NaN, which 0 / 0 gives for a ray that runs within the
        // plane. A parallel ray off the plane gives an infinite distance and fails too.
        if (!(distance > ray.segStart && distance < std::min({ray.segEnd, ray.hitDistance, horizon})))
            return 0;
        ray.hitDistance = distance;
        ray.hitPrimitive = this;
        ray.hitFaceId = id;
        return 1;
    }

    Vector getGeomNormal(const RayQuery&) override { return normal; }
    Vector getGeomNormalPacket(const RayPacket&, const PacketHits&, int) override { return normal; }

    // Describes the hit as one on an endless triangle, whose corners are the frame's origin and the ends of
    // its x and y axes.
    void setIntersectionData(const RayQuery& ray, IntersectionData& hit) override {
        const Vector local(instance.inverseTransforms[0] * TracePoint(hit.point));
        // The weights add up to 1 but may be negative or large, as the plane goes on past the
        // triangle: local (2,3) gives (-4,2,3).
        setVector(hit.bary, {1 - local.x - local.y, local.x, local.y});
        setVector(hit.geomNormal, normal);
        setVector(hit.smoothNormal, normal);
        const TraceTransform& placement = getPlacement();
        WorldTriangle{Vector(placement.offs), placement.m.f[0], placement.m.f[1]}.describe(hit);
        hit.shadeable = &shadeData;
        hit.shadeData = &shadeData;
        hit.shadeInstance = &shadeInstance;
        hit.volume = instance.volume;
    }
    Shadeable* getHitShadeable() override { return &shadeData; }
    KeloShadeData* getHitShadeData() override { return &shadeData; }
    KeloShadeInstance* getHitShadeInstance() override { return &shadeInstance; }
    KeloVolume* getHitVolume() override { return instance.volume; }

private:
    const TraceTransform& getPlacement() const { return instance.transforms[0]; }

    BaseInstance& instance;
    PlaneShadeData shadeData;
    BaseShadeInstance shadeInstance;
    Vector normal; // the part of the third axis that stands upright on the other two; not of unit length
};

class PlaneInstance : public BaseInstance {
public:
    using BaseInstance::BaseInstance;

    void compile(KeloRenderer* renderer, const TraceTransform* ofNode, const double* when,
                 int count) override {
        std::vector<TraceTransform> placements;
        // The plane's frame acts first, then the node's placement.
        for (int i = 0; i < count; i++) placements.push_back(ofNode[i] * frame);
        BaseInstance::compile(renderer, placements.data(), when, count);
        // The primitive reads the first placement, so without one it is neither compiled nor
        // registered.
        if (placements.empty()) return;
        primitive.compile();
        RayServerInterface& server = *renderer->getSequenceData()->rayServer;
        server.addInfinitePrimitive(&primitive, nullptr, server.newRayID());
    }
    KeloShadeData* getShadeData(KeloContext&) override { return primitive.getHitShadeData(); }
    KeloShadeInstance* getShadeInstance(KeloContext&) override { return primitive.getHitShadeInstance(); }

    TraceTransform frame;

private:
    PlanePrimitive primitive{*this};
};

} // namespace

KeloStaticGeometry* PlaneSource::createInstance(MaterialInterface* material, BSDFInterface* bsdf,
                                                int renderID, VolumetricInterface* volume,
                                                Table<LightInterface*>* lights,
                                                const TraceTransform& baseTransform, int objectID,
                                                const char* userAttributes, int primaryVisibility) {
    auto* instance = new PlaneInstance(this, material, bsdf, renderID, volume, lights, baseTransform,
                                       objectID, userAttributes, primaryVisibility);
    // getFrame is virtual, so a derived source can lay the plane elsewhere. The frame must be set
    // before compile, which multiplies it into the placements.
    instance->frame = getFrame();
    return instance;
}

} // namespace KUtils
