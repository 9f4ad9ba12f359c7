#include "ruby/spawner.h"

#include "host/python_path.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "sdk/text/wide_text.h"

namespace {

const std::string programName = "Mordavel";

struct SpawnerProcess : platform::Process {
    ~SpawnerProcess() { terminate(); }
} spawner;

std::string getDistributedRenderingFolder() {
    const std::string home = wideToUtf8(getPythonHome());
    return home.substr(0, home.rfind('/')) + "/Distributed Rendering";
}

} // namespace

bool startSpawner() {
    if (spawner.isRunning() || platform::isProcessRunning(programName)) return true;
    const std::string folder = platform::fullPath(getDistributedRenderingFolder());
    return spawner.start(folder + "/" + programName, folder);
}

void killSpawner() { spawner.terminate(); }
