#pragma once

// For programs that link this library; the renderer does not use it.

#include <string>
#include <vector>

// One scene description of many files.
bool writeDRSceneXml(const std::vector<std::wstring>& files, const std::wstring& path);

bool setDRControlPort(int port); // false for ports that are taken by others
int getDRControlPort();
