/*
 * Joins scene descriptions into one document, and keeps the control port in an environment
 * variable. As the setter and the getter share nothing but that variable, a port set before the
 * program started counts too.
 */
#include "host/dr_control.h"

#include "platform/environment.h"
#include "sdk/text/wide_text.h"

#include <fstream>

bool writeDRSceneXml(const std::vector<std::wstring>& files, const std::wstring& path) {
    std::ofstream out(wideToUtf8(path), std::ios::binary);
    out << "<DRScene>\n";
    for (const std::wstring& file : files) {
        std::ifstream in(wideToUtf8(file), std::ios::binary);
        // Inserting an empty buffer would set the fail state of out and stop everything after it,
        // so empty and unreadable files are passed over.
        if (in.peek() != std::ifstream::traits_type::eof()) out << in.rdbuf();
    }
    out << "</DRScene>\n";
    return bool(out.flush());
}

static const char controlPort[] = "KELO_DR_CONTROLPORT";
constexpr int defaultControlPort = 20204;

bool setDRControlPort(int port) {
    if (port == defaultControlPort || port == defaultControlPort + 1) return false;
    platform::setEnvironment(controlPort, std::to_string(port).c_str());
    return true;
}

int getDRControlPort() {
    const auto value = platform::getEnvironment(controlPort);
    return value ? std::atoi(value->c_str()) : defaultControlPort;
}
