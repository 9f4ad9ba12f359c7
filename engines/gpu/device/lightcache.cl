// Stored indirect light, as host and device see it: the samples of a light map and the tree over them. The
// numbers in the names are those of the light map's words. No kernel reads it: paths are followed to their
// end.

#ifndef KELO_LIGHTCACHE
#define KELO_LIGHTCACHE

typedef struct {
    float f0to2[3], one;
    float f22to24[3], zero;
    float f18to20[3], f21;
    float f3to5[3], lastZero;
} LightCacheSample;

enum { leftIsSample = 0x80, rightIsSample = 0x40, noChild = -1 };
typedef struct {
    int flags;
    int left, right; // indices of samples or of nodes, as the flags tell
    float f7;
    float f0to2[3], f10;
    float f3to5[3], one;
} LightCacheNode;

#endif
