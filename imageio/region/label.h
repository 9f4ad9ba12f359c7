#pragma once

// Small plain text for pictures: what buckets and frame buffers write into the image.

#include <cstddef>
#include <vector>

struct TextBitmap {
    int width = 1, height = 8;
    std::vector<char> cells;
    bool isSet(int x, int y) const {
        return x >= 0 && y >= 0 && x < width && y < height && cells[size_t(y) * size_t(width) + size_t(x)];
    }
};

// Lines wrap at a glyph that would end beyond wrapWidth.
TextBitmap drawText(const char* text, int wrapWidth);
