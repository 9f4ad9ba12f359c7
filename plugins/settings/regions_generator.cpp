// In which order the buckets of an image render.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"

#include <array>
#include <bit>
#include <deque>
#include <span>

namespace KUtils {

namespace {

using Region = RegsGen::Region;

// Cuts a window into a grid of buckets, sorts them into one of six orders and hands them out one
// by one. A caller runs init(), which sets the grid, then generate(), which builds `regions` in
// order, then reset(), which picks the direction, and then asks for regions until it gets a null
// pointer. What is handed out lies in `lists`: copies that carry the taken marks and may be cut
// into quarters towards the end. The settings plugin holds a generator for each order and puts the
// chosen one into the sequence.
struct Cell {
    int col, row;
};

// How the rendered window is cut into buckets: all have the same size, but for those at its right and lower
// edge.
struct Grid {
    int left = 0, top = 0, width = 0, height = 0;
    int cols = 0, rows = 0, cellWidth = 0, cellHeight = 0;

    // The last column and row take what is left. A width of 10 in cells of 4 gives 4, 4 and 2; cut
    // into 3 regions, it gives 3, 3 and 4. If there are more columns than pixels, cellWidth is 0
    // and all but the last column are empty. x1 and y1 lie just outside the region.
    Region getRegion(const Cell& cell) const {
        const int x = cell.col * cellWidth, y = cell.row * cellHeight;
        const int w = cell.col == cols - 1 ? width - x : std::min(cellWidth, width - x);
        const int h = cell.row == rows - 1 ? height - y : std::min(cellHeight, height - y);
        return {left + x, top + y, left + x + w, top + y + h, w, h, 0, 0};
    }
};

// --- orders that sort the cells by a key

using Key = std::array<int64_t, 3>;

// A key must differ from cell to cell, as the sort that uses it does not keep equal ones in order.
Key topToBottom(const Grid&, const Cell& c) { return {c.row, c.col}; }
Key leftToRight(const Grid&, const Cell& c) { return {c.col, c.row}; }
Key checker(const Grid&, const Cell& c) { return {(c.col + c.row) % 2, c.row, c.col}; }

// Rings around the middle. Each begins beside the lower left corner of the last one and runs to the right,
// up, to the left and down.
Key spiral(const Grid& grid, const Cell& c) {
    const int64_t x = c.col - (grid.cols - 1) / 2, y = c.row - (grid.rows - 1) / 2;
    const int64_t ring = std::max(std::abs(x), std::abs(y));
    // Counts the steps along a ring: 1 to 2 * ring on the lower side, then up to 4, 6 and 8 times
    // ring on the right, upper and left ones. The lower left corner is left to the last case and
    // so ends the ring. Where the grid cuts a ring off, numbers are merely skipped.
    const int64_t along = y == ring && x > -ring ? x + ring
                          : x == ring            ? 3 * ring - y
                          : y == -ring           ? 5 * ring - x
                                                 : 7 * ring + y;
    return {ring, along};
}

// A Hilbert curve from the upper left corner to the lower left one.
Key hilbert(const Grid& grid, const Cell& cell) {
    // The curve needs a square whose side is a power of two; cells beyond the grid just leave
    // gaps. init() allows 2^24 cells, so a distance stays below 2^48.
    const uint32_t size = std::bit_ceil(uint32_t(std::max(grid.cols, grid.rows)));
    uint32_t x = uint32_t(cell.row), y = uint32_t(cell.col);
    int64_t distance = 0;
    for (uint32_t half = size / 2; half > 0; half /= 2) {
        const bool inX = x & half, inY = y & half;
        // Each pass adds the number of a quadrant, 0 to 3, as a digit in base 4, then turns the
        // cell into that quadrant's own frame. In a 4 x 4 grid, column 0, row 1 gets digit 0, is
        // swapped to x = 0, y = 1, and gets digit 1: it comes second.
        distance = distance * 4 + (inX ? 3 - inY : inY);
        if (inY) continue;
        if (inX) {
            x = size - 1 - x;
            y = size - 1 - y;
        }
        std::swap(x, y);
    }
    return {distance};
}

// --- an order that halves the window into ever smaller right triangles

struct Corner {
    float x, y;
};

Corner getMiddle(const Corner& a, const Corner& b) { return {(a.x + b.x) * 0.5f, (a.y + b.y) * 0.5f}; }

// Tests the region's upper left corner, not its middle; edges count as inside. `r` and `t` are its
// shares along the two sides from p0, scaled by the area to avoid a division, and `sign` makes the
// winding irrelevant. For (0,0), (4,0), (0,4) the area is 16, and (2,2) gives 8 + 8, just inside.
bool isInside(const Region& region, const Corner& p0, const Corner& p1, const Corner& p2) {
    struct Offset {
        double x, y;
    };
    auto from = [&](double x, double y) { return Offset{x - p0.x, y - p0.y}; };
    auto cross = [](const Offset& a, const Offset& b) { return a.x * b.y - a.y * b.x; };
    const Offset a = from(p1.x, p1.y), b = from(p2.x, p2.y), p = from(region.x0, region.y0);
    const double area = cross(a, b), sign = area < 0 ? -1 : 1;
    const double r = sign * cross(p, b), t = sign * cross(a, p);
    return r >= 0 && r <= sign * area && t >= 0 && r + t <= sign * area;
}

using Regions = std::span<Region>;

// Moves the regions inside a triangle to the front, and returns how many they are.
size_t partition(Regions regions, const Corner& a, const Corner& b, const Corner& c) {
    size_t begin = 0, end = regions.size();
    // Those before `begin` are inside, those from `end` on outside. After a swap `begin` stays, as
    // the region that came there is still untested.
    while (begin < end)
        if (isInside(regions[begin], c, a, b))
            begin++;
        else
            std::swap(regions[begin], regions[--end]);
    return begin;
}

// Orders the regions inside a triangle, whose right angle is at c: those in its first half come first, and so
// on in each half.
void triangulate(Regions regions, Corner a, Corner b, Corner c) {
    while (regions.size() > 1) {
        const Corner middle = getMiddle(a, b);
        const size_t inside = partition(regions, a, c, middle);
        // A cut that puts all regions on one side ends the work, so both parts shrink and the
        // recursion ends.
        if (inside == 0 || inside == regions.size()) return;
        triangulate(regions.first(inside), a, c, middle);
        regions = regions.subspan(inside);
        // Goes on with the second half: its long side runs from the old c to b, its right angle is
        // at the middle. The first half ran from a to c, so the path leads on from there.
        a = std::exchange(c, middle);
    }
}

void triangulate(const Grid& grid, Regions regions) {
    const float left = float(grid.left), right = left + grid.width;
    const float top = float(grid.top), bottom = top + grid.height;
    const Corner topLeft{left, top}, bottomLeft{left, bottom}, topRight{right, top},
        bottomRight{right, bottom};
    // Regions on the diagonal go to the lower left half. That half runs from the upper left to the
    // lower right corner, and the other one back again, so the second starts where the first ends.
    const size_t inside = partition(regions, topLeft, bottomLeft, bottomRight);
    triangulate(regions.first(inside), topLeft, bottomRight, bottomLeft);
    triangulate(regions.subspan(inside), bottomRight, topLeft, topRight);
}

// --- handing out the regions

struct Order {
    const char* name;
    Key (*getKey)(const Grid&, const Cell&);
    void (*rearrange)(const Grid&, Regions) = nullptr;
};
// The index is the sequence type, so the order here must match the enum hint of `seqtype` and the
// numbers in `generators`. Triangulation sorts by rows first, which gives its swaps a fixed start.
constexpr Order orders[] = {
    {"Top->Bottom", topToBottom},
    {"Left->Right", leftToRight},
    {"Checker", checker},
    {"Spiral", spiral},
    {"Triangulation", topToBottom, triangulate},
    {"Hilbert curve", hilbert},
};

class OrderedRegions : public RegsGen {
public:
    OrderedRegions(int type) : type(type) {}

