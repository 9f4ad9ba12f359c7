#pragma once

// Reads a descriptor, the text by which a plug-in tells devices of itself: lines of a keyword and its values.

#include <algorithm>
#include <charconv>
#include <span>
#include <string_view>

namespace KUtils::gpu {

class DescriptorLines {
public:
    explicit DescriptorLines(std::string_view text) : text(text) {}

    bool next() {
        skip(text, " \t\r\n");
        values = take(text, "\r\n");
        keyword = take(values, " \t");
        return !keyword.empty();
    }

    // Reads numbers between blanks or commas, whatever the locale. Entries of `out` for which the line has no
    // number stay as they are.
    template<class T> void read(std::span<T> out) {
        for (T& value : out) {
            skip(values, " \t,");
            values.remove_prefix(
                size_t(std::from_chars(values.begin(), values.end(), value).ptr - values.begin()));
        }
    }
    template<class T, size_t n> void read(T (&out)[n]) { read(std::span<T>(out)); }
    template<class T> T number(T otherwise) {
        read(std::span(&otherwise, 1));
        return otherwise;
    }
    std::string_view word() {
        skip(values, " \t");
        return take(values, " \t");
    }

    std::string_view keyword;

private:
    static void skip(std::string_view& from, const char* these) {
        from.remove_prefix(std::min(from.find_first_not_of(these), from.size()));
    }
    static std::string_view take(std::string_view& from, const char* ends) {
        const std::string_view part = from.substr(0, from.find_first_of(ends));
        from.remove_prefix(part.size());
        return part;
    }

    std::string_view text, values;
};

} // namespace KUtils::gpu
