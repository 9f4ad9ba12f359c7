// Applies edits to a scene while it is rendered: finds the plug-ins that an edit concerns, and ends and
// begins only these anew.

#include "core/network/remote_work.h"
#include "core/render/cameras.h"
#include "core/render/guard.h"
#include "core/render/render_session.h"
#include "core/renderer_state.h"
#include "core/scene/plugin_list.h"
#include "core/scene/plugin_roles.h"
#include "core/shading/diffuse_guide.h"

#include <kelo/light.h>
#include <kelo/live_scene.h>
#include <kelo/parameter_keeper.h>
#include <kelo/scene.h>

#include <cstring>

namespace KUtils {

namespace {

template<class Interface> bool answers(Plugin* plugin) { return queryInterface<Interface>(plugin); }

bool isEnvironment(Plugin* plugin) {
    return !std::strcmp(plugin->getPluginTypeName(), "SettingsEnvironment");
}

// Whether an edit of this plug-in must begin the whole scene anew: any other plug-in may have read the
// settings and render channels when it began.
bool concernsAll(Plugin* plugin) {
    // Cameras and the environment are left out, because makePlan() has narrower rules for them.
    return answers<RenderChannelInterface>(plugin) ||
           (isSettings(*plugin) && !isCamera(*plugin) && !isEnvironment(plugin));
}

// Call it only for a plug-in that answers GeomGenInterface, as the result of the query is used
// without a test.
bool keepsGeometry(Plugin* plugin) { return queryInterface<GeomGenInterface>(plugin)->keepsGeometry(); }

// The id is kept beside the holder because the holder may be gone once plug-ins have ended. Ask
// the manager for the id before using the pointer.
struct Reference {
    Plugin* holder;
    InstanceID holderID;
    KeloPluginParameter* parameter;
    Plugin* target;
};

std::vector<Reference> findReferences(PluginManager& manager) {
    const ReferenceGraph graph(allPlugins(manager));
    std::vector<Reference> references;
    for (size_t from = 0; from < graph.plugins.size(); from++)
        for (const ReferenceGraph::Link& link : graph.links[from])
            references.push_back({graph.plugins[from], graph.plugins[from]->instanceID, link.parameter,
                                  graph.plugins[link.target]});
    return references;
}

// Keeps the scene's offset from before the edit: plug-ins that are not begun anew have placed themselves by
// it.
void keepSceneOffset(KeloFrameData& frame, const TracePoint& offset) {
    // Moves the camera from the new offset to the old one. With a camera at 150, a new offset of
    // 130 and an old one of 100, its position of 20 becomes 20 + 130 - 100 = 50. The inverse has
    // to be made again after this.
    frame.camToWorld.offs += frame.getSceneOffset() - offset;
    frame.worldToCam = inverse(frame.camToWorld);
    frame.camStart = frame.camEnd = frame.camToWorld;
    std::copy_n(&offset.x, 3, frame.sceneOffset);
}

// Frees the parameters that edits have replaced. Where scripts edit, the host's ParameterKeeperInterface does
// it and keeps the scene's own: a script may hold one of them, and they are no more than its files had.
void dropReplacedParams(KeloRenderer& renderer, KeloScene& scene, const std::vector<Plugin*>& plugins) {
    auto* keeper = queryInterface<ParameterKeeperInterface>(&renderer);
    if (keeper && !renderer.getSequenceData()->isServer) return keeper->dropReplacedParams(plugins);
    for (Plugin* plugin : plugins) scene.dropReplacedParams(*plugin);
}

} // namespace

// What one round of edits requires. makePlan() fills it, end() and begin() follow it, and begin()
// may still raise the geometry.
struct LiveScene::Plan {
    static Plan forEverything(const std::vector<Plugin*>& all) {
        Plan plan;
        plan.anew = plan.touched = {all.begin(), all.end()};
        plan.everything = plan.settings = plan.lights = true;
        plan.geometry = allGeometry;
        return plan;
    }
    // Only ever raises the geometry, so one plug-in that needs all of it outweighs any number of
    // infinite ones. With devices, an infinite plug-in that is also a light needs all of it, too.
    void recompile(Plugin* plugin, bool devices) {
        const bool alone =
            answers<InfiniteGeomGenInterface>(plugin) && !(devices && answers<LightInterface>(plugin));
        geometry = std::max(geometry, alone ? infiniteGeometry : allGeometry);
    }

