#pragma once

// Where the picture goes: into the render's image, and from there to the frame buffer or, for a separate
// window, into memory that other processes can read.

#include "engines/rt/image/pixel_mask.h"
#include "engines/rt/image/shared_image.h"

#include <kelo/renderer.h>

namespace KUtils {

// Null where the sums need no colour mapping: there is none, or each pass has had it.
KeloColorMapper* getPixelMapper(const KeloSequenceData&);

void mapPixel(KeloColorMapper&, AColor& pixel, Color& backdrop);

class Display {
public:
    void begin(KeloRenderer&, bool separateWindow); // again when the frame's size may have changed
    void end() { shared.close(); }

    // spacing: of the pixels that have samples. Those that the mask marks are tinted red.
    void show(const AccumulationImage&, int spacing, const PixelMask*, const Schedule&);

private:
    void writeRow(int x, int y, std::span<const AColor>);

    KeloSequenceData* sequence = nullptr;
    bool separate = false;
    SharedImage shared;
};

} // namespace KUtils
