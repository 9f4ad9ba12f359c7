#pragma once

#include "plugins/common/gpu/gpu_text.h"

#include <array>

namespace KUtils {

// An operation's numbers travel in the place of a record's transform.
inline void describeNumbers(GpuText& gpu, const std::array<float, 12>& numbers) {
    gpu.write("uvw_transform ");
    for (const float& number : numbers)
        gpu.source.printf("%f%c", number, &number == &numbers.back() ? '\n' : ',');
}

} // namespace KUtils
