#include "plugins/common/lights/light_tex_map.h"

#include "plugins/common/gpu/light_records.h"

#include <kelo/renderer.h>

#include <array>
#include <bit>

namespace KUtils {

namespace {

// The last cell that begins at or before the value.
int findCell(const double* starts, int count, double value) {
    return std::clamp(int(std::upper_bound(starts, starts + count, value) - starts) - 1, 0, count - 1);
}
double fraction(const double* starts, int cell, double value) {
    const double size = starts[cell + 1] - starts[cell];
    return size > 0 ? std::clamp((value - starts[cell]) / size, 0.0, 1.0) : 0;
}
double density(const double* starts, int cell, int count) {
    return starts[count] > 0 ? (starts[cell + 1] - starts[cell]) / starts[count] * count : 0;
}
void blendWithEven(double* starts, int count, float adaptivity) {
    for (int i = 0; i < count; i++)
        starts[i] = adaptivity * starts[i] + (1 - adaptivity) * i * starts[count] / count;
}

struct Rows : MultiThreadedFor {
    explicit Rows(const std::function<void(int, int)>& read) : read(read) {}
    void iteration(int y, int*, int thread, int) override { read(y, thread); }
    const std::function<void(int, int)>& read;
};

} // namespace

bool LightTexMap::build(KeloRenderer* renderer, const Evaluate& evaluate) {
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    const int size = std::max(resolution, 1), threads = std::max(sequence.numThreads, 1);
    colors.resize(size_t(size) * size_t(size));
    columnStarts.resize(size_t(size) * size_t(size + 1));
    rowStarts.assign(size_t(size + 1), 0);
    width = size;

    std::vector<KeloContext*> contexts;
    for (int i = 0; i < threads; i++) contexts.push_back(renderer->getThreadData(i)->newContext());
    const std::function readRow = [&](int y, int thread) {
        double sum = 0;
        double* starts = &columnStarts[size_t(y) * size_t(size + 1)];
        for (int x = 0; x < size; x++) {
            Color color = evaluate(*contexts[size_t(thread)], (float(x) + 0.5f) / float(size),
                                   (float(y) + 0.5f) / float(size));
            if (!std::isfinite(color.intensity())) color = Color(); // such a texel would draw all samples
            colors[size_t(y) * size_t(size) + size_t(x)] = color;
            starts[x] = sum;
            sum += std::max(0.0f, color.intensity());
        }
        starts[size] = sum;
        blendWithEven(starts, size, adaptivity);
    };
    const int aborted = Rows(readRow).run(sequence.threadManager, size, threads, sequence.progress, 0);
    for (KeloContext* context : contexts) context->release();

    height = aborted ? 0 : size;
    for (int y = 0; y < height; y++) rowStarts[size_t(y) + 1] = rowStarts[size_t(y)] + row(y)[size];
    blendWithEven(rowStarts.data(), height, adaptivity);
    return isBuilt();
}

LightTexMap::Texel LightTexMap::texel(int x, int y) const {
    const double p = density(rowStarts.data(), y, height) * density(row(y), x, width);
    return {0, 0, colors[size_t(y) * size_t(width) + size_t(x)], p >= 1e-12 ? float(1 / p) : unlimited};
}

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

LightTexMap::Texel LightTexMap::lookup(float u, float v) const {
    const auto cell = [](float x, int count) { // NaN gives the first cell
        return int(std::min(std::max(0.0f, x * float(count)), float(count - 1)));
    };
    Texel found = texel(cell(u, width), cell(v, height));
    found.u = u;
    found.v = v;
    return found;
}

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
    record.insert(record.end(), {0.0f, float(total())});
    record.insert(record.end(), size_t(4 * width + 4), 0.0f);
}

} // namespace KUtils
