// Bumps: normals that follow the heights of a texture, or stand in its colours.

#ifndef KELO_INTERPRETER_BUMP
#define KELO_INTERPRETER_BUMP
#include "interpreter.cl"

// Moves the hit within its plane: along.x times the first edge and along.y times the second.
void moveHit(RayState* rayState, float2 along) {
    rayState->rayHit_bary_v += along.x;
    rayState->rayHit_bary_u += along.y;
    rayState->rayHitPoint += rayState->rayHitEdge1 * along.x + rayState->rayHitEdge2 * along.y;
}
float4 getUVWBeside(Scene scene, const RayState* rayState, Step step, float2 along) {
    RayState moved = *rayState;
    moveHit(&moved, along);
    return getPlacedUVW(scene, &moved, step);
}

// Finds the two axes on which heights are compared: u and v of a map, or two directions across the face for a
// texture in space. Each axis is given by the multiples of the face's two edges that lead one unit along it.
void findBumpAxes(Scene scene, const RayState* rayState, Step mapped, float2* axes) {
    const float4 here = getPlacedUVW(scene, rayState, mapped);
    float4 a = getUVWBeside(scene, rayState, mapped, (float2)(1.0f, 0.0f)) - here;
    float4 b = getUVWBeside(scene, rayState, mapped, (float2)(0.0f, 1.0f)) - here;
    if (mapped->mapChannel == objectSpaceChannel && mapped->bitmap == blendByNoise) {
        b = vector(dot(b, unit(a)), length(cross(b, unit(a))), 0.0f);
        a = vector(length(a), 0.0f, 0.0f);
    }
    const float area = a.x * b.y - a.y * b.x;
    const float scale = area != 0.0f ? 1.0f / area : 0.0f;
    axes[0] = (float2)(b.y, -a.y) * scale;
    axes[1] = (float2)(-b.x, a.x) * scale;
}

// Returns the front normal, tilted by the material's bump.
SHARED float4 applyBump(Scene scene, Texels tiles, const RayState* rayState,
                        __global const MaterialRecord* material, float4 normal) {
    Step bump = material->slots + bumpSlot, mapped = bump;
    while (mapped && !isMapped(mapped)) mapped = getNextStep(scene, mapped);
    if (!mapped) return normal;
    float2 axes[2];
    findBumpAxes(scene, rayState, mapped, axes);
    float4 tangents[2];
    for (int i = 0; i < 2; i++)
        tangents[i] = rayState->rayHitEdge1 * axes[i].x + rayState->rayHitEdge2 * axes[i].y;

    float strength = intensity(evalColorTexture(scene, tiles, rayState, material->slots + bumpAmountSlot));
    const float4 here = runProgram(scene, tiles, rayState, bump, &strength);
    if (bump->flags & slotIsNormalMap) {
        const float4 inFrame = here * 2.0f - 1.0f;
        const float4 mapped =
            unit(tangents[0]) * inFrame.x + unit(tangents[1]) * inFrame.y + normal * inFrame.z;
        return unit(mix(normal, unit(mapped), strength));
    }

    // Slopes are measured over the width of a pixel.
    const float pixel = fmax(length(rayState->dPdx), length(rayState->dPdy));
    float falls[2];
    for (int i = 0; i < 2; i++) {
        const float step = clamp(getShareOf(pixel, length(tangents[i])), 1e-4f, 0.1f);
        float heights[2];
        for (int side = 0; side < 2; side++) {
            RayState moved = *rayState;
            float unused = 1.0f;
            moveHit(&moved, axes[i] * (step * (side - 0.5f)));
            heights[side] = intensity(runProgram(scene, tiles, &moved, bump, &unused));
        }
        falls[i] = (heights[0] - heights[1]) / step;
    }
    // With slotIsMayaBump heights are lengths in the scene. Otherwise they are lengths on the map, and those
    // of images count a hundredth.
    const float area = dot(cross(tangents[0], tangents[1]), normal);
    float4 tilt =
        (unit(tangents[0]) * falls[0] + unit(tangents[1]) * falls[1]) * (mapped->bitmap >= 0 ? 0.01f : 1.0f);
    if (bump->flags & slotIsMayaBump && area != 0.0f)
        tilt = (cross(tangents[1], normal) * falls[0] + cross(normal, tangents[0]) * falls[1]) / area;
    return unit(normal + (tilt - normal * dot(tilt, normal)) * strength);
}

#endif
