#pragma once

// What all threads of a progressive render do: fetch a bundle, render it, send the results. One that is given
// edits instead has the others drop their bundles, and applies the edits alone.

#include "engines/rt/trace/bundle_renderer.h"
#include "sdk/threads/thread_manager.h"

#include <chrono>
#include <shared_mutex>

namespace KUtils {

class RTRenderer;

class RTRenderThread final : public MultiThreaded {
public:
    // The threads from processorThreads on drive the GPU engine.
    RTRenderThread(RTRenderer& renderer, int processorThreads);

    int run(int* abort, int* progress, int thread, int threadCount) override;
    const char* getThreadName() override { return "rtEngineThread"; }

    bool hasFailed() const { return failed; }
    bool hasLostDevice() const { return lostDevice; }

private:
    class Worker;
    using Clock = std::chrono::steady_clock;

    void fail(const char* reason);

    RTRenderer& renderer;
    KeloRenderer& core;
    const int processorThreads, frameIndex;

    std::mutex changeLock;        // held while a bundle is fetched, and while its edits are applied
    std::shared_mutex sceneInUse; // lock it only while changeLock is held
    std::atomic<bool> updating = false;
    std::atomic<bool> ended = false, failed = false, lostDevice = false;
};

} // namespace KUtils
