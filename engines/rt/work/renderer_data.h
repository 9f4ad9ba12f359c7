#pragma once

// The engine's source of work. Render threads ask it through the core, those of this machine as those of
// render servers: they get the edits that they have not seen, else a pick to answer, else samples to take.

#include "engines/rt/image/image_buffer.h"
#include "engines/rt/work/picks.h"

#include <set>

namespace KUtils {

class RTRendererData final : public DRTask {
public:
    explicit RTRendererData(Controls& controls) : image(controls), controls(controls) {}

    void setRenderer(KeloRenderer*) override; // for the frame that it has begun
    void forgetServers();                     // of an earlier render
    void loseServers() { serversAreLost = true; }
    void start() override { started = true; }
    void stop() override { started = false; }
    void stopAgain() override { stop(); }
    int getRenderData(const DRRequest*, int dataIndex, int, int frameIndex, void** bundle,
                      int* size) override;
    int receiveResult(int requester, int samples, int, int frameId, const void* block, int size) override;
    void requesterLost(const DRRequest*) override;

    // Shows what is complete, reports limits, and begins anew after edits. One thread at a time.
    void tick();
    bool wantsResults(uint32_t frameId) const { return frameId == image.getFrameId() && !isOver(); }

    RTImageBuffer image;
    Picks picks;
    CommandQueue* queue = nullptr;  // null: the host makes no edits
    std::atomic<int> dataIndex = 0; // how many of the queue's records this machine has applied

private:
    bool isOver() const { return done && controls.stopWhenDone; }
    std::optional<Bundle> makeBundle(uint32_t requester, int knownChanges);
    void forgetServer(uint32_t);
    std::vector<std::byte> copyChanges(int knownChanges) const;

    Controls& controls;
    std::atomic<bool> started = false;
    std::atomic<bool> done = false; // a limit has been reported
    std::atomic<int> frameIndex = 0;
    std::mutex editMutex;        // keeps samples of the old scene out of the image that edits restart
    std::set<uint32_t> servers;  // that have asked for work
    bool serversAreLost = false; // then this machine renders after all
};

} // namespace KUtils
