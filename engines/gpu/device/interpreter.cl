// The value of a material's slot at a hit. The slot and the steps that follow it are a postfix program: each
// takes its inputs from a stack and leaves its result there.

#ifndef KELO_INTERPRETER
#define KELO_INTERPRETER
#include "bmptree.cl"
#include "color_correction.cl"
#include "interpreter_evals.cl"

Step getNextStep(Scene scene, Step step) { return step->next >= 0 ? scene->textureSlots + step->next : 0; }
int isMapped(Step step) {
    return step->bitmap >= 0 || step->bitmap == mixAsChecker || step->bitmap == blendByNoise;
}

float4 evalMapped(Scene scene, Texels tiles, const RayState* rayState, Step step, const float4* in) {
    float4 uvw;
    if (!findUVW(scene, rayState, step, &uvw)) return grey(0.5f);
    if (step->bitmap >= 0) return lookUpBitmap(tiles, scene->bitmaps + step->bitmap, uvw.x, uvw.y);
    if (step->bitmap == mixAsChecker) return isOnWhiteSquare(uvw) ? in[0] : in[1];
    Step data = getNextStep(scene, step);
    return data ? mix(in[0], in[1], getNoiseAmount(scene, uvw, data->transform)) : in[0];
}

float4 evalStep(Scene scene, Texels tiles, const RayState* rayState, Step step, const float4* in) {
    if (isMapped(step)) return evalMapped(scene, tiles, rayState, step, in);
    switch (step->bitmap) {
    case takeIntensity:
        return grey(intensity(in[0]));
    case takeAlpha:
        return grey(in[0].w);
    case whiteOnBackSide:
        return rayState->backSide ? grey(1.0f) : in[0];
    case multiplyByLightColor:
        return withAlpha(mix(loadColor(step->color), in[0], in[0].w), 1.0f);
    case correctColor:
    case correctColorAdvanced: {
        Step data = step->bitmap == correctColorAdvanced ? getNextStep(scene, step) : 0;
        return correct(in[0], step->transform, data ? data->transform : 0);
    }
    case convertToHSV:
        return toHSV(in[0]);
    case invertColor:
        return withAlpha(WHITE - in[0], in[0].w);
    case passOn:
        return in[0];
    case multiplyByAlpha:
        return withAlpha(in[0] * clamp(in[0].w, 0.0f, 1.0f), in[0].w);
    case divideByAlpha:
        return in[0].w > 0.0f ? withAlpha(in[0] / fmin(in[0].w, 1.0f), in[0].w) : in[0];
    case addColor:
        return withAlpha(in[0] + in[1], in[0].w);
    case multiplyColor:
        return withAlpha(in[0] * in[1], in[0].w);
    case addAlpha:
        return withAlpha(in[0], in[0].w + intensity(in[1]));
    case multiplyAlpha:
        return withAlpha(in[0], in[0].w * intensity(in[1]));
    case takeScaledRed:
    case takeScaledGreen:
    case takeScaledBlue:
    case takeScaledAlpha:
        return grey(component(in[0], step->bitmap - takeScaledRed) * intensity(in[1]));
    case takeScaledIntensity:
        return grey(intensity(in[0]) * intensity(in[1]));
    case mixByFalloff:
        return mix(in[0], in[1], getFalloffAmount(scene, rayState, step->transform));
    case takeProduct:
        return in[0] * in[1];
    case mixByMap:
        return mix(in[0], in[1], getMixAmount(intensity(in[2]), step->transform));
    case joinChannels: {
        const float4 joined = vector(intensity(in[0]), intensity(in[1]), intensity(in[2]));
        return withAlpha(step->transform[0] != 0.0f ? WHITE - joined : joined, intensity(in[3]));
    }
    case combineScaledColors:
        return combineColors(in, (int)step->transform[blendKind]);
    default:
        return loadColor(step->color);
    }
}

float decodeScreen(float x) { return x < 0.04045f ? x / 12.92f : power((x + 0.055f) / 1.055f, 2.4f); }

// Applies a step's multipliers, colour space and flags to its colour. strength is null except for a bump,
// which is scaled by its multipliers as a whole and not in its colours.
float4 applyModifiers(Step step, float4 c, float* strength) {
    if (!strength || step->colorMult != 0.0f) c = withAlpha(c * step->colorMult, c.w);
    if (step->colorSpace == screenSpace)
        c = (float4)(decodeScreen(c.x), decodeScreen(c.y), decodeScreen(c.z), c.w);
    else if (step->colorSpace == gammaSpace && step->gamma != 0.0f)
        pow_color(&c, step->gamma);
    if (step->flags & slotInvertsColor)
        c = withAlpha(WHITE - c, step->flags & slotInvertsAlpha ? fmax(1.0f - c.w, 0.0f) : c.w);
    if (step->flags & slotAlphaIsIntensity) c.w = intensity(c);
    if (step->flags & slotAlphaIsOpaque) c.w = 1.0f;

    const float mult = step->bitmapMult;
    if (step->flags & slotBlendsColor)
        return c * mult + loadColor(step->color) * (1.0f - mult * clamp(c.w, 0.0f, 1.0f));
    if (!strength) return c * mult;
    *strength *= mult;
    return c;
}

SHARED float4 runProgram(Scene scene, Texels tiles, const RayState* rayState, Step step, float* strength) {
    float4 stack[textureStackSize];
    int size = 0;
    while (step) { // each step stands behind the one before, so it ends
        const int inputs = countInputs(step->bitmap);
        if (size < inputs || size - inputs == textureStackSize) return (float4)(0.0f, 0.0f, 0.0f, 1.0f);
        size -= inputs;
        stack[size] = applyModifiers(step, evalStep(scene, tiles, rayState, step, stack + size), strength);
        // The modifiers of the step's result stand in its data.
        if (takesNextAsData(step->bitmap) && step->next >= 0) {
            step = getNextStep(scene, step);
            stack[size] = applyModifiers(step, stack[size], strength);
        }
        size++;
        step = getNextStep(scene, step);
    }
    return stack[size - 1];
}

int isConstant(Step slot) { return slot->bitmap == ownColor && slot->next < 0; }

float4 evalColorTexture(Scene scene, Texels tiles, const RayState* rayState, Step slot) {
    const int isPlain = isConstant(slot) && !(slot->flags & ~slotHasValue) && slot->bitmapMult == 1.0f &&
                        slot->colorMult == 1.0f && slot->gamma == 0.0f && slot->colorSpace != screenSpace;
    return isPlain ? loadVector(slot->color) : withAlpha(runProgram(scene, tiles, rayState, slot, 0), 0.0f);
}

#endif
