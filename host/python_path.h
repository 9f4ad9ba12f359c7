#pragma once

// Where an embedded interpreter finds its modules. With the interpreter's lock held.

#include <string>
#include <vector>

std::wstring getCommonDataFolder();         // of all users; KELO_DATA_PATH names it
std::wstring getPythonHome();               // below it
std::wstring getModuleFolder(void* module); // of a loaded library, with its separator; null: of the program

void setSysPath(const std::vector<std::wstring>& entries, bool replace);
// The home with its three folders, then what the caller adds, in place of all that was there.
void setupSysPath(const std::vector<std::wstring>* extraEntries, bool addCurrentFolder, bool addModuleFolder,
                  void* module);
