// One interpreter and one Qt application for all tests of the area.

#include "host/core_start.h"
#include "platform/debug.h"

#include <gtest/gtest.h>

#include <Python.h>

#include <cstdlib>
#include <filesystem>

class Host : public testing::Environment {
public:
    void SetUp() override {
        const std::string settings = std::filesystem::temp_directory_path() / "kelo_test_settings";
        std::filesystem::remove_all(settings);
        setenv("XDG_CONFIG_HOME", settings.c_str(), 1);
        setenv("QT_QPA_PLATFORM", "offscreen", 1);
        platform::setDebugOutput([](const char*) {});
        Py_InitializeEx(0);
        ASSERT_TRUE(initKelo(""));
        // Gives up the interpreter's lock, which Py_InitializeEx left with this thread; otherwise
        // no other thread could get an InterpreterLock during the tests.
        interpreter = PyEval_SaveThread();
    }
    void TearDown() override {
        doneKelo("");
        // Py_FinalizeEx needs the thread state and the lock that SetUp gave up, so they come back
        // first; doneKelo runs before that, while the lock is free.
        PyEval_RestoreThread(interpreter);
        Py_FinalizeEx();
    }

private:
    PyThreadState* interpreter = nullptr;
};

static auto* const host = testing::AddGlobalTestEnvironment(new Host);
