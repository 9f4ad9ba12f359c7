/*
 * Runs the loop of each thread in a render job. A thread asks the core for a bundle while it holds
 * changeLock, then lets go of the lock and renders while it shares sceneInUse with the others. If
 * the bundle brings edits, the thread keeps changeLock, raises updating so that the others break
 * off, and waits until it has the scene alone. Thread 0 also ticks the renderer, between bundles
 * and during them. An abort, a lost device or an exception sets ended, which stops all threads.
 */
#include "engines/rt/render_thread.h"

#include "engines/rt/renderer.h"
#include "sdk/progress/abort.h"
#include "sdk/system/crash_dump.h"
#include "sdk/text/format.h"

#include <kelo/sequence.h>

#include <thread>

namespace KUtils {

using namespace std::chrono_literals;

// Serves both as the pause of a thread that found no work and as the spacing of ticks while thread
// 0 renders a bundle.
constexpr auto tickInterval = 5ms;

class RTRenderThread::Worker {
public:
    // The lambda holds this, so a Worker must stay where it was built; run keeps it on the stack
    // of its thread.
    Worker(RTRenderThread& job, int thread, int* abort)
        : job(job),
          renderer(job.renderer),
          data(renderer.data),
          thread(thread),
          abort(abort),
          bundles(job.core, renderer.server, thread, [this] { return isInterrupted(); }) {
        // GPU workers count from 0 after the processor's threads: with 7 of those, thread 7 drives
        // worker 0 and thread 8 worker 1.
        if (thread >= job.processorThreads) bundles.attachGPU(*renderer.gpu, thread - job.processorThreads);
    }

    void loop() {
        while (!isEnded()) {
            const int status = takeTurn();
            // Running out of work ends this thread alone, while an unexpected status below ends
            // the job for all.
            if (status == noMoreBundles) return;
            if (status == noBundleNow) {
                std::this_thread::sleep_for(tickInterval);
            } else if (status != bundleGiven) {
                debugPrintf(
                    "[RTRenderThread::threadProc] Thread %i exiting loop; getRenderData() returned %i\n",
                    thread, status);
                job.ended = true;
            } else if (isEnded()) {
                debugPrintf("[RTRenderThread::threadProc] Thread %i aborted, exiting render loop\n", thread);
            }
        }
        debugPrintf("[RTRenderThread::threadProc] Thread %i exiting loop because of abort\n", thread);
    }

private:
    int takeTurn() {
        // Both locks are gone at the end of this block, and must be. If thread 0 still shared the
        // scene while it waited for changeLock, a thread with edits, which holds changeLock until
        // it has the scene alone, would wait for ever.
        if (thread == 0) {
            std::unique_lock turn(job.changeLock);
            const std::shared_lock use(job.sceneInUse);
            turn.unlock();
            tick();
        }
        std::unique_lock turn(job.changeLock);
        std::optional<Bundle> bundle;
        // Once the job has ended nothing is fetched; bundleGiven then leads the loop to its own
        // check for the end.
        const int status = isEnded() ? bundleGiven : fetch(bundle);
        if (bundle && bundle->hasChanges()) {
            // changeLock stays held throughout, so nobody can fetch work for a half-edited scene.
            applyChanges(*bundle);
        } else if (bundle) {
            // Taken before changeLock is let go, so that no edits can slip in between the fetch
            // and the render.
            const std::shared_lock use(job.sceneInUse);
            turn.unlock();
            callSurvivingCrashes([&] { bundle->pick ? answerPick(*bundle) : render(*bundle); });
        }
        return status;
    }

    int fetch(std::optional<Bundle>& bundle) {
        const DRRequest local{};
        void* block = nullptr;
        int size = 0;
        const int status = job.core.getRenderData(&local, renderer.task, data.dataIndex, 0, job.frameIndex,
                                                  &block, &size, 0);
        // Owns the block before the first return, so that it is freed on every way out, also when
        // decoding throws.
        const std::unique_ptr<void, decltype(&std::free)> owner(block, std::free);
        if (status != bundleGiven || !block) return status;
        bundle = Bundle::decode({static_cast<const std::byte*>(block), size_t(std::max(size, 0))});
        if (!bundle) throw std::runtime_error("A bundle of work cannot be read");
        return status;
    }

