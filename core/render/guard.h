#pragma once

// Nothing that a plug-in throws leaves the core: it becomes a message and ends the render.

#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"

#include <exception>
#include <new>

namespace KUtils {

inline bool isAborted(ProgressCallback* progress) { return progress && progress->GetAbort(); }

// Thrown to leave the preparation of a render that its user has cancelled. No failure: nothing is reported.
struct Cancelled {};

inline void leaveIfCancelled(ProgressCallback* progress) {
    if (progress && progress->GetAbort() == abortCancelled) throw Cancelled();
}

// who: the plug-in that has failed; empty: the render itself
inline void reportFailure(ProgressCallback* progress, const char* who, const char* text) {
    if (!progress) return;
    progress->ErrorMsg(*who ? "[%s] %s\n" : "%s%s\n", who, text);
    progress->SetAbort(abortFailed);
}

template<class Action> bool guarded(ProgressCallback* progress, const char* who, const Action& action) {
    try {
        action();
        return true;
    } catch (const Cancelled&) {
    } catch (const char* text) {
        reportFailure(progress, who, text);
    } catch (const std::bad_alloc&) {
        reportFailure(progress, who, "Not enough memory");
    } catch (const std::exception& error) {
        reportFailure(progress, who, error.what());
    } catch (...) {
        reportFailure(progress, who, "Unknown exception");
    }
    return false;
}
template<class Action> bool guarded(ProgressCallback* progress, const Action& action) {
    return guarded(progress, "", action);
}

} // namespace KUtils
