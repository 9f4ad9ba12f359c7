// One Qt application and one started core for all tests of the area.

#include "gui/tests/gui_test.h"

#include <kelo/core.h>

extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n"; // it keeps its settings
}

#ifdef __SANITIZE_THREAD__
// The sanitizer does not see Qt's own locks. It is told here that posting an event comes before its delivery,
// so that it needs to overlook nothing of ours.
#include <sanitizer/tsan_interface.h>

static char eventQueue;

extern "C" {
void __real__ZN16QCoreApplication9postEventEP7QObjectP6QEventi(QObject*, QEvent*, int);
void __wrap__ZN16QCoreApplication9postEventEP7QObjectP6QEventi(QObject* receiver, QEvent* event,
                                                               int priority) {
    __tsan_release(&eventQueue);
    __real__ZN16QCoreApplication9postEventEP7QObjectP6QEventi(receiver, event, priority);
}
__attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
    return "called_from_lib:libQt6Core.so.6\ncalled_from_lib:libQt6Gui.so.6\ncalled_from_lib:libglib-2.0.so."
           "0\n";
}
}

struct Application : QApplication {
    using QApplication::QApplication;
    bool notify(QObject* receiver, QEvent* event) override {
        __tsan_acquire(&eventQueue);
        return QApplication::notify(receiver, event);
    }
};
#else
using Application = QApplication;
#endif

QtGuiHandler& gui() {
    static auto& handler = *new QtGuiHandler;
    return handler;
}

class GuiEnvironment : public testing::Environment {
public:
    void SetUp() override {
        static int argumentCount = 1;
        static char name[] = "test", *arguments[] = {name, nullptr};
        setenv("QT_QPA_PLATFORM", "offscreen", 1);
        setenv("QT_LOGGING_RULES", "default.warning=false", 1);
        setenv("XDG_CONFIG_HOME", (testing::TempDir() + "kelo_gui_settings").c_str(), 1);
        ASSERT_FALSE(KUtils::keloInit(0, &gui())) << "there is no application yet";
        new Application(argumentCount, arguments);
        ASSERT_TRUE(KUtils::keloInit(0, &gui()));
    }
};

static auto* const environment = testing::AddGlobalTestEnvironment(new GuiEnvironment);
