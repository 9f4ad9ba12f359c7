// Mordavel [PORT]   a render server, until it is told to end
//
// The modeller starts Mordavel whenever it starts itself, without a port. A render server listens on all
// addresses and lets anyone in, so Mordavel then serves only if KELO_DR_PORT names a port, and no longer than
// the modeller lives.

#include "host/dr_server.h"
#include "platform/environment.h"
#include "platform/paths.h"
#include "platform/process.h"

#include <kelo/core.h>

#include <charconv>
#include <cstdint>
#include <cstdio>

static int fail(const std::string& reason) {
    std::fprintf(stderr, "error: %s\n", reason.c_str());
    return 1;
}

int main(int argc, char** argv) {
    const std::string portText = argc > 1 ? argv[1] : platform::getEnvironment("KELO_DR_PORT").value_or("");
    if (argc == 1 && portText.empty()) return 0;
    if (argc == 1) platform::discardOutput();
    uint16_t port = 0;
    const char* end = portText.data() + portText.size();
    if (argc > 2 || std::from_chars(portText.data(), end, port).ptr != end || port == 0)
        return fail("use Mordavel [PORT]");

    const auto modeller = argc == 1 ? std::optional(platform::parentProcessID()) : std::nullopt;
    platform::holdEndSignals();
    const std::string program = platform::executablePath();
    const std::string plugins = platform::fullPath(std::string(platform::folderOf(program)) + PLUGIN_FOLDER);
    if (!KUtils::keloInit(0, nullptr)) return fail("the renderer does not start");
    AdvancedPluginRenderer renderer;
    if (!renderer.load_library((plugins + "/kelo_*.so").c_str()))
        return fail("there are no plug-ins in " + plugins);
    XMLDRSlave server(nullptr, renderer, port);
    if (!server.isServing()) return fail(server.getProblem());
    std::printf("serving on port %d\n", port);
    std::fflush(stdout);
    platform::waitForEndSignal(modeller);
    return 0;
}
