// Shades a hit by the records of its material, as the standard BRDF does: reflection takes its share of the
// light first, then refraction, and the diffuse layer has the rest. Of a material with several layers each
// path sees one, by chance.

#ifndef KELO_BRDF
#define KELO_BRDF
#include "get_colors.cl"
#include "interpreter_bump.cl"

typedef __global const MaterialRecord* Material;

#define SHARP 0.99999f // a glossiness from here on is a mirror's

// --- glossy lobes

enum { phongModel, blinnModel }; // every other brdfType is Ward's

typedef struct {
    int model;
    float4 view, normal, mirror; // the normal faces the ray
} Lobe;

float getPhongExponent(float glossiness) { return power(1.0f - glossiness, -3.5f) - 1.0f; }
float getWardWidth(float glossiness) { return fmax(squared(1.0f - glossiness), 1e-6f); }

float getLobeDensity(const Lobe* lobe, float glossiness, float4 dir) {
    if (lobe->model == phongModel) return getSpecularDensity(dir, lobe->mirror, getPhongExponent(glossiness));
    const float4 halfway = unit(dir - lobe->view);
    // A facet that faces away from the ray reflects it as one that faces it.
    const float4 normal = dot(halfway, lobe->normal) < 0.0f ? -lobe->normal : lobe->normal;
    if (lobe->model == blinnModel) {
        const float spread = -4.0f * dot(halfway, lobe->view);
        return spread < 2e-6f ? 0.0f
                              : getSpecularDensity(halfway, normal, getPhongExponent(glossiness)) / spread;
    }
    const float height = dot(halfway, normal), spread = -dot(halfway, lobe->view);
    if (height < 1e-3f || spread < 1e-6f) return 0.0f;
    const float width = getWardWidth(glossiness), tangent = length(cross(halfway, normal)) / height;
    return exp(-tangent * tangent / width) / (2.0f * width * height * height * height * spread);
}

float4 drawFromLobe(const Lobe* lobe, float glossiness, float2 uv) {
    if (lobe->model == phongModel)
        return turnTo(lobe->mirror, getSpecularDir(uv.x, uv.y, getPhongExponent(glossiness)));
    const float tangentSqr = getWardWidth(glossiness) * fabs(log(1.0f - uv.x));
    const float4 halfway = lobe->model == blinnModel
                               ? getSpecularDir(uv.x, uv.y, getPhongExponent(glossiness))
                               : getDirBySine(tangentSqr / (1.0f + tangentSqr), uv.y);
    return getReflectDir(lobe->view, turnTo(lobe->normal, halfway));
}

// --- one layer

// The side of a thin sheet that a path sees, told from where its ray comes. Both sides of a sheet are fronts,
// so the ray comes to the far one from behind: its light comes through, and its glass lets the ray out.
enum { noSheet, nearSide, farSide };

typedef struct {
    Material material; // null: plain grey
    float4 diffuse, reflection, refraction;
    float reflectionGlossiness, hilightGlossiness, refractionGlossiness;
    float4 view, normal, geomNormal; // the normals of the side that is lit
    int isBehind;                    // the ray comes from the other side
    int leaves;                      // the ray is inside the object, also where a sheet's back counts as a front
    int isTotal;                     // total reflection: `reflection` is the refraction that cannot leave
    int side;                        // of a thin sheet, or noSheet
    Lobe lobe;
    float4 refracted;
    float relativeIor;
} Layer;

// The density of a direction above the face. With mtlFixesDarkEdges, the face mirrors the part of the lobe
// that lies below it, of which a highlight shows as much as its light fills of the sky.
float getDensityAbove(const Layer* layer, float glossiness, float4 dir, float lightDensity) {
    const float density = getLobeDensity(&layer->lobe, glossiness, dir);
    if (!(layer->material->flags & mtlFixesDarkEdges) || lightDensity >= UNLIMITED) return density;
    const float below = getLobeDensity(&layer->lobe, glossiness, getReflectDir(dir, layer->geomNormal));
    return density + fmin(below, 10.0f) / fmax(lightDensity, 1.0f); // with Blinn's model, it has a sharp peak
}

// The density by which the layer's highlight and its rays share lamps, as ReflectionModel::getSharedDensity
// tells it; 0: by that of each direction. isAlone: no ray follows, so the highlight brings all of their light.
float getSharedDensity(const Layer* layer, int isAlone) {
    if (!isAlone && layer->hilightGlossiness <= layer->reflectionGlossiness) return 0.0f;
    if (layer->hilightGlossiness >= SHARP) return UNLIMITED; // rays alone find the lamps
    const Lobe* lobe = &layer->lobe;
    const float4 peak = lobe->model == phongModel ? lobe->mirror : getReflectDir(lobe->view, lobe->normal);
    return getLobeDensity(lobe, layer->hilightGlossiness, peak) / 64.0f;
}