    int getType() override { return type; }
    void getName(char* out, int size) override {
        if (size > 0) std::snprintf(out, size_t(size), "%s", orders[type].name);
    }

    int init(int left, int top, int width, int height, int xc, int yc, int xymeans) override {
        enum { sizeInPixels, numberOfRegions };
        constexpr int64_t most = 1 << 24;
        // Comes before the checks, so that a rejected call leaves an empty grid, from which
        // generate() makes no regions.
        freeRegions();
        if (width <= 0 || height <= 0 || xc < 1 || yc < 1) return -1;
        if (xymeans != sizeInPixels && xymeans != numberOfRegions) return -1;
        const bool inPixels = xymeans == sizeInPixels;
        // Rounds up: 101 pixels in buckets of 16 make 100 / 16 + 1 = 7 columns.
        const int cols = inPixels ? (width - 1) / xc + 1 : xc, rows = inPixels ? (height - 1) / yc + 1 : yc;
        if (int64_t(cols) * rows > most) return -1;
        grid = {
            left, top, width, height, cols, rows, inPixels ? xc : width / xc, inPixels ? yc : height / yc};
        return 0;
    }
    // reset() must follow, as it counts the new regions in `remaining` and drops the lists of the
    // last run.
    void generate() override {
        std::vector<Cell> cells;
        for (int row = 0; row < grid.rows; row++)
            for (int col = 0; col < grid.cols; col++) cells.push_back({col, row});
        const Order& order = orders[type];
        std::ranges::sort(cells, {}, [&](const Cell& cell) { return order.getKey(grid, cell); });
        regions.clear();
        for (const Cell& cell : cells) regions.push_back(grid.getRegion(cell));
        if (order.rearrange) order.rearrange(grid, regions);
    }
    void freeRegions() override {
        grid = {};
        regions.clear();
        reset(0);
    }
    void reset(int backwards) override {
        for (Region& region : regions) region.taken = 0;
        reverse = backwards;
        current = reverse ? int(regions.size()) - 1 : 0;
        // Ends the life of the regions handed out so far, so no thread may still use one.
        lists.clear();
        remaining = regions.size();
        first = 0;
    }
    int getCurrentIndex() override { return current; }

