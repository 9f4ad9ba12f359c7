/*
 * Tests the bucket orders through the settings plugin, as a render would get them. load() begins a
 * sequence with the wanted `seqtype` and returns the generator found there; take() then runs
 * generate() and reset() and collects regions until none is left. The tests call init() in between
 * and compare the order, the pixels covered, the split into quarters and the pull of a focus
 * point.
 */
#include "plugins/common/tests/scene_render.h"

#include <kelo/image_sampling.h>

using namespace KUtils;

namespace {

struct Regions : testing::Test {
    // Replaces `render`, so a generator from an earlier call must not be used any more.
    RegsGen* load(int type) {
        render = std::make_unique<SceneRender>(
            std::initializer_list{"Settings"},
            R"({"type": "SettingsRegionsGenerator", "params": {"seqtype": )" + std::to_string(type) + "}}");
        EXPECT_TRUE(render->renderer.beginSequence(&render->sequence));
        return render->sequence.regsGen;
    }
    // All that is handed out.
    static std::vector<RegsGen::Region> take(RegsGen& order, int reverse = 0) {
        std::vector<RegsGen::Region> regions;
        order.generate();
        order.reset(reverse);
        while (const RegsGen::Region* region = order.getNextRegion(0)) regions.push_back(*region);
        return regions;
    }
    std::unique_ptr<SceneRender> render;
};

// Numbers the cells of a grid by column and row.
TEST_F(Regions, ComeInTheirOrder) {
    // A cell is written as column * 10 + row: 21 is column 2, row 1, and 1 is column 0, row 1. In
    // the spiral of 4 x 3 the middle is column 1, so column 3 lies in the second ring and comes
    // last.
    struct Case {
        int type, cols, rows;
        std::vector<int> expected;
    } cases[] = {
        {0, 3, 2, {00, 10, 20, 1, 11, 21}},
        {1, 3, 2, {00, 1, 10, 11, 20, 21}},
        {2, 3, 3, {00, 20, 11, 2, 22, 10, 1, 21, 12}},
        {3, 3, 3, {11, 12, 22, 21, 20, 10, 00, 1, 2}},
        {3, 4, 3, {11, 12, 22, 21, 20, 10, 00, 1, 2, 32, 31, 30}},
        {5, 2, 2, {00, 10, 11, 1}},
        {5, 3, 2, {00, 1, 11, 10, 20, 21}},
        {5, 4, 4, {00, 1, 11, 10, 20, 30, 31, 21, 22, 32, 33, 23, 13, 12, 2, 3}},
    };
    for (const Case& c : cases) {
        RegsGen* order = load(c.type);
        ASSERT_TRUE(order);
        for (int reverse : {0, 1}) {
            ASSERT_EQ(order->init(5, 7, c.cols * 4, c.rows * 4, 4, 4, 0), 0);
            // No count is below 0, so the buckets stay whole.
            order->splitThreshold = 0;
            std::vector<int> cells;
            // Takes off the window's origin, (5, 7): a bucket at (13, 11) gives 8 / 4 * 10 + 4 / 4
            // = 21.
            for (const auto& r : take(*order, reverse)) cells.push_back((r.x0 - 5) / 4 * 10 + (r.y0 - 7) / 4);
            if (reverse) std::ranges::reverse(cells);
            EXPECT_EQ(cells, c.expected) << c.type << " with " << c.cols << " x " << c.rows;
        }
    }
}

// Neighbours in the order share a side or a corner nearly always: each half of the window is done first.
TEST_F(Regions, TriangulationStaysTogether) {
    RegsGen* order = load(4);
    ASSERT_EQ(order->init(0, 0, 64, 64, 4, 4, 0), 0);
    order->splitThreshold = 0;
    const auto regions = take(*order);
    ASSERT_EQ(regions.size(), 256u);
    // Of the 16 x 16 buckets, 16 * 17 / 2 = 136 have x0 <= y0, and they must fill the first 136
    // places.
    for (size_t i = 0; i < regions.size(); i++)
        EXPECT_EQ(regions[i].x0 <= regions[i].y0, i < 136) << i; // those on the diagonal and below it
}

TEST_F(Regions, CoverEveryPixelOnce) {
    struct Case {
        int width, height, xc, yc, xymeans, result;
    } cases[] = {
        {10, 10, 4, 4, 0, 0},          {101, 67, 16, 48, 0, 0}, {1, 1, 48, 48, 0, 0},
        {97, 3, 20, 20, 0, 0},         {10, 7, 3, 2, 1, 0},     {5, 5, 9, 9, 1, 0},
        {10, 10, 0, 4, 0, -1},         {0, 10, 4, 4, 0, -1},    {10, 10, 4, 4, 2, -1},
        {100000, 100000, 1, 1, 0, -1},
    };
    for (int type = 0; type < 6; type++) {
        RegsGen* order = load(type);
        ASSERT_TRUE(order);
        EXPECT_EQ(order->getType(), type);
        for (const Case& c : cases)
            for (int split : {0, 5}) {
                // With 5, the windows of 101 x 67 and 97 x 3 end in quarters; in the others the
                // first bucket is at most 15 wide.
                order->splitThreshold = split;
                ASSERT_EQ(order->init(3, 4, c.width, c.height, c.xc, c.yc, c.xymeans), c.result) << c.xc;
                if (c.result < 0) {
                    EXPECT_TRUE(take(*order).empty());
                    continue;
                }
                std::vector<int> covered(size_t(c.width) * size_t(c.height));
                // at() throws for a pixel outside the vector. A region too wide for the window
                // would run into the next row and count pixels there twice.
                for (const auto& r : take(*order))
                    for (int y = r.y0; y < r.y1; y++)
                        for (int x = r.x0; x < r.x1; x++) covered.at(size_t((y - 4) * c.width + x - 3))++;
                EXPECT_EQ(std::ranges::count(covered, 1), std::ssize(covered)) << type << ": " << c.width;
            }
    }
}

TEST_F(Regions, EndInQuartersAndFollowAPoint) {
    RegsGen* order = load(0);
    ASSERT_EQ(order->init(0, 0, 48, 16, 16, 16, 0), 0);
    // Three left is not below 3, so the first bucket comes whole. Then 2 are left, and both are
    // split; the quarters are 8 wide, too narrow for another split.
    order->splitThreshold = 3;
    const auto regions = take(*order);
    ASSERT_EQ(regions.size(), 9u); // one whole bucket, then eight quarters
    EXPECT_EQ(regions[0].w, 16);
    EXPECT_EQ(regions[1].w, 8);

    struct : BucketFocus {
        bool isActive() override { return true; }
        void getPoint(double& x, double& y) override {
            x = 1e6;
            y = 0;
        }
    } right;
    // The generator keeps just the address, so `right` must outlive its use. The point lies far to
    // the right, so the last of the three buckets, at x = 32, is nearest.
    order->focus = &right;
    order->splitThreshold = 0;
    EXPECT_EQ(take(*order).front().x0, 32);

    // Room for three letters and the closing zero, so the name is cut short.
    char name[4];
    order->getName(name, sizeof name);
    EXPECT_STREQ(name, "Top");
    EXPECT_EQ(load(6), nullptr);
}

} // namespace
