// The one program for all scenes: a work item follows a whole path, and reads materials from their records.

#include "brdf.cl"
#include "camera.cl"

KELO_PARAMS_KERNEL

// The refracting objects that a path is inside of, as a stack that begins with the air.
enum { mostMedia = 4 };
typedef struct {
    float4 fog[mostMedia]; // its extinction
    float ior[mostMedia];
    Material material[mostMedia];
    int node[mostMedia]; // by whose face the path has come in
    int top;
} Media;

// Returns the place of the object that a ray leaves. It is the last one, but where objects touch or overlap:
// there the ray has entered the next one before. Where the ray has come in, the object may have another material, or
// its faces there may be an object of their own, which bends light as much.
int findMedium(const Media* media, const RayState* rayState, Material left) {
    for (int i = media->top; i > 0; i--)
        if (media->material[i] == left) return i;
    for (int i = media->top; i > 0; i--)
        if (media->node[i] == rayState->node) return i;
    if (!left) return media->top;
    for (int i = media->top; i > 0; i--)
        if (media->ior[i] == left->refractionIor) return i;
    return media->top;
}

void crossSurface(Media* media, const RayState* rayState, const Layer* layer) {
    if (layer->leaves) {
        for (int i = findMedium(media, rayState, layer->material); i < media->top; i++) {
            media->fog[i] = media->fog[i + 1];
            media->ior[i] = media->ior[i + 1];
            media->material[i] = media->material[i + 1];
            media->node[i] = media->node[i + 1];
        }
        media->top = max(media->top - 1, 0);
    } else {
        media->top = min(media->top + 1, mostMedia - 1);
        media->fog[media->top] = loadVector(layer->material->fogExtinction);
        media->ior[media->top] = layer->material->refractionIor;
        media->material[media->top] = layer->material;
        media->node[media->top] = rayState->node;
    }
}

float4 passFog(float4 fog, float distance) {
    return vector(exp(-fog.x * distance), exp(-fog.y * distance), exp(-fog.z * distance));
}

float4 traceShadow(const Hit* from, Texels lightTiles, const LightSample* light, float4 fog) {
    RayState shadow = *from->rayState;
    const Hit hit = {from->scene, from->tiles, &shadow};
    shadow.isInside = 0;
    makeShadowRay(&shadow, light);
    float4 left = WHITE;
    for (int i = 0; i < hit.scene->render->mostPassedSurfaces && largest(left) > 0.0f; i++) {
        const int hasHit = traceRay(hit.scene, &shadow);
        left *= passFog(fog, shadow.hitDistance);
        if (!hasHit) return left;
        if (shadow.light >= 0)
            left *= passLight(hit.scene, lightTiles, &shadow, light->light);
        else
            left *= getShadowPassing(&hit, &fog);
        goStraightOn(&shadow);
    }
    return ZERO;
}

// --- the next ray; false: there is none

// Keeps indirect light apart, which is all that a path finds after its first diffuse bounce: the settings
// change its saturation and contrast.
typedef struct {
    float4 direct; // the light that was found before the bounce
    float4 weight; // the path's rayMultResult at the bounce; zero: there was none
    int branch;    // the number of this way, of the many that a path may take from the bounce
} Indirect;

// Contrast cuts off what becomes darker than black. A single way finds either much light or none, and changed one
// by one they would together be too bright. So contrast changes the mean of many ways: of as many as the diffuse
// rays that a point sends by default.
enum { gradedBranches = 64 };
int countBranches(Scene scene, const Indirect* indirect) {
    return scene->camera->giContrast > 1.0f && largest(indirect->weight) > 0.0f ? gradedBranches : 1;
}

