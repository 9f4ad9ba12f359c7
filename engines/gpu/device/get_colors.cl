// Where light comes from: samples of the lights, rays that meet one, and rays that leave the scene.

#ifndef KELO_GET_COLORS
#define KELO_GET_COLORS
#include "bmptree.cl"
#include "misc_tracekernels.cl"
#include "ray_misc.cl"

// --- the records of lights

typedef __global const float* Record;
typedef __global const LightTraits* Traits;
typedef __global const LightMapHeader* LightMap;
enum { lightInvisible = rectangleInvisible, lightIsPortal = rectanglePortal, lightHasNoDecay = rectangleNoDecay };

typedef struct {
    int type, flags;
    Record record;
    Traits traits;
    int castsShadows;
    float4 color;
    float bias;
    float diffuse, specular; // how much of the light diffuse and glossy layers get
    int isReflected;
    LightMap map; // null: it has no texture
    float mapMult;
    float4 level; // the scene's light level, where the light follows it; else 1
    Record place; // a point, a direction or a matrix, as its type has it; null for a rectangle without a node
    int bitmap;
} Light;

void readSwitches(Light* light, LightSwitches switches, float diffuse, float specular) {
    light->diffuse = switches.diffuse != 0.0f ? diffuse : 0.0f;
    light->specular = switches.specular != 0.0f ? specular : 0.0f;
    light->isReflected = switches.reflections != 0.0f;
}

void readPoint(Light* light) {
    __global const PointRecord* own = (__global const PointRecord*)light->record;
    light->color = loadVector(own->color);
    light->bias = own->shadowBias;
    light->place = (Record)(own + 1);
}

void readSpot(Light* light) {
    __global const SpotRecord* own = (__global const SpotRecord*)light->record;
    light->color = loadVector(own->color);
    light->bias = own->shadowBias;
    light->place = light->record + (int)own->firstMatrix + 9 * max((int)own->stepCount, 1);
}

void readSphere(Light* light) {
    __global const SphereRecord* own = (__global const SphereRecord*)light->record;
    light->color = loadVector(own->color);
    light->bias = own->shadowBias;
    light->flags = (own->invisible != 0.0f ? lightInvisible : 0) | (light->traits->decay == 0.0f ? lightHasNoDecay : 0);
    light->place = light->record + (int)own->firstStep; // its radius follows
    readSwitches(light, own->switches, own->diffuse, own->specular);
}

void readRectangle(Scene scene, int index, Light* light) {
    __global const RectangleRecord* own = (__global const RectangleRecord*)light->record;
    Record nodes = light->record + (int)own->nodes;
    __global const RectangleShape* shape =
        (__global const RectangleShape*)(nodes + 1 + max((int)nodes[0] - 1, 1));
    light->color = loadVector(own->color);
    light->bias = own->shadowBias;
    light->flags = (int)own->flags;
    light->map = shape->map >= 0.0f ? (LightMap)(light->record + (int)shape->map) : 0;
    light->mapMult = shape->mapMult;
    light->bitmap = (int)shape->bitmap;
    readSwitches(light, shape->switches, shape->diffuse, shape->specular);
    const int node = (int)nodes[1], moving = nodes[0] > 1.0f && scene->render->movingTriangleCount;
    if ((moving ? scene->movingNodeLights : scene->nodeLights)[node] == index)
        light->place = (moving ? scene->movingNodes : scene->nodes)[node].transform;
}

void readDome(Light* light) {
    __global const DomeRecord* own = (__global const DomeRecord*)light->record;
    light->color = loadVector(own->color);
    light->bias = own->shadowBias;
    light->flags = (own->spherical != 0.0f ? rectangleDoubleSided : 0) | (own->invisible != 0.0f ? lightInvisible : 0);
    light->map = own->hasMap != 0.0f ? (LightMap)(light->record + (int)own->map) : 0;
    light->mapMult = own->mapMult;
    light->place = own->axes;
    readSwitches(light, own->switches, own->diffuse, own->specular);
}

