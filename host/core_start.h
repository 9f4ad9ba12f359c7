#pragma once

// Start and stop of the core, and the log of renders that nobody listens to.

#include "sdk/progress/simplified_progress.h"

#include <string>

bool initKelo(const char*);
void doneKelo(const char*);

// The log is one text for the whole process, and begins anew with createProcessLog.
void createProcessLog();
std::string getProcessLog();

// The progress of one renderer without a callback of its own. Errors and warnings go to stderr too.
class ProcessLogCallback : public SimplifiedProgressCallback {
public:
    void WriteLine(const char* text) override;
    void WriteMessage(int level, const char* text) override;
};

// Adds a folder in which files are sought that stand nowhere else.
void addAssetsFolder(const std::string& folder);
