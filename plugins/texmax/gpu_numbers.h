#pragma once

#include "plugins/common/gpu/gpu_text.h"

#include <array>
#include <cmath>

namespace KUtils {

inline std::string toLiteral(float number) { // without the suffix "f"
    ShaderSource text;
    text.printf("%f", number);
    return text.getText();
}

// A number to write behind a minus sign: a space before a negative one keeps the two signs from becoming
// "--".
inline std::string toSubtrahend(float number) {
    return (std::signbit(number) ? " " : "") + toLiteral(number);
}

// A descriptor has no field for the numbers of an operation: they are written as the transform, which
// operations do not need.
inline void describeNumbers(GpuText& gpu, const std::array<float, 12>& numbers) {
    gpu.write("uvw_transform ");
    for (const float& number : numbers)
        gpu.source.append((toText(number) + (&number == &numbers.back() ? '\n' : ',')).c_str());
}

} // namespace KUtils
