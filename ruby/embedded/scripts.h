#pragma once

// Calls into the plug-in's Python scripts. What is missing there, or raises, gives an empty result.

#include <map>
#include <optional>
#include <string>
#include <vector>

std::wstring callPythonCallback(const std::wstring& name, const std::vector<std::wstring>& arguments);
std::wstring callReadHandler(const std::wstring& text);
void printToPythonStderr(const std::wstring& text);

// The module "init" also starts the renderer and the spawner. If the renderer does not start, Python ends.
void loadPythonModule(const std::string& name);
void initRenderer(const std::wstring& text);

struct ProxyExportSettings {
    std::wstring path;
    int exportMethod = 0;
    int answersWithPath = 0; // whether a save that succeeds says so
    int unused = 0;
    int fixesPreviewFaces = 0;
    int previewFaces = 0;
};
std::optional<ProxyExportSettings> askProxyExportSettings();

// Makes a multi-material and one material for each slot, named by the slot's text; the name that it got.
std::wstring populateMultiMaterial(const std::wstring& name, const std::map<int, std::wstring>& slots);

struct FileDialog {
    std::wstring title, key, filter;
    bool opens = false; // or saves
};
std::wstring browseForFile(const FileDialog&);
