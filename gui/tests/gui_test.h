/*
 * Lets tests drive real widgets and wait for them without blocking the thread that has to handle
 * their events. The waiting helpers handle events until a condition holds or a worker is done,
 * whenOpen prepares an answer before a call that blocks, and Recorder turns window callbacks into
 * strings that tests compare. Tests take the strings after events have been handled.
 */
#pragma once

// Real widgets on Qt's offscreen platform; the test's own thread is the GUI's.

#include "gui/qt_gui_handler.h"
#include "gui/wnd_link.h"

#include <kelo/controls.h>

#include <gmock/gmock.h>

#include <QApplication>
#include <QDialog>
#include <QTest>
#include <QTimer>

#include <future>
#include <sstream>

using namespace MN_GUI;
using testing::ElementsAre;
using testing::IsEmpty;

QtGuiHandler& gui(); // the one that the core has

constexpr int normalWindow = styleTopLevel | styleResizable;

inline void handleEvents() {
    // Outside a running event loop processEvents leaves deferred deletions undone, so they are
    // sent by hand.
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

template<class Condition> [[nodiscard]] bool eventually(Condition condition) {
    // Handles events between the checks and gives up after 30 seconds.
    return QTest::qWaitFor(condition, 30000);
}

// On a thread of its own, while this one handles events.
template<class Work> auto onWorker(Work work) {
    // Waiting with get alone would lock up as soon as work calls into the GUI thread, which is
    // this one.
    auto result = std::async(std::launch::async, work);
    while (result.wait_for(std::chrono::microseconds(100)) != std::future_status::ready) handleEvents();
    return result.get();
}

// Acts as the user on the dialog or menu that the next call opens.
template<class Dialog> void whenOpen(std::function<void(Dialog&)> action) {
    // Has to be called before the dialog opens, as that call blocks. It looks again every
    // millisecond until the open popup, or else the modal window, is a Dialog.
    QTimer::singleShot(1, [=] {
        QWidget* open = QApplication::activePopupWidget();
        if (auto* dialog = dynamic_cast<Dialog*>(open ? open : QApplication::activeModalWidget()))
            action(*dialog);
        else
            whenOpen(action);
    });
}

template<class T> intptr_t address(T* record) { return reinterpret_cast<intptr_t>(record); }

// Writes down the events that it gets.
struct Recorder : GenWnd {
    Recorder() = default;
    explicit Recorder(int style, const char* name = "", GenWnd* parentWnd = nullptr, int id = 0) {
        SetClassName(name);
        EXPECT_EQ(Create(&gui(), parentWnd, "title", style, 0, id, 10, 20, 200, 100), 0);
    }
    ~Recorder() override { Release(); }

    QWidget* widget() const { return widgetOf(this); }
    void showNow() {
        Show();
        handleEvents();
        events.clear();
    }
    std::vector<std::string> take() { return std::exchange(events, {}); }
    // Joins name and values with spaces, so a size of 200 by 100 becomes "size 200 100". It also
    // checks that callbacks come on the GUI thread.
    int note(const char* name, auto... values) {
        EXPECT_EQ(QThread::currentThread(), qApp->thread());
        std::ostringstream text;
        ((text << name) << ... << (" " + std::to_string(values)));
        events.push_back(text.str());
        return -1;
    }

    int OnCreate() override { return note("create"); }
    int OnDestroy() override { return note("destroy"); }
    int OnClose() override { return note("close"); }
    int OnSize(int w, int h) override { return note("size", w, h); }
    int OnCommand(int code, int id) override { return note("command", code, id); }
    int OnScroll(int horizontal, int position) override { return note("scroll", horizontal, position); }
    int OnTimer(int id) override { return note("timer", id); }

    std::vector<std::string> events;
};