void gradeIndirectLight(Scene scene, RayState* rayState, const Indirect* indirect) {
    __global const CameraBlock* camera = scene->camera;
    if (camera->giSaturation == 1.0f && camera->giContrast == 1.0f) return;
    const float4 w = indirect->weight, found = rayState->result - indirect->direct;
    if (largest(w) <= 0.0f) return;
    float4 light =
        vector(getShareOf(found.x, w.x), getShareOf(found.y, w.y), getShareOf(found.z, w.z));
    light = mix(intensity(light) * WHITE, light, camera->giSaturation);
    const float4 base = camera->giContrastBase * WHITE;
    light = fmax((light - base) * camera->giContrast + base, ZERO);
    rayState->result = withAlpha(indirect->direct + light * w, rayState->result.w);
}

int scatterDiffusely(Scene scene, RayState* rayState, const Layer* layer, float2 uv, Indirect* indirect) {
    const int later = RAY_STATE_GI_DEPTH > 0.0f;
    if (!later && scene->camera->giContrast > 1.0f) {
        RAY_STATE_TRACE_INDEX = RAY_STATE_TRACE_INDEX * gradedBranches + indirect->branch;
        uv = draw(scene, rayState, drawDirection);
    }
    const float4 inFrame = getDiffuseDir(uv.x, uv.y), dir = turnTo(layer->normal, inFrame);
    makeSpawnedRay(rayState, RT_GI | RT_PATH_GI | (scene->camera->giFindsLights[later] ? 0 : RT_NO_LIGHTS),
                   dir, 0.0f, scene->camera->giDistance);
    if (!later) {
        indirect->direct = rayState->result;
        indirect->weight = rayState->rayMultResult;
    }
    rayState->rayMultResult *= scene->camera->giMultiplier[later];
    RAY_STATE_DENSITY_SQR = squared(2.0f * inFrame.z);
    RAY_STATE_GI_DEPTH += 1.0f;
    return dot(dir, layer->geomNormal) > 0.0f;
}

int reflect(Scene scene, RayState* rayState, const Layer* layer, float2 uv) {
    const float4 up = layer->isBehind ? -layer->geomNormal : layer->geomNormal;
    float4 dir = layer->lobe.mirror;
    // In glass with mtlHasFacets, light that cannot leave counts as refracted all the same.
    int flags = layer->isTotal && layer->material->flags & mtlHasFacets ? RT_REFRACTION | RT_PATH_REFRACTION
                                                                        : RT_REFLECTION | RT_PATH_REFLECTION;
    RAY_STATE_DENSITY_SQR = UNLIMITED;
    if (layer->reflectionGlossiness < SHARP) {
        dir = drawFromLobe(&layer->lobe, layer->reflectionGlossiness, uv);
        if (dot(dir, up) < 0.0f && layer->material->flags & mtlFixesDarkEdges) dir = getReflectDir(dir, up);
        const float shared = getSharedDensity(layer, 0);
        const float density =
            shared > 0.0f ? shared : getDensityAbove(layer, layer->reflectionGlossiness, dir, 1.0f);
        if (density < UNLIMITED) RAY_STATE_DENSITY_SQR = clamp(squared(density), 1e-12f, 0.5f * UNLIMITED);
        if (layer->material->glossyAsDiffuse && !scene->camera->reflectCaustics) flags |= RT_PATH_NOSPECULAR;
    }
    makeSpawnedRay(rayState, flags, dir, 0.0f, UNLIMITED);
    return dot(dir, up) > 0.0f;
}

