// Hands the buckets of a frame to the render threads.

#include "core/network/remote_work.h"
#include "core/render/guard.h"
#include "core/render/image_sampler.h"
#include "core/render/render_session.h"
#include "core/renderer_state.h"

namespace KUtils {

namespace {

// The right and bottom edges are exclusive: an r_left of 10 and an r_width of 100 give x from 10
// up to, but not including, 110. The loops over buckets and pixels rely on this.
Bucket getArea(const KeloFrameData& frame) {
    return {frame.r_left, frame.r_top, frame.r_left + frame.r_width, frame.r_top + frame.r_height};
}

// Asks the region generator of the sequence first, and falls back to a plain grid where there is
// none or its init() fails. In both cases add() cuts a bucket to the frame and drops it if nothing
// is left, so no sampler gets a bucket without pixels.
std::vector<Bucket> makeBuckets(const KeloSequenceData& sequence, const KeloFrameData& frame) {
    std::vector<Bucket> buckets;
    const Bucket all = getArea(frame);
    auto add = [&](const Bucket& b) {
        Bucket part{std::max(b.x0, all.x0), std::max(b.y0, all.y0), std::min(b.x1, all.x1),
                    std::min(b.y1, all.y1)};
        if (part.x0 < part.x1 && part.y0 < part.y1) buckets.push_back(part);
    };
    const auto& order = sequence.regionsGenerator;
    RegsGen* generator = sequence.regsGen;
    if (generator) generator->splitThreshold = sequence.numThreads;
    if (generator && generator->init(all.x0, all.y0, frame.r_width, frame.r_height, order.xc, order.yc,
                                     order.xymeans) == 0) {
        generator->generate();
        generator->reset(order.reverse);
        while (const RegsGen::Region* r = generator->getNextRegion(0)) add({r->x0, r->y0, r->x1, r->y1});
        return buckets;
    }
    // The last column and row are cut by add(): a frame 100 pixels wide has columns of 48, 48 and
    // 4 pixels.
    constexpr int side = 48;
    for (int y = all.y0; y < all.y1; y += side)
        for (int x = all.x0; x < all.x1; x += side) add({x, y, x + side, y + side});
    return buckets;
}

// Renders buckets, with an ImageSampler for each thread. Its run() renders the whole list. Where other
// machines render too, SharedBucketJob calls render() for single buckets.
class BucketJob : public MultiThreadedFor {
public:
    // Keeps references to channels and buckets, so both must outlive the job. The light noise
    // covers the whole frame and is shared by the samplers of all threads.
    BucketJob(KeloRenderer& renderer, const Table<RegionChannelCallback*>& channels,
              const std::vector<Bucket>& buckets)
        : renderer(renderer),
          sequence(*renderer.getSequenceData()),
          channels(channels),
          buckets(buckets),
          lightNoise(getArea(*renderer.getFrameData())),
          samplers(size_t(sequence.numThreads)) {}

    const char* getThreadName() override { return "kelo render"; }

    void iteration(int index, int* abort, int thread, int) override {
        bool good = !isAborted(sequence.progress) &&
                    guarded(sequence.progress, [&] { render(buckets[size_t(index)], thread); });
        // Asks for an abort a second time because render() returns null for one without failing.
        // The flag is written atomically, as several threads may raise it at once.
        if (!good || isAborted(sequence.progress))
            std::atomic_ref(*abort).store(1, std::memory_order_relaxed);
    }

    // Null: the render was aborted, or another machine was quicker.
    KLRegionData* render(const Bucket& b, int thread) {
        // Needs no lock, provided that each running thread has its own number below numThreads.
        std::unique_ptr<ImageSampler>& sampler = samplers[size_t(thread)];
        if (!sampler) sampler = std::make_unique<ImageSampler>(renderer, thread, channels, lightNoise);
        if (RegionDoneCallback* receiver = sequence.regionDone) receiver->regionBegin(b.x0, b.y0, b.x1, b.y1);
        // The claim comes after the last sample, so a render that is cut short leaves the bucket
        // unclaimed. If the claim is refused, the pixels are dropped and nothing is delivered.
        if (!sampler->render(b) || !b.claim()) return nullptr;
        deliver(sampler->getRegion());
        // The region belongs to the sampler, and the next bucket of this thread overwrites it. The
        // caller must be done with it by then.
        return &sampler->getRegion();
    }

