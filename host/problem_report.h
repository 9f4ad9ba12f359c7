#pragma once

#include "sdk/progress/simplified_progress.h"

// Takes what libraries and scene files have to say, for traces and a listener. Without a listener errors and
// warnings go to standard error: a script that ignores a false result still shows why nothing is there.
class ProblemReport : public SimplifiedProgressCallback {
public:
    explicit ProblemReport(SimplifiedProgressCallback* listener) : listener(listener) {}
    void WriteLine(const char* text) override { WriteMessage(KUtils::messageError, text); }
    void WriteMessage(int level, const char* text) override;

private:
    SimplifiedProgressCallback* const listener;
};
