#pragma once

// Names of parameters and plug-ins are the same whatever the case of their ASCII letters.

#include <algorithm>
#include <string_view>

namespace KUtils {

struct LessIgnoringCase {
    using is_transparent = void;
    static constexpr unsigned char lower(char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
    bool operator()(std::string_view a, std::string_view b) const {
        return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                            [](char x, char y) { return lower(x) < lower(y); });
    }
};

} // namespace KUtils
