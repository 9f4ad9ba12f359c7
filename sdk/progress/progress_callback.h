#pragma once

// Everything that a long operation has to say, and the abort, pause and done state that it is steered by.
// Called from any thread; a null callback means that nobody listens.

#include "sdk/text/error_code.h"

namespace KUtils {

// Lower is more severe.
enum MessageLevel : int {
    messageErrorChain = 0,
    messageError = 9998,
    messageWarning = 19998,
    messageInfo = 20000,
    messageThreadPool = 30000,
    messageDetail = 39998,
};

class ProgressCallback {
public:
    virtual int Init() = 0;
    virtual int Done() = 0;
    virtual void SetTotal(int total) = 0;
    virtual int GetTotal() = 0;
    virtual void SetProgress(int progress) = 0;
    virtual int GetProgress() = 0;
    virtual void SetMainTitle(const char* text) = 0;
    virtual void SetProgTitle(const char* text) = 0;
    virtual int CheckForAbort() = 0;
    virtual int GetAbort() = 0;
    virtual void SetAbort(int) = 0;
    virtual int DoesMessageProcessing() = 0;
    virtual void ProcessMessages() = 0;
    virtual int GetPause() = 0;
    virtual void SetPause(int) = 0;
    virtual ProgressCallback* PrintMsg(const char* text);
    [[gnu::format(printf, 4, 5)]] virtual void DumpMsg(int source, int level, const char* format, ...) = 0;
    virtual void DisableDump() = 0;
    virtual void EnableDump() = 0;
    virtual void IncMsgIndent() = 0;
    virtual void DecMsgIndent() = 0;
    virtual void ClearException() = 0;
    virtual void SetException(int, const char* text) = 0;
    virtual void beginThreads() {}
    virtual void endThreads() {}
    virtual void beginStep(const char* title) {}
    virtual void endStep() {}
    [[gnu::format(printf, 2, 3)]] virtual void DetailMsg(const char* format, ...);
    [[gnu::format(printf, 2, 3)]] virtual void WarningMsg(const char* format, ...);
    virtual void ErrorCodeMsg(const ErrorCode&);
    [[gnu::format(printf, 2, 3)]] virtual void ErrorMsg(const char* format, ...);
    [[gnu::format(printf, 2, 3)]] virtual void InfoMsg(const char* format, ...);
    virtual void flush() {}
};

} // namespace KUtils