SHARED Light readLight(Scene scene, Record record, int index) {
    Traits traits = (Traits)record - 1;
    Light light = {as_int(record[0]), 0, record, traits, 0, ZERO, 0.0f, traits->diffuse, traits->specular,
                   1, 0, 1.0f, ZERO, 0, -1};
    switch (light.type) {
    case directRecord:
    case omniRecord:
        readPoint(&light);
        break;
    case spotRecord:
        readSpot(&light);
        break;
    case sphereRecord:
        readSphere(&light);
        break;
    case rectangleRecord:
        readRectangle(scene, index, &light);
        break;
    case domeRecord:
        readDome(&light);
        break;
    }
    light.castsShadows = traits->castsShadows != 0.0f && !(scene->camera->switches & shadowsAreOff);
    light.level = traits->followsLevel != 0.0f ? loadVector(scene->camera->lightLevel) : vector(1.0f, 1.0f, 1.0f);
    light.color *= light.level;
    return light;
}
Light getLight(Scene scene, int index) {
    return readLight(scene, scene->lightData + scene->lightOffsets[index], index);
}

float getLightChance(Scene scene, int index) {
    return scene->lightSelection[index] - (index ? scene->lightSelection[index - 1] : 0.0f);
}

// --- the map of a textured light

typedef struct {
    float u, v;
    float4 color;
    float density; // of samples; 1 where they are even
} LightTexel;

// Returns the last cell that begins at or before the value.
int findCell(Record starts, int stride, int count, float value) {
    int low = 0, high = count;
    while (high - low > 1) {
        const int middle = (low + high) / 2;
        if (starts[middle * stride] <= value)
            low = middle;
        else
            high = middle;
    }
    return low;
}
int getRowSize(LightMap map) { return 4 * (int)map->width + 6; }
Record getRow(LightMap map, int y) { return (Record)(map + 1) + y * getRowSize(map); }

LightTexel readCell(const Light* light, int x, int y) {
    LightMap map = light->map;
    Record row = getRow(map, y), colors = row + 3 + (int)map->width;
    const float ofRow = getShareOf(getRow(map, y + 1)[1] - row[1], map->sum) * map->height;
    const float inRow = getShareOf(row[3 + x] - row[2 + x], row[0]) * map->width;
    const LightTexel texel = {0.0f, 0.0f, loadVector(colors + 3 * x) * light->mapMult * light->level,
                              ofRow * inRow};
    return texel;
}

LightTexel lookUpLight(const Light* light, float u, float v) {
    const LightTexel plain = {u, v, light->color, 1.0f};
    if (!light->map) return plain;
    const float width = light->map->width, height = light->map->height;
    return readCell(light, (int)clamp(u * width, 0.0f, width - 1.0f),
                    (int)clamp(v * height, 0.0f, height - 1.0f));
}

LightTexel drawOnLight(const Light* light, float2 uv) {
    LightMap map = light->map;
    if (!map) return lookUpLight(light, uv.x, uv.y);
    const float down = uv.y * map->sum;
    const int y = findCell(getRow(map, 0) + 1, getRowSize(map), (int)map->height, down);
    Record row = getRow(map, y);
    const float across = uv.x * row[0];
    const int x = findCell(row + 2, 1, (int)map->width, across);
    LightTexel texel = readCell(light, x, y);
    texel.u = (x + fmin(getShareOf(across - row[2 + x], row[3 + x] - row[2 + x]), 1.0f)) / map->width;
    texel.v = (y + fmin(getShareOf(down - row[1], getRow(map, y + 1)[1] - row[1]), 1.0f)) / map->height;
    return texel;
}

// --- samples

typedef struct {
    float4 dir, shadowDir;
    float4 amount; // what a white matt surface that faces it gives back
    float distance, bias;
    float density; // UNLIMITED: no ray can find the light
    float diffuse, specular;
    int light, castsShadows;
} LightSample;

void aimAt(LightSample* sample, float4 from, float4 to) {
    sample->distance = length(to - from);
    sample->dir = unit(to - from);
}
void setRadiance(LightSample* sample, float4 radiance, float density) {
    sample->density = density;
    sample->amount = density > 0.0f ? radiance * (2.0f / density) : ZERO;
}

// Rises from 0 at `from` to 1 at `to`, with rounded corners.
float ramp(float x, float from, float to) { return rise(clamp((x - from) / (to - from), 0.0f, 1.0f)); }