int refract(Scene scene, RayState* rayState, const Layer* layer, float2 uv) {
    float4 dir = layer->refracted;
    float density = UNLIMITED;
    int flags = RT_REFRACTION | RT_PATH_REFRACTION;
    const int isRough = layer->refractionGlossiness < SHARP;
    if (isRough) flags |= RT_PATH_FROSTED;
    if (isRough && layer->material->flags & mtlHasFacets) {
        const float4 leaning = getSpecularDir(uv.x, uv.y, getPhongExponent(layer->refractionGlossiness));
        int isTotal = 0;
        dir = fabs(layer->relativeIor - 1.0f) <= 0.001f // the faces would not bend the ray: it is scattered itself
                  ? turnTo(dir, leaning)
                  : getRefractDir(layer->view, turnTo(layer->normal, leaning), layer->relativeIor, &isTotal);
        if (isTotal) return 0;
    } else if (isRough) {
        dir = turnTo(dir,
                     getSpecularDirEx(uv.x, uv.y, getPhongExponent(layer->refractionGlossiness), &density));
        if (dot(dir, layer->geomNormal) * (layer->isBehind ? 1.0f : -1.0f) < 0.0f) return 0;
        if (layer->material->glossyAsDiffuse && !scene->camera->refractCaustics) flags |= RT_PATH_NOSPECULAR;
    }
    const int shares = samplesLightsBehind(scene, rayState, layer);
    const float4 lastScatter = rayState->lastScatter;
    const int before = RAY_STATE_GET_FLAG(RT_GI | RT_NO_LIGHTS);
    makeSpawnedRay(rayState, flags, dir, 0.0f, UNLIMITED);
    if (shares) {
        RAY_STATE_DENSITY_SQR = fmin(squared(density), 0.5f * UNLIMITED);
    } else if (layer->material->flags & mtlAffectsShadows) { // lights behind count as for the ray before it
        rayState->lastScatter = lastScatter;
        RAY_STATE_SET_FLAG(before);
    } else {
        RAY_STATE_DENSITY_SQR = UNLIMITED;
    }
    return 1;
}

int scatter(const Hit* hit, RayState* rayState, const Layer* layer, Media* media, Indirect* indirect,
            float choice) {
    __global const CameraBlock* camera = hit->scene->camera;
    Material material = layer->material;
    const float depth = RAY_STATE_DEPTH;
    const int isIndirect = RAY_STATE_GET_FLAG(RT_PATH_GI), goesOn = material && depth < camera->numBounces;
    int refracts = goesOn && (!isIndirect || camera->refractCaustics);
    const int reflects = layer->isTotal
                             ? refracts
                             : goesOn && (!isIndirect || camera->reflectCaustics) &&
                                   mayReflect(hit->scene, rayState, material);
    if (material && material->flags & mtlHasExitColor && !mayBend(hit->scene, rayState, material)) {
        addLight(rayState, layer->refraction * getColor(hit, material, exitColorSlot));
        refracts = 0;
    }

    const float diffuse = RAY_STATE_GI_DEPTH < camera->numGIBounces ? largest(layer->diffuse) : 0.0f;
    const float reflection = reflects ? largest(layer->reflection) : 0.0f;
    const float refraction = refracts ? largest(layer->refraction) : 0.0f;
    const float sum = diffuse + reflection + refraction;
    // Russian roulette, but only for indirect light: pictures of mirrors and clear glass stay free of its
    // noise.
    const float survival =
        isIndirect ? fmin(sqrt(1.5f * sum * largest(rayState->rayMultResult)), 1.0f) : 1.0f;
    if (!(sum > 0.0f) || !decide(&choice, survival)) return 0;

    const float2 uv = draw(hit->scene, rayState, drawDirection);
    rayState->rayMultResult *= sum / survival;
    RAY_STATE_DEPTH += 1.0f;
    if (decide(&choice, diffuse / sum)) {
        rayState->rayMultResult *= layer->diffuse / diffuse;
        // The back of a label is lit from outside of its glass.
        if (layer->isBehind && layer->material == media->material[media->top])
            crossSurface(media, rayState, layer);
        return scatterDiffusely(hit->scene, rayState, layer, uv, indirect);
    }
    if (decide(&choice, reflection / (reflection + refraction))) {
        rayState->rayMultResult *= layer->reflection / reflection;
        return reflect(hit->scene, rayState, layer, uv);
    }
    rayState->rayMultResult *= layer->refraction / refraction;
    crossSurface(media, rayState, layer);
    return refract(hit->scene, rayState, layer, uv);
}

