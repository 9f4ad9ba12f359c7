// The gradient noise of the textures. Its tables stand in `data`: 256 numbers of a permutation, and 256
// vectors.

#ifndef KELO_NOISE
#define KELO_NOISE
#include "matrix.cl"

// Textures tell more of their noise than this, but one octave needs no more.
typedef struct {
    float frequency;
} NoiseParams;

void NoiseParams_set(NoiseParams* params, float amplitudeDivisor, float gain, float lacunarity,
                     float frequency, float reserved4, int octaves, int kind, float reserved7,
                     float reserved8, float weight, int absolute, float middle, float phase) {
    params->frequency = frequency;
}

float fade(float t) { return t * t * t * (t * (t * 6.0f - 15.0f) + 10.0f); }
int wrap256(float cell) { return fabs(cell) < 2e9f ? (int)cell & 255 : 0; }

SHARED float PerlinNoise_noise(const NoiseParams* params, float4 point, __global const float* data,
                               int permutation, int gradients) {
    const float4 p = point * params->frequency;
    const float4 low = vector(floor(p.x), floor(p.y), floor(p.z));
    const float4 t = withAlpha(p - low, 0.0f);
    const float u = fade(t.x), v = fade(t.y), w = fade(t.z);
    float sum = 0.0f;
    for (int corner = 0; corner < 8; corner++) {
        const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
        const int row = (int)data[permutation + ((wrap256(low.z) + k) & 255)];
        const int line = (int)data[permutation + ((wrap256(low.y) + j + row) & 255)];
        const float4 gradient = loadVector(data + gradients + 3 * ((wrap256(low.x) + i + line) & 255));
        sum +=
            dot(gradient, t - vector(i, j, k)) * (i ? u : 1.0f - u) * (j ? v : 1.0f - v) * (k ? w : 1.0f - w);
    }
    return sum;
}

// Noise that changes with the phase: it fades from one place to the next, which lies far away.
float noise4(const NoiseParams* params, float4 p, float phase, __global const float* data, int permutation,
             int gradients) {
    const float4 stride = vector(9.0f, 17.0f, 51.0f);
    const float start = floor(phase);
    const float here = PerlinNoise_noise(params, p + stride * start, data, permutation, gradients);
    if (phase == start) return here;
    const float next = PerlinNoise_noise(params, p + stride * (start + 1.0f), data, permutation, gradients);
    return mix(here, next, phase - start);
}

// Returns 0 below low, 1 above high, and between them a ramp whose corners are rounded.
float sramp(float x, float low, float high, float smooth) {
    const float ramp = (x - low) / (high - low);
    if (x < low - smooth) return 0.0f;
    if (x > high + smooth) return 1.0f;
    if (x < low + smooth) return rise((x - (low - smooth)) / (2.0f * smooth)) * ramp;
    if (x < high - smooth) return ramp;
    return mix(ramp, 1.0f, smooth > 0.0f ? rise((x - (high - smooth)) / (2.0f * smooth)) : 1.0f);
}

#endif