float getAttenuation(Traits traits, float distance) {
    if (distance < traits->nearStart || distance > traits->farEnd) return 0.0f;
    float share = 1.0f;
    if (distance < traits->nearEnd) share *= ramp(distance, traits->nearStart, traits->nearEnd);
    if (distance > traits->farStart) share *= ramp(distance, traits->farEnd, traits->farStart);
    if (traits->decay == 0.0f || distance <= 0.0f) return share;
    const float start = traits->decayStart;
    return share * power(start > 0.0f ? fmin(start / distance, 1.0f) : 1.0f / distance, traits->decay);
}

// Returns the part of the light at the place (x, y) of a beam's cross-section.
float getBeamShare(Traits traits, float x, float y) {
    if (traits->beam == openBeam) return 1.0f;
    const float a = fabs(x / traits->beamSize[0]), b = fabs(y / traits->beamSize[1]);
    const float hot = traits->hotSpot;
    if (traits->beam == roundBeam) {
        const float r = length(vector(a, b, 0.0f));
        return r > 1.0f ? 0.0f : r <= hot ? 1.0f : ramp(r, 1.0f, hot);
    }
    if (!(a <= 1.0f && b <= 1.0f)) return 0.0f;
    return rise((a > hot ? (1.0f - a) / (1.0f - hot) : 1.0f) * (b > hot ? (1.0f - b) / (1.0f - hot) : 1.0f));
}

// Returns the part of a spot's light that goes this way. Its cone or beam lies around the negative z axis of
// the light's space, and toLight points back to it: so a positive z is in front.
float getSpotShare(const Light* light, float4 toLight) {
    __global const SpotRecord* own = (__global const SpotRecord*)light->record;
    const float4 dir = unit(transformVector(light->record + (int)own->firstMatrix, toLight));
    const float edge = own->cosEdge, hot = own->cosHotSpot;
    const float inner = light->traits->beamSize[0], outer = light->traits->beamSize[1];
    switch ((int)light->traits->beam) {
    case openBeam:
    case rectangularBeam:
        return dir.z > 0.0f ? getBeamShare(light->traits, dir.x / dir.z, dir.y / dir.z) : 0.0f;
    case linearCone: {
        const float angle = acos(clamp(dir.z, -1.0f, 1.0f));
        return angle <= inner ? 1.0f : clamp((outer - angle) / (outer - inner), 0.0f, 1.0f);
    }
    case smoothCone:
        return dir.z >= cos(inner) ? 1.0f : ramp(dir.z, cos(outer), cos(inner));
    }
    return hot > edge ? ramp(dir.z, edge, hot) : dir.z >= edge;
}

// Softens shadows: for a light with a size, the shadow ray aims at a place on a disc that faces the hit.
void soften(const Light* light, float2 uv, LightSample* sample) {
    if (light->traits->softness == 0.0f) return;
    const float4 onDisc = vector(sqrt(uv.x) * cos(2.0f * pi() * uv.y), sqrt(uv.x) * sin(2.0f * pi() * uv.y), 0.0f);
    const float distance = sample->distance < UNLIMITED ? sample->distance : 1.0f;
    const float4 target = sample->dir * distance + turnTo(sample->dir, onDisc) * light->traits->softness;
    sample->shadowDir = unit(target);
    if (sample->distance < UNLIMITED) sample->distance = length(target);
}

void sampleDirect(const Light* light, float4 from, LightSample* sample) {
    sample->dir = unit(loadVector(light->place));
    sample->amount = light->color;
    if (light->traits->beam == noBeam) return;
    const float4 inBeam = transformPoint(light->traits->toBeam, from);
    sample->amount *= inBeam.z > 0.0f ? 0.0f
                                     : getAttenuation(light->traits, -inBeam.z) *
                                           getBeamShare(light->traits, inBeam.x, inBeam.y);
    // A beam without a size is a sun: what lies behind the light's plane casts shadows, too.
    if (light->traits->beamSize[0] > 1e-6f) sample->distance = -inBeam.z * light->traits->reach;
}

// Returns 1 minus the cosine of the cone in which the sphere is seen.
float getSphereCap(const Light* light, float4 from) {
    const float4 toCentre = loadVector(light->place) - from;
    const float sineSqr = fmin(squared(light->place[3]) / dot(toCentre, toCentre), 1.0f);
    return sineSqr / (1.0f + sqrt(1.0f - sineSqr));
}

