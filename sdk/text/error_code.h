#pragma once

// What went wrong, told by every layer that it passed: a shared chain of errors, the newest first.

#include <cstdarg>

namespace KUtils {

class ErrorCode {
public:
    ErrorCode() = default; // success
    [[gnu::format(printf, 4, 5)]] ErrorCode(const char* source, int code, const char* format, ...);
    // Makes the cause the reason of a new error, which stands in front of it. The cause is empty afterwards.
    [[gnu::format(printf, 5, 6)]] ErrorCode(ErrorCode& cause, const char* source, int code,
                                            const char* format, ...);
    ErrorCode(const ErrorCode& other);
    ErrorCode& operator=(const ErrorCode& other);
    ~ErrorCode();

    // source is a literal such as "RIFile::Create"; it is not copied.
    [[gnu::format(printf, 4, 5)]] void addError(const char* source, int code, const char* format, ...);
    void addErrorV(const char* source, int code, const char* format, va_list arguments);

    bool error() const { return newest; }
    void getErrorString(char* buffer, int size) const;
    int getErrorCode(int i = 0) const; // 0 is the newest; 0 when the chain has fewer

private:
    struct ErrorNode;
    ErrorNode* newest = nullptr;
};

} // namespace KUtils

using KUtils::ErrorCode;
