#pragma once

// The image while it is being refined: says which samples to take next, collects them, shows every pass that
// is complete, and knows when it is good enough.
//
// Any thread fills in work and merges results. One at a time begins, restarts and publishes; only that one
// touches the sums, so nobody waits while it draws.

#include "engines/rt/image/display.h"
#include "engines/rt/image/sample_ring.h"
#include "engines/rt/work/loans.h"

#include <chrono>
#include <memory>
#include <mutex>

namespace KUtils {

constexpr uint32_t localThreads = 0; // stands for this machine where a render server's number is wanted

class RTImageBuffer {
public:
    explicit RTImageBuffer(Controls& controls) : controls(controls) {}

    // For the frame as it is now; again after every edit. Both restart the image.
    void begin(KeloRenderer&, bool separateWindow);
    void restart();
    void finish();
    void setRenderRegion(const Region&); // from the next restart on

    // False while nothing has been shown since the restart.
    bool publish();
    // Tells of a limit once an image, and again if the image went on after all.
    std::optional<LimitReason> takeReachedLimit();

    Bundle makeEmptyBundle();
    std::optional<Bundle> fillWork(uint32_t server); // empty: there is no work for now
    std::optional<Loans::Loan> takeOverdueWork();    // of a server that answers, but whose render hangs
    void mergeResult(uint32_t server, uint32_t frameId, ResultBlock);
    void serverLost(uint32_t server);

    uint32_t getFrameId() const { return frameId; }
    std::shared_ptr<const Schedule> getSchedule(const Region&);
    RTStatistics getStatistics();
    double getCleanShare(); // of its pixels
    double getBestPathsPerSecond() const { return bestPathsPerSecond; }

private:
    using Clock = std::chrono::steady_clock;

    struct View {
        Vector position{0, -500, 30}, target, up{0, 1, 0};
    };
    // All that a restart sets back.
    struct Progress {
        Clock::time_point start = Clock::now(), rateStart = start;
        uint64_t counter = 0;         // positions handed out
        uint64_t samplesForRate = 0;  // since rateStart
        int published = 0;            // levels of refinement
        uint32_t completedPasses = 0; // the coarse ones count as one
        std::shared_ptr<const PixelMask> mask;
        bool maskEmpty = false, limitReported = false;
    };

    Bundle makeBundle() const;
    bool isFirstPictureUrgent() const;
    uint32_t getBundleSamplesPerPixel() const;
    uint64_t countWantedPositions(uint32_t server, uint32_t samplesPerPixel) const;
    bool takeMarkedPositions(Bundle&, uint32_t wanted, uint64_t end);
    void skipUpTo(uint64_t position);
    bool isOutOfTime() const;

    std::optional<SubSamplesBufferRing::Pass> takeCompletePass();
    void countPass(int pass);
    void rebuildMask();

    Controls& controls;
    const Clock::duration serverTimeout = getServerTimeout();
    std::atomic<uint32_t> frameId = 0;

    std::mutex mutex; // of the members up to the empty line
    std::shared_ptr<const Schedule> schedule;
    std::shared_ptr<const Schedule> otherSchedule; // of the bundles of another machine
    Region wantedRegion;
    View view;
    Progress progress;
    uint64_t samplesBeforeRestart = 0;
    uint64_t threads = 1; // of this machine
    double samplesPerSecond = 0;
    SubSamplesBufferRing ring;
    Loans loans;

    // Only the thread that publishes uses these.
    KeloRenderer* renderer = nullptr;
    Region frameRegion, bitmap; // as the scene gave them
    AccumulationImage sums;
    Display display;
    IPCEvent ready;
    int spacing = 0;         // of the pixels that have samples; 0: none has
    float maskThreshold = 0; // as the host gave it
    bool maskShown = false;
    double bestPathsPerSecond = 0;
};

} // namespace KUtils