    void applyChanges(const Bundle& bundle) {
        // Raised before the wait for the lock: the others see it in isInterrupted and drop their
        // bundles instead of finishing them.
        job.updating = true;
        const std::lock_guard alone(job.sceneInUse);
        try {
            renderer.applySceneChanges(bundle.changes);
        } catch (...) {
            job.ended = true; // so that no other thread renders what is left of the scene
            throw;
        }
        hearAbort(); // a file that the new scene lacks: its samples would be wrong
        job.updating = false;
    }

    void render(const Bundle& bundle) {
        // Set before rendering starts, because isInterrupted asks by this number whether the
        // results are still wanted.
        frameId = bundle.header.frameId;
        // The shared pointer keeps this schedule alive until the results are collected, even if
        // the image moves on to another.
        const std::shared_ptr<const Schedule> schedule = data.image.getSchedule(bundle.getRegion());
        const BundleRenderer::Outcome outcome = bundles.render(bundle, *schedule);
        // Ends the job for all threads. lostDevice then makes runThreads return false, and the
        // processor renders the image anew.
        if (outcome == BundleRenderer::deviceLost) job.ended = job.lostDevice = true;
        if (outcome != BundleRenderer::rendered) return;
        for (const ResultBlock& block : collectResults(bundle, *schedule, bundles.getSamples())) send(block);
    }

    void answerPick(const Bundle& bundle) {
        ResultBlock block;
        block.pick = bundles.pick(*bundle.pick, data.picks);
        send(block);
    }

    void send(const ResultBlock& block) {
        const std::vector<std::byte> bytes = block.encode();
        job.core.sendResult(nullptr, renderer.task, int(block.samples.size()), 0, int(frameId), bytes.data(),
                            int(bytes.size()));
    }

    // The thread manager looks for an abort too, but seldom.
    void hearAbort() {
        ProgressCallback* progress = job.core.getSequenceData()->progress;
        if (progress && progress->GetAbort()) job.ended = true;
    }

    void tick() {
        hearAbort();
        if (!job.ended) renderer.tick();
        // Counted from the end of the tick, so a slow one is not followed at once by the next.
        nextTick = Clock::now() + tickInterval;
    }

    bool isEnded() const { return job.ended || isAborted(abort); }

    // While a bundle is being rendered.
    bool isInterrupted() {
        if (thread == 0 && Clock::now() >= nextTick) tick();
        // A render server keeps no image to ask, so there only an end or an edit breaks off a
        // bundle.
        return isEnded() || job.updating || (!renderer.isRemote() && !data.wantsResults(frameId));
    }

    RTRenderThread& job;
    RTRenderer& renderer;
    RTRendererData& data;
    const int thread;
    int* const abort;
    BundleRenderer bundles;
    uint32_t frameId = 0;
    Clock::time_point nextTick;
};

RTRenderThread::RTRenderThread(RTRenderer& renderer, int processorThreads)
    : renderer(renderer),
      core(*renderer.core),
      processorThreads(processorThreads),
      frameIndex(core.getFrameData()->currentFrame) {}

int RTRenderThread::run(int* abortFlag, int*, int thread, int) {
    const platform::FaultTranslator before = installCrashDumpTranslator();
    try {
        std::unique_lock turn(changeLock); // a thread that started earlier may already apply edits
        Worker worker(*this, thread, abortFlag);
        turn.unlock();
        worker.loop();
    } catch (const std::exception& error) {
        fail(error.what());
    } catch (const char* reason) {
        fail(reason);
    } catch (...) {
        fail("Unknown error");
    }
    platform::setFaultTranslator(before);
    // Nonzero once the job was ended by an abort, a failure or a lost device; zero if the bundles
    // merely ran out.
    return ended;
}

void RTRenderThread::fail(const char* reason) {
    ended = true;
    // Of several threads that fail, only the first reports.
    if (failed.exchange(true)) return;
    std::puts("Unhandled exception occured, will exit render loop");
    if (ProgressCallback* progress = core.getSequenceData()->progress) {
        progress->ErrorMsg("[RTEngine] %s\n", reason);
        progress->SetAbort(abortFailed);
    }
}

} // namespace KUtils
