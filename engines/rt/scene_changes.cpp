/*
 * Brings lists of edits into the scene while it is being rendered. apply reads the records one by
 * one; most are only gathered in edits, while those that rebuild the scene end all plug-ins and
 * act at once. commit then hands the gathered edits to the live scene, which starts plug-ins
 * again, and passes the outcome to the GPU. On the host's machine most edits were made before they
 * arrive here, so they are only noted; a render server has to carry them out itself.
 */
#include "engines/rt/scene_changes.h"

#include "sdk/text/format.h"

#include <kelo/sequence.h>

#include <strings.h>

namespace KUtils {

SceneChanges::SceneChanges(KeloRenderer& core, std::vector<Plugin*> plugins, ExportingServer& server,
                           RTOpenCLInterface* gpu)
    : core(core),
      isRemote(core.getSequenceData()->isServer),
      own(std::move(plugins)),
      server(server),
      gpu(gpu),
      live(core, own) {
    // The GPU loader may have had no instance to give, and isOwn reads through each pointer in the
    // list.
    std::erase(own, nullptr);
    // Without access to the scene it stays null: apply then throws, and beginAnew does nothing.
    if (auto* access = queryInterface<KeloRendererSceneAccess>(&core)) scene = access->getScene();
}

bool SceneChanges::isOwn(InstanceID id) const { return std::ranges::count(own, id, &Plugin::instanceID) > 0; }

bool SceneChanges::apply(Bytes bytes) {
    ChangeList list(bytes.data(), bytes.size());
    auto* access = queryInterface<CommandQueueInterface>(&core);
    if (!scene || !access) throw std::runtime_error("There is no scene for the edits");
    // Held until the edits are committed, so that the command queue makes no edits of its own
    // meanwhile.
    const std::lock_guard lock(access->getCommandQueue()->editMutex);
    dataIndex = list.dataIndex;
    std::printf("New data index is %i         \r", dataIndex);
    bool hasEnd = false;
    for (ChangeRecord record; list.next(record);) {
        hasEnd |= record.kind == ChangeRecord::endOfSet;
        take(record);
    }
    // The loop stops both at the end and at a record it cannot read; this tells the two apart.
    // Records before the bad one have been taken by then, but nothing is committed.
    if (!list.isAtEnd()) throw std::runtime_error("A list of edits cannot be read");
    // Without an end mark the edits wait in the member for the next list. If plug-ins have been
    // ended, though, the commit cannot wait, or they would stay ended while the render goes on.
    if (!hasEnd && !constructionStart) return false;
    commit();
    return true;
}

void SceneChanges::beginAnew() {
    auto* access = queryInterface<CommandQueueInterface>(&core);
    if (!scene || !access) return;
    const std::lock_guard lock(access->getCommandQueue()->editMutex);
    LiveScene::Edits all;
    all.devices = gpu != nullptr;
    // Marking every live plug-in as changed makes each of them start again with the present kind
    // of engine. Nothing is deleted, so there is nothing to forget.
    for (Plugin* plugin : live.getPlugins()) all.changed.insert(plugin->instanceID);
    live.apply(*scene, all, [](Plugin&) {});
}

// On the host's machine the edits have been made already, but for deletions.
void SceneChanges::take(const ChangeRecord& record) {
    if (record.isLocal && !isRemote) return void(std::puts("SKIPPING CHANGE BECAUSE IT IS LOCAL"));
    const InstanceID id = record.instance;
    switch (record.kind) {
    case ChangeRecord::deletePlugin:
        // The engine's own plug-ins must outlive the edits, as they are running this render.
        if (!isOwn(id)) edits.deleted.insert(id);
        break;
    case ChangeRecord::touchPlugin:
        edits.changed.insert(id);
        break;
    case ChangeRecord::createPlugin:
        create(record);
        break;
    case ChangeRecord::changeParam:
        setParameter(record);
        break;
    case ChangeRecord::recompileGeometry:
        edits.geometry = true;
        break;
    case ChangeRecord::reload:
        reconstruct([&] { clearScene(); });
        break;
    case ChangeRecord::construct:
        reconstruct([] {});
        break;
    case ChangeRecord::changeInstanceID:
        if (const auto words = record.getWords(); words && !isOwn(id))
            reconstruct([&] { scene->changeInstanceID(words->first, words->second, id); });
        break;
    case ChangeRecord::chooseView:
        record.setCamera(core);
        // An edit of any view sets up the camera anew.
        if (Plugin* view = scene->getRenderView()) edits.changed.insert(view->instanceID);
        break;
    case ChangeRecord::readFile:
        if (isRemote) throw std::runtime_error("A render server reads no scene file that a client names");
        reconstruct([&] {
            ProgressCallback* progress = core.getSequenceData()->progress;
            const ErrorCode error = scene->readFile(record.name, progress);
            if (error.error() && progress) progress->ErrorCodeMsg(error);
        });
        break;
    default:
        break;
    }
}

// A record of the workstation's own engine is skipped: a render server has its own.
void SceneChanges::create(const ChangeRecord& record) {
    // Compares the type of plug-in, not the instance, whose number differs between machines.
    if (std::ranges::count(own, record.type, &Plugin::getPluginID) > 0) return;
    edits.changed.insert(record.instance);
    // The host has the plug-in already. A server makes it only if the instance does not exist
    // there yet, so a repeated record does no harm.
    if (!isRemote || scene->touchPlugin(record.instance)) return;
    if (scene->newPlugin(record.type, record.name, record.instance)) return;
    // Without the plug-in this server would render another scene.
    char text[256];
    safeSprintf(text, sizeof text, "Failed to create plugin %i (%s)", int(record.instance), record.name);
    std::puts(text);
    throw std::runtime_error(text);
}

void SceneChanges::setParameter(const ChangeRecord& record) {
    // A server keeps the settings of its own engine. A change of the parameter named material, in
    // upper or lower case, counts as repainting, and any other as a full change.
    if (isRemote && !isOwn(record.instance)) record.setParameter(*scene);
    (strcasecmp(record.name, "material") == 0 ? edits.repainted : edits.changed).insert(record.instance);
}

// Ends every plug-in before the action. They are begun again when the set of edits ends.
void SceneChanges::reconstruct(const std::function<void()>& action) {
    // Several such records in one list keep the first start, so the time told at the end covers
    // them all.
    if (!constructionStart) constructionStart = std::chrono::steady_clock::now();
    live.endAll();
    action();
}

void SceneChanges::clearScene() {
    // Edits gathered so far name plug-ins that are about to go: a touch of instance 7 before the
    // reload is dropped, one after it counts.
    edits = {};
    for (Plugin* plugin : live.getPlugins()) {
        // Before the deletion, while the pointer that the GPU and the server know it by is still
        // valid.
        forget(*plugin);
        scene->deletePlugin(plugin);
    }
}

void SceneChanges::forget(Plugin& plugin) {
    if (gpu) gpu->materialPluginRemoved(&plugin);
    server.forgetMaterial(&plugin);
}

void SceneChanges::commit() {
    edits.devices = gpu != nullptr;
    // The exchange empties edits first, so the next list starts with none even if this call
    // throws.
    const LiveScene::Outcome outcome =
        live.apply(*scene, std::exchange(edits, {}), [&](Plugin& gone) { forget(gone); });
    ProgressCallback* progress = core.getSequenceData()->progress;
    // Cleared here, or every later list would commit as if plug-ins had been ended.
    if (const auto start = std::exchange(constructionStart, {}); start && progress) {
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - *start;
        progress->InfoMsg("Scene constructed in %.1f seconds\n", time.count());
    }
    const bool compiled = outcome.geometry != LiveScene::noGeometry;
    if (compiled)
        std::puts(outcome.geometry == LiveScene::allGeometry ? "Recompiling geometry"
                                                             : "Recompiling infinite geometry");
    if (outcome.lights) std::puts("Rebuilding direct light manager");

    if (!gpu) return;
    for (Plugin* plugin : outcome.begun) gpu->materialPluginChanged(plugin);
    // The geometry goes up only if it was compiled, but the nodes are updated after every commit
    // and told which case it is.
    if (compiled) gpu->uploadGeometryTree(&server);
    gpu->updateNodes(compiled);
    if (outcome.lights) gpu->uploadLights(&core);
    gpu->uploadBitmaps(0);
}

} // namespace KUtils
