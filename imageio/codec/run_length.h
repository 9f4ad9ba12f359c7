#pragma once

#include <algorithm>

// Cuts a row into runs of three and more equal pixels and raw stretches of at most 128 pixels between them:
// run(start, length), raw(start, length).
template<class Equal, class Run, class Raw>
void splitRuns(int count, int longestRun, Equal&& equal, Run&& run, Raw&& raw) {
    auto runLength = [&](int at, int longest) {
        int n = 1;
        while (n < longest && at + n < count && equal(at, at + n)) n++;
        return n;
    };
    for (int at = 0; at < count;) {
        if (int n = runLength(at, longestRun); n >= 3) {
            run(at, n);
            at += n;
            continue;
        }
        int end = at + 1;
        while (end < count && runLength(end, 3) < 3) end++;
        for (; at < end; at += 128) raw(at, std::min(128, end - at));
        at = end;
    }
}
