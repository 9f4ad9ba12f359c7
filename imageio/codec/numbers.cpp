#include "imageio/codec/numbers.h"

#include <algorithm>
#include <charconv>
#include <climits>

// True for a sign or a digit followed only by characters of `rest`.
static bool looksLikeNumber(std::string_view text, const char* rest) {
    return !text.empty() && std::string_view("-+0123456789").find(text[0]) != std::string_view::npos &&
           text.find_first_not_of(rest, 1) == std::string_view::npos;
}

// The longest number at the start of the text, as the C library reads it but in any locale; 0 without one.
template<class T> static T convert(std::string_view text) {
    if (text[0] == '+') text.remove_prefix(1);
    T value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

bool parseInt(std::string_view text, int* value) {
    if (!looksLikeNumber(text, "0123456789")) return false;
    *value = int(std::clamp<long long>(convert<long long>(text), INT_MIN, INT_MAX));
    return true;
}

bool parseFloat(std::string_view text, float* value) {
    if (!looksLikeNumber(text, "-+0123456789.e")) return false;
    *value = float(convert<double>(text));
    return true;
}
