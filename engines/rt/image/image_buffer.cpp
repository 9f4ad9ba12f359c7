#include "engines/rt/image/image_buffer.h"

#include <kelo/ray.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

constexpr int passesBetweenMasks = 4;

// The spacing of the pixels that have samples after this pass; 0 where they make no even grid.
int getSpacingAfter(int pass) {
    const int sampled = std::min(pass + 1, coarsePasses); // pixels in each block of 8 x 8
    for (int spacing = 1; spacing <= blockSide; spacing *= 2)
        if (sampled * spacing * spacing == coarsePasses) return spacing;
    return 0;
}

// How many pictures the passes before this one make.
int countPicturesBefore(int pass) {
    int pictures = std::max(pass - coarsePasses, 0);
    for (int earlier = 0; earlier < std::min(pass, coarsePasses); earlier++)
        if (getSpacingAfter(earlier)) pictures++;
    return pictures;
}

Region intersection(const Region& a, const Region& b) {
    const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::min(a.x + a.width, b.x + b.width) - x, std::min(a.y + a.height, b.y + b.height) - y};
}

// Sub-pixel mapping keeps a rare bright path from outweighing all others of its pixel. What is mapped
// is a pass's mean: single paths scatter more than the bucket renderer's samples, and would come out darker.
void mapSubpixels(std::span<PixelSample> samples, const KeloSequenceData& sequence) {
    if (!sequence.colorMapper || !sequence.colorMapping.subpixel_mapping) return;
    for (PixelSample& sample : samples) mapPixel(*sequence.colorMapper, sample.color, sample.backdrop);
}

uint8_t toDepthByte(int depth) { return uint8_t(std::clamp(depth, 0, 255)); }

} // namespace

// --- begin and end

void RTImageBuffer::begin(KeloRenderer& core, bool separateWindow) {
    const KeloFrameData& frame = *core.getFrameData();
    const Region region{frame.r_left, frame.r_top, frame.r_width, frame.r_height};
    const Region whole{0, 0, frame.bmp_width, frame.bmp_height};
    const bool isFirst = !std::exchange(renderer, &core);
    if (isFirst) ready.create("KeloRTReadyEvent", false, true);
    display.begin(core, separateWindow);
    {
        std::lock_guard lock(mutex);
        // After setRenderRegion the frame holds the host's region, which is no news from the scene.
        const bool isOwn = schedule && region == schedule->region;
        if (isFirst || whole != bitmap || (region != frameRegion && !isOwn))
            wantedRegion = frameRegion = region;
        bitmap = whole;
        threads = uint64_t(std::max(core.getNumThreads(), 1));
        view.position = Vector(frame.camToWorld.offs);
        view.target = view.position - frame.camToWorld.m.f[2] * frame.focal_dist;
        view.up = frame.camToWorld.m.f[1];
    }
    restart();
}

void RTImageBuffer::restart() {
    controls.restartWanted = false;
    std::unique_lock lock(mutex);
    Region region = intersection(wantedRegion, bitmap);
    if (!region.isValid()) region = intersection(frameRegion, bitmap);
    if (!region.isValid())
        throw std::length_error("The progressive engine cannot render a region of this size");
    if (!schedule || schedule->region != region) schedule = std::make_shared<Schedule>(region);
    frameId++;
    samplesBeforeRestart = progress.counter;
    progress = {};
    ring.reset(*schedule);
    loans.clear();
    lock.unlock();

    KeloFrameData& frame = *renderer->getFrameData();
    if (region != Region{frame.r_left, frame.r_top, frame.r_width, frame.r_height})
        std::tie(frame.r_left, frame.r_top, frame.r_width, frame.r_height) =
            std::tuple(region.x, region.y, region.width, region.height);
    sums.reset(region, renderer->getSequenceData()->progress);
    spacing = 0;
    bestPathsPerSecond = 0;
}

void RTImageBuffer::finish() {
    renderer = nullptr;
    display.end();
    ready.close();
    sums = {};
}

void RTImageBuffer::setRenderRegion(const Region& region) {
    if (!region.isValid()) return;
    std::lock_guard lock(mutex);
    wantedRegion = region;
    controls.restartWanted = true;
}

std::shared_ptr<const Schedule> RTImageBuffer::getSchedule(const Region& region) {
    std::lock_guard lock(mutex);
    if (schedule && schedule->region == region) return schedule;
    if (!otherSchedule || otherSchedule->region != region) otherSchedule = std::make_shared<Schedule>(region);
    return otherSchedule;
}

// --- work

Bundle RTImageBuffer::makeEmptyBundle() {
    std::lock_guard lock(mutex);
    return makeBundle();
}

