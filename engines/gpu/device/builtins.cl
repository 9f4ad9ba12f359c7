// OpenCL's built-in functions, for compilers that do not bring them along: the one for CUDA, and the one for
// the processor, on which the tests' driver runs the same kernels. Only those that the render kernel uses.

#define KELO_OWN_BUILTINS
#define BUILTIN static inline __attribute__((overloadable))

typedef unsigned int uint;
typedef unsigned long ulong;
typedef float float2 __attribute__((ext_vector_type(2)));
typedef float float4 __attribute__((ext_vector_type(4)));

#define as_int(x) __builtin_astype((x), int)
#define as_float(x) __builtin_astype((x), float)

// readTexture takes the handle of a texture object that reads the nearest texel, at coordinates counted in
// texels.
#ifdef __NVPTX__
BUILTIN int get_global_id(int axis) {
    return __nvvm_read_ptx_sreg_ctaid_x() * __nvvm_read_ptx_sreg_ntid_x() + __nvvm_read_ptx_sreg_tid_x();
}
BUILTIN float sin(float x) { return __nvvm_sin_approx_f(x); }
BUILTIN float cos(float x) { return __nvvm_cos_approx_f(x); }
BUILTIN float exp2(float x) { return __nvvm_ex2_approx_f(x); }
BUILTIN float log2(float x) { return __nvvm_lg2_approx_f(x); }
BUILTIN float4 readTexture(ulong texture, int x, int y) {
    float r, g, b, a;
    __asm__("tex.2d.v4.f32.f32 {%0, %1, %2, %3}, [%4, {%5, %6}];"
            : "=f"(r), "=f"(g), "=f"(b), "=f"(a)
            : "l"(texture), "f"(x + 0.5f), "f"(y + 0.5f));
    return (float4)(r, g, b, a);
}
BUILTIN float4 readTexture(ulong texture, int x, int y, int z) {
    float r, g, b, a;
    __asm__("tex.3d.v4.f32.f32 {%0, %1, %2, %3}, [%4, {%5, %6, %7, %7}];"
            : "=f"(r), "=f"(g), "=f"(b), "=f"(a)
            : "l"(texture), "f"(x + 0.5f), "f"(y + 0.5f), "f"(z + 0.5f));
    return (float4)(r, g, b, a);
}
#else
int driverThreadIndex(void);
void driverReadTexture(ulong texture, int x, int y, int z, float* texel);

BUILTIN int get_global_id(int axis) { return driverThreadIndex(); }
BUILTIN float sin(float x) { return __builtin_sinf(x); }
BUILTIN float cos(float x) { return __builtin_cosf(x); }
BUILTIN float exp2(float x) { return __builtin_exp2f(x); }
BUILTIN float log2(float x) { return __builtin_log2f(x); }
BUILTIN float4 readTexture(ulong texture, int x, int y, int z) {
    float texel[4];
    driverReadTexture(texture, x, y, z, texel);
    return (float4)(texel[0], texel[1], texel[2], texel[3]);
}
BUILTIN float4 readTexture(ulong texture, int x, int y) { return readTexture(texture, x, y, 0); }
#endif

BUILTIN float sqrt(float x) { return __builtin_sqrtf(x); }
BUILTIN float fabs(float x) { return __builtin_fabsf(x); }
BUILTIN float floor(float x) { return __builtin_floorf(x); }
BUILTIN float fmin(float a, float b) { return __builtin_fminf(a, b); }
BUILTIN float fmax(float a, float b) { return __builtin_fmaxf(a, b); }
BUILTIN float clamp(float x, float low, float high) { return fmin(fmax(x, low), high); }
BUILTIN float mix(float a, float b, float t) { return a + (b - a) * t; }
BUILTIN int min(int a, int b) { return a < b ? a : b; }
BUILTIN int max(int a, int b) { return a > b ? a : b; }

BUILTIN float exp(float x) { return exp2(x * 1.44269504f); }
BUILTIN float log(float x) { return log2(x) * 0.69314718f; }
BUILTIN float tan(float x) { return sin(x) / cos(x); }
// The compiler's own pow makes its PTX back end fail.
BUILTIN float pow(float x, float y) { return y == 0.0f ? 1.0f : exp2(log2(x) * y); }

// Formula 4.4.49 of Abramowitz and Stegun, exact to 2e-8 in the first octant.
BUILTIN float atan2(float y, float x) {
    const float larger = fmax(fabs(x), fabs(y));
    const float t = larger > 0.0f ? fmin(fabs(x), fabs(y)) / larger : 0.0f;
    const float s = t * t;
    const float high = -0.0752896400f + s * (0.0429096138f + s * (-0.0161657367f + s * 0.0028662257f));
    const float low = 0.1999355085f + s * (-0.1420889944f + s * (0.1065626393f + s * high));
    float angle = t * (1.0f + s * (-0.3333314528f + s * low));
    if (fabs(y) > fabs(x)) angle = 1.57079633f - angle;
    if (x < 0.0f) angle = 3.14159265f - angle;
    return y < 0.0f ? -angle : angle;
}
BUILTIN float acos(float x) { return atan2(sqrt((1.0f - x) * (1.0f + x)), x); }

BUILTIN float dot(float4 a, float4 b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }
BUILTIN float4 cross(float4 a, float4 b) {
    return (float4)(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x, 0.0f);
}
BUILTIN float length(float4 v) { return sqrt(dot(v, v)); }
BUILTIN float4 fabs(float4 v) { return (float4)(fabs(v.x), fabs(v.y), fabs(v.z), fabs(v.w)); }
BUILTIN float4 fmin(float4 a, float4 b) {
    return (float4)(fmin(a.x, b.x), fmin(a.y, b.y), fmin(a.z, b.z), fmin(a.w, b.w));
}
BUILTIN float4 fmax(float4 a, float4 b) {
    return (float4)(fmax(a.x, b.x), fmax(a.y, b.y), fmax(a.z, b.z), fmax(a.w, b.w));
}
BUILTIN float4 clamp(float4 v, float low, float high) { return fmin(fmax(v, (float4)(low)), (float4)(high)); }
BUILTIN float4 mix(float4 a, float4 b, float t) { return a + (b - a) * t; }
