#pragma once

// How a light throws a picture: the place in it that lights a point, and how that place changes with the
// point.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/context.h>
#include <kelo/shade_data.h>

namespace KUtils {

// Where the picture lights a point, given in the space of a light that shines along z from its origin, and
// how that place changes with the point. At z = 1 the picture reaches from -halfWidth to halfWidth and from
// -halfHeight to halfHeight.
inline Transform projectFromPoint(const Vector& local, float halfWidth, float halfHeight) {
    const float du = 0.5f / (halfWidth * local.z), dv = 0.5f / (halfHeight * local.z);
    const float u = local.x * du, v = local.y * dv;
    return {{{du, 0, 0}, {0, dv, 0}, {-u / local.z, -v / local.z, 1}}, {0.5f + u, 0.5f + v, 0}};
}

// While a ProjectedSurface lives, textures take their mapping from it instead of from the surface that the
// context has hit. project gives the mapping at a point in the light's space.
template<class Project> class ProjectedSurface final : public WithInterfaces<KeloShadeData, MappedSurface> {
public:
    ProjectedSurface(KeloContext& ctx, const TraceTransform& toLight, Project project)
        : toLight(toLight),
          project(project),
          surface(ctx.shadeData, this),
          flags(ctx.rayFlags, ctx.rayFlags | rayNoMappingCache | rayNoResultCache) {}

    Transform getUVWTransform(KeloContext& at, int) override {
        const Transform mapping = project(Vector(toLight * at.refPoint));
        return {mapping.m * toLight.m, mapping.offs};
    }
    Vector getUVW(KeloContext& at, int) override { return project(Vector(toLight * at.hitPoint)).offs; }

private:
    const TraceTransform toLight;
    const Project project;
    const Temporarily<KeloShadeData*> surface;
    const Temporarily<uint32_t> flags;
};

} // namespace KUtils