typedef struct {
    Scene scene;
    Texels tiles;
    const RayState* rayState;
} Hit;

float4 getColor(const Hit* hit, Material material, int slot) {
    return evalColorTexture(hit->scene, hit->tiles, hit->rayState, material->slots + slot);
}
float getShare(const Hit* hit, Material material, int slot) {
    return clamp(intensity(getColor(hit, material, slot)), 0.0f, 1.0f);
}
float4 getRest(float4 taken) { return clamp(WHITE - taken, 0.0f, 1.0f); }

// What of the light the layer stops, as far as it is there at all.
float4 getCover(const Hit* hit, Material material) {
    const float4 transparency = getColor(hit, material, transparencySlot);
    const int isSolid = hit->rayState->flags & RT_PATH_GI && intensity(transparency) < material->solidBelow;
    return isSolid ? WHITE : getRest(transparency);
}

float4 getLinearColor(const Hit* hit, Material material, int slot, float opacity, float4 shown) {
    __global const CameraBlock* camera = hit->scene->camera;
    float4 color = getColor(hit, material, slot) * opacity;
    if (camera->linearWorkflow) pow_color(&color, camera->workflowGamma);
    color *= shown;
    const int fades = material->flags & mtlClampsColors && hit->rayState->flags & RT_PATH_GI;
    return clamp(color, 0.0f, fades ? 0.95f : 1.0f); // so that light dies out between white walls
}

// own: the layer's limit; -1: it has none.
int getMostDepth(Scene scene, int own) {
    __global const CameraBlock* camera = scene->camera;
    return own < 0 || camera->switches & ownDepthsAreOff ? camera->layerDepth : own;
}

// Whether the path may follow a reflection of the layer.
int mayReflect(Scene scene, const RayState* rayState, Material material) {
    return RAY_STATE_DEPTH < getMostDepth(scene, material->reflectionDepth);
}

// Whether the layer may still bend the path. To the standard BRDF, diffuse bounces do not count.
int mayBend(Scene scene, const RayState* rayState, Material material) {
    const float uncounted = material->flags & mtlHasFacets ? 0.0f : RAY_STATE_GI_DEPTH;
    return RAY_STATE_DEPTH - uncounted < getMostDepth(scene, material->refractionDepth);
}

// How much a body reflects that bends light by `ior`, whichever way the ray goes on here: straight, where the
// material is thin glass or half transparent.
float getReflectedShare(const Layer* layer, float4 normal, float ior) {
    if (ior == layer->relativeIor) return getFresnel(layer->view, normal, layer->refracted, ior);
    const float4 outside = layer->isBehind ? -layer->refracted : layer->view;
    int isTotal;
    return getFresnel(outside, normal, getRefractDir(outside, normal, ior, &isTotal), ior);
}

// Finds where the ray would go on inside, and from that how much the surface reflects at this angle.
void setReflectivity(Scene scene, Layer* layer, const RayState* rayState, float outerIor) {
    Material material = layer->material;
    const float4 view = layer->view;
    const int looksAway = dot(view, layer->normal) * dot(view, layer->geomNormal) < 0.0f;
    const float4 normal = looksAway ? layer->geomNormal : layer->normal;
    float4 mirror = getReflectDir(view, normal);
    if (dot(mirror, layer->geomNormal) * dot(view, layer->geomNormal) > 0.0f)
        mirror = getReflectDir(view, layer->geomNormal);
    const Lobe lobe = {material->brdfType, view, layer->isBehind ? -layer->normal : layer->normal, mirror};
    layer->lobe = lobe;

    int isTotal;
    layer->relativeIor = material->refractionIor / outerIor;
    layer->refracted = getRefractDir(view, normal, layer->relativeIor, &isTotal);
    const int bends = mayBend(scene, rayState, material);
    if (isTotal && (largest(layer->refraction) > 0.0f || material->flags & mtlFresnel)) {
        layer->reflection = bends ? layer->refraction : ZERO; // all that would leave stays inside
        if (bends) layer->refraction = ZERO;
        layer->reflectionGlossiness = layer->hilightGlossiness = 1.0f;
        layer->isTotal = bends;
    } else if (layer->isBehind && !(material->flags & mtlReflectsOnBack)) {
        layer->reflection = ZERO;
    } else if (material->flags & mtlFresnel) {
        layer->reflection *= getReflectedShare(layer, normal, material->reflectionIor / outerIor);
    }
    if (!bends) {
        layer->refracted = view;
        layer->refractionGlossiness = 1.0f;
    }
}

