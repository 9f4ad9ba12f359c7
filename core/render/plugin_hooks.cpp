/*
 * Calls the hooks of a render's plug-ins phase by phase, and keeps in bits what each has been
 * through. run marks the phase as reached, asks getPending for the ids that still lack it, and
 * repeats this until none is left. findNewPlugins feeds the shared order, with new plug-ins sorted
 * so that what is referred to comes first. runEnd and end read the same bits, so a plug-in hears
 * of an end where it was told of the beginning. frameEnd clears the bits of a frame, renderEnd
 * those of the render.
 */
#include "core/render/plugin_hooks.h"

#include "core/render/guard.h"
#include "core/render/plugin_order.h"
#include "core/renderer_state.h"
#include "core/scene/plugin_list.h"
#include "core/scene/plugin_roles.h"

#include <algorithm>
#include <map>

namespace KUtils {

namespace {

// In this order plug-ins set up the render and each frame: later ones write over earlier ones.
enum SetupRank : int {
    // The values are keys of the map in getPending, which is walked from the lowest up: moving an
    // entry here changes whose settings win.
    timeRank,
    lensRank,
    viewRank,
    projectionRank,
    otherRank,
    cameraRank,
    engineRank,
    exrRank
};

SetupRank getSetupRank(Plugin& plugin) {
    if (isRenderView(plugin)) return viewRank;
    switch (plugin.getPluginID()) {
    case settingsCurrentFrame:
        return timeRank;
    case settingsCameraDof: // before the view, whose own lens settings win
        return lensRank;
    case settingsCamera:
        return projectionRank;
    case cameraDefault: // reads the projection
        return cameraRank;
    case rtEngine:
        return engineRank;
    case settingsEXR: // reads the camera, to describe it in files
        return exrRank;
    default:
        return otherRank;
    }
}

} // namespace

// Compares the manager's list with the states and appends what is not in the order yet. Plug-ins
// that end has taken out come back this way too, with their other done bits kept.
void PluginHooks::findNewPlugins() {
    std::vector<Plugin*> found;
    for (Plugin* plugin : allPlugins(manager)) {
        State& state = states[plugin->instanceID];
        // An id may now belong to another plug-in. Its state starts afresh, or the new plug-in
        // would seem to have had the hooks of the old one.
        if (state.plugin != plugin) {
            if (state.plugin) std::erase(order, plugin->instanceID); // the id of a deleted plug-in
            state = {plugin};
        }
        if (!std::exchange(state.isInOrder, true)) found.push_back(plugin);
    }
    if (found.empty()) return;

    // Settings go first, and the units first among them. Both partitions are stable, so the
    // manager's order remains within each part; the sort by reference then keeps this order where
    // the references leave a choice.
    auto others = std::ranges::stable_partition(found, [](Plugin* plugin) { return isSettings(*plugin); });
    std::stable_partition(found.begin(), others.begin(),
                          [](Plugin* plugin) { return plugin->getPluginID() == settingsUnitsInfo; });
    for (Plugin* plugin : orderByReference(found)) order.push_back(plugin->instanceID);
}

// The plug-ins that have not been through this phase, in their order. Of several views the chosen one, or the
// first, is set up last, so that its settings win.
std::vector<InstanceID> PluginHooks::getPending(Phase phase) {
    findNewPlugins();
    const bool isSetUp = phase == setupSequence || phase == setupFrame;
    std::map<SetupRank, std::vector<InstanceID>> ranked;
    // Skips ids that have the bit of this phase, and ids whose plug-in is gone. Outside the two
    // set-up phases all get the same rank, which leaves the order as it is.
    for (InstanceID id : order)
        if (Plugin* plugin = states[id].done & 1 << phase ? nullptr : manager.getPlugin(id))
            ranked[isSetUp ? getSetupRank(*plugin) : otherRank].push_back(id);

    std::vector<InstanceID>& views = ranked[viewRank];
    const Plugin* chosen = renderer.getState()->cameraPlugin;
    // The views listed here were all found in the manager a moment ago, so a null choice matches
    // none of them.
    auto view = std::ranges::find(views, chosen, [&](InstanceID id) { return manager.getPlugin(id); });
    if (view == views.end()) view = std::ranges::min_element(views); // none was chosen, or it is gone
    // Moves one view to the end and keeps the others in order: of 3, 5, 7 with 5 chosen, it makes
    // 3, 7, 5.
    if (view != views.end()) std::rotate(view, view + 1, views.end());

    std::vector<InstanceID> pending;
    for (const auto& [rank, ids] : ranked) pending.insert(pending.end(), ids.begin(), ids.end());
    return pending;
}

bool PluginHooks::run(Phase phase) {
    ProgressCallback* progress = renderer.getSequenceData()->progress;
    leaveIfCancelled(progress);
    bool good = true;
    // Set before the walk, since the inner loop passes over phases that are not reached, and this
    // one must count.
    reached |= 1 << phase;
    if (phase == setupSequence || phase == frameBegin) repairs.apply(*renderer.getSequenceData());
    // Asks again after each pass, because hooks may have made plug-ins. It comes to an end once no
    // new ones appear, as each hook's bit is set even when the hook fails.
    for (auto pending = getPending(phase); !pending.empty(); pending = getPending(phase))
        for (InstanceID id : pending) {
            State& state = states[id];
            // Catches up on earlier phases first. A plug-in made during frameBegin finds all five
            // bits reached, and so gets setupSequence, registerChannel, renderBegin, setupFrame
            // and frameBegin in turn.
            for (int p = 0; p <= phase; p++) {
                if (!(reached & 1 << p) || state.done & 1 << p) continue;
                // Looked up for each phase, since the hook just called may have deleted the
                // plug-in or put another under its id.
                Plugin* plugin = manager.getPlugin(id);
                if (!plugin || plugin != state.plugin) break;
                leaveIfCancelled(progress);
                state.done |= 1 << p;
                // A failure is remembered, but the other plug-ins still get their hooks.
                good &= call(*plugin, Phase(p));
            }
        }
    return good;
}

// Calls the action for a plug-in's hooks, for its secondary hooks, and for the plug-ins that it lists.
template<class Action> bool PluginHooks::forHooks(Plugin& plugin, const Action& action) {
    // One guard spans the whole group, so a failure is reported under the name of the plug-in that
    // owns the list, not of the listed one.
    return guarded(
        renderer.getSequenceData()->progress, plugin.getName() ? plugin.getName() : "plug-in", [&] {
            if (auto* list = queryInterface<PluginListInterface>(&plugin))
                for (int i = 0; i < list->getNumPlugins(); i++)
                    if (auto* listed = queryInterface<KeloPluginInterface>(list->getListedPlugin(i)))
                        action(*listed);
            if (auto* secondary = queryInterface<SecondaryPluginInterface>(&plugin)) action(*secondary);
            if (auto* hooks = queryInterface<KeloPluginInterface>(&plugin)) action(*hooks);
        });
}

// The two begin phases go through forHooks and so reach listed and secondary plug-ins too; set-up
// and channels concern the plug-in itself. One that lacks the interface passes without a call and
// counts as good.
bool PluginHooks::call(Plugin& plugin, Phase phase) {
    KeloSequenceData* sequence = renderer.getSequenceData();
    KeloFrameData* frame = renderer.getFrameData();
    if (phase == renderBegin) return forHooks(plugin, [&](auto& hooks) { hooks.renderBegin(&renderer); });
    if (phase == frameBegin) return forHooks(plugin, [&](auto& hooks) { hooks.frameBegin(&renderer); });
    return guarded(sequence->progress, plugin.getName() ? plugin.getName() : "plug-in", [&] {
        if (phase == registerChannel) {
            if (auto* channel = queryInterface<RenderChannelInterface>(&plugin))
                channel->registerChannel(sequence);
            return;
        }
        auto setUp = [&](auto* settings) {
            if (settings)
                phase == setupSequence ? settings->setupSequence(sequence) : settings->setupFrame(frame);
        };
        // A plug-in that offers both interfaces is set up through both, with the view's part last.
        setUp(queryInterface<RenderSettingsInterface>(&plugin));
        setUp(queryInterface<RenderViewExtension>(&plugin));
    });
}

template<class Action> void PluginHooks::runEnd(Phase begun, const Action& action) {
    // Walks over a copy, because a hook may lead to changes of the order, which would invalidate
    // the iterators.
    for (InstanceID id : std::vector(order)) {
        Plugin* plugin = manager.getPlugin(id);
        const State& state = states[id];
        if (plugin && plugin == state.plugin && state.done & 1 << begun) forHooks(*plugin, action);
    }
}

// The bits of setupFrame and frameBegin are cleared in the states and in reached. Without the
// second, a plug-in made between two frames would get frame hooks when the next run is of an
// earlier phase.
void PluginHooks::frameEnd() {
    runEnd(frameBegin, [&](auto& hooks) { hooks.frameEnd(&renderer); });
    constexpr int ofFrame = 1 << setupFrame | 1 << frameBegin;
    reached &= ~ofFrame;
    forgetDeleted();
    for (auto& [id, state] : states) state.done &= ~ofFrame;
}

void PluginHooks::forgetDeleted() {
    auto isGone = [&](InstanceID id) { return !manager.getPlugin(id); };
    std::erase_if(order, isGone);
    std::erase_if(states, [&](const auto& entry) { return isGone(entry.first); });
}

// Calls no hook, but getPending puts new plug-ins into the order on the way. Deleted ones are
// dropped first.
std::vector<Plugin*> PluginHooks::findUnbegun() {
    forgetDeleted();
    std::vector<Plugin*> unbegun;
    for (InstanceID id : getPending(renderBegin)) unbegun.push_back(manager.getPlugin(id));
    return unbegun;
}

// Takes the ended plug-ins out of the order. The next run puts them back, by what they refer to then.
void PluginHooks::end(const Plugins& ofFrame, const Plugins& ofRender, bool withChannels) {
    // Must come first: it resets the state of an id that has passed to another plug-in, which
    // would otherwise be ended without having begun.
    findNewPlugins();
    auto takeBack = [&](const Plugins& plugins, Phase phase, int alsoUndone, const auto& action) {
        for (InstanceID id : order) {
            Plugin* plugin = manager.getPlugin(id);
            if (!plugins.contains(plugin)) continue;
            State& state = states[id];
            // Plug-ins that never began are not told of an end, yet they still leave the order and
            // are sorted in anew.
            if (state.done & 1 << phase) forHooks(*plugin, action);
            state.done &= ~(1 << phase | alsoUndone);
            state.isInOrder = false;
        }
    };
    takeBack(ofFrame, frameBegin, 0, [&](auto& hooks) { hooks.frameEnd(&renderer); });
    // The frame ends before the render, for a plug-in that is in both sets. The shift of a bool
    // gives the bit of registerChannel or 0, so channels are registered again only on request.
    takeBack(ofRender, renderBegin, withChannels << registerChannel,
             [&](auto& hooks) { hooks.renderEnd(&renderer); });
    // Erased after both walks, since they iterate over this very list.
    std::erase_if(order, [&](InstanceID id) { return !states[id].isInOrder; });
}

// Clears two bits and leaves the begin bits alone, so settings are read again without a second
// renderBegin or frameBegin.
void PluginHooks::repeatSetUp() {
    for (auto& [id, state] : states) state.done &= ~(1 << setupSequence | 1 << setupFrame);
}

void PluginHooks::renderEnd() {
    // Goes first, while the states still tell who has begun and the repairs are in place.
    runEnd(renderBegin, [&](auto& hooks) { hooks.renderEnd(&renderer); });
    repairs.undo();
    states.clear();
    order.clear();
    reached = 0;
}

} // namespace KUtils
