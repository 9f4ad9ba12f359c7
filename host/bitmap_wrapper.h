#pragma once

#include "sdk/types/color.h"

#include <vector>

// An image file as an array of colours. init() makes what loading needs; without it nothing loads.
class BitmapWrapper {
public:
    static void init();
    static void shutdown();

    virtual ~BitmapWrapper() = default;

    bool load(const char* path); // false: the wrapper is empty
    void freeMem();
    bool isValid() const { return !pixels.empty(); }
    KUtils::AColor getColor(int column, int row) const; // zero outside
    int getWidth() const { return width; }
    int getHeight() const { return height; }

private:
    std::vector<KUtils::AColor> pixels;
    int width = 0, height = 0;
};
