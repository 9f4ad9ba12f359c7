/*
 * Records errors as a linked chain of reference-counted nodes, so that copies of an ErrorCode
 * share their history. A new error goes in front of the chain, which leaves other holders of the
 * older nodes unaffected. Printing and lookup walk from the newest node towards the first cause.
 */
#include "sdk/text/error_code.h"

#include "sdk/text/format.h"

#include <new>
#include <utility>

namespace KUtils {

struct ErrorCode::ErrorNode {
    const char* source = nullptr;
    char message[512] = "";
    int code = 0;
    ErrorNode* next = nullptr;
    int references = 1; // the ErrorCodes whose newest error this is, and the error in front of it

    // Frees nodes down the chain and stops at the first one that something else still refers to.
    // The exchange reads next before its node is deleted.
    static void release(ErrorNode* node) {
        while (node && --node->references == 0) delete std::exchange(node, node->next);
    }
};

ErrorCode::ErrorCode(const char* source, int code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addErrorV(source, code, format, arguments);
    va_end(arguments);
}

ErrorCode::ErrorCode(ErrorCode& cause, const char* source, int code, const char* format, ...)
    : newest(std::exchange(cause.newest, nullptr)) {
    va_list arguments;
    va_start(arguments, format);
    addErrorV(source, code, format, arguments);
    va_end(arguments);
}

ErrorCode::ErrorCode(const ErrorCode& other) : newest(other.newest) {
    if (newest) newest->references++;
}

ErrorCode& ErrorCode::operator=(const ErrorCode& other) {
    // The copy takes its reference before the old chain is dropped, so assigning an object to
    // itself keeps the chain alive.
    ErrorCode copy(other);
    std::swap(newest, copy.newest);
    return *this;
}

ErrorCode::~ErrorCode() { ErrorNode::release(newest); }

void ErrorCode::addError(const char* source, int code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addErrorV(source, code, format, arguments);
    va_end(arguments);
}

void ErrorCode::addErrorV(const char* source, int code, const char* format, va_list arguments) {
    auto* node = new (std::nothrow) ErrorNode;
    if (!node) return;
    node->source = source;
    node->code = code;
    if (format) safeVsprintf(node->message, sizeof node->message, format, arguments);
    // This object's reference to the old front passes to the new node, so no count changes.
    node->next = newest;
    newest = node;
}

void ErrorCode::getErrorString(char* buffer, int size) const {
    if (size <= 0) return;
    // The buffer must hold a terminated text before appendString can look for its end.
    copyString(buffer, newest ? "" : "No error", size);
    for (const ErrorNode* node = newest; node; node = node->next) {
        if (node != newest) appendString(buffer, "\n", size);
        if (node->source) {
            appendString(buffer, "[", size);
            appendString(buffer, node->source, size);
            appendString(buffer, "] ", size);
        }
        appendString(buffer, node->message, size);
    }
}

// A negative i gives the newest code, as 0 does.
int ErrorCode::getErrorCode(int i) const {
    const ErrorNode* node = newest;
    while (node && i-- > 0) node = node->next;
    return node ? node->code : 0;
}

} // namespace KUtils
