#pragma once

// Numbers, dates and times as text. Where no size is given the buffer holds 32 characters. Most of these
// functions are for programs that link this library; the renderer does not use them.

#include <cstdint>

namespace KUtils {

void int64ToString(int64_t value, char* buffer);
void int64ToGroupedString(int64_t value, char* buffer); // 1,234,567
void uint64ToString(uint64_t value, char* buffer);

// Knows "%%" and %d, %i, %u with a '0' and a width of at most 12; any other "%" is text.
void formatInt(const char* format, int value, char* out, int size);

// Base 2 to 16, negative only in base 10; any other base gives an empty text.
void intToText(int value, char* out, int base, int size);
void int64ToText(int64_t value, char* out, int base, int size);

// 0 unless the whole text is a number.
int parseInt(const char* text);
int64_t parseInt64(const char* text);

void localizeDecimalPoint(const char* source, char* target); // the first '.' or ',' as the locale writes it

void formatTime(int64_t milliseconds, char* buffer);        // " 1h  2m  3.5s"
void formatClockTime(char* buffer, int size, int64_t time); // local time, "13:05:09"
void formatDate(char* buffer, int size, int64_t time);      // "2024/Feb/3"

} // namespace KUtils
