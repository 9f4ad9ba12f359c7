#pragma once

// What the GUI puts in when there is one. The host works without: frame buffers then have no window, and a
// progress window is not made.

#include "sdk/progress/simplified_progress.h"

#include <memory>

class GUIHandler;

class ProgressWindow {
public:
    virtual ~ProgressWindow() = default;
    virtual SimplifiedProgressCallback* getCallback() = 0; // the window's own; lives as long as it
    virtual void show() = 0;                               // from any thread
    virtual void hide() = 0;
    virtual void* getHandle() = 0;
};

struct GuiSeam {
    GUIHandler* handler = nullptr; // set before the core starts
    std::unique_ptr<ProgressWindow> (*makeProgressWindow)(const char* title, void* parentWindow) = nullptr;
};
extern GuiSeam guiSeam;
