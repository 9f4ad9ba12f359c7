// Where light comes from: samples of the lights, rays that meet one, and rays that leave the scene.

#ifndef KELO_GET_COLORS
#define KELO_GET_COLORS
#include "bmptree.cl"
#include "misc_tracekernels.cl"
#include "ray_misc.cl"

// --- the records of lights

typedef __global const float* Record;
enum { directLight = 1, omniLight = 2, spotLight = 3, sphereLight = 6, rectangleLight = 64, domeLight = 65 };
enum { lightInvisible = 1, lightIsPortal = 2, lightHasNoDecay = 4, lightDoubleSided = 8 };

typedef struct {
    int type, flags;
    Record record;
    float4 color;
    float bias;
    float diffuse, specular; // how much of it these layers get
    int isReflected;
    Record map;    // of its texture, or null
    float mapMult; // the colour of a light holds its intensity, those of the map do not
    Record place; // a point, a direction or a matrix, as its type has it; null for a rectangle without a node
    int bitmap;
} Light;

// switches: whether it lights diffuse layers, makes highlights and shows in reflections.
void readSwitches(Light* light, Record switches, Record contributions) {
    light->diffuse = switches[0] != 0.0f ? contributions[0] : 0.0f;
    light->specular = switches[1] != 0.0f ? contributions[1] : 0.0f;
    light->isReflected = switches[2] != 0.0f;
}

void readRectangle(Scene scene, int index, Light* light) {
    Record record = light->record, samples = record + (int)record[1];
    Record rest = samples + 1 + max((int)samples[0] - 1, 1);
    light->color = loadVector(record + 5);
    light->bias = record[8];
    light->flags = (int)record[10];
    light->map = rest[0] >= 0.0f ? record + (int)rest[0] : 0;
    light->mapMult = rest[3];
    light->bitmap = (int)rest[4];
    readSwitches(light, rest + 5, rest + 8);
    const int node = (int)samples[1], moving = samples[0] > 1.0f && scene->render->movingTriangleCount;
    if ((moving ? scene->movingNodeLights : scene->nodeLights)[node] == index)
        light->place = (moving ? scene->movingNodes : scene->nodes)[node].transform;
}

SHARED Light readLight(Scene scene, Record record, int index) {
    Light light = {
        as_int(record[0]), 0, record, loadVector(record + 1), record[5], 1.0f, 1.0f, 1, 0, 1.0f, 0, -1};
    if (light.type == directLight || light.type == omniLight) {
        light.diffuse = record[7];
        light.specular = record[8];
        light.place = record + 9;
    } else if (light.type == spotLight) {
        light.diffuse = record[11];
        light.specular = record[12];
        light.place = record + (int)record[10] + 9 * max((int)record[9], 1);
    } else if (light.type == sphereLight) {
        light.color = loadVector(record + 2);
        light.flags = record[7] != 0.0f ? lightInvisible : 0;
        light.place = record + (int)record[9]; // its radius follows
        readSwitches(&light, record + 10, record + 13);
    } else if (light.type == rectangleLight) {
        readRectangle(scene, index, &light);
    } else if (light.type == domeLight) {
        light.color = loadVector(record + 4);
        light.bias = record[8];
        light.flags = (record[12] != 0.0f ? lightDoubleSided : 0) | (record[26] != 0.0f ? lightInvisible : 0);
        light.map = record[22] != 0.0f ? record + (int)record[10] : 0;
        light.mapMult = record[11];
        light.place = record + 13;
        readSwitches(&light, record + 23, record + 27);
    }
    return light;
}
Light getLight(Scene scene, int index) {
    return readLight(scene, scene->lightData + scene->lightOffsets[index], index);
}

float getLightChance(Scene scene, int index) {
    return scene->lightSelection[index] - (index ? scene->lightSelection[index - 1] : 0.0f);
}

// --- the map of a textured light: six numbers, then for each row its sum, the sum before it, the sums before
// each of its cells, and their colours

typedef struct {
    float u, v;
    float4 color;
    float density; // 1 where samples are even
} LightTexel;

// The last cell that begins at or before the value.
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
int getRowSize(Record map) { return 4 * (int)map[1] + 6; }
Record getRow(Record map, int y) { return map + 6 + y * getRowSize(map); }

LightTexel readCell(const Light* light, int x, int y) {
    Record map = light->map, row = getRow(map, y);
    const float ofRow = getShareOf(getRow(map, y + 1)[1] - row[1], map[0]) * map[2];
    const float inRow = getShareOf(row[3 + x] - row[2 + x], row[0]) * map[1];
    const LightTexel texel = {0.0f, 0.0f, loadVector(row + 3 + (int)map[1] + 3 * x) * light->mapMult,
                              ofRow * inRow};
    return texel;
}

LightTexel lookUpLight(const Light* light, float u, float v) {
    const LightTexel plain = {u, v, light->color, 1.0f};
    if (!light->map) return plain;
    const float width = light->map[1], height = light->map[2];
    return readCell(light, (int)clamp(u * width, 0.0f, width - 1.0f),
                    (int)clamp(v * height, 0.0f, height - 1.0f));
}

