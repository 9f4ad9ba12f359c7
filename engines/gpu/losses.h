#pragma once

// A loss is something that devices show otherwise than the processor. The user is told of each kind once a
// render, with the first plug-in that has it.

#include "engines/gpu/log.h"

#include <kelo/gpu_source.h>

#include <set>

namespace KUtils::gpu {

class Losses {
public:
    explicit Losses(const Log& log) : log(log) {}

    // The sentence begins with the plug-in: "On devices TexWood "/floor" is plain grey".
    void tell(const OCLData::Loss& loss) {
        if (told.emplace(loss.type, loss.how).second)
            log.warn("On devices %s \"%s\" %s", loss.type.c_str(), loss.name.c_str(), loss.how.c_str());
    }
    void tell(PluginBase* plugin, const std::string& how);
    void tell(const OCLData& data) {
        for (const OCLData::Loss& loss : data.getLosses()) tell(loss);
    }

private:
    const Log& log;
    std::set<std::pair<std::string, std::string>> told;
};

// Tells of losses in geometry, settings, light links and fog, which reach devices neither as materials nor as
// lights. asCode: each material has a kernel of its own, which heeds fewer settings.
void tellOfHiddenThings(KeloRenderer&, Losses&, bool asCode);

} // namespace KUtils::gpu
