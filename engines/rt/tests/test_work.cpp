/*
 * Checks how the image is cut into work and put together again. A Schedule orders the pixels into
 * passes, a Bundle carries a run of them to a renderer, and ResultBlocks bring the samples back
 * pass by pass for SubSamplesBufferRing to release when whole. Loans remembers which bundle is
 * with whom, so that work a server loses or keeps can be given out again. The last two tests drive
 * this through RTImageBuffer and RTRendererData with a real renderer; the others need none.
 */
#include "engines/rt/image/image_buffer.h"
#include "engines/rt/tests/engine_render.h"
#include "engines/rt/work/renderer_data.h"
#include "engines/rt/work/work_list.h"
#include "platform/environment.h"

#include <gmock/gmock.h>

#include <random>
#include <set>

using namespace KUtils;
using testing::ElementsAre;

namespace {

Bundle makeBundle(const Region& region, uint64_t first, uint32_t positions) {
    Bundle bundle;
    RTBundleHeader& header = bundle.header;
    header.regionWidth = uint16_t(region.width);
    header.regionHeight = uint16_t(region.height);
    header.samplesPerPixel = 2;
    header.firstSample = first;
    header.positions = header.sampledPositions = positions;
    return bundle;
}

// Two pixels of 16 x 16 are noisy, and the list goes through nine passes.
const Schedule small({0, 0, 16, 16});
// Position 256 is where pass 64 starts, as the coarse passes take 4 blocks of 8 x 8 pixels. The
// first mark lies 10 further on, hence skipped = 10 and a list from 266. It covers 2048 positions
// and ends at 2314, ten into pass 72.
Bundle makeSparseBundle() {
    const PixelMask mask({10, 20}, 256);
    PixelMask::WorkList list = mask.makeWorkList(256 + mask.distanceToMark(256), 8192, 2048);
    Bundle bundle = makeBundle(small.region, 512, list.positions);
    bundle.header.skipped = 10;
    bundle.header.sampledPositions = list.marked;
    bundle.workList = std::move(list.bytes);
    return bundle;
}

// Alpha alternates between 0 and 1 with the sample index, so a pixel whose two samples were both
// counted has a mean of 0.5.
std::vector<ResultBlock> render(const Bundle& bundle, const Schedule& schedule) {
    std::vector<RTSample> samples;
    generateBundleSamples(bundle, schedule, samples);
    for (RTSample& sample : samples) sample.color.alpha = float(sample.index % 2);
    return collectResults(bundle, schedule, samples);
}

} // namespace

TEST(Schedule, EveryPixelComesOnceInTheCoarsePassesAndOnceInEachLaterOne) {
    for (const Region& region : {Region{0, 0, 100, 60}, Region{5, 7, 1, 1}, Region{0, 0, 3000, 2}}) {
        const Schedule schedule(region);
        for (const auto& [first, end] : {std::pair(0, 64), {64, 65}, {1000, 1001}}) {
            std::multiset<std::pair<int, int>> seen;
            // The coarse passes go through whole blocks of 8 x 8, so they also yield positions
            // outside the region, which are left out here.
            for (uint64_t n = schedule.passStart(first); n < schedule.passStart(end); n++)
                if (const PixelPosition p = schedule.getPixel(schedule.passOf(n), n);
                    p.x < region.width && p.y < region.height)
                    seen.emplace(p.x, p.y);
            EXPECT_EQ(int64_t(seen.size()), region.area());
            EXPECT_EQ(std::ranges::adjacent_find(seen), seen.end());
        }
    }
    // The coarse passes need 13 x 8 blocks of 64 positions for 100 x 60 pixels, which is 6656; one
    // later pass adds the 6000 pixels.
    EXPECT_EQ(Schedule({0, 0, 100, 60}).passStart(65), 6656u + 6000);
    EXPECT_EQ(getCoarseOffset(5), (PixelPosition{6, 0}));
    for (size_t i = 1; i < small.pixelOrder.size(); i++) {
        const PixelPosition a = small.pixelOrder[i - 1], b = small.pixelOrder[i];
        EXPECT_EQ(std::abs(a.x - b.x) + std::abs(a.y - b.y), 1);
    }
}

