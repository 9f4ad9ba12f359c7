// The background that a ray sees, by the way it has come.

#include <kelo/environment.h>

namespace KUtils {

// Rays with giDepth above 0 get the gi source even where the context has a texture of its own.
// After that comes the context's texture, then refraction before reflection.
Color SequenceDataBgMap::getEnvironmentColor(KeloContext& ctx) const {
    const EnvironmentSource overridden{Color(), ctx.environmentTex, 1};
    const EnvironmentSource& source = ctx.giDepth > 0                ? gi
                                      : ctx.environmentTex           ? overridden
                                      : ctx.rayFlags & rayRefraction ? refraction
                                      : ctx.rayFlags & rayReflection ? reflection
                                                                     : background;
    if (!source.texture) return source.color * source.mult;
    const Temporarily forTexture(ctx.rayFlags, ctx.rayFlags | rayEnvironmentTexture);
    const AColor over = source.texture->getMultipliedColor(ctx);
    // What the texture leaves open shows the plain colour: alpha 0.25 adds 0.75 of it. Alpha above
    // 1 takes nothing away.
    return (over.color + source.color * (1 - std::clamp(over.alpha, 0.0f, 1.0f))) * source.mult;
}

} // namespace KUtils
