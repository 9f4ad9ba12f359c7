/*
 * Turns the various message calls into calls of the one virtual DumpMsg, each with the level of
 * its kind. Printf-like messages are finished in dump first, while plain texts and error codes go
 * on as they are. A derived class therefore receives all of them by implementing DumpMsg.
 */
#include "sdk/progress/progress_callback.h"

#include "sdk/text/format.h"

#include <cstdarg>

namespace KUtils {

namespace {

// The finished text goes through "%s", so that a percent sign in it means itself.
void dump(ProgressCallback& callback, int level, const char* format, va_list arguments) {
    // Holds 511 characters and the closing zero; a longer message is cut.
    char text[512];
    safeVsprintf(text, sizeof text, format, arguments);
    callback.DumpMsg(0, level, "%s", text);
}

} // namespace

ProgressCallback* ProgressCallback::PrintMsg(const char* text) {
    // A text such as "50%s" must not be taken for a format, as there is no argument to fill it.
    DumpMsg(0, messageInfo, "%s", text);
    return this;
}

void ProgressCallback::DetailMsg(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    dump(*this, messageDetail, format, arguments);
    va_end(arguments);
}

void ProgressCallback::WarningMsg(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    dump(*this, messageWarning, format, arguments);
    va_end(arguments);
}

void ProgressCallback::ErrorMsg(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    dump(*this, messageError, format, arguments);
    va_end(arguments);
}

void ProgressCallback::InfoMsg(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    dump(*this, messageInfo, format, arguments);
    va_end(arguments);
}

void ProgressCallback::ErrorCodeMsg(const ErrorCode& error) {
    char text[512];
    error.getErrorString(text, sizeof text);
    DumpMsg(0, messageErrorChain, "%s", text);
}

} // namespace KUtils