Bundle RTImageBuffer::makeBundle() const {
    Bundle bundle;
    RTBundleHeader& header = bundle.header;
    for (int i = 0; i < 3; i++) {
        header.viewPosition[i] = view.position[i];
        header.viewTarget[i] = view.target[i];
        header.viewUp[i] = view.up[i];
    }
    header.regionX = uint16_t(schedule->region.x);
    header.regionY = uint16_t(schedule->region.y);
    header.regionWidth = uint16_t(schedule->region.width);
    header.regionHeight = uint16_t(schedule->region.height);
    header.firstSample = progress.counter;
    header.samplesBeforeRestart = samplesBeforeRestart;
    header.giDepth = toDepthByte(controls.giDepth);
    header.traceDepth = toDepthByte(controls.traceDepth);
    header.samplesPerPixel = getBundleSamplesPerPixel();
    header.coherentTracing = uint32_t(controls.coherentTracing);
    header.frameId = frameId;
    header.stereoMode = uint32_t(controls.stereoMode);
    header.stereoEyeDistance = controls.stereoEyeDistance;
    header.stereoFocus = uint32_t(controls.stereoFocus);
    if (controls.progressiveSampling)
        header.flags = RTBundleHeader::progressiveSampling;
    else if (!isFirstPictureUrgent())
        header.flags = RTBundleHeader::raysSplit;
    return bundle;
}

// Where rays split (RTBundleHeader::raysSplit), a picture is clean sooner, but the first whole picture comes
// later: a time limit may end the render before it has all pixels.
bool RTImageBuffer::isFirstPictureUrgent() const {
    return controls.timeLimit < INFINITY && schedule->passOf(progress.counter) < coarsePasses;
}

// The first picture has few samples a pixel, so that it comes soon; each further one has twice as many. It
// goes by the pass, not by what has been shown: while one thread lags with an early bundle, the others are
// many passes ahead.
uint32_t RTImageBuffer::getBundleSamplesPerPixel() const {
    const int wanted = controls.getSamplesPerPixel();
    const int doublings = std::min(countPicturesBefore(schedule->passOf(progress.counter)), 30);
    return uint32_t(controls.progressiveSampling ? std::min(1 << doublings, wanted) : wanted);
}

bool RTImageBuffer::isOutOfTime() const {
    const std::chrono::duration<double, std::ratio<60>> minutes = Clock::now() - progress.start;
    return progress.published > 0 && minutes.count() >= controls.timeLimit;
}

// How many positions a bundle gets. For a thread of this machine that is at most its share of what is left of
// the pass, so that all threads end the pass together and its picture comes sooner. Render servers get whole
// bundles, as each costs them a way through the network.
uint64_t RTImageBuffer::countWantedPositions(uint32_t server, uint32_t samplesPerPixel) const {
    const uint64_t whole = std::min(uint64_t(std::max(controls.bundleSize.load(), 1)) * packetSize,
                                    Bundle::mostSamples / samplesPerPixel);
    if (server != localThreads) return whole;
    const uint64_t left = schedule->passEnd(progress.counter) - progress.counter;
    return std::min(whole, std::max<uint64_t>(left / threads, packetSize));
}

std::optional<Bundle> RTImageBuffer::fillWork(uint32_t server) {
    std::lock_guard lock(mutex);
    if (isOutOfTime()) return {};
    std::optional<Bundle> bundle = loans.takeUnfinished();
    if (!bundle) {
        int64_t endPass = std::min(ring.getEnd(), Bundle::lastPass);
        if (const int64_t limit = controls.sampleLimit; limit > 0)
            endPass = std::min(endPass, coarsePasses + (limit - 1) / controls.getSamplesPerPixel());
        const uint64_t end = schedule->passStart(int(endPass));
        if (progress.counter >= end) return {};

        RTBundleHeader& header = bundle.emplace(makeBundle()).header;
        const auto wanted = uint32_t(countWantedPositions(server, header.samplesPerPixel));
        if (!progress.mask) {
            header.positions =
                std::min<uint64_t>(wanted, schedule->passEnd(progress.counter) - progress.counter);
            header.sampledPositions = uint32_t(header.positions);
        } else if (!takeMarkedPositions(*bundle, wanted, end)) {
            return {};
        }
        progress.counter += header.skipped + header.positions;
    }
    if (server != localThreads) loans.lend(server, *bundle);
    return bundle;
}

// A long bundle is not overdue: it may take half of the image's time.
std::optional<Loans::Loan> RTImageBuffer::takeOverdueWork() {
    std::lock_guard lock(mutex);
    return loans.takeOverdue(std::max(serverTimeout, (Clock::now() - progress.start) / 2));
}

bool RTImageBuffer::takeMarkedPositions(Bundle& bundle, uint32_t wanted, uint64_t end) {
    const PixelMask& mask = *progress.mask;
    if (!mask.hasMarks()) {
        skipUpTo(schedule->passEnd(progress.counter - 1)); // so that the last pass is completed
        progress.maskEmpty = true;
        return false;
    }
    const uint64_t start = progress.counter - schedule->passStart(coarsePasses);
    const uint32_t distance = mask.distanceToMark(start);
    if (progress.counter + distance >= end) {
        skipUpTo(end);
        return false;
    }
    const uint64_t reach =
        std::min(Bundle::mostPasses * schedule->pixelOrder.size(), end - progress.counter - distance);
    PixelMask::WorkList list = mask.makeWorkList(start + distance, wanted, uint32_t(reach));
    bundle.workList = std::move(list.bytes);
    bundle.header.skipped = distance;
    bundle.header.positions = list.positions;
    bundle.header.sampledPositions = list.marked;
    return true;
}

