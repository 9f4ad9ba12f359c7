#include "sdk/text/similar.h"

#include <algorithm>
#include <numeric>
#include <strings.h>
#include <utility>

namespace KUtils {

// How many letters must be changed, added or left out to make one word of the other.
static size_t countEdits(std::string_view a, std::string_view b) {
    std::vector<size_t> edits(b.size() + 1); // from the part of a that was read to each beginning of b
    std::iota(edits.begin(), edits.end(), size_t(0));
    for (size_t i = 0; i < a.size(); i++) {
        size_t diagonal = std::exchange(edits[0], i + 1);
        for (size_t j = 0; j < b.size(); j++) {
            const size_t changed = diagonal + (strncasecmp(&a[i], &b[j], 1) != 0);
            diagonal = edits[j + 1];
            edits[j + 1] = std::min({changed, diagonal + 1, edits[j] + 1});
        }
    }
    return edits.back();
}

std::string suggestName(std::string_view name, const std::vector<std::string_view>& known) {
    size_t fewest = name.size() / 4 + 2;
    std::string_view nearest;
    for (std::string_view candidate : known)
        if (const size_t edits = countEdits(name, candidate); edits < fewest) {
            fewest = edits;
            nearest = candidate;
        }
    return nearest.empty() ? "" : "; did you mean \"" + std::string(nearest) + "\"?";
}

} // namespace KUtils