void sampleSphere(const Light* light, float4 from, float2 uv, LightSample* sample) {
    const float cap = getSphereCap(light, from), drop = cap * uv.x;
    aimAt(sample, from, loadVector(light->place));
    const float4 inFrame = getDirBySine(drop * (2.0f - drop), uv.y);
    const float halfChordSqr = squared(light->place[3]) - squared(sample->distance) * drop * (2.0f - drop);
    sample->distance = fabs(sample->distance * inFrame.z - sqrt(fmax(halfChordSqr, 0.0f)));
    sample->dir = turnTo(sample->dir, inFrame);
    if (light->flags & lightHasNoDecay)
        sample->amount = light->color;
    else
        setRadiance(sample, light->color, cap > 0.0f ? 1.0f / cap : 0.0f);
}

// A rectangle is the unit square of its node, and shines along the negative z axis there.
int shinesAlong(const Light* light, float4 toLight) {
    return light->flags & rectangleDoubleSided || dot(toLight, loadVector(light->place + 6)) > 0.0f;
}
float getRectangleDensity(const Light* light, float4 dir, float distance) {
    const float seenArea = fabs(dot(cross(loadVector(light->place), loadVector(light->place + 3)), dir));
    return fmin(2.0f * pi() * distance * distance / seenArea, 0.5f * UNLIMITED);
}

void sampleRectangle(const Light* light, float4 from, float2 uv, LightSample* sample) {
    const LightTexel texel = drawOnLight(light, uv);
    aimAt(sample, from, transformPoint(light->place, vector(texel.u, texel.v, 0.0f)));
    if (light->flags & lightIsPortal || !shinesAlong(light, sample->dir)) return;
    if (light->flags & lightHasNoDecay)
        sample->amount = texel.color * getShareOf(1.0f, texel.density);
    else
        setRadiance(sample, texel.color,
                    getRectangleDensity(light, sample->dir, sample->distance) * texel.density);
}

// A dome's light is drawn on a square: u is the height over the horizon, v the way around. Size 1 is half the
// sky, 2 all of it.
float getDomeSize(const Light* light) { return light->flags & rectangleDoubleSided ? 2.0f : 1.0f; }

void sampleDome(const Light* light, float2 uv, LightSample* sample) {
    const LightTexel texel = drawOnLight(light, uv);
    const float height = 1.0f - getDomeSize(light) * (1.0f - texel.u);
    sample->dir = unit(transformVector(light->place, getSphereDir(height, texel.v + 0.5f)));
    setRadiance(sample, texel.color, texel.density / getDomeSize(light));
}

// Draws one of all lights, and a sample of it for the hit.
SHARED LightSample drawLightSample(Scene scene, const RayState* rayState, float choice) {
    LightSample sample = {ZERO, ZERO, ZERO, UNLIMITED, 0.0f, UNLIMITED, 0.0f, 0.0f, -1, 1};
    const int count = scene->render->lightCount;
    const int darkening = RAY_STATE_GET_FLAG(RT_PATH_GI) ? lightsAreOff : lightsAreOff | lightsAreUnseen;
    if (!count || scene->camera->switches & darkening) return sample;
    sample.light = findCell(scene->lightSelection, 1, count, choice);
    if (scene->lightSelection[sample.light] <= choice) sample.light = min(sample.light + 1, count - 1);
    const Light light = getLight(scene, sample.light);
    if (!light.place) return sample;

    const float4 from = rayState->rayHitPoint;
    const float2 uv = draw(scene, rayState, drawLightPlace);
    if (uv.x < light.traits->ambient) {
        sample.dir = rayState->backSide ? -rayState->rayHitNormal : rayState->rayHitNormal;
        sample.amount = light.color;
    } else if (light.type == directRecord) {
        sampleDirect(&light, from, &sample);
    } else if (light.type == omniRecord || light.type == spotRecord) {
        aimAt(&sample, from, loadVector(light.place));
        sample.amount = light.color * getAttenuation(light.traits, sample.distance);
        if (light.type == spotRecord) sample.amount *= getSpotShare(&light, sample.dir);
    } else if (light.type == sphereRecord) {
        sampleSphere(&light, from, uv, &sample);
    } else if (light.type == rectangleRecord) {
        sampleRectangle(&light, from, uv, &sample);
    } else {
        sampleDome(&light, uv, &sample);
    }
    sample.shadowDir = sample.dir;
    soften(&light, uv, &sample);
    const float chance = getLightChance(scene, sample.light);
    sample.amount /= chance;
    if (sample.density < UNLIMITED) sample.density *= chance;
    sample.bias = light.bias;
    sample.diffuse = light.diffuse;
    sample.specular = light.specular;
    sample.castsShadows = light.castsShadows;
    if (uv.x < light.traits->ambient) {
        sample.diffuse = 1.0f;
        sample.specular = sample.castsShadows = 0;
    }
    return sample;
}