TEST(WorkList, AFewNoisyPixelsCompleteManyPassesInOneBundle) {
    const Bundle bundle = *Bundle::decode(makeSparseBundle().encode());
    EXPECT_EQ(bundle.workList.size(), 68u);
    const std::vector<ResultBlock> blocks = render(bundle, small);
    ASSERT_EQ(blocks.size(), 9u);
    for (size_t i = 0; i < 8; i++) {
        EXPECT_EQ(blocks[i].header.slotByte, 65 + i);
        EXPECT_EQ(blocks[i].header.skipped, 254u);
        ASSERT_EQ(blocks[i].samples.size(), 2u);
        EXPECT_EQ(blocks[i].samples[1].x, small.pixelOrder[20].x);
        EXPECT_EQ(blocks[i].samples[1].color.alpha, 0.5f);
    }
    EXPECT_EQ(blocks[8].header.skipped, 10u);
}

TEST(WorkList, BothFormsKeepTheirOffsets) {
    // 31 and 32 lie on either side of a 32-bit edge, and 69 is the last of 70 positions, so a list
    // read as only 69 long must be refused.
    const std::vector<uint32_t> offsets{0, 31, 32, 69};
    for (auto* encode : {encodeDenseWorkList, encodeSparseWorkList}) {
        EXPECT_EQ(decodeWorkList(encode(70, offsets), 70), offsets);
        EXPECT_FALSE(decodeWorkList(encode(70, offsets), 69));
    }
}

TEST(Bundles, DamagedOnesAreRefusedOrStayInsideTheImage) {
    Bundle good = makeSparseBundle();
    good.pick = PickRequest{1, 2, 3, 4, 5};
    good.changes.resize(8);
    EXPECT_EQ(Bundle::decode(good.encode())->pick->tag, 5);
    std::mt19937 random;
    int refused = 0;
    for (int i = 0; i < 3000; i++) {
        // Odd rounds damage a bundle and even ones a result block, but both decoders get the bytes
        // either way. The generator keeps its default seed, so a failure comes back in the next
        // run.
        std::vector<std::byte> bytes = i % 2 ? good.encode() : render(good, small)[0].encode();
        bytes[random() % bytes.size()] = std::byte(random());
        if (i % 5 == 0) bytes.resize(random() % bytes.size());
        if (const auto block = ResultBlock::decode(bytes, int(random() % 4) - 1)) {
            for (const PixelSample& sample : block->samples) EXPECT_TRUE(std::isfinite(sample.color.color.g));
        }
        try {
            for (const ResultBlock& block : render(Bundle::decode(bytes).value(), small))
                for (const PixelSample& sample : block.samples) ASSERT_TRUE(sample.x < 16 && sample.y < 16);
        } catch (const std::exception&) {
            // Only damaged bundles count. Of these 1500, 300 are cut short, so a total above 300
            // needs refusals for changed bytes too.
            refused += i % 2;
        }
    }
    EXPECT_GT(refused, 300);
}

TEST(SampleRing, CoarsePassesLeaveInOrderAndOnlyWhole) {
    SubSamplesBufferRing ring;
    ring.reset(small);
    const PixelSample two[2] = {};
    // A coarse pass has 256 / 64 = 4 pixels here. Pass 1 is whole at once, with two samples and
    // two skipped, but has to wait until pass 0 has its four and has left.
    ring.addSamples(getSlotByte(1), two, 2);
    ring.addSamples(getSlotByte(0), two, 0);
    EXPECT_FALSE(ring.takeCompletePass());
    ring.addSamples(getSlotByte(0), two, 0);
    EXPECT_EQ(ring.takeCompletePass()->samples.size(), 4u);
    EXPECT_EQ(ring.takeCompletePass()->number, 1);
    EXPECT_FALSE(ring.takeCompletePass());
}

