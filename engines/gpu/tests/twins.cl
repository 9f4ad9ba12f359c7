// The device functions that test_twins.cpp calls on the processor, and the formulas that stand in for a
// runtime's own.

#include "../device/nmc.cl"
#include "../device/noise.cl"
#include "../device/ray_misc.cl"

float deviceAtan2(float y, float x) { return atan2(y, x); }
float deviceAcos(float x) { return acos(x); }
void deviceSample(uint seed, uint index, uint dimension, uint component, __global const float* base2,
                  __global const float* base3, float2* out) {
    *out = nmcFast2_cl(seed, index, dimension, component, base2, base3);
}
void deviceDraw(int x, int y, uint index, uint dimension, __global const float* base2, __global const float* base3,
                float2* out) {
    *out = drawForPixel(hashPixel(x, y), index, dimension, base2, base3);
}
