#pragma once

// Where the user says whether the image gets a stamp, what it says and where it stands.

#include "core/window/layout.h"

#include <kelo/frame_buffer.h>

#include <functional>

namespace KUtils {

class StampDialog : public MN_GUI::GenWnd {
public:
    explicit StampDialog(std::function<void()> saved) : saved(std::move(saved)) {}

    void open(GenWnd& owner, KeloKFBNotifyCallback& host); // returns at once

    int OnCreate() override;
    int OnSize(int w, int h) override;
    int OnClose() override { return Hide(); }
    int OnKeyDown(int key) override;
    int OnCommand(int code, int id) override;

private:
    MN_GUI::Point layOut(int dialogWidth); // the size that the controls take
    void accept();
    std::string listVariables() const;

    const std::function<void()> saved;
    KeloKFBNotifyCallback* host = nullptr;
    Control enabled, text, horizontal, vertical, ok, cancel;
};

} // namespace KUtils
