#pragma once

// Tiny scenes around one plug-in, made from nothing but what its type declares.

#include <kelo/plugin.h>
#include <sdk/plugin/plugin_manager.h>

#include <map>
#include <string>
#include <vector>

namespace awkward {

using Params = std::map<std::string, std::string>; // values as a scene file has them

constexpr const char *imageName = "image.hdr", *proxyName = "proxy.klmesh"; // in the working folder

// What is tried: some parameters of the subject get other values.
struct Case {
    Params params;
    bool isEssential = false; // part of every sample
};

// One type, with everything that it takes to see it at work.
class Subject {
public:
    Subject(PluginManager&, KUtils::KeloPluginDesc&);

    std::vector<Case> makeCases() const;
    std::string makeScene(const Case&) const;

    std::string type;

private:
    const KUtils::KeloParameterListDesc* declarations;
    Params connected;                    // its own inputs
    std::map<std::string, Params> users; // where others refer to it
};

std::string toText(const Params&);

} // namespace awkward