void RTImageBuffer::skipUpTo(uint64_t position) {
    schedule->forPasses(progress.counter, position - progress.counter,
                        [&](int pass, uint64_t count) { ring.addSamples(getSlotByte(pass), {}, count); });
    progress.counter = position;
}

void RTImageBuffer::mergeResult(uint32_t server, uint32_t resultFrame, ResultBlock result) {
    std::lock_guard lock(mutex);
    if (resultFrame != frameId) return;
    auto add = [&](const ResultBlock& block) {
        ring.addSamples(block.header.slotByte, block.samples, block.header.skipped);
        progress.samplesForRate += block.samples.size();
    };
    if (server == localThreads) return add(result);
    for (const ResultBlock& block : loans.takeBack(server, std::move(result))) add(block);
}

void RTImageBuffer::serverLost(uint32_t server) {
    std::lock_guard lock(mutex);
    loans.callIn(server);
}

// --- the picture

std::optional<SubSamplesBufferRing::Pass> RTImageBuffer::takeCompletePass() {
    std::lock_guard lock(mutex);
    return ring.takeCompletePass();
}

bool RTImageBuffer::publish() {
    if (!sums.getRegion().isValid()) return false; // the render is being cancelled
    bool refined = false;
    bool wantsMask = progress.mask && maskThreshold != controls.noiseThreshold;
    // However fast the passes come, the picture is shown in between.
    for (int taken = 0; taken < slotCount; taken++) {
        std::optional<SubSamplesBufferRing::Pass> pass = takeCompletePass();
        if (!pass) break;
        mapSubpixels(pass->samples, *renderer->getSequenceData());
        sums.add(pass->samples);
        if (!getSpacingAfter(pass->number)) continue;
        spacing = getSpacingAfter(pass->number);
        refined = true;
        wantsMask |= pass->number >= coarsePasses && pass->number % passesBetweenMasks == 0;
        countPass(pass->number);
    }
    if (wantsMask) rebuildMask();

    const bool showsMask = controls.showNoiseMask && progress.mask;
    if (refined || showsMask != maskShown || (showsMask && wantsMask)) {
        maskShown = showsMask;
        if (spacing) display.show(sums, spacing, showsMask ? progress.mask.get() : nullptr, *schedule);
    }
    if (refined) {
        ready.set();
        if (RTEngineCallback* callback = controls.callback) callback->onPublish();
    }
    return spacing != 0;
}

void RTImageBuffer::countPass(int pass) {
    std::lock_guard lock(mutex);
    progress.published++;
    if (pass >= coarsePasses - 1) progress.completedPasses++;
    const Clock::time_point now = Clock::now();
    const std::chrono::duration<double> seconds = now - progress.rateStart;
    constexpr double shortestMeasurement = 0.5;
    if (seconds.count() >= shortestMeasurement) {
        samplesPerSecond = double(std::exchange(progress.samplesForRate, 0)) / seconds.count();
        progress.rateStart = now;
    }
    bestPathsPerSecond = std::max(bestPathsPerSecond, samplesPerSecond * controls.getSamplesPerPixel());
}

// Noise counts as it shows after the colour mapping.
void RTImageBuffer::rebuildMask() {
    Color multiplier = Color::white();
    if (KeloColorMapper* mapper = getPixelMapper(*renderer->getSequenceData()))
        mapper->getMultiplier(multiplier);
    const float most = multiplier.maxComponentValue();
    maskThreshold = controls.noiseThreshold;
    auto mask =
        std::make_shared<const PixelMask>(sums, *schedule, most > 0 ? maskThreshold / most : maskThreshold);

    std::lock_guard lock(mutex);
    if (mask->hasMarks()) progress.maskEmpty = false;
    progress.mask = std::move(mask);
}

// --- limits

std::optional<LimitReason> RTImageBuffer::takeReachedLimit() {
    std::lock_guard lock(mutex);
    const int limit = controls.sampleLimit;
    std::optional<LimitReason> reason;
    if (progress.maskEmpty &&
        ring.getOldest() == schedule->passOf(progress.counter)) // and nothing is on its way
        reason = noiseLimitReached;
    else if (isOutOfTime())
        reason = timeLimitReached;
    else if (limit > 0 && int64_t(progress.completedPasses) * controls.getSamplesPerPixel() >= limit)
        reason = sampleLimitReached;
    const bool isNew = reason && !progress.limitReported;
    progress.limitReported = reason.has_value();
    return isNew ? reason : std::nullopt;
}

RTStatistics RTImageBuffer::getStatistics() {
    std::lock_guard lock(mutex);
    if (!schedule) return {};
    const auto samples = uint32_t(controls.getSamplesPerPixel());
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - progress.start);
    return {samplesPerSecond * samples, uint32_t(elapsed.count()), progress.completedPasses * samples};
}

double RTImageBuffer::getCleanShare() {
    std::lock_guard lock(mutex);
    return progress.mask ? 1 - double(progress.mask->getMarks().size()) / double(schedule->pixelOrder.size())
                         : 0;
}

} // namespace KUtils