// Fills in the layer's colours and glossiness. Its normals come as those of the front, and become those of
// the side that is lit.
void readLayer(const Hit* hit, Layer* layer, float outerIor) {
    const RayState* rayState = hit->rayState;
    Material material = layer->material;
    layer->isTotal = 0;
    layer->diffuse = 0.5f * WHITE;
    layer->reflection = layer->refraction = ZERO;
    layer->reflectionGlossiness = layer->hilightGlossiness = layer->refractionGlossiness = 1.0f;
    if (material) {
        const float opacity = getShare(hit, material, opacitySlot);
        const float4 shown = getCover(hit, material);
        layer->diffuse = getLinearColor(hit, material, diffuseSlot, opacity, shown);
        layer->reflection = getLinearColor(hit, material, reflectionSlot, opacity, shown);
        layer->refraction = getLinearColor(hit, material, refractionSlot, opacity, WHITE);
    }
    layer->isBehind = layer->leaves = dot(layer->view, layer->geomNormal) > 0.0f;
    // Only opaque surfaces have two fronts: objects that light goes through have an inside.
    const int hasTwoFronts =
        (!material || material->flags & mtlDoubleSided) && intensity(layer->refraction) <= 0.001f;
    // Glass with mtlHasFacets has its inside behind the surface, on whichever side of a sheet it is.
    const int hasInside = layer->side == noSheet || (material && material->flags & mtlHasFacets);
    const int showsBack = hasInside ? layer->isBehind && !hasTwoFronts : layer->side == farSide;
    if (layer->isBehind != showsBack) {
        layer->normal = -layer->normal;
        layer->geomNormal = -layer->geomNormal;
        layer->isBehind = showsBack;
    }
    if (largest(layer->reflection + layer->refraction) <= 0.0f) return;

    if (!(hit->scene->camera->switches & glossIsOff)) {
        layer->reflectionGlossiness = getShare(hit, material, reflectionGlossinessSlot);
        layer->hilightGlossiness = material->flags & mtlLocksGlossiness
                                       ? layer->reflectionGlossiness
                                       : getShare(hit, material, hilightGlossinessSlot);
        layer->refractionGlossiness = getShare(hit, material, refractionGlossinessSlot);
        const float mostForDiffuseRays = 0.625f; // where they leave glass, as in DRR_BRDF::weighUpperLayers
        if (RAY_STATE_GET_FLAG(RT_PATH_GI) && layer->isBehind && !(material->flags & mtlHasFacets) &&
            layer->refractionGlossiness < SHARP)
            layer->refractionGlossiness = fmin(layer->refractionGlossiness, mostForDiffuseRays);
    } else if (!(material->flags & (mtlLocksGlossiness | mtlLimitsHilight))) {
        layer->hilightGlossiness = getShare(hit, material, hilightGlossinessSlot);
    }
    setReflectivity(hit->scene, layer, rayState, outerIor);
    layer->refraction *= getRest(layer->reflection);
    layer->diffuse *= getRest(layer->reflection + layer->refraction);
}

// Whether light samples find lamps behind frosted glass, as DRR_BRDF::samplesLightsBehind tells it.
int samplesLightsBehind(Scene scene, const RayState* rayState, const Layer* layer) {
    const int flags = layer->material->flags;
    return layer->refractionGlossiness < SHARP && layer->isBehind && !(flags & mtlHasFacets) &&
           (!RAY_STATE_GET_FLAG(RT_PATH_GI) || scene->camera->refractCaustics) &&
           (!(flags & mtlAffectsShadows) || RAY_STATE_DENSITY_SQR >= UNLIMITED);
}