LightTexel drawOnLight(const Light* light, float2 uv) {
    Record map = light->map;
    if (!map) return lookUpLight(light, uv.x, uv.y);
    const float down = uv.y * map[0];
    const int y = findCell(getRow(map, 0) + 1, getRowSize(map), (int)map[2], down);
    Record row = getRow(map, y);
    const float across = uv.x * row[0];
    const int x = findCell(row + 2, 1, (int)map[1], across);
    LightTexel texel = readCell(light, x, y);
    texel.u = (x + fmin(getShareOf(across - row[2 + x], row[3 + x] - row[2 + x]), 1.0f)) / map[1];
    texel.v = (y + fmin(getShareOf(down - row[1], getRow(map, y + 1)[1] - row[1]), 1.0f)) / map[2];
    return texel;
}

// --- samples

typedef struct {
    float4 dir;
    float4 amount; // what a white matt surface that faces it gives back
    float distance, bias;
    float density; // UNLIMITED: no ray finds it
    float diffuse, specular;
    int light;
} LightSample;

void aimAt(LightSample* sample, float4 from, float4 to) {
    sample->distance = length(to - from);
    sample->dir = unit(to - from);
}
void setRadiance(LightSample* sample, float4 radiance, float density) {
    sample->density = density;
    sample->amount = density > 0.0f ? radiance * (2.0f / density) : ZERO;
}

// The cone lies around the negative z axis of the light's space.
float getSpotShare(Record record, float4 toLight) {
    const float cosine = unit(transformVector(record + (int)record[10], toLight)).z;
    const float edge = record[6], hot = record[7];
    return hot > edge ? rise(clamp((cosine - edge) / (hot - edge), 0.0f, 1.0f)) : cosine >= edge;
}

// 1 minus the cosine of the cone in which it is seen.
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
    setRadiance(sample, light->color, cap > 0.0f ? 1.0f / cap : 0.0f);
}

