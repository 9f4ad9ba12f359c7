#pragma once

// What the extension knows about itself.

#include <string>

void* getExtensionHandle();
std::wstring getExtensionFolder(); // with its separator
std::string getKeloPluginFolder();
std::string getBuildVersion();