// Returns what the layer sends of the light sample along the path. Each part is weighted against the rays
// that may find the same light.
float4 reflectLight(Scene scene, const RayState* rayState, const Layer* layer, const LightSample* light,
                    int sharesDiffuse) {
    const float cosine = dot(layer->normal, light->dir);
    if (dot(layer->geomNormal, light->dir) < 1e-6f) return ZERO;
    const float ofSample = sharesDiffuse && light->castsShadows ? powerHeuristic(light->density, 2.0f * cosine) : 1.0f;
    float4 answer = layer->diffuse * (fmax(cosine, 0.0f) * ofSample * light->diffuse);
    if (RAY_STATE_GET_FLAG(RT_PATH_NOSPECULAR)) return answer * light->amount;

    Material material = layer->material;
    if (layer->hilightGlossiness < SHARP &&
        (!RAY_STATE_GET_FLAG(RT_PATH_GI) || scene->camera->reflectCaustics) &&
        (!(material->flags & mtlLimitsHilight) ||
         (scene->camera->numBounces && mayReflect(scene, rayState, material)))) {
        const int isAlone =
            RAY_STATE_DEPTH >= scene->camera->numBounces || !mayReflect(scene, rayState, material);
        const float density = getDensityAbove(layer, layer->hilightGlossiness, light->dir, light->density),
                    shared = getSharedDensity(layer, isAlone);
        answer += layer->reflection * (0.5f * density * light->specular *
                                       powerHeuristic(light->density, shared > 0.0f ? shared : density));
    }
    if (samplesLightsBehind(scene, rayState, layer)) {
        float density =
            getSpecularDensity(light->dir, layer->refracted, getPhongExponent(layer->refractionGlossiness)) *
            clamp(10.0f * cosine, 0.0f, 1.0f);
        answer +=
            layer->refraction * (0.5f * density * powerHeuristic(light->density, density) * light->specular);
    }
    return answer * light->amount;
}

// --- all layers

enum { deepestLayer = 8 };

// A walk through the tree of a material's records. It yields those without children, the nearest to the ray
// first.
typedef struct {
    Material first;
    int next[deepestLayer]; // the next record on each level; -1: there is none
    float4 normals[deepestLayer];
    int level;
    int side;       // the side of a sheet that was chosen
    float4 filter;  // what the choice of a side leaves of each colour
    float4 through; // how much the sheet's far side shows
} LayerWalk;

void beginLayers(const Hit* hit, LayerWalk* walk) {
    walk->first = hit->scene->materials + hit->rayState->material;
    walk->next[0] = walk->level = 0;
    walk->side = noSheet;
    walk->filter = WHITE;
    walk->through = ZERO;
    walk->normals[0] = hit->rayState->rayHitNormal;
}

int isVisible(const RayState* rayState, Material material) {
    return material->flags & (RAY_STATE_GET_FLAG(RT_TRANSP_SHADOW) ? mtlVisibleToShadows
                              : RAY_STATE_GET_FLAG(RT_GI)          ? mtlVisibleToGI
                              : RAY_STATE_GET_FLAG(RT_REFLECTION)  ? mtlVisibleToReflections
                              : RAY_STATE_GET_FLAG(RT_REFRACTION)  ? mtlVisibleToRefractions
                                                                   : mtlVisibleToCamera);
}

// Chooses the side of a sheet that the path sees, and returns its record: the side that the ray is on or, by
// the chance of its translucency, the other one. front: the record of the front, which is the sheet's first
// child.
int chooseSide(const Hit* hit, LayerWalk* walk, int front, float* choice) {
    const int back = walk->first[front].nextLayer;
    walk->through = clamp(getColor(hit, walk->first + front, weightSlot), 0.0f, 1.0f);
    if (choice) {
        const float chance = intensity(walk->through);
        const int passes = decide(choice, chance);
        walk->side = passes != (walk->side == farSide) ? farSide : nearSide;
        walk->filter *= passes ? walk->through / chance : getRest(walk->through) / (1.0f - chance);
    }
    const int seen = back > 0 && hit->rayState->backSide != (walk->side == farSide) ? back : front;
    if (back <= 0 || walk->side == farSide || isVisible(hit->rayState, walk->first + seen)) return seen;
    walk->side = farSide; // the ray passes the near one
    return seen == back ? front : back;
}

// Returns the walk's next record; null: there is none left. choice is null for shadow rays: they ignore
// bumps, and see the side that the walk already has.
Material nextLayer(const Hit* hit, LayerWalk* walk, float* choice, float4* normal) {
    while (walk->level >= 0) {
        int index = walk->next[walk->level];
        if (index < 0) {
            walk->level--;
            continue;
        }
        walk->next[walk->level] = index > 0 ? walk->first[index].nextLayer : -1;
        *normal = walk->normals[walk->level];
        for (;; index = chooseSide(hit, walk, index + 1, choice)) {
            if (choice && !isConstant(walk->first[index].slots + bumpSlot))
                *normal = applyBump(hit->scene, hit->tiles, hit->rayState, walk->first + index, *normal);
            if (walk->first[index].layerKind != twoSidedLayer) break;
        }
        if (!isVisible(hit->rayState, walk->first + index)) continue;
        if (walk->first[index].layerKind == singleLayer) return walk->first + index;
        if (walk->level + 1 == deepestLayer) continue;
        walk->next[++walk->level] = index + 1;
        walk->normals[walk->level] = *normal;
    }
    return 0;
}

