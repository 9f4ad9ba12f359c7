#pragma once

// From samples to pixels: filters, the order of the buckets, colour mapping.

#include "kelo/forward.h"

namespace KUtils {

class KELO_API ImageFilter {
public:
    virtual ~ImageFilter() = default;
    virtual float getRadius() = 0;                         // pixels
    virtual long double getWeight(double x, double y) = 0; // from any thread; need not sum to 1
};

// Maps the light of the scene to the colours of the image, by the sequence's colour mapping and the frame's
// multipliers. With everything at its default it changes nothing.
class KELO_API KeloColorMapper {
public:
    virtual ~KeloColorMapper() = default;
    virtual void frameBegin(KeloRenderer*);
    virtual void frameEnd(KeloRenderer*);
    virtual Color* map(Color* out, const Color& in, double x, double y, int flag = 0);
    virtual int mapsBackground();
    virtual void mapPixels(const AColor* src, AColor* dst, int count, int flag); // src may be dst
    virtual void getMultiplier(Color& out);                                      // never 0

private:
    int type = 0, affectBackground = 1, clampOutput = 0, adaptationOnly = 0;
    float darkMult = 1, brightMult = 1, gamma = 1, clampLevel = 1;
    Color exposure{1, 1, 1};
};

class KELO_API KeloChannelFactors {
public:
    virtual Color getFactors() = 0; // upper limits for the lens effects
};

} // namespace KUtils

// The point of the image that the user looks at: buckets near it render first.
class KELO_API BucketFocus {
public:
    virtual bool isActive() = 0;
    virtual void getPoint(double& x, double& y) = 0; // pixels
};

// Gives the order in which buckets render. The core holds the lock of the order around the calls that hand
// them out.
class KELO_API RegsGen {
public:
    struct Region {
        int x0, y0, x1, y1, w, h;
        char taken;
        int tag;
    };
    virtual ~RegsGen() = default;
    virtual int init(int left, int top, int width, int height, int xc, int yc, int xymeans) = 0; // -1: failed
    virtual void freeRegions() = 0;
    virtual int getCurrentIndex() = 0;
    virtual void getName(char* buf, int size) = 0;
    virtual void generate() = 0;
    virtual void reset(int reverse) = 0;
    virtual Region* getNearestRegion(int ignored) = 0;
    virtual Region* getNextRegion(int ignored) = 0; // null: all are taken
    virtual Region* findNextWithTag(int tag, int* outIndex, int from) = 0;
    virtual Region* getRegion(int index) = 0;
    virtual int getType() = 0; // 0 top-bottom, 1 left-right, 2 checker, 3 spiral, 4 triangulation, 5 Hilbert

    // Once fewer regions are left they come in quarters, so that all threads stay busy.
    int splitThreshold = 0;
    BucketFocus* focus = nullptr;
};