    Plugins anew;    // begin anew from renderBegin on
    Plugins touched; // begin anew from frameBegin on; all of anew are among them
    // Touched geometry falls into two groups: reshaped is compiled anew, while sameShape keeps
    // what is compiled, as long as it still says so after its frameBegin.
    Plugins reshaped, sameShape;
    Geometry geometry = noGeometry;
    bool everything = false, settings = false, lights = false, devices = false;
};

LiveScene::LiveScene(KeloRenderer& renderer, const std::vector<Plugin*>& kept)
    : renderer(renderer), manager(*renderer.getPluginManager()), kept(kept.begin(), kept.end()) {
    this->kept.erase(nullptr);
    rememberReferences();
}

// Maps each plug-in to those that refer to it. The map is made after a begin, so during the next
// edit it still tells who depended on what before. It holds ids because plug-ins may be deleted in
// between.
void LiveScene::rememberReferences() {
    referrers.clear();
    for (const Reference& reference : findReferences(manager))
        referrers.emplace(reference.target->instanceID, reference.holderID);
}

std::vector<Plugin*> LiveScene::getPlugins() const {
    std::vector<Plugin*> plugins = allPlugins(manager);
    std::erase_if(plugins, [&](Plugin* plugin) { return kept.contains(plugin); });
    return plugins;
}

// Ids whose plug-in no longer exists are skipped, so the same ids can be looked up again after
// plug-ins have ended or been deleted.
LiveScene::Plugins LiveScene::find(const std::set<InstanceID>& ids) const {
    Plugins found;
    for (InstanceID id : ids)
        if (Plugin* plugin = manager.getPlugin(id); plugin && !kept.contains(plugin)) found.insert(plugin);
    return found;
}

// Follows references backwards: if a node uses a material and this uses a texture, an edit of the
// texture gives all three. A plug-in is opened only when it is first inserted, so circles of
// references come to an end.
LiveScene::Plugins LiveScene::withDependents(Plugins plugins) const {
    for (std::vector open(plugins.begin(), plugins.end()); !open.empty();) {
        const auto [first, last] = referrers.equal_range(open.back()->instanceID);
        open.pop_back();
        for (auto entry = first; entry != last; ++entry)
            if (Plugin* holder = manager.getPlugin(entry->second); holder && plugins.insert(holder).second)
                open.push_back(holder);
    }
    return plugins;
}

// --- what is to be done

LiveScene::Plan LiveScene::makePlan(const Edits& edits, const Plugins& deleted,
                                    const Plugins& changed) const {
    using std::ranges::any_of;
    Plan plan;
    plan.devices = edits.devices;
    plan.anew = changed;
    // Deleted plug-ins belong to the plan as well, since they have to be ended before they are
    // deleted.
    plan.anew.insert(deleted.begin(), deleted.end());
    plan.touched = plan.anew;
    // Geometry that is only repainted repeats its frameBegin, whereas other plug-ins begin anew
    // from renderBegin.
    for (Plugin* plugin : find(edits.repainted))
        (answers<GeomGenInterface>(plugin) ? plan.touched : plan.anew).insert(plugin);
    plan.touched.insert(plan.anew.begin(), plan.anew.end());
    plan.touched = withDependents(std::move(plan.touched));

    const std::vector<Plugin*> all = getPlugins();
    // A sky that is edited writes its settings again; those of a deleted one have to be cleared.
    if (isEnded || any_of(plan.anew, concernsAll) || any_of(deleted, isEnvironment))
        return Plan::forEverything(all);

    Plugins sources;
    std::ranges::copy_if(plan.touched, std::inserter(sources, sources.end()),
                         answers<StaticGeomSourceInterface>);
    // Whatever depends on a touched source of static geometry has to be compiled again, even if it
    // says itself that it keeps its geometry.
    const Plugins ofSources = withDependents(std::move(sources));
    for (Plugin* plugin : plan.touched) {
        if (!answers<GeomGenInterface>(plugin)) continue;
        const bool stays =
            !plan.anew.contains(plugin) && !ofSources.contains(plugin) && keepsGeometry(plugin);
        (stays ? plan.sameShape : plan.reshaped).insert(plugin);
        if (!stays) plan.recompile(plugin, plan.devices);
    }
    if (edits.geometry) plan.geometry = allGeometry;
    if (any_of(plan.touched, isEnvironment) &&
        queryInterface<SequenceDataEnvironmentGeometry>(renderer.getSequenceData()))
        plan.geometry = allGeometry; // objects of the environment join it when they are compiled
    plan.lights =
        any_of(plan.touched, answers<LightInterface>) || any_of(plan.touched, answers<LightLinkerInterface>);

    // find() leaves out the kept plug-ins, so an edit of one of them is not in touched and has to
    // be looked for by its id.
    plan.settings = any_of(plan.touched, [](Plugin* plugin) { return isSettings(*plugin); }) ||
                    any_of(kept, [&](Plugin* plugin) { return edits.changed.contains(plugin->instanceID); });
    for (Plugin* plugin : all) {
        // With new settings begin() puts back the given parameters. Cameras and touched settings
        // therefore go through renderBegin again, even those that were only to repeat frameBegin.
        const bool again =
            plan.settings && (isCamera(*plugin) || (isSettings(*plugin) && plan.touched.contains(plugin)));
        if (!again) continue;
        plan.anew.insert(plugin);
        plan.touched.insert(plugin);
    }
    return plan;
}

LiveScene::Outcome LiveScene::apply(KeloScene& scene, const Edits& edits,
                                    const std::function<void(Plugin&)>& beforeDeletion) {
    KeloRendererState& state = *renderer.getState();
    if (state.remoteWork) state.remoteWork->beginEdits();
    PluginHooks& hooks = state.session->hooks;
    hooks.undoRepairs();
    const Plugins deleted = find(edits.deleted);
    Plugins changed = find(edits.changed);
    // Plug-ins that the hooks have not begun count as changed, even if no edit names them.
    for (Plugin* plugin : hooks.findUnbegun())
        if (!kept.contains(plugin)) changed.insert(plugin);
    std::vector<Reference> dangling;
    // Has to be collected while the deleted plug-ins still exist. Holders that are deleted
    // themselves need no care, and the others count as changed because they lose a reference.
    if (!deleted.empty()) dangling = findReferences(manager);
    std::erase_if(dangling, [&](const Reference& one) {
        return !deleted.contains(one.target) || deleted.contains(one.holder);
    });
    for (const Reference& reference : dangling) changed.insert(reference.holder);

    Plan plan = makePlan(edits, deleted, changed);
    // Ids, because a plug-in that ends deletes the plug-ins that it has made itself.
    std::set<InstanceID> touched;
    for (Plugin* plugin : plan.touched) touched.insert(plugin->instanceID);
    end(plan);

    // Ending may have removed the holder, so its id is asked for before the pointer is used.
    for (const Reference& reference : dangling)
        if (manager.getPlugin(reference.holderID))
            scene.dropReference(*reference.holder, reference.parameter->getName(), reference.target);
    for (Plugin* plugin : find(edits.deleted)) {
        // The state must not keep a pointer to a camera that is about to be deleted.
        if (plugin == state.cameraPlugin) state.cameraPlugin = nullptr;
        beforeDeletion(*plugin);
        scene.deletePlugin(plugin);
    }
    const Plugins left = find(touched);
    // The plan holds plain pointers. Those of plug-ins that have vanished must go before begin()
    // follows them. The touched list may stay as it is, because begin() does not read it.
    for (Plugins* some : {&plan.anew, &plan.reshaped, &plan.sameShape})
        std::erase_if(*some, [&](Plugin* plugin) { return !left.contains(plugin); });
    // Repainted plug-ins may be missing from anew, but their parameters have been replaced, too.
    Plugins edited = find(edits.repainted);
    edited.insert(plan.anew.begin(), plan.anew.end());
    dropReplacedParams(renderer, scene, {edited.begin(), edited.end()});

    try {
        begin(plan);
    } catch (const Cancelled&) { // nothing is rendered any more
        return {};
    }
    rememberReferences();
    Outcome outcome{plan.geometry, plan.lights, {}};
    for (InstanceID id : touched)
        if (Plugin* plugin = manager.getPlugin(id)) outcome.begun.push_back(plugin);
    return outcome;
}

// --- ending and beginning

void LiveScene::endAll() {
    // A second call does nothing. The flag also makes the next plan cover everything.
    if (isEnded) return;
    renderer.getState()->session->hooks.undoRepairs();
    end(Plan::forEverything(getPlugins()));
    renderer.getState()->cameraPlugin = nullptr;
    isEnded = true;
}

void LiveScene::end(const Plan& plan) {
    if (isEnded) return;
    KeloSequenceData& sequence = *renderer.getSequenceData();
    // frameEnd comes before renderEnd, the reverse of the order in begin().
    auto endManager = [&](auto* one) {
        if (!one) return;
        one->frameEnd(&renderer);
        one->renderEnd(&renderer);
    };
    if (plan.lights) endManager(sequence.lightManager);
    // The pointer is cleared with the same step, so a new camera has to be in place before begin()
    // uses it.
    if (plan.settings) endManager(std::exchange(sequence.keloCamera, nullptr));
    if (plan.settings && sequence.colorMapper) sequence.colorMapper->frameEnd(&renderer);
    if (plan.geometry != noGeometry) renderer.clearGeometry(plan.geometry == infiniteGeometry);
    RenderSession& session = *renderer.getState()->session;
    if (plan.everything) forgetSetUp(session, sequence);
    // The plug-ins end last, after the managers and the geometry made from them.
    session.hooks.end(plan.touched, plan.anew, plan.everything);
}

void LiveScene::begin(Plan& plan) {
    KeloRendererState& state = *renderer.getState();
    RenderSession& session = *state.session;
    KeloSequenceData& sequence = *renderer.getSequenceData();
    KeloFrameData& frame = *renderer.getFrameData();
    // Set before anything begins, so that after a cancelled begin the next end() still ends what
    // had been begun.
    isEnded = false;

    // The results of the hooks are not needed: a plug-in that fails has reported it, and the next edit may
    // mend it.
    if (plan.settings) {
        session.hooks.repeatSetUp();
        // Replaces only the KeloParams part of the sequence. Its other members, such as the
        // managers, stay.
        static_cast<KeloParams&>(sequence) = session.givenParams;
        setUpSequence(renderer);
    }
    session.hooks.run(PluginHooks::registerChannel);
    session.hooks.run(PluginHooks::renderBegin);
    if (plan.lights) sequence.lightManager->renderBegin(&renderer);
    if (plan.settings) {
        sequence.keloCamera->renderBegin(&renderer);
        // Must be read before setUpFrame(), which may choose another offset.
        const TracePoint offset = frame.getSceneOffset();
        setUpFrame(renderer, true);
        if (!plan.everything) keepSceneOffset(frame, offset);
        if (plan.everything && sequence.regionDone) sequence.regionDone->beginFrame(&frame);
        if (sequence.colorMapper) sequence.colorMapper->frameBegin(&renderer);
    }
    session.hooks.run(PluginHooks::frameBegin);
    if (plan.settings) completeFrameData(sequence, frame);

    // What a node's geometry is (a mesh, a plane, a light) is known after its frameBegin.
    const Geometry cleared = plan.geometry;
    // Repeats the choice of makePlan() with what is known now. If end() cleared only the infinite
    // geometry and a plug-in turns out to be a mesh, the geometry rises to allGeometry, and the
    // rest is cleared before compiling.
    for (Plugin* plugin : plan.reshaped) plan.recompile(plugin, plan.devices);
    if (!std::ranges::all_of(plan.sameShape, keepsGeometry)) plan.geometry = allGeometry;
    if (plan.geometry != cleared) renderer.clearGeometry();
    if (plan.geometry != noGeometry) renderer.compileGeometry(plan.geometry == infiniteGeometry);

    if (plan.lights) sequence.lightManager->frameBegin(&renderer);
    if (state.lightLinker && (plan.lights || plan.geometry != noGeometry))
        state.lightLinker->update(&renderer);
    // Comes after the last use of this flag here, so it starts no light manager. It tells the
    // caller of apply() that, with devices, newly compiled geometry concerns the lights, too.
    plan.lights |= plan.devices && plan.geometry != noGeometry;
    if (plan.settings) sequence.keloCamera->frameBegin(&renderer);
    // Smaller edits leave the layout of the image alone.
    if (plan.everything) layOutImage(renderer);
    findCameraVolumes(renderer);
    learnDiffuseGuide(renderer);
}

} // namespace KUtils
