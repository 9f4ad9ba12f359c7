/*
 * Brings messages into the form of single lines and decides which progress values are worth
 * reporting. DumpMsg formats a message and passes it through WriteMessage to WriteLine, where the
 * stream version indents, flattens and writes it under a lock.
 */
#include "sdk/progress/simplified_progress.h"

#include "sdk/text/format.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>

void SimplifiedProgressCallback::DumpMsg(int, int level, const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    KUtils::safeVsprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    WriteMessage(level, text);
}

void SimplifiedProgressCallback::SetDone(int value) {
    done = value;
    // Calls the virtual SetProgress, so a derived class also hears of the end.
    if (!GetAbort()) SetProgress(total);
}

std::string SimplifiedProgressCallback::GetIndentText() {
    // The indent may fall below zero, and a negative count converted to size_t would be huge.
    return std::string(size_t(std::max(msgIndent.load(), 0)), '\t');
}

std::string SimplifiedProgressCallback::PrepareLine(const std::string& text) {
    auto start = std::find_if(text.begin(), text.end(), [](unsigned char c) { return !std::isspace(c); });
    if (start == text.end()) return "";
    if (start != text.begin()) --start;
    std::string line(start, text.end());
    std::replace(line.begin(), line.end(), '\n', ' ');
    std::replace(line.begin(), line.end(), '\r', ' ');
    return line + '\n';
}

void OStreamProgressCallback::WriteLine(const char* text) {
    std::string line = GetIndentText() + PrepareLine(text);
    auto lock = lockStream();
    *stream << line << std::flush;
}

void BufferedUIProgressCallback::SetTotal(int value) {
    if (value == total) return;
    total = value;
    lastReported = 0;
    step = float(value) * 0.05f;
    OnProgressTotalChanged(value);
}

void BufferedUIProgressCallback::SetProgress(int value) {
    progress = value;
    // With a total of 100 the step is 5: after 5, a 7 is held back and 10 goes out.
    if (value >= lastReported && float(value - lastReported) < step && value != total) return;
    lastReported = value;
    OnProgressUpdate(value);
}
