/*
 * Turns a texture into a table from which samples are drawn in proportion to brightness. build
 * reads fine cells on all threads, reads those around small lamps again more closely, averages
 * them into the map's cells and cumulates their brightness along each row and over the rows.
 * sample inverts these sums, first for the row and then for the column, while lookup goes the
 * other way, from a place to its density. Both take the density from texel, so they agree. build
 * has to succeed before the map is sampled, looked up or written.
 */
#include "plugins/common/lights/light_tex_map.h"

#include "plugins/common/gpu/light_records.h"

#include <kelo/renderer.h>

#include <array>
#include <bit>

namespace KUtils {

namespace {

// The last cell that begins at or before the value.
int findCell(const double* starts, int count, double value) {
    // Of cells that begin at the same value the last one wins, which skips empty cells: with
    // starts 0, 0, 2 the value 0 gives cell 1. The clamp catches a value at the very end.
    return std::clamp(int(std::upper_bound(starts, starts + count, value) - starts) - 1, 0, count - 1);
}
// How far the value lies into the cell, from 0 to 1; an empty cell gives 0 instead of a division
// by zero.
double fraction(const double* starts, int cell, double value) {
    const double size = starts[cell + 1] - starts[cell];
    return size > 0 ? std::clamp((value - starts[cell]) / size, 0.0, 1.0) : 0;
}
// Relative to even sampling, which has density 1 everywhere. With starts 0, 1, 1, 4 the last of 3
// cells gets 3 / 4 * 3 = 2.25.
double density(const double* starts, int cell, int count) {
    return starts[count] > 0 ? (starts[cell + 1] - starts[cell]) / starts[count] * count : 0;
}
// The last entry, the total, stays as it is, because each step of the loop reads it. With
// adaptivity 0.5, a total of 8 and 4 cells, a start of 6 at index 1 becomes 3 + 1 = 4.
void blendWithEven(double* starts, int count, float adaptivity) {
    for (int i = 0; i < count; i++)
        starts[i] = adaptivity * starts[i] + (1 - adaptivity) * i * starts[count] / count;
}

// Adds the next of `count` values to their mean.
void addToMean(Color& mean, const Color& value, int count) { mean += (value - mean) / float(count); }

// A texture as size x size cells, which all render threads read.
class CellReader {
public:
    // Each thread gets a context of its own, held until the destructor releases it. evaluate is
    // kept by reference and must outlive the reader.
    CellReader(KeloRenderer* renderer, const LightTexMap::Evaluate& evaluate, int size)
        : size(size),
          cells(size_t(size) * size_t(size)),
          sequence(*renderer->getSequenceData()),
          evaluate(evaluate) {
        for (int i = 0; i < std::max(sequence.numThreads, 1); i++)
            contexts.push_back(renderer->getThreadData(i)->newContext());
    }
    ~CellReader() {
        for (KeloContext* context : contexts) context->release();
    }

    // False when the render was stopped meanwhile.
    bool readAll() {
        return run(size, [this](int y, int thread) {
            for (int cell = y * size; cell < (y + 1) * size; cell++) read(cell, 1, thread);
        });
    }
    bool readLampsClosely();

    const int size;
    std::vector<Color> cells;

private:
    // The thread number picks the context, so no more threads may run than there are contexts. The
    // loop reports a stop, and the answer is turned round: true means finished.
    bool run(int count, const std::function<void(int i, int thread)>& work) const {
        struct Loop : MultiThreadedFor {
            explicit Loop(const std::function<void(int, int)>& work) : work(work) {}
            void iteration(int i, int*, int thread, int) override { work(i, thread); }
            const std::function<void(int, int)>& work;
        };
        return !Loop(work).run(sequence.threadManager, count, int(contexts.size()), sequence.progress, 0);
    }

