#pragma once

#include "plugins/common/gpu/gpu_text.h"

#include <array>
#include <cmath>

namespace KUtils {

inline std::string toLiteral(float number) { // without the suffix
    ShaderSource text;
    text.printf("%f", number);
    return text.getText();
}

// To stand behind a minus: two in a row would be another operator.
inline std::string toSubtrahend(float number) {
    return (std::signbit(number) ? " " : "") + toLiteral(number);
}

// An operation's numbers travel in the place of a record's transform.
inline void describeNumbers(GpuText& gpu, const std::array<float, 12>& numbers) {
    gpu.write("uvw_transform ");
    for (const float& number : numbers)
        gpu.source.append((toText(number) + (&number == &numbers.back() ? '\n' : ',')).c_str());
}

} // namespace KUtils