// Makes the shadow ray towards a light sample. It ends just before the light, and so before a wall on which
// the light lies.
void makeShadowRay(RayState* rayState, const LightSample* sample) {
    rayState->rayDir = sample->shadowDir;
    leaveSurface(rayState, sample->shadowDir);
    rayState->mint = fmax(sample->bias, 0.0f);
    rayState->maxt = sample->distance * 0.9999f - 2.0f * rayState->lift;
    RAY_STATE_SET_FLAG(RT_TRANSP_SHADOW);
}

// --- rays that meet a light

float2 locateOnRectangle(Scene scene, const RayState* rayState) {
    return transformPoint(getWorldToObject(scene, rayState), rayState->rayHitPoint).xy;
}

// Returns how much passes the surface of a visible light: what the light's image leaves transparent. The
// image lies on it mirrored.
float getLightTransparency(Scene scene, Texels lightTiles, const RayState* rayState, const Light* light) {
    if (!light->map || light->bitmap < 0 || scene->lightBitmaps[light->bitmap].firstTile < 0) return 0.0f;
    const float2 place = locateOnRectangle(scene, rayState);
    const float alpha =
        lookUpBitmap(lightTiles, scene->lightBitmaps + light->bitmap, 1.0f - place.x, place.y).w;
    return clamp(1.0f - alpha, 0.0f, 1.0f);
}

float passLight(Scene scene, Texels lightTiles, const RayState* rayState, int sampled) {
    if (rayState->light == sampled) return 1.0f;
    const Light light = getLight(scene, rayState->light);
    if (light.flags & (lightInvisible | lightIsPortal)) return 1.0f;
    return getLightTransparency(scene, lightTiles, rayState, &light);
}

int isSeen(Scene scene, const RayState* rayState, const Light* light) {
    const int switches = scene->camera->switches, isIndirect = RAY_STATE_GET_FLAG(RT_PATH_GI);
    if (switches & (isIndirect ? lightsAreOff : lightsAreUnseen)) return 0;
    if (RAY_STATE_GET_FLAG(RT_GI)) return light->diffuse != 0.0f;
    if (RAY_STATE_GET_FLAG(RT_PATH_REFLECTION)) return light->isReflected;
    if (RAY_STATE_GET_FLAG(RT_PATH_FROSTED) && light->type != domeRecord && light->specular != 0.0f) return 1;
    return isIndirect || !(light->flags & lightInvisible);
}

// Returns the part of the light that this ray adds; light samples bring the rest. density: with which they
// would have found the same place.
float getRayShare(const RayState* rayState, const Light* light, float density) {
    const float contribution = RAY_STATE_GET_FLAG(RT_GI) ? light->diffuse
                               : RAY_STATE_GET_FLAG(RT_REFLECTION) && light->specular != 0.0f
                                   ? light->specular
                                   : 1.0f;
    if (RAY_STATE_DENSITY_SQR >= UNLIMITED) return contribution;
    // Samples without shadows have brought all that diffuse rays would find.
    if (RAY_STATE_GET_FLAG(RT_GI) && !light->castsShadows) return 0.0f;
    if (RAY_STATE_GET_FLAG(RT_NO_LIGHTS) || light->flags & lightHasNoDecay) return 0.0f;
    return contribution * powerHeuristic(sqrt(RAY_STATE_DENSITY_SQR), density);
}