// A rectangle is the unit square of its node, and shines along the negative z axis there.
int shinesAlong(const Light* light, float4 toLight) {
    return light->flags & lightDoubleSided || dot(toLight, loadVector(light->place + 6)) > 0.0f;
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

// The sky as a square: the height over the horizon and the way around.
float getDomeSize(const Light* light) { return light->flags & lightDoubleSided ? 2.0f : 1.0f; }

void sampleDome(const Light* light, float2 uv, LightSample* sample) {
    const LightTexel texel = drawOnLight(light, uv);
    const float height = 1.0f - getDomeSize(light) * (1.0f - texel.u);
    sample->dir = unit(transformVector(light->place, getSphereDir(height, texel.v + 0.5f)));
    setRadiance(sample, texel.color, texel.density / getDomeSize(light));
}

// One of all lights, for the hit.
SHARED LightSample drawLightSample(Scene scene, const RayState* rayState, float choice) {
    LightSample sample = {ZERO, ZERO, UNLIMITED, 0.0f, UNLIMITED, 0.0f, 0.0f, -1};
    const int count = scene->render->lightCount;
    if (!count) return sample;
    sample.light = findCell(scene->lightSelection, 1, count, choice);
    if (scene->lightSelection[sample.light] <= choice) sample.light = min(sample.light + 1, count - 1);
    const Light light = getLight(scene, sample.light);
    if (!light.place) return sample;

    const float4 from = rayState->rayHitPoint;
    const float2 uv = draw(scene, rayState, drawLightPlace);
    if (light.type == directLight) {
        sample.dir = unit(loadVector(light.place));
        sample.amount = light.color;
    } else if (light.type == omniLight || light.type == spotLight) {
        aimAt(&sample, from, loadVector(light.place));
        sample.amount = light.color * getShareOf(1.0f, squared(sample.distance));
        if (light.type == spotLight) sample.amount *= getSpotShare(light.record, sample.dir);
    } else if (light.type == sphereLight) {
        sampleSphere(&light, from, uv, &sample);
    } else if (light.type == rectangleLight) {
        sampleRectangle(&light, from, uv, &sample);
    } else {
        sampleDome(&light, uv, &sample);
    }
    const float chance = getLightChance(scene, sample.light);
    sample.amount /= chance;
    if (sample.density < UNLIMITED) sample.density *= chance;
    sample.bias = light.bias;
    sample.diffuse = light.diffuse;
    sample.specular = light.specular;
    return sample;
}

// It ends just before the light, and before a wall that this lies on.
void makeShadowRay(RayState* rayState, const LightSample* sample) {
    rayState->rayDir = sample->dir;
    rayState->rayOrigin = leaveSurface(rayState, sample->dir);
    rayState->mint = fmax(sample->bias, 0.0f);
    rayState->maxt = sample->distance * 0.9999f - 2.0f * rayState->lift;
    RAY_STATE_SET_FLAG(RT_TRANSP_SHADOW);
}

// --- rays that meet a light

float2 locateOnRectangle(Scene scene, const RayState* rayState) {
    return transformPoint(getWorldToObject(scene, rayState), rayState->rayHitPoint).xy;
}

// What gets past the surface of a light that is seen. Its texture is mirrored.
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

int isSeen(const RayState* rayState, const Light* light) {
    if (RAY_STATE_GET_FLAG(RT_GI)) return light->diffuse != 0.0f;
    if (RAY_STATE_GET_FLAG(RT_PATH_REFLECTION)) return light->isReflected;
    return RAY_STATE_GET_FLAG(RT_PATH_GI) || !(light->flags & lightInvisible);
}

// What the light's samples leave to this ray.
float getRayShare(const RayState* rayState, const Light* light, float density) {
    const float contribution = RAY_STATE_GET_FLAG(RT_GI) ? light->diffuse
                               : RAY_STATE_GET_FLAG(RT_REFLECTION) && light->specular != 0.0f
                                   ? light->specular
                                   : 1.0f;
    if (RAY_STATE_DENSITY_SQR >= UNLIMITED) return contribution;
    if (RAY_STATE_GET_FLAG(RT_NO_LIGHTS) || light->flags & lightHasNoDecay) return 0.0f;
    return contribution * powerHeuristic(sqrt(RAY_STATE_DENSITY_SQR), density);
}

// Adds its light to the path. False: that ends here.
SHARED int meetLight(Scene scene, Texels lightTiles, RayState* rayState) {
    const Light light = getLight(scene, rayState->light);
    const int isRectangle = light.type == rectangleLight;
    const int faces =
        light.place && (isRectangle ? shinesAlong(&light, rayState->rayDir) : !rayState->backSide);
    const int shines = faces && !(light.flags & lightIsPortal) && isSeen(rayState, &light);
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
    // It hides other lights from diffuse rays just as from their shadow rays.
    const int isDiffuse = RAY_STATE_GET_FLAG(RT_GI);
    const int isAbsent = light.flags & (lightInvisible | lightIsPortal) ? isDiffuse || !shines
                                                                        : faces && !shines && !isDiffuse;
    const float passing = isAbsent ? 1.0f : getLightTransparency(scene, lightTiles, rayState, &light);
    rayState->rayMultResult *= passing;
    goStraightOn(rayState);
    return passing > 1e-3f;
}

// --- rays that leave the scene

// Adds the light of the domes. True: one of them hides the sky.
int meetDomes(Scene scene, RayState* rayState) {
    int hides = 0;
    for (int i = 0; i < scene->render->domeCount && rayState->maxt > 0.01f * UNLIMITED; i++) {
        const Light light = readLight(scene, scene->lightData + scene->domeOffsets[i], -1);
        Matrix33 toDome = {loadVector(light.place), loadVector(light.place + 3), loadVector(light.place + 6),
                           ZERO};
        matInvertSelf(&toDome);
        const float4 inFrame = unit(matPostMultVec(&toDome, rayState->rayDir));
        const float u = 1.0f - (1.0f - inFrame.z) / getDomeSize(&light);
        if (u < 0.0f || !isSeen(rayState, &light)) continue;
        const LightTexel texel =
            lookUpLight(&light, u, fraction(atan2(inFrame.y, inFrame.x) / (2.0f * pi())));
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

__global const SkyColor* getSkyColor(Scene scene, const RayState* rayState) {
    return scene->render->sky + (RAY_STATE_GET_FLAG(RT_PATH_GI)           ? giSky
                                 : RAY_STATE_GET_FLAG(RT_PATH_REFRACTION) ? refractionSky
                                 : RAY_STATE_GET_FLAG(RT_PATH_REFLECTION) ? reflectionSky
                                                                          : backgroundSky);
}

// image: what the sky's image shows there, where this kind of ray sees it.
void meetSky(Scene scene, RayState* rayState, float4 image) {
    __global const SkyColor* sky = getSkyColor(scene, rayState);
    addLight(rayState,
             image * sky->imageWeight + loadVector(sky->color) * (1.0f - clamp(image.w, 0.0f, 1.0f)));
    if (RAY_STATE_GET_FLAG(RT_CAMERA)) rayState->result.w = 1.0f - intensity(rayState->rayMultResult);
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

float4 lookUpSky(Scene scene, Texels map, const RayState* rayState) {
    __global const RenderBlock* render = scene->render;
    if (!render->hasImage || getSkyColor(scene, rayState)->imageWeight == 0.0f) return ZERO;
    const float4 d = rayState->rayDir;
    const float4 turned = loadVector(render->mapTransform[0]) * d.x +
                          loadVector(render->mapTransform[1]) * d.y +
                          loadVector(render->mapTransform[2]) * d.z;
    const float2 uv = render->mapping == screenMap ? (float2)(rayState->screenU, rayState->screenV)
                                                   : mapDirection(unit(turned), render->mapping);
    const float4 texel = lookUpMap(map, render->mapWidth, render->mapHeight, uv.x * render->flips[0],
                                   (1.0f - uv.y) * render->flips[1]);
    return withAlpha(texel * render->mapMult, texel.w);
}

#endif
