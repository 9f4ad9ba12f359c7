// render_server PORT LIBRARIES...   serves with these plug-ins until its input ends

#include "host/core_start.h"
#include "host/dr_server.h"

#include <kelo/core.h>

#include <cstdio>
#include <cstdlib>

int main(int argc, char** argv) {
    KUtils::keloInit(0, nullptr);
    AdvancedPluginRenderer renderer;
    for (int i = 2; i < argc; i++)
        if (!renderer.load_library(argv[i])) return 1;
    XMLDRSlave server(nullptr, renderer, argc > 1 ? std::atoi(argv[1]) : 0);
    if (!server.isServing()) return 2;
    std::puts("serving");
    std::fflush(stdout);
    while (std::getchar() != EOF) {
    }
    return 0;
}
