// Images: the tiles of materials and of lights, and the background. OpenCL keeps them in buffers, CUDA in
// textures; only the reading of one texel differs.

#ifndef KELO_BMPTREE
#define KELO_BMPTREE
#include "cl_raystate.cl"

#ifdef KELO_OWN_BUILTINS
typedef ulong Texels;
float4 readTile(Texels tiles, int x, int y, int tile) { return readTexture(tiles, x, y, tile); }
float4 readMap(Texels map, int x, int y, int width) { return readTexture(map, x, y); }
#else
typedef __global const float4* Texels;
float4 readTile(Texels tiles, int x, int y, int tile) {
    return tiles[((ulong)tile * tileSize + y) * tileSize + x];
}
// The image's size stands in front of its texels.
float4 readMap(Texels map, int x, int y, int width) { return map[1 + y * width + x]; }
#endif

// Returns the texel before the coordinate u, which repeats with every 1. beyond: how far u is from there to
// the next texel.
int findTexel(float u, int count, float* beyond) {
    const float x = (fabs(u) < 1e9f ? fraction(u) : 0.0f) * count - 0.5f;
    *beyond = x - floor(x);
    return x < 0.0f ? count - 1 : min((int)x, count - 1);
}

SHARED float4 lookUpBitmap(Texels tiles, __global const BitmapEntry* bitmap, float u, float v) {
    if (bitmap->firstTile < 0) return ZERO;
    float s, t;
    const int column = findTexel(u, bitmap->width, &s), row = findTexel(v, bitmap->height, &t);
    const int across = (bitmap->width + tileStep - 1) / tileStep;
    const int tile = bitmap->firstTile + column / tileStep + row / tileStep * across;
    const int x = column % tileStep, y = row % tileStep;
    return mix(mix(readTile(tiles, x, y, tile), readTile(tiles, x + 1, y, tile), s),
               mix(readTile(tiles, x, y + 1, tile), readTile(tiles, x + 1, y + 1, tile), s), t);
}

float4 lookUpMap(Texels map, int width, int height, float u, float v) {
    float s, t;
    const int x = findTexel(u, width, &s), y = findTexel(v, height, &t);
    const int right = (x + 1) % width, above = (y + 1) % height;
    return mix(mix(readMap(map, x, y, width), readMap(map, right, y, width), s),
               mix(readMap(map, x, above, width), readMap(map, right, above, width), s), t);
}

#endif