    // Also runs for buckets that other machines send. The pixels are copied into the image before
    // the receiver is told.
    void deliver(KLRegionData& bucket) {
        int b[8];
        bucket.getRegion(b);
        sequence.imageRegion->copyFrom(bucket);
        if (RegionDoneCallback* receiver = sequence.regionDone) {
            receiver->updateRegion(&bucket, 0);
            receiver->regionDone(b[0], b[1], b[2], b[3]);
        }
    }

private:
    KeloRenderer& renderer;
    const KeloSequenceData& sequence;
    const Table<RegionChannelCallback*>& channels;
    const std::vector<Bucket>& buckets;
    LightNoise lightNoise;
    std::vector<std::unique_ptr<ImageSampler>> samplers; // one for each thread, which makes its own
};

// Renders together with other machines: each thread takes a bucket that no machine has begun yet.
class SharedBucketJob : public MultiThreaded {
public:
    SharedBucketJob(BucketJob& job, RemoteWork& remote, ProgressCallback* progress)
        : job(job), remote(remote), progress(progress) {}

    const char* getThreadName() override { return "kelo render"; }

    int run(int*, int*, int thread, int) override {
        for (Bucket b; remote.take(b);) {
            KLRegionData* region = nullptr;
            guarded(progress, [&] { region = job.render(b, thread); });
            remote.finish(b, region);
            // A null region with a claimed bucket means that another machine was quicker, so the
            // thread goes on. If the bucket is unclaimed, the render was aborted or has failed,
            // and the thread ends.
            if (region)
                countBucket();
            else if (!b.isClaimed())
                return 1;
        }
        return 0;
    }
    void countBucket() {
        const int now = ++finished;
        if (progress) progress->SetProgress(now);
    }

private:
    BucketJob& job;
    RemoteWork& remote;
    ProgressCallback* progress;
    std::atomic<int> finished = 0;
};

} // namespace

void renderBuckets(KeloRenderer& renderer, const Table<RegionChannelCallback*>& channels) {
    const KeloSequenceData& sequence = *renderer.getSequenceData();
    const std::vector<Bucket> buckets = makeBuckets(sequence, *renderer.getFrameData());
    if (ProgressCallback* progress = sequence.progress) {
        progress->SetTotal(int(buckets.size()));
        progress->SetProgress(0);
    }
    BucketJob job(renderer, channels, buckets);
    if (std::shared_ptr<RemoteWork> remote = renderer.getState()->remoteWork) {
        SharedBucketJob shared(job, *remote, sequence.progress);
        remote->beginBuckets(channels, buckets, [&](KLRegionData& bucket) {
            job.deliver(bucket);
            shared.countBucket();
        });
        // Ends the buckets on an exception, too. It is declared after job and shared and so is
        // destroyed before them, while the callback that refers to both can still run.
        struct End {
            RemoteWork& remote;
            ~End() { remote.endBuckets(); }
        } end{*remote};
        // Without a thread manager the calling thread does all the work, as thread 0 of 1.
        if (sequence.threadManager)
            sequence.threadManager->run(sequence.numThreads, &shared, sequence.progress, 0);
        else
            shared.run(&shared.abort, &shared.done, 0, 1);
    } else {
        job.run(sequence.threadManager, int(buckets.size()), sequence.numThreads, sequence.progress, 1);
    }
    if (sequence.progress && !isAborted(sequence.progress))
        sequence.progress->SetProgress(int(buckets.size()));
}

} // namespace KUtils