TEST(Loans, ABundleCountsWholeOrIsRenderedAgain) {
    Loans loans;
    const Bundle sparse = makeSparseBundle(), plain = makeBundle(small.region, 0, 4);
    loans.lend(1, sparse);
    loans.lend(2, plain);
    const std::vector<ResultBlock> blocks = render(sparse, small);
    // Results are held back until the bundle is whole, so eight blocks of nine yield nothing. As
    // it is called in before the ninth, the bundle has to be rendered anew from its start.
    for (size_t i = 0; i < 8; i++) EXPECT_TRUE(loans.takeBack(1, blocks[i]).empty());
    EXPECT_TRUE(loans.takeBack(2, blocks[8]).empty()); // not its own
    loans.callIn(1);
    EXPECT_TRUE(loans.takeBack(1, blocks[8]).empty());
    EXPECT_EQ(loans.takeUnfinished()->encode(), sparse.encode());
    EXPECT_FALSE(loans.takeUnfinished());
    EXPECT_EQ(loans.takeBack(2, render(plain, small)[0]).size(), 1u);
    // The loan ended with the first return, so the same samples cannot count twice.
    EXPECT_TRUE(loans.takeBack(2, render(plain, small)[0]).empty());
}

TEST(Loans, ALostServersWorkIsDoneByAnother) {
    EngineRender render("", R"("enabled": false)");
    KeloFrameData frame;
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence) && render.renderer.beginFrame(&frame));
    Controls controls;
    RTImageBuffer image(controls);
    image.begin(render.renderer, false);
    const auto lendTo = [&](int server) -> uint64_t {
        return image.fillWork(server).value().header.firstSample;
    };
    const uint64_t lost = lendTo(1);
    EXPECT_NE(lendTo(2), lost);
    image.serverLost(1);
    EXPECT_EQ(lendTo(2), lost);
    image.finish();
    render.renderer.endSequence();
}

// This machine is to be spared, but a server answers and never returns its work.
TEST(Loans, WorkThatAServerKeepsIsDoneHereUntilItAsksAgain) {
    // The timeout is taken while RTRendererData is built, so the variable is cleared right after
    // that and does not reach other tests. The sleep below is meant to outlast it.
    platform::setEnvironment("KELO_DR_TIMEOUT", "1");
    EngineRender render("", R"("enabled": false)");
    KeloFrameData frame;
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence) && render.renderer.beginFrame(&frame));
    Controls controls;
    controls.distributed = true;
    RTRendererData data(controls);
    platform::setEnvironment("KELO_DR_TIMEOUT", nullptr);
    data.setRenderer(&render.renderer);
    data.image.begin(render.renderer, false);
    data.start();
    const auto ask = [&](uint32_t requester) -> std::optional<uint32_t> { // the bundle's ticket
        const DRRequest request{{requester}};
        void* block = nullptr;
        int size = 0;
        if (data.getRenderData(&request, 0, 0, frame.currentFrame, &block, &size) != bundleGiven) return {};
        // The caller owns the block and has to release it with free.
        const std::unique_ptr<void, decltype(&std::free)> owner(block, std::free);
        return Bundle::decode({static_cast<const std::byte*>(block), size_t(size)}).value().getTicket();
    };
    const auto kept = ask(1);
    EXPECT_TRUE(kept);
    // Server 1 has just asked, so the local threads are refused. After a second of silence they
    // get the very bundle it keeps, then new work, until a server's next question holds them off
    // again.
    EXPECT_FALSE(ask(localThreads));
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_EQ(ask(localThreads), kept);
    EXPECT_TRUE(ask(localThreads)); // other work
    EXPECT_TRUE(ask(2));
    EXPECT_FALSE(ask(localThreads));
    const DRRequest lost{{2}};
    data.requesterLost(&lost);
    EXPECT_TRUE(ask(localThreads)) << "the other server has still not asked";
    EXPECT_TRUE(ask(1));
    EXPECT_FALSE(ask(localThreads));
    data.image.finish();
    render.renderer.endSequence();
}
