// The modeller's way into the renderer: a Ruby extension with a Python interpreter inside.

#include "ruby/extension.h"

#include "host/python_path.h"
#include "platform/shared_library.h"
#include "ruby/embedded/start.h"
#include "ruby/modules/modules.h"
#include "ruby/spawner.h"
#include "sdk/text/wide_text.h"

#include <QHashFunctions>

void* getExtensionHandle() {
    static void* const handle = platform::libraryAt(&handle);
    return handle;
}

std::wstring getExtensionFolder() { return getModuleFolder(getExtensionHandle()); }
std::string getKeloPluginFolder() { return wideToUtf8(getExtensionFolder() + L"/keloplugins"); }
std::string getBuildVersion() { return "1.0.0 (linux)"; }

// When a signal ends Ruby, this still runs, and no library's destructor does.
static void atRubyExit(VALUE) {
    ruby::enter([] {
        runPythonExitFunctions();
        killSpawner();
    });
}

extern "C" [[gnu::visibility("default")]] void Init_Tessaly() {
    ruby::enter([] {
        QHashSeed::setDeterministicGlobalSeed(); // or XML attributes change their order from run to run
        defineReplyModule(); // first: the scripts may talk to Ruby while they are imported
        initEmbeddedPython();
        defineKeloXML();
        defineKelo();
        definePythonBridge();
    });
    rb_set_end_proc(atRubyExit, Qnil);
}