// Adds the light that the path has met. False: the path ends on its surface.
SHARED int meetLight(Scene scene, Texels lightTiles, RayState* rayState) {
    const Light light = getLight(scene, rayState->light);
    const int isRectangle = light.type == rectangleRecord;
    const int faces =
        light.place && (isRectangle ? shinesAlong(&light, rayState->rayDir) : !rayState->backSide);
    const int shines = faces && !(light.flags & lightIsPortal) && isSeen(scene, rayState, &light);
    if (shines) {
        const float4 way = rayState->rayHitPoint - rayState->lastScatter;
        const float2 place = locateOnRectangle(scene, rayState);
        const LightTexel texel = lookUpLight(&light, place.x, place.y);
        const float density = isRectangle
                                  ? getRectangleDensity(&light, unit(way), length(way)) * texel.density
                                  : 1.0f / getSphereCap(&light, rayState->lastScatter);
        addLight(rayState, texel.color * getRayShare(rayState, &light,
                                                     density * getLightChance(scene, rayState->light)));
    }
    // A visible light hides others from diffuse rays just as from shadow rays; an invisible one hides nothing
    // from either.
    const int isDiffuse = RAY_STATE_GET_FLAG(RT_GI);
    const int isAbsent = light.flags & (lightInvisible | lightIsPortal) ? isDiffuse || !shines
                                                                        : faces && !shines && !isDiffuse;
    const float passing = isAbsent ? 1.0f : getLightTransparency(scene, lightTiles, rayState, &light);
    rayState->rayMultResult *= passing;
    goStraightOn(rayState);
    return passing > 1e-3f;
}

// --- rays that leave the scene

__global const SkyColor* getSkyColor(Scene scene, const RayState* rayState) {
    return scene->render->sky + (RAY_STATE_GET_FLAG(RT_PATH_GI)           ? giSky
                                 : RAY_STATE_GET_FLAG(RT_PATH_REFRACTION) ? refractionSky
                                 : RAY_STATE_GET_FLAG(RT_PATH_REFLECTION) ? reflectionSky
                                                                          : backgroundSky);
}

// image: what the sky's image shows there, where this kind of ray sees it.
void meetSky(Scene scene, RayState* rayState, float4 image) {
    __global const SkyColor* sky = getSkyColor(scene, rayState);
    const float4 light =
        image * sky->imageWeight + loadVector(sky->color) * (1.0f - clamp(image.w, 0.0f, 1.0f));
    addLight(rayState, light);
    if (!RAY_STATE_GET_FLAG(RT_CAMERA)) return;
    rayState->result.w = 1.0f - intensity(rayState->rayMultResult);
    rayState->rayMultResult *= light; // the path ends here: see storePathResult
}

enum {
    angularMap,
    cubicMap,
    sphericalMap,
    mirrorBallMap,
    screenMap,
    maxSphericalMap,
    keloSphericalMap,
    cylindricalMap,
    shrinkWrapMap
};

// A cross of six faces, three wide and four high.
float2 mapCubic(float4 d) {
    const float4 size = fabs(d);
    float4 onFace; // across, down, and towards the face
    float2 cell;
    if (size.z > fmax(size.x, size.y)) {
        onFace = vector(d.x, d.z < 0.0f ? -d.y : d.y, size.z);
        cell = (float2)(1.0f, d.z < 0.0f ? 2.0f : 0.0f);
    } else if (size.x >= size.y) {
        onFace = vector(d.x < 0.0f ? d.y : -d.y, -d.z, size.x);
        cell = (float2)(d.x < 0.0f ? 0.0f : 2.0f, 1.0f);
    } else {
        onFace = vector(d.x, d.y < 0.0f ? d.z : -d.z, size.y);
        cell = (float2)(1.0f, d.y < 0.0f ? 3.0f : 1.0f);
    }
    return (onFace.xy / onFace.z * 0.5f + 0.5f + cell) / (float2)(3.0f, 4.0f);
}