// Adds the surface's emission and one light sample, and makes the next ray. False: the path ends.
int shadeSurface(const Hit* hit, Texels lightTiles, RayState* rayState, Media* media, Indirect* indirect) {
    Scene scene = hit->scene;
    Layer layer;
    if (!chooseLayer(hit, rayState, draw(scene, rayState, drawLayers).x, &layer)) {
        if (layer.material) crossSurface(media, rayState, &layer);
        goStraightOn(rayState);
        return 1;
    }
    const int staysInside = rayState->backSide && findMedium(media, rayState, layer.material) != media->top;
    const int outside = rayState->backSide && !staysInside ? max(media->top - 1, 0) : media->top;
    // A ray that leaves glass without having entered it has met the back of a single pane, which does not bend it.
    const int isPane = dot(layer.view, layer.geomNormal) > 0.0f && media->top == 0 && layer.material &&
                       layer.material->flags & mtlHasFacets;
    readLayer(hit, &layer, isPane || staysInside ? layer.material->refractionIor : media->ior[outside]);

    const float2 choices = draw(scene, rayState, drawChoices);
    const LightSample light = drawLightSample(scene, rayState, choices.x);
    const int shares = RAY_STATE_GI_DEPTH < scene->camera->numGIBounces &&
                       scene->camera->giFindsLights[RAY_STATE_GI_DEPTH > 0.0f];
    const float4 lit = reflectLight(scene, rayState, &layer, &light, shares);
    if (largest(fabs(lit)) > 0.0f)
        addLight(rayState,
                 light.castsShadows ? lit * traceShadow(hit, lightTiles, &light,
                                                        media->fog[layer.isBehind ? outside : media->top])
                                    : lit);
    return scatter(hit, rayState, &layer, media, indirect, choices.y);
}

void followPath(Scene scene, float4 sample, Texels tiles, Texels lightTiles, Texels background,
                __global float4* result) {
    RayState path;
    result[0] = result[1] = ZERO;
    const Hit hit = {scene, tiles, &path};
    const int mostSurfaces = scene->render->mostPassedSurfaces + scene->render->mostBounces;
    Indirect indirect;
    float4 found = ZERO;
    for (int branch = 0, branches = 1; branch < branches; branch++) {
        if (!beginPath(scene, &path, sample)) return;
        Media media = {{ZERO}, {1.0f}, {0}, {0}, 0};
        const Indirect none = {ZERO, ZERO, branch};
        indirect = none;
        for (int goesOn = 1; goesOn && path.surfaces < mostSurfaces; path.surfaces++) {
            path.isInside = media.top > 0;
            const int hasHit = traceRay(scene, &path);
            path.rayMultResult *= passFog(media.fog[media.top], path.hitDistance);
            if (hasHit) {
                goesOn = path.light >= 0 ? meetLight(scene, lightTiles, &path)
                                         : shadeSurface(&hit, lightTiles, &path, &media, &indirect);
            } else {
                if (!meetDomes(scene, lightTiles, &path))
                    meetSky(scene, &path, lookUpSky(scene, background, &path));
                goesOn = 0;
            }
        }
        branches = countBranches(scene, &indirect);
        found += path.result / branches;
    }
    path.result = found;
    gradeIndirectLight(scene, &path, &indirect);
    storePathResult(&path, result);
}

// Renders one sample, which is x, y and its number. The number -1 stands for entries that only fill the last
// work group.
__kernel void simpleRaytraceKernel(__global const void* params,
#ifndef USE_LOCAL_RAYSTATE
                                   __global void* rayStates, // unused: a path lives in its work item
#endif
                                   __global const float4* samples, __global float4* results, Texels tiles,
                                   Texels lightTiles, Texels background) {
    const int i = get_global_id(0);
    if (samples[i].z >= 0.0f)
        followPath((Scene)params, samples[i], tiles, lightTiles, background, results + 2 * i);
}