    // Answers the brightest of some places in a cell, and keeps their mean. The places are scattered, evenly
    // also along rows and columns: no regular pattern hides between them, and no lamp near the pole of a sky,
    // where it covers thin parts of many cells.
    float read(int cell, int places, int thread) {
        constexpr uint32_t half = 1u << 31, goldenRatio = 0x9e3779b9, stepU = 0xc13fa9a9, stepV = 0x91e10da5;
        const int x = cell % size, y = cell / size;
        // The offsets are fractions in units of 2^-32, and their unsigned overflow is wanted: it
        // wraps a place back into its cell. Cell 0 starts in its middle, its neighbours elsewhere.
        uint32_t fractionU = half + uint32_t(y) * goldenRatio, fractionV = half + uint32_t(x) * goldenRatio;
        // Starts the mean afresh, so a close reading replaces the first one instead of adding to
        // it.
        Color& mean = cells[size_t(cell)] = {};
        float brightest = 0;
        for (int i = 1; i <= places; i++, fractionU += stepU, fractionV += stepV) {
            const double u = (x + fractionU * 0x1p-32) / size, v = (y + fractionV * 0x1p-32) / size;
            Color color = evaluate(*contexts[size_t(thread)], float(u), float(v));
            if (!std::isfinite(color.intensity())) color = Color(); // such a cell would draw all samples
            brightest = std::max(brightest, color.intensity());
            addToMean(mean, color, i);
        }
        return brightest;
    }

