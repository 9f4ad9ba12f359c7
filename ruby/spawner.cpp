/*
 * Keeps at most one render server of its own in a static object, whose destructor ends that
 * process at exit.
 */
#include "ruby/spawner.h"

#include "host/python_path.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "sdk/text/wide_text.h"

namespace {

struct SpawnerProcess : platform::Process {
    ~SpawnerProcess() { terminate(); }
} spawner;

std::string getDistributedRenderingFolder() {
    // A home of "/a/Python" gives "/a/Distributed Rendering".
    const std::string home = wideToUtf8(getPythonHome());
    return home.substr(0, home.rfind('/')) + "/Distributed Rendering";
}

} // namespace

bool startSpawner() {
    const std::string folder = platform::fullPath(getDistributedRenderingFolder());
    const std::string program = folder + "/Mordavel";
    // The order matters: a process is started only if neither ours nor another's runs.
    return spawner.isRunning() || platform::isProcessRunning(program) || spawner.start(program, folder);
}

void killSpawner() { spawner.terminate(); }
