/*
 * Converts integers, times and dates to text and parses integers back. Integer conversions build
 * on to_chars and from_chars, which ignore the locale; the variants that take a size finish with a
 * bounded copy. The int and 64-bit base conversions share toText, which gets sign and magnitude
 * separately. Both parsers are one template.
 */
#include "sdk/text/numbers.h"

#include "sdk/text/format.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstring>
#include <ctime>
#include <string>

namespace KUtils {

// to_chars writes no terminator, so it goes where the digits end; 31 characters leave room for it
// in a buffer of 32.
void int64ToString(int64_t value, char* buffer) { *std::to_chars(buffer, buffer + 31, value).ptr = 0; }

void uint64ToString(uint64_t value, char* buffer) { *std::to_chars(buffer, buffer + 31, value).ptr = 0; }

void int64ToGroupedString(int64_t value, char* buffer) {
    std::string text = std::to_string(value);
    // Commas go in from the right, and the bound keeps one from landing behind the minus: "-999"
    // starts at 1 and gets none, "-1000" starts at 2 and becomes "-1,000".
    for (int at = int(text.size()) - 3; at > (value < 0); at -= 3) text.insert(size_t(at), ",");
    std::strcpy(buffer, text.c_str());
}

void formatInt(const char* format, int value, char* out, int size) {
    std::string text;
    while (*format) {
        if (*format != '%') {
            text += *format++;
            continue;
        }
        const char* afterSign = ++format;
        bool zeros = *format == '0';
        int width = 0;
        // The cap in each step keeps width from overflowing and number within its 32 bytes; "%99d"
        // pads to 12.
        for (; *format >= '0' && *format <= '9'; format++) width = std::min(width * 10 + (*format - '0'), 12);
        char number[32] = "%";
        char kind = char(std::tolower(static_cast<unsigned char>(*format)));
        if (kind == 'd' || kind == 'i')
            safeSprintf(number, sizeof number, zeros ? "%0*i" : "%*i", width, value);
        if (kind == 'u') safeSprintf(number, sizeof number, zeros ? "%0*u" : "%*u", width, unsigned(value));
        text += number;
        const bool known = kind == 'd' || kind == 'i' || kind == 'u' || *afterSign == '%';
        // After an unknown kind the scan resumes right behind the '%', so in "%20a" the skipped
        // "20a" is still copied as text.
        format = known ? format + 1 : afterSign;
    }
    copyString(out, text.c_str(), size);
}

static void toText(bool negative, uint64_t digits, char* out, int base, int size) {
    // 64 binary digits are the longest case; the zero fill supplies the terminator.
    char text[66] = "";
    if (base >= 2 && base <= 16) std::to_chars(text, text + 65, digits, base);
    std::transform(text, text + 65, text, [](char c) { return c >= 'a' ? char(c - 32) : c; });
    copyString(out, ((negative ? "-" : "") + std::string(text)).c_str(), size);
}

void int64ToText(int64_t value, char* out, int base, int size) {
    bool negative = base == 10 && value < 0;
    // Negating as unsigned gives the magnitude of INT64_MIN too, which int64_t cannot hold.
    toText(negative, negative ? 0 - uint64_t(value) : uint64_t(value), out, base, size);
}

void intToText(int value, char* out, int base, int size) {
    if (base == 10)
        int64ToText(value, out, base, size);
    else
        toText(false, unsigned(value), out, base, size);
}

template<class Int> static Int parse(const char* text) {
    while (std::isspace(static_cast<unsigned char>(*text))) text++;
    bool negative = *text == '-';
    text += negative;
    text += *text == '+';
    // The sign is joined on before parsing, because the magnitude of the smallest value does not
    // fit into Int.
    std::string number = (negative ? "-" : "") + std::string(text);
    Int value = 0;
    auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    // A '-' left here followed another sign: "+-7" gives 0, while "-+7" gives -7. Trailing
    // characters and overflow give 0 as well.
    return error == std::errc() && *text != '-' && !*end ? value : 0;
}

int parseInt(const char* text) { return parse<int>(text); }

int64_t parseInt64(const char* text) { return parse<int64_t>(text); }

void localizeDecimalPoint(const char* source, char* target) {
    std::string text = source;
    size_t point = text.find_first_of(".,");
    if (point != std::string::npos) text.replace(point, 1, std::localeconv()->decimal_point);
    std::strcpy(target, text.c_str());
}

void formatTime(int64_t milliseconds, char* buffer) {
    int64_t minutes = milliseconds / 60000;
    safeSprintf(buffer, 32, "%2ih %2im %4.1fs", int(minutes / 60), int(minutes % 60),
                double(milliseconds % 60000) / 1000);
}

void formatClockTime(char* buffer, int size, int64_t time) {
    tm local;
    // When localtime_r fails the buffer stays empty.
    copyString(buffer, "", size);
    if (localtime_r(&time, &local))
        safeSprintf(buffer, size, "%02i:%02i:%02i", local.tm_hour, local.tm_min, local.tm_sec);
}

void formatDate(char* buffer, int size, int64_t time) {
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    tm local;
    copyString(buffer, "", size);
    if (localtime_r(&time, &local))
        safeSprintf(buffer, size, "%i/%s/%i", local.tm_year + 1900, months[std::clamp(local.tm_mon, 0, 11)],
                    local.tm_mday);
}

} // namespace KUtils
