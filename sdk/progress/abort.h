#pragma once

namespace KUtils {

// What SetAbort is given, by whoever ends a job: its user, or the job itself, after an error.
enum AbortReason : int {
    abortCancelled = 1,
    abortFailed = 2,
};

} // namespace KUtils
