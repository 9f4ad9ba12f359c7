/*
 * Decides what the rays of one material see once they have left it. One half replaces the scene's
 * environments, separately for GI, background, reflection and refraction; the other hides foreign
 * objects from mirrored and refracted rays. Each finds its host in the sequence data, and the
 * material registers them there with enter and leave around a shading point. In between they are
 * asked back per ray, through evalOverride, isExcluded and the short circuit. The answers rest on
 * values that frameBegin has settled, so it must run before any ray.
 */
#include "plugins/materials/mtl_orlith/surroundings.h"

#include <kelo/shade_data.h>

namespace KUtils {

// --- the environment

void OwnEnvironment::describe(Parameters& table) {
    table.add("override_gi", ownGI.on, false, "whether the global gi environment should be overridden");
    table.add("gi_color", ownGI.color, Color(), "the gi color");
    table.add("gi_tex", ownGI.texture, noDefault, "the texture to use for the gi environment");
    table.add("gi_tex_mult", ownGI.mult, 1, "the multiplier for the gi environment texture");

    table.add("override_bg", ownBackground.on, false,
              "whether the global bg environment should be overridden");
    table.add("bg_color", ownBackground.color, Color(), "the bg color");
    table.add("bg_tex", ownBackground.texture, noDefault, "the texture to use for the bg environment");
    table.add("bg_tex_mult", ownBackground.mult, 1, "the multiplier for the bg environment texture");

    table.add("override_reflect", ownReflection.on, false,
              "whether the global reflection environment should be overridden");
    table.add("reflect_color", ownReflection.color, Color(), "reflect color");
    table.add("reflect_tex", ownReflection.texture, noDefault, "the reflection environment");
    table.add("reflect_tex_mult", ownReflection.mult, 1, "the reflection environment texture multiplier");

    table.add("override_refract", ownRefraction.on, false,
              "whether the global refraction environment should be overridden");
    table.add("refract_color", ownRefraction.color, Color(), "refract color");
    table.add("refract_tex", ownRefraction.texture, noDefault, "the refraction environment");
    table.add("refract_tex_mult", ownRefraction.mult, 1, "the refraction environment texture multiplier");
}

// Without a host, enter and leave do nothing, so a missing interface costs the overrides but not
// the render.
void OwnEnvironment::renderBegin(KeloRenderer* renderer) {
    host = queryInterface<EnvironmentOverridableInterface>(renderer->getSequenceData());
    if (!host)
        warn(renderer, "No overridable environment interface is present in sequence data - overriden "
                       "environments will not function as expected");
    if (!queryInterface<OrlSequenceDataEnvironment>(renderer->getSequenceData()))
        warn(renderer,
             "No sequence environment is present - overriden environments will not function as expected");
}

// Works in three steps whose order matters: the scene's environments are copied, the own
// background is passed on to reflection and refraction, and then the overrides that are on replace
// the copies.
void OwnEnvironment::frameBegin(KeloRenderer* renderer) {
    if (auto* scene = queryInterface<OrlSequenceDataEnvironment>(renderer->getSequenceData())) {
        background = scene->background;
        gi = scene->gi;
        reflection = scene->reflection;
        refraction = scene->refraction;
    }
    // Mirrors and glass show the material's own background unless they have an environment of their own.
    if (ownBackground.on && !ownReflection.on) ownReflection = ownBackground;
    // This also serves overridesAny, which does not test the background: a material with only
    // override_bg counts as overriding because its reflection and refraction are now on.
    if (ownBackground.on && !ownRefraction.on) ownRefraction = ownBackground;

    // An override replaces the source as a whole. Nothing of the scene's colour, texture or
    // multiplier is mixed in.
    auto take = [](EnvironmentSource& source, const Override& own) {
        if (own.on) source = {own.color, own.texture, own.mult};
    };
    take(background, ownBackground);
    take(gi, ownGI);
    take(reflection, ownReflection);
    take(refraction, ownRefraction);
}

// The first matching override wins, and GI is asked first. A ray with both the GI and the
// reflection flag gets the GI environment if that is overridden, else the reflection's. The
// background catches what is left, and 0 means that nothing is overridden for this ray.
int OwnEnvironment::evalOverride(KeloContext& ctx, Color& out) {
    const EnvironmentSource* source = ownGI.on && ctx.rayFlags & rayGI                   ? &gi
                                      : ownRefraction.on && ctx.rayFlags & rayRefraction ? &refraction
                                      : ownReflection.on && ctx.rayFlags & rayReflection ? &reflection
                                      : ownBackground.on                                 ? &background
                                                                                         : nullptr;
    if (!source) return 0;
    // The flag tells the texture what it is evaluated for; the ray has its former flags back on
    // return.
    const Temporarily forTexture(ctx.rayFlags, ctx.rayFlags | rayEnvironmentTexture);
    // A texture takes the place of the colour, and the multiplier counts for both: colour 0.5 with
    // mult 2 gives 1.
    out = (source->texture ? source->texture->getTexColor(ctx).color : source->color) * source->mult;
    return 1;
}

// --- other objects

void ObjectExclusion::describe(Parameters& table) {
    table.add("ignore_objects", ignoreObjects, false,
              "Whether we should ignore all objects in the scene when tracing ourself");
    table.add("short_circuit", shortCircuit, false,
              "Whether we should do the cheating version of object exclusion-  may cause artifacts");
}

// The ID is kept to recognise the material again in shortCircuits, so it must be the one of the
// current render.
void ObjectExclusion::frameBegin(KeloRenderer* renderer, int materialID) {
    ownID = materialID;
    host = queryInterface<ObjectExclusionHostInterface>(renderer->getSequenceData());
    if (!host)
        warn(renderer, "[MtlObjectExclusion::frameBegin] - Unable to acquire EXT_OBJECT_EXCLUSION_HOST - "
                       "per-object reflection/refraction ignoring will not be available");
}

// Shadow rays of a surface that is seen in a mirror carry the flag of the reflection too.
bool ObjectExclusion::hidesFrom(const KeloContext& ray) const {
    // The parent is tested here, which is why isExcluded may follow it afterwards.
    return ignoreObjects && ray.parent && ray.rayFlags & (rayReflection | rayRefraction) &&
           !ray.isShadowRay();
}

int ObjectExclusion::isExcluded(KeloContext& ray, int objectKey) {
    // The object that the ray started from stays visible, so it still shows its own far side. Any
    // other key is hidden.
    return hidesFrom(ray) && objectKey != ray.parent->objectKey;
}

int ObjectExclusion::shortCircuits(KeloContext& ray) {
    // Only deep rays are cut short: depth 3 is the first that qualifies.
    if (!shortCircuit || !hidesFrom(ray) || ray.isOnDiffusePath() || ray.depth <= 2) return false;
    auto* object = queryInterface<DefaultKeloShadeData>(ray.shadeData);
    // Compares materials and not objects: another object with the same ID is not cut short.
    // Something without readable shade data counts as foreign.
    return !object || object->getMaterialValue(ray) != ownID;
}

// The ray ends with the environment instead of passing all that is in its way.
void ObjectExclusion::shadeShortCircuit(KeloContext& ray, int) {
    // The conditions are asked again, so a call for a ray that does not qualify lets it pass
    // through.
    if (!shortCircuits(ray)) return ray.result.setTransparent();
    ray.result.set(getEnvironmentBehind(ray) * ray.weight, Color(), Color::white(), Color());
}

} // namespace KUtils
