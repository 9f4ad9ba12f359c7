// The scrambled sequence of random numbers that all engines use, from the same two tables as on the
// processor.

#ifndef KELO_NMC
#define KELO_NMC
#include "matrix.cl"

uint reverseBits(uint v) {
    v = v >> 16 | v << 16;
    v = (v >> 8 & 0x00FF00FFu) | (v & 0x00FF00FFu) << 8;
    v = (v >> 4 & 0x0F0F0F0Fu) | (v & 0x0F0F0F0Fu) << 4;
    v = (v >> 2 & 0x33333333u) | (v & 0x33333333u) << 2;
    return (v >> 1 & 0x55555555u) | (v & 0x55555555u) << 1;
}

float2 nmcFast2_cl(uint seed, uint index, uint dimension, uint component, __global const float* base2,
                   __global const float* base3) {
    const uint size = 59049; // 3^10
    const uint x = seed * 256 + index + ((index >> 16) * 239 + 1024) * (dimension + component / 2);
    const uint point = (uint)base2[x & 0xFFFF] << 16 | (uint)base2[x >> 16];
    const uint mirrored = reverseBits(point);
    const float second = (base3[mirrored % size] + base3[mirrored / size % size] / size) / size;
    return (float2)(fmin(point * 0x1p-32f, ALMOST_ONE), fmin(second, ALMOST_ONE));
}

// Returns the seed of a pixel. It has 24 bits, which a float holds, and needs no sine, as these differ
// between devices.
uint hashPixel(int x, int y) {
    uint h = (uint)x * 0x9E3779B1u ^ (uint)y * 0x85EBCA77u;
    h = (h ^ h >> 16) * 0x7FEB352Du;
    h = (h ^ h >> 15) * 0x846CA68Bu;
    return h >> 8;
}

// Returns two numbers of the pixel with this seed. The sequence itself has only 256 places where pixels begin,
// so that all of them together would still share its error: each changes it in a way of its own. The first
// number has its bits flipped, which leaves it as evenly spread as it was, and the second is shifted.
float2 drawForPixel(uint seed, uint index, uint dimension, __global const float* base2,
                    __global const float* base3) {
    const float2 shared = nmcFast2_cl(seed, index, dimension, 0, base2, base3);
    return (float2)(((uint)(shared.x * 0x1p24f) ^ hashPixel(seed, 2 * dimension)) * 0x1p-24f,
                    fraction(shared.y + hashPixel(seed, 2 * dimension + 1) * 0x1p-24f));
}

#endif
