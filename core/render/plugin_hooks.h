#pragma once

// Takes the plug-ins of a render through its hooks. A hook may make and delete plug-ins: so each walk goes
// over instance ids and looks the plug-ins up again, and a plug-in that appears on the way gets all hooks
// that it has missed.

#include "core/render/scene_repairs.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace KUtils {

class PluginHooks {
public:
    enum Phase { setupSequence, registerChannel, renderBegin, setupFrame, frameBegin, phaseCount };

    PluginHooks(KeloRenderer& renderer, PluginManager& manager)
        : renderer(renderer), manager(manager), repairs(manager) {}

    bool run(Phase); // false: a plug-in failed
    void frameEnd(); // the next frame begins with setupFrame again
    void renderEnd();

    // For edits in the middle of a frame. end and repeatSetUp mark phases as not done; the next runs do them
    // again.
    using Plugins = std::unordered_set<Plugin*>;
    void end(const Plugins& ofFrame, const Plugins& ofRender, bool withChannels);
    void repeatSetUp();
    void undoRepairs() { repairs.undo(); }
    std::vector<Plugin*> findUnbegun();

private:
    struct State {
        Plugin* plugin = nullptr;
        int done = 0; // a bit for each phase
        bool isInOrder = false;
    };

    void findNewPlugins();
    void forgetDeleted();
    std::vector<InstanceID> getPending(Phase);
    bool call(Plugin&, Phase);
    template<class Action> bool forHooks(Plugin&, const Action&);
    template<class Action> void runEnd(Phase begun, const Action&);

    KeloRenderer& renderer;
    PluginManager& manager;
    SceneRepairs repairs;
    std::vector<InstanceID> order;
    std::unordered_map<InstanceID, State> states;
    int reached = 0; // a bit for each phase that has run: a late plug-in has missed them
};

} // namespace KUtils