    Region* getNextRegion(int) override {
        if (focus && focus->isActive()) return getNearestRegion(0);
        std::vector<Region>& list = prepareList();
        while (first < list.size() && list[first].taken) first++;
        return first < list.size() ? take(list[first]) : nullptr;
    }
    Region* getNearestRegion(int) override {
        std::vector<Region>& list = prepareList();
        Region* nearest = nullptr;
        double x = 0, y = 0, smallest = 0;
        // Without a focus, distances are measured from (0, 0). Of equally near regions the earlier
        // one wins.
        if (focus) focus->getPoint(x, y);
        for (Region& r : list) {
            if (r.taken) continue;
            const double distance = std::hypot((r.x0 + r.x1) * 0.5 - x, (r.y0 + r.y1) * 0.5 - y);
            if (!nearest || distance < smallest) {
                nearest = &r;
                smallest = distance;
            }
        }
        return nearest ? take(*nearest) : nullptr;
    }
    Region* findNextWithTag(int tag, int* index, int from) override {
        for (int i = std::max(from, -1) + 1; i < int(regions.size()); i++)
            if (regions[size_t(i)].tag == tag) {
                *index = i;
                return &regions[size_t(i)];
            }
        *index = -1;
        return nullptr;
    }
    Region* getRegion(int index) override {
        // An index may mean another bucket once handing out has begun, as the last list can be
        // reversed or quartered.
        std::vector<Region>& list = lists.empty() ? regions : lists.back();
        return index >= 0 && index < int(list.size()) ? &list[size_t(index)] : nullptr;
    }

private:
    Region* take(Region& region) {
        region.taken = 1;
        remaining--;
        return &region;
    }

    std::vector<Region>& prepareList() {
        if (lists.empty()) {
            lists.push_back(regions);
            if (reverse) std::ranges::reverse(lists.back());
        }
        constexpr int narrow = 15; // pixels; quarters of such a region would cost more than they spare
        // `remaining > 0` must come before front(), which needs a list that isn't empty. Quarters
        // can be split again until the first is at most 15 wide: 64 becomes 32, 16 and then 8.
        if (int(remaining) < splitThreshold && remaining > 0 && lists.back().front().w > narrow) splitRest();
        return lists.back();
    }
    void splitRest() {
        std::vector<Region> quarters;
        for (const Region& r : lists.back()) {
            if (r.taken) continue;
            // Odd sizes leave the larger part on the right and below: 5 becomes 2 and 3. A height
            // of 1 makes the upper quarters empty.
            const int x = r.x0 + r.w / 2, y = r.y0 + r.h / 2;
            auto add = [&](int x0, int y0, int x1, int y1) {
                quarters.push_back({x0, y0, x1, y1, x1 - x0, y1 - y0, 0, 0});
            };
            add(r.x0, r.y0, x, y);
            add(x, r.y0, r.x1, y);
            add(r.x0, y, x, r.y1);
            add(x, y, r.x1, r.y1);
        }
        remaining = quarters.size();
        first = 0;
        lists.push_back(std::move(quarters));
    }

    const int type;
    Grid grid;
    std::vector<Region> regions; // in the order in which they render
    // The last of `lists` is handed out: a copy of the regions or, towards the end, quarters of those that
    // were left. The earlier lists stay, as threads may still render regions from them.
    std::deque<std::vector<Region>> lists;
    // `remaining` counts the regions of the last list that aren't taken; none before `first` is
    // free.
    size_t remaining = 0, first = 0;
    int current = -1;
    bool reverse = false;
};

} // namespace

struct SettingsRegionsGenerator : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Order = KeloParams::RegionsGeneratorParams;
        table.add("xc", &Order::xc, 48, "Max. width");
        table.add("yc", &Order::yc, 48, "Max. height");
        table.add("xymeans", &Order::xymeans, 0, "Size in pixels or number of regions",
                  "displayName=(Size in pixels or number of regions); enum=(0: Size in pixels; "
                  "1: Number of regions)"_hint);
        table.add("seqtype", &Order::seqtype, 4, "Sequence type",
                  "enum=(0: Top-Bottom; 1: Left-Right; 2: Checker; 3: Spiral; 4: Triangulation; "
                  "5: Hilbert curve)"_hint);
        table.add("reverse", &Order::reverse, false, "true to render the last bucket first");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        const int type = sequence->regionsGenerator.seqtype;
        // An unknown number, such as 6, puts a null pointer in place of a generator.
        const bool known = type >= 0 && type < int(std::size(generators));
        installed.put(sequence->regsGen, known ? &generators[type] : nullptr);
    }
    void renderEnd(KeloRenderer*) override { installed.remove(); }

private:
    OrderedRegions generators[std::size(orders)] = {0, 1, 2, 3, 4, 5};
    Installed<RegsGen> installed;
};

KeloPluginDesc& settingsRegionsGenerator() {
    static SettingsType<SettingsRegionsGenerator> type("SettingsRegionsGenerator", 2006051201);
    return type;
}

} // namespace KUtils
