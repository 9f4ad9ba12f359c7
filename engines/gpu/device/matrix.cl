// Vectors, colours and transforms. Points, directions and light have w = 0.

#ifndef KELO_MATRIX
#define KELO_MATRIX

#define UNLIMITED 1e18f
#define ZERO ((float4)(0.0f))
#define WHITE ((float4)(1.0f, 1.0f, 1.0f, 0.0f))
#define ALMOST_ONE 0.99999994f
// SHARED is for large functions with several callers: a copy in each would take minutes to compile.
#define SHARED __attribute__((noinline))

float pi(void) { return 3.14159265f; }
float fraction(float x) { return fmin(x - floor(x), ALMOST_ONE); }
float squared(float x) { return x * x; }
float getShareOf(float part, float whole) { return whole > 0.0f ? part / whole : 0.0f; }
float rise(float t) { return t * t * (3.0f - 2.0f * t); }

float4 vector(float x, float y, float z) { return (float4)(x, y, z, 0.0f); }
float4 loadVector(__global const float* from) { return vector(from[0], from[1], from[2]); }
float4 loadColor(__global const float* from) { return (float4)(from[0], from[1], from[2], from[3]); }
float4 withAlpha(float4 color, float alpha) { return (float4)(color.x, color.y, color.z, alpha); }
float4 grey(float value) { return (float4)(value, value, value, 1.0f); }
float component(float4 v, int i) { return i == 0 ? v.x : i == 1 ? v.y : i == 2 ? v.z : v.w; }
float intensity(float4 color) { return (color.x + color.y + color.z) / 3.0f; }
float largest(float4 v) { return fmax(v.x, fmax(v.y, v.z)); }

// Returns v at the length 1; zero stays zero.
float4 unit(float4 v) {
    const float size = length(v);
    return size > 0.0f ? v / size : ZERO;
}

float power(float x, float exponent) { return x > 0.0f ? pow(x, exponent) : 0.0f; }
void pow_color(float4* color, float gamma) {
    *color = (float4)(power(color->x, gamma), power(color->y, gamma), power(color->z, gamma), color->w);
}
void clamp_color(float4* color, float most) { *color = clamp(*color, 0.0f, most); }

typedef struct {
    float4 col1, col2, col3, offset;
} Matrix43;
typedef Matrix43 Matrix33;

float4 matPostMultVec(const Matrix33* m, float4 v) { return m->col1 * v.x + m->col2 * v.y + m->col3 * v.z; }
float4 matPostMultVec43MtxOnly(const Matrix43* m, float4 v) { return matPostMultVec(m, v); }
float4 matPostMultVec43(const Matrix43* m, float4 p) { return matPostMultVec(m, p) + m->offset; }

// In a record, a matrix m is three columns, and for points an offset behind them.
float4 transformVector(__global const float* m, float4 v) {
    return loadVector(m) * v.x + loadVector(m + 3) * v.y + loadVector(m + 6) * v.z;
}
float4 transformPoint(__global const float* m, float4 p) { return transformVector(m, p) + loadVector(m + 9); }

void matMakeIdentity43(Matrix43* m) {
    m->col1 = vector(1.0f, 0.0f, 0.0f);
    m->col2 = vector(0.0f, 1.0f, 0.0f);
    m->col3 = vector(0.0f, 0.0f, 1.0f);
    m->offset = ZERO;
}

// A matrix without an inverse becomes zero.
void matInvertSelf(Matrix33* m) {
    const float4 a = cross(m->col2, m->col3), b = cross(m->col3, m->col1), c = cross(m->col1, m->col2);
    const float volume = dot(m->col1, a);
    const float scale = volume != 0.0f ? 1.0f / volume : 0.0f;
    m->col1 = vector(a.x, b.x, c.x) * scale;
    m->col2 = vector(a.y, b.y, c.y) * scale;
    m->col3 = vector(a.z, b.z, c.z) * scale;
}
void matInvertSelf43(Matrix43* m) {
    matInvertSelf(m);
    m->offset = -matPostMultVec(m, m->offset);
}

void matMultMat43(const Matrix43* first, const Matrix43* then, Matrix43* out) {
    const Matrix43 both = {matPostMultVec(then, first->col1), matPostMultVec(then, first->col2),
                           matPostMultVec(then, first->col3), matPostMultVec43(then, first->offset)};
    *out = both;
}

// Makes a matrix of tangent, bitangent and normal. The tangent follows the edge, unless that is along the
// normal.
void makeNormalMatrixM(float4 normal, Matrix33* out, float4 edge) {
    float4 bitangent = cross(normal, unit(edge));
    if (dot(bitangent, bitangent) < 1e-4f)
        bitangent =
            cross(normal, fabs(normal.x) < 0.5f ? vector(1.0f, 0.0f, 0.0f) : vector(0.0f, 1.0f, 0.0f));
    out->col2 = unit(bitangent);
    out->col1 = cross(out->col2, normal);
    out->col3 = normal;
    out->offset = ZERO;
}

// Makes the matrix from the world to a map: the edges of a face become those on the map, its normal becomes
// w.
void computeUVWMatrixM(Matrix33* out, float4 edge1, float4 edge2, float4 normal, float4 mapped1,
                       float4 mapped2) {
    Matrix33 face = {edge1, edge2, normal, ZERO};
    const Matrix33 map = {mapped1, mapped2, vector(0.0f, 0.0f, 1.0f), ZERO};
    matInvertSelf(&face);
    matMultMat43(&face, &map, out);
}

#endif
