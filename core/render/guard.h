#pragma once

// Nothing that a plug-in throws leaves the core: it becomes a message and ends the render.

#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"

#include <exception>
#include <new>

namespace KUtils {

inline bool isAborted(ProgressCallback* progress) { return progress && progress->GetAbort(); }

inline void reportFailure(ProgressCallback* progress, const char* where, const char* text) {
    if (!progress) return;
    progress->ErrorMsg("[%s] %s\n", where, text);
    progress->SetAbort(abortFailed);
}

template<class Action> bool guarded(ProgressCallback* progress, const char* where, const Action& action) {
    try {
        action();
        return true;
    } catch (const char* text) {
        reportFailure(progress, where, text);
    } catch (const std::bad_alloc&) {
        reportFailure(progress, where, "Not enough memory");
    } catch (const std::exception& error) {
        reportFailure(progress, where, error.what());
    } catch (...) {
        reportFailure(progress, where, "Unknown exception");
    }
    return false;
}

} // namespace KUtils