    const KeloSequenceData& sequence;
    const LightTexMap::Evaluate& evaluate;
    std::vector<KeloContext*> contexts;
};

// A small lamp, such as the sun, may bring most of the light. One place in each cell finds it, but doesn't
// tell its size: so all cells that it touches are read closely.
bool CellReader::readLampsClosely() {
    constexpr int places = 128;
    double all = 0;
    for (const Color& color : cells) all += std::max(0.0f, color.intensity());
    // The positive cells sum to all, so fewer than 1000 of them can exceed a thousandth of it. In
    // an evenly bright texture of 1536 x 1536 cells none does.
    const double lampBrightness = all / 1000;

    // Each cell is listed once at most. This ends the search, and it keeps two threads from
    // writing the same cell.
    std::vector<bool> isKnown(cells.size());
    std::vector<int> lamps, around;
    for (int cell = 0; cell < size * size; cell++)
        if (cells[size_t(cell)].intensity() > lampBrightness) lamps.push_back(cell);
    while (!lamps.empty()) {
        around.clear();
        const auto add = [&](int x, int y) {
            const int cell = y * size + x;
            if (!isKnown[size_t(cell)]) around.push_back(cell);
            isKnown[size_t(cell)] = true;
        };
        for (const int lamp : lamps) {
            const int x = lamp % size, y = lamp / size;
            // Visits the cell and its eight neighbours, wrapping round at the borders. Adding size
            // - 1 stands for a step of -1 and keeps the remainder from going negative.
            for (int i = 0; i < 9; i++) add((x + i % 3 + size - 1) % size, (y + i / 3 + size - 1) % size);
            // The first and the last column may be a pole of a sky, where all of their cells meet.
            if (x == 0 || x == size - 1)
                for (int other = 0; other < size; other++) add(x, other);
        }
        std::vector<float> brightest(around.size());
        const auto readAround = [&](int i, int thread) {
            brightest[size_t(i)] = read(around[size_t(i)], places, thread);
        };
        if (!run(int(around.size()), readAround)) return false;
        lamps.clear();
        // Judged by the brightest place and not the mean, so a cell that a lamp merely grazes
        // still carries the search on to its neighbours.
        for (size_t i = 0; i < around.size(); i++)
            if (brightest[i] > lampBrightness) lamps.push_back(around[i]);
    }
    return true;
}

} // namespace

bool LightTexMap::build(KeloRenderer* renderer, const Evaluate& evaluate, int leastCells) {
    // Rounded up, so that whole cells fit: 512 and 1536 give 3 parts, 1000 and 1536 give 2 and
    // thus 2000 cells each way.
    const int size = std::max(resolution, 1), parts = (leastCells + size - 1) / size;
    colors.assign(size_t(size) * size_t(size), {});
    columnStarts.resize(size_t(size) * size_t(size + 1));
    rowStarts.assign(size_t(size + 1), 0);
    width = size;

    CellReader reader(renderer, evaluate, size * parts);
    // A height of 0 marks the map as not built after a stop; the loops below then do nothing.
    height = reader.readAll() && reader.readLampsClosely() ? size : 0;
    for (int y = 0; y < height; y++) {
        Color* row = &colors[size_t(y) * size_t(size)];
        const Color* cell = &reader.cells[size_t(y) * size_t(parts) * size_t(reader.size)];
        for (int j = 0; j < parts; j++)
            for (int i = 0; i < reader.size; i++)
                addToMean(row[i / parts], *cell++, j * parts + i % parts + 1);

        double* starts = &columnStarts[size_t(y) * size_t(size + 1)];
        starts[0] = 0;
        // Negative brightness counts as 0, as the sums must not descend for the binary search to
        // work.
        for (int x = 0; x < size; x++) starts[x + 1] = starts[x] + std::max(0.0f, row[x].intensity());
        rowStarts[size_t(y) + 1] = rowStarts[size_t(y)] + starts[size];
        blendWithEven(starts, size, adaptivity);
    }
    // Comes after the loop because blending needs the total of all rows.
    blendWithEven(rowStarts.data(), height, adaptivity);
    return isBuilt();
}

// The area is the inverse of the density: if one cell of a 2 x 2 map holds all the light, its
// density is 2 * 2 = 4 and its area 0.25.
LightTexMap::Texel LightTexMap::texel(int x, int y) const {
    const double p = density(rowStarts.data(), y, height) * density(row(y), x, width);
    return {0, 0, colors[size_t(y) * size_t(width) + size_t(x)], p >= 1e-12 ? float(1 / p) : unlimited};
}

// The place within the cell comes from the same two numbers, so evenly spread input stays spread.
// A row without any brightness answers its last column, with unlimited area since its density is
// 0.
LightTexMap::Texel LightTexMap::sample(float u, float v) const {
    const double targetY = v * total();
    const int y = findCell(rowStarts.data(), height, targetY);
    const double targetX = u * row(y)[width];
    const int x = findCell(row(y), width, targetX);
    Texel found = texel(x, y);
    found.u = float((x + fraction(row(y), x, targetX)) / width);
    found.v = float((y + fraction(rowStarts.data(), y, targetY)) / height);
    return found;
}

// Places outside the unit square get the nearest border cell, but keep their own u and v.
LightTexMap::Texel LightTexMap::lookup(float u, float v) const {
    const auto cell = [](float x, int count) { // NaN gives the first cell
        return int(std::min(std::max(0.0f, x * float(count)), float(count - 1)));
    };
    Texel found = texel(cell(u, width), cell(v, height));
    found.u = u;
    found.v = v;
    return found;
}

// Each row takes 4 * width + 6 floats: its total, its start, width + 1 column starts, the colours
// and three zeros.
void LightTexMap::write(std::vector<float>& record) const {
    const LightMapHeader header{
        float(total()), float(width), float(height), {float(width), float(height), adaptivity}};
    const auto words = std::bit_cast<std::array<float, sizeof header / sizeof(float)>>(header);
    record.insert(record.end(), words.begin(), words.end());
    for (int y = 0; y < height; y++) {
        const double* starts = row(y);
        record.push_back(float(starts[width]));
        record.push_back(float(rowStarts[size_t(y)]));
        record.insert(record.end(), starts, starts + width + 1);
        for (int x = 0; x < width; x++) {
            const Color& c = colors[size_t(y) * size_t(width) + size_t(x)];
            record.insert(record.end(), {c.r, c.g, c.b});
        }
        record.insert(record.end(), 3, 0.0f);
    }
    // This row has the same length as the others. Its start is the total, so the end of the last
    // real row can be read like that of any other, from the row after it.
    record.insert(record.end(), {0.0f, float(total())});
    record.insert(record.end(), size_t(4 * width + 4), 0.0f);
}

} // namespace KUtils