// Whether the settings let the ray pass the back of every surface.
int passesBack(Scene scene, const RayState* rayState) {
    return rayState->backSide && scene->camera->switches & backFacesAreOff &&
           RAY_STATE_GET_FLAG(RT_CAMERA | RT_TRANSP_SHADOW);
}

float4 getPassing(const Hit* hit, Material material, float opacity) {
    return WHITE - getCover(hit, material) * opacity;
}

// Chooses the layer that the path sees, and adds what the layers down to it shine. False: the path passes
// them all. layer->material is then the glass whose object it enters or leaves, if one of them is glass.
int chooseLayer(const Hit* hit, RayState* rayState, float choice, Layer* layer) {
    layer->material = 0;
    layer->side = noSheet;
    layer->view = rayState->rayDir;
    layer->normal = rayState->rayHitNormal;
    layer->geomNormal = rayState->rayHitGeomNormal;
    if (passesBack(hit->scene, rayState)) return 0;
    if (rayState->material == noMaterial) return 1;
    LayerWalk walk;
    beginLayers(hit, &walk);
    Material glass = 0;
    for (Material material; (material = nextLayer(hit, &walk, &choice, &layer->normal));) {
        rayState->rayMultResult *= walk.filter;
        walk.filter = WHITE;
        layer->side = walk.side;
        if (walk.side != noSheet) rayState->backSide = 0;
        const float opacity = getShare(hit, material, opacitySlot);
        const float refracting = intensity(getColor(hit, material, refractionSlot));
        const int isHidden =
            walk.side == farSide
                ? !(material->flags & mtlShinesOnBack)
                : rayState->backSide && (!(material->flags & mtlDoubleSided) || refracting > 0.001f);
        if (!isHidden && !(material->flags & mtlEmissionNoGI && RAY_STATE_GET_FLAG(RT_PATH_GI)))
            addLight(rayState, fmax(getColor(hit, material, emissionSlot), ZERO) * opacity);

        const float4 passing = getPassing(hit, material, opacity);
        const float share = intensity(passing);
        const float chance = share / (share + fmax(1.0f - share, refracting * opacity));
        if (!decide(&choice, chance)) {
            rayState->rayMultResult /= 1.0f - chance;
            layer->material = material;
            return 1;
        }
        rayState->rayMultResult *= passing / chance;
        const int isGlass = refracting > 0.001f || material->flags & (mtlHasFacets | mtlHasFog);
        if (isGlass && !glass && walk.side == noSheet) glass = material;
    }
    rayState->rayMultResult *= walk.filter; // of a side that this ray does not see
    layer->material = glass;
    layer->isBehind = layer->leaves = rayState->backSide;
    return 0;
}

// Returns the part of its light that a shadow ray keeps behind the layers. Refracting objects may cast pale
// shadows, as if they did not bend the light.
float4 passLayers(const Hit* hit, LayerWalk* walk, float4* fog) {
    const RayState* rayState = hit->rayState;
    float4 left = WHITE, normal;
    for (Material material; largest(left) > 0.0f && (material = nextLayer(hit, walk, 0, &normal));) {
        const float opacity = getShare(hit, material, opacitySlot);
        float4 passing = getPassing(hit, material, opacity);
        if (material->flags & mtlAffectsShadows) {
            float4 reflected = getColor(hit, material, reflectionSlot) * opacity;
            if (material->flags & mtlFresnel) {
                if (rayState->backSide) normal = -normal;
                int isTotal;
                const float4 bent =
                    getRefractDir(rayState->rayDir, normal, material->reflectionIor, &isTotal);
                if (!isTotal)
                    reflected *= getFresnel(rayState->rayDir, normal, bent, material->reflectionIor);
            }
            passing += getColor(hit, material, refractionSlot) * opacity * getRest(reflected);
        }
        if (material->flags & mtlHasFog) *fog = rayState->backSide ? ZERO : loadVector(material->fogExtinction);
        left *= passing;
    }
    return left;
}

// The same for the whole surface. A translucent sheet is a mixture of its two sides.
float4 getShadowPassing(const Hit* hit, float4* fog) {
    const RayState* rayState = hit->rayState;
    if (passesBack(hit->scene, rayState)) return WHITE;
    if (rayState->material == noMaterial) return ZERO;
    LayerWalk walk;
    beginLayers(hit, &walk);
    const float4 left = passLayers(hit, &walk, fog), through = walk.through;
    if (largest(through) <= 0.0f) return left;
    beginLayers(hit, &walk);
    walk.side = farSide;
    return left * getRest(through) + passLayers(hit, &walk, fog) * through;
}

#endif
