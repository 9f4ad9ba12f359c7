/*
 * Turns requests for work into encoded bundles and returned blocks into merged samples or pick
 * answers. getRenderData checks the frame and lets makeBundle choose the content; receiveResult
 * takes the blocks back. tick, called from time to time, shows the image, commits edits and
 * reports limits. editMutex makes choosing a bundle and restarting after an edit exclude each
 * other, and also guards the change of servers in makeBundle and requesterLost.
 */
#include "engines/rt/work/renderer_data.h"

#include <kelo/scene.h>
#include <kelo/sequence.h>

namespace KUtils {

void RTRendererData::setRenderer(KeloRenderer* renderer) {
    auto* access = queryInterface<CommandQueueInterface>(renderer);
    queue = access ? access->getCommandQueue() : nullptr;
    frameIndex = renderer->getFrameData()->currentFrame;
    done = false;
}

void RTRendererData::forgetServers() {
    servers.clear();
    serversAreLost = false;
}

std::vector<std::byte> RTRendererData::copyChanges(int knownChanges) const {
    if (!queue) return std::vector<std::byte>(Bundle::emptyChangeList);
    int last = knownChanges;
    // The call without a buffer yields the size, the second one fills it. The queue must not
    // change in between; makeBundle holds editMutex, under which tick commits.
    std::vector<std::byte> list(size_t(queue->copySceneChangesToBuffer(nullptr, knownChanges, &last)));
    queue->copySceneChangesToBuffer(list.data(), knownChanges, &last);
    return list;
}

std::optional<Bundle> RTRendererData::makeBundle(uint32_t requester, int knownChanges) {
    std::lock_guard lock(editMutex);
    if (requester != localThreads) {
        servers.insert(requester);
        serversAreLost = false;
    }
    Bundle bundle = image.makeEmptyBundle();
    bundle.changes = copyChanges(knownChanges);
    const bool paused = controls.paused, isLocal = requester == localThreads;
    // Edits travel alone, without samples, so a requester is up to date before it gets work. While
    // paused they are held back too.
    if (bundle.hasChanges()) return paused ? std::nullopt : std::optional(std::move(bundle));
    // Picks are answered on this machine, which alone has the host's tables.
    if (isLocal && (bundle.pick = picks.send())) return bundle;
    if (paused) return {};
    std::optional<Bundle> work;
    // Only local threads take over work that has been out too long, and they do so even when they
    // are otherwise spared.
    if (std::optional<Loans::Loan> overdue = isLocal ? image.takeOverdueWork() : std::nullopt) {
        forgetServer(overdue->server); // until it asks again
        work = std::move(overdue->bundle);
    }
    // In a distributed render the local threads take no new samples until serversAreLost is set; a
    // server that asks for work clears it again.
    const bool isSpared = isLocal && controls.distributed && !serversAreLost;
    if (!work && !isSpared) work = image.fillWork(requester);
    // Work taken over was made for another requester, so it gets the change list just made for
    // this one.
    if (work) work->changes = std::move(bundle.changes);
    return work;
}

int RTRendererData::getRenderData(const DRRequest* request, int knownChanges, int, int wantedFrame,
                                  void** out, int* size) {
    if (!started || wantedFrame > frameIndex) return noBundleNow;
    if (wantedFrame < frameIndex || isOver()) return noMoreBundles;
    const std::optional<Bundle> bundle = makeBundle(request ? request->words[0] : localThreads, knownChanges);
    if (!bundle) return noBundleNow;
    const std::vector<std::byte> bytes = bundle->encode();
    // The size goes out as an int, hence the upper bound.
    if (bytes.size() > INT32_MAX || !(*out = std::malloc(bytes.size()))) throw std::bad_alloc();
    std::memcpy(*out, bytes.data(), bytes.size());
    *size = int(bytes.size());
    return bundleGiven;
}

int RTRendererData::receiveResult(int requester, int samples, int, int frameId, const void* block, int size) {
    constexpr int notStarted = 4;
    if (!started) return notStarted;
    std::optional<ResultBlock> result =
        ResultBlock::decode({static_cast<const std::byte*>(block), size_t(std::max(size, 0))}, samples);
    // A block that cannot be decoded is dropped, and the caller still gets 0.
    if (result && !result->pick)
        image.mergeResult(uint32_t(requester), uint32_t(frameId), std::move(*result));
    else if (result && uint32_t(requester) == localThreads)
        picks.answer(*result->pick);
    return 0;
}

void RTRendererData::requesterLost(const DRRequest* request) {
    std::lock_guard lock(editMutex);
    image.serverLost(request->words[0]);
    forgetServer(request->words[0]);
}

void RTRendererData::forgetServer(uint32_t server) {
    servers.erase(server);
    // True as soon as the last known server is gone, which sets the local threads to work.
    serversAreLost = servers.empty();
}

// Edits wait until the image before them has shown its first picture: an object that is dragged would else
// never be seen.
void RTRendererData::tick() {
    if (!image.publish() || isOver()) return;
    // Taken before the edits are looked at: if they restart the image, a limit reached by the old
    // one goes unreported.
    const std::optional<LimitReason> reason = image.takeReachedLimit();
    {
        std::lock_guard lock(editMutex);
        const bool edited = queue && queue->flushCommit() > 0;
        if (edited || controls.restartWanted) {
            done = false;
            return image.restart();
        }
    }
    if (reason) {
        // Called after editMutex is released, so the host's code does not hold up requests for
        // work.
        if (RTEngineCallback* callback = controls.callback) callback->onLimit(*reason);
        done = true;
    }
}

} // namespace KUtils
