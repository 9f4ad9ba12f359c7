/*
 * Checks how Python source, the module search path and the lookup of the native renderer behave in
 * the one interpreter that the whole test program shares. The tests that touch Python hold an
 * InterpreterLock to their end, and those that change sys.path put the old list back. The last
 * test works on an environment variable alone and takes no lock.
 */
#include "host/core_start.h"
#include "host/interpreter.h"
#include "host/native_renderer.h"
#include "host/python_path.h"
#include "platform/environment.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

using testing::ElementsAre;

TEST(PythonBlock, GivesBackOneVariable) {
    InterpreterLock lock;
    PyObject* result = nullptr;
    EXPECT_TRUE(runPythonBlock("res = 'a' * 3", "res", &result));
    EXPECT_EQ(pythonToWide(result), L"aaa");
    EXPECT_TRUE(runPythonBlock("res = None", "res", &result));
    EXPECT_EQ(result, Py_None);
    // Running without an error is success even if the block never sets res. The null also shows
    // that res from the block before isn't visible here.
    EXPECT_TRUE(runPythonBlock("other = 1", "res", &result));
    EXPECT_EQ(result, nullptr);
    // Bad syntax and a runtime error leave a Python exception set, while null source fails without
    // one. It is cleared so that the next block doesn't start with an exception pending.
    for (const char* source : {"res = ", "1 / 0", static_cast<const char*>(nullptr)}) {
        EXPECT_FALSE(runPythonBlock(source, "res", &result));
        EXPECT_EQ(PyErr_Occurred() != nullptr, source != nullptr);
        PyErr_Clear();
    }
}

TEST(PythonPath, TakesThePlaceOfTheOldOne) {
    InterpreterLock lock;
    // PySys_GetObject only lends the list, so a reference must keep it alive while sys.path is
    // another one.
    const PythonReference old = holdReference(PySys_GetObject("path"));
    platform::setEnvironment("KELO_DATA_PATH", "/data");
    setupSysPath(nullptr, true, true, nullptr);
    std::vector<std::wstring> entries;
    PyObject* path = PySys_GetObject("path");
    for (Py_ssize_t i = 0; i < PyList_Size(path); i++)
        entries.push_back(pythonToWide(PyList_GetItem(path, i)));
    const std::wstring home = L"/data/Orlith/Common/x86/vc8/Python26";
    EXPECT_THAT(entries, ElementsAre(home, home + L"/lib", home + L"/DLLs", home + L"/lib/site-packages",
                                     getModuleFolder(nullptr), L"."));
    PySys_SetObject("path", old.get());
}

TEST(NativeRenderer, IsFoundThroughTheModuleFile) {
    InterpreterLock lock;
    const PythonReference old = holdReference(PySys_GetObject("path"));
    EXPECT_EQ(findModuleFile(), L"");
    EXPECT_EQ(getNativeRenderer(Py_None), nullptr);
    const std::string folder = testing::TempDir() + "kelo_module";
    std::filesystem::create_directories(folder);
    // Plain text under the right name: the file can be found, but not loaded as a library.
    std::ofstream(folder + "/PyKelo.so") << "no library";
    setSysPath({L"/nowhere", std::filesystem::path(folder).wstring()}, true);
    EXPECT_EQ(findModuleFile(), std::filesystem::path(folder + "/PyKelo.so").wstring());
    EXPECT_EQ(getNativeRenderer(Py_None), nullptr);
    PySys_SetObject("path", old.get());
}

TEST(AssetFolders, StayUniqueIgnoringCase) {
    // The empty entry goes, the first spelling of A and a stays, and the result is sorted.
    platform::setEnvironment("KELO_ASSETS_PATH", "b;A;;a");
    addAssetsFolder("c");
    EXPECT_EQ(platform::getEnvironment("KELO_ASSETS_PATH"), "A;b;c");
    addAssetsFolder("B");
    EXPECT_EQ(platform::getEnvironment("KELO_ASSETS_PATH"), "A;b;c");
    platform::setEnvironment("KELO_ASSETS_PATH", nullptr);
}
