#pragma once

// Which of a run of positions get samples, as it travels in a bundle. A dense run is {count | top bit, a bit
// a position}, a sparse one {count, the offsets of the marked positions, ascending}.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace KUtils {

// offsets: ascending, all below positions.
std::vector<std::byte> encodeDenseWorkList(uint32_t positions, std::span<const uint32_t> offsets);
std::vector<std::byte> encodeSparseWorkList(uint32_t positions, std::span<const uint32_t> offsets);

// Nothing unless the bytes are a list for just so many positions.
std::optional<std::vector<uint32_t>> decodeWorkList(std::span<const std::byte>, uint64_t positions);

} // namespace KUtils