// Where an image shows a direction: from the left and from the top.
float2 mapDirection(float4 d, int layout) {
    const float fromUp = acos(clamp(d.z, -1.0f, 1.0f)) / pi();
    const float longitude = atan2(d.y, d.x) / (2.0f * pi()),
                fromFront = atan2(d.x, -d.y) / (2.0f * pi()) + 0.5f;
    switch (layout) {
    case angularMap: {
        const float scale =
            getShareOf(acos(clamp(d.y, -1.0f, 1.0f)) / (2.0f * pi()), sqrt(d.x * d.x + d.z * d.z));
        return (float2)(0.5f + d.x * scale, 0.5f - d.z * scale);
    }
    case cubicMap:
        return mapCubic(d);
    case sphericalMap:
        return (float2)(1.0f - fraction(longitude), fromUp);
    case mirrorBallMap: {
        const float4 normal = unit(vector(-d.x, -d.y - 1.0f, d.z));
        return (float2)(0.5f + 0.5f * normal.x, 0.5f - 0.5f * normal.z);
    }
    case maxSphericalMap:
        return (float2)(fromFront, fromUp);
    case keloSphericalMap:
        return (float2)(longitude + 0.5f, fromUp);
    case cylindricalMap: { // the lid, the wall and the bottom each begin at a half of the height
        const float start = floor(2.0f * fromUp + 0.5f) / 2.0f;
        return (float2)(fromFront, start + 0.25f * tan((fromUp - start) * pi()));
    }
    case shrinkWrapMap:
        return (float2)(0.5f - 0.5f * fromUp * cos(2.0f * pi() * fromFront),
                        0.5f + 0.5f * fromUp * sin(2.0f * pi() * fromFront));
    default:
        return (float2)(0.0f);
    }
}

// Where an image that is laid around the scene shows a direction, as its texels are numbered. axes: those of
// the image, four numbers each.
float2 findOnSky(__global const float* axes, int layout, __global const float* flips, float4 d) {
    const float4 turned = loadVector(axes) * d.x + loadVector(axes + 4) * d.y + loadVector(axes + 8) * d.z;
    const float2 uv = mapDirection(unit(turned), layout);
    return (float2)(uv.x * flips[0], (1.0f - uv.y) * flips[1]);
}

float4 lookUpSky(Scene scene, Texels map, const RayState* rayState) {
    __global const RenderBlock* render = scene->render;
    if (!render->hasImage || getSkyColor(scene, rayState)->imageWeight == 0.0f) return ZERO;
    const float2 uv =
        render->mapping == screenMap
            ? (float2)(rayState->screenU * render->flips[0], (1.0f - rayState->screenV) * render->flips[1])
            : findOnSky(render->mapTransform[0], render->mapping, render->flips, rayState->rayDir);
    const float4 texel = lookUpMap(map, render->mapWidth, render->mapHeight, uv.x, uv.y);
    return withAlpha(texel * render->mapMult, texel.w);
}

// Adds the light of the domes. True: one of them hides the sky. lightTiles may be null.
int meetDomes(Scene scene, Texels lightTiles, RayState* rayState) {
    int hides = 0;
    for (int i = 0; i < scene->render->domeCount && rayState->maxt > 0.01f * UNLIMITED; i++) {
        const Light light = readLight(scene, scene->lightData + scene->domeOffsets[i], -1);
        Matrix33 toDome = {loadVector(light.place), loadVector(light.place + 3), loadVector(light.place + 6),
                           ZERO};
        matInvertSelf(&toDome);
        const float4 inFrame = unit(matPostMultVec(&toDome, rayState->rayDir));
        const float u = 1.0f - (1.0f - inFrame.z) / getDomeSize(&light);
        if (u < 0.0f || !isSeen(scene, rayState, &light)) continue;
        LightTexel texel =
            lookUpLight(&light, u, fraction(atan2(inFrame.y, inFrame.x) / (2.0f * pi())));
        // Rays that share the light with its samples find the map's texels, which others would show as blocks.
        __global const DomeImage* image = &light.traits->image;
        const int isSharp = RAY_STATE_DENSITY_SQR >= UNLIMITED && !RAY_STATE_GET_FLAG(RT_PATH_GI);
        if (isSharp && lightTiles && image->number >= 0.0f) {
            const float2 place = findOnSky(image->axes[0], (int)image->layout, image->flips, rayState->rayDir);
            texel.color = lookUpBitmap(lightTiles, scene->lightBitmaps + (int)image->number, place.x, place.y) *
                          light.mapMult * light.level;
        }
        int index = 0;
        while (index + 1 < scene->render->lightCount && scene->lightOffsets[index] != scene->domeOffsets[i])
            index++;
        const float density = texel.density / getDomeSize(&light) * getLightChance(scene, index);
        addLight(rayState, texel.color * getRayShare(rayState, &light, density));
        hides = 1;
        if (!RAY_STATE_GET_FLAG(RT_PATH_GI | RT_PATH_REFLECTION)) break;
    }
    return hides;
}

#endif
