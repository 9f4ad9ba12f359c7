#pragma once

namespace KUtils {

// The part of an image that a thread renders at a time.
struct Bucket {
    int x0, y0, x1, y1;
};

} // namespace KUtils
