/*
 * Packs bundles and results into bytes and back, and holds the two steps around rendering: a
 * bundle is expanded into samples, and the rendered samples are averaged into one block per pass.
 * Both steps walk the same schedule. Averaging relies on the order in which the samples were made,
 * with a pixel's samples side by side and passes one after another, so nothing in between may
 * reorder or drop any.
 */
#include "engines/rt/work/bundle.h"

#include "engines/rt/work/work_list.h"
#include "sdk/sampling/sampler_tables.h"

#include <array>
#include <numeric>
#include <stdexcept>

namespace KUtils {

namespace {

// Nothing else says that a bundle ends with a pick request.
constexpr std::array<uint32_t, 3> pickMarker = {0xB035F00E, 0x5C12C950, 0x111C872E};
constexpr size_t trailerSize = sizeof(PickRequest) + sizeof pickMarker;
static_assert(trailerSize == 44);

constexpr uint32_t pixelDimension = 0, survivalDimension = 797;

// The marked positions, counted from the first one that is not skipped.
std::vector<uint32_t> findOffsets(const Bundle& bundle, const Schedule& schedule) {
    const RTBundleHeader& header = bundle.header;
    const uint64_t pixels = schedule.pixelOrder.size();
    // Checked before any list is decoded or filled, so that wrong numbers cannot ask for huge
    // amounts of memory. The product is taken in 64 bits, where it cannot wrap: 65536 positions
    // with 64 samples each just reach mostSamples, one position more is too much.
    const bool fits = header.samplesPerPixel >= 1 &&
                      header.samplesPerPixel <= Controls::mostSamplesPerPixel &&
                      uint64_t(header.sampledPositions) * header.samplesPerPixel <= Bundle::mostSamples &&
                      header.firstSample < schedule.passStart(Bundle::lastPass) && header.skipped <= pixels &&
                      header.positions <= Bundle::mostPasses * pixels;
    std::optional<std::vector<uint32_t>> offsets;
    if (fits && !bundle.workList.empty()) {
        offsets = decodeWorkList(bundle.workList, header.positions);
    } else if (fits && header.positions == header.sampledPositions) {
        offsets.emplace(header.sampledPositions);
        std::iota(offsets->begin(), offsets->end(), 0);
    }
    // Also catches numbers that failed above, and an empty work list whose header says that some
    // positions get no samples.
    if (!offsets || offsets->size() != header.sampledPositions)
        throw std::logic_error("The numbers of a bundle do not fit each other");
    return std::move(*offsets);
}

bool isFinite(const AColor& color, const Color& backdrop) {
    // One sum tests all parts, since an infinity or NaN in any term leaves it without a finite
    // value.
    return std::isfinite(color.color.power() + color.alpha + backdrop.power());
}

} // namespace

// --- bundles

std::vector<std::byte> Bundle::encode() const {
    std::vector<std::byte> block;
    RTBundleHeader written = header;
    // The length comes from the list itself, whatever the header said. The changes have no length
    // of their own: the reader takes what is left.
    written.workListBytes = uint32_t(workList.size());
    appendValue(block, written);
    appendValues<std::byte>(block, workList);
    appendValues<std::byte>(block, changes);
    if (pick) {
        appendValue(block, *pick);
        appendValue(block, pickMarker);
    }
    return block;
}

std::optional<Bundle> Bundle::decode(Bytes bytes) {
    Bundle bundle;
    Bytes list;
    if (!takeValue(bytes, bundle.header) || !takeBytes(bytes, bundle.header.workListBytes, list)) return {};
    if (!bundle.getRegion().isValid()) return {};
    bundle.workList.assign(list.begin(), list.end());
    // An empty change list still has 8 bytes, so a pick needs more than the 44 of the trailer.
    // With 52 bytes left and the marker at the end, 8 are changes and 44 the trailer.
    if (bytes.size() > trailerSize &&
        std::ranges::equal(bytes.last(sizeof pickMarker), std::as_bytes(std::span(pickMarker)))) {
        Bytes trailer = bytes.last(trailerSize);
        takeValue(trailer, bundle.pick.emplace());
        bytes = bytes.first(bytes.size() - trailerSize);
    }
    bundle.changes.assign(bytes.begin(), bytes.end());
    return bundle;
}

void generateBundleSamples(const Bundle& bundle, const Schedule& schedule, std::vector<RTSample>& out) {
    const RTBundleHeader& header = bundle.header;
    const Region& region = schedule.region;
    out.clear();
    for (uint32_t offset : findOffsets(bundle, schedule)) {
        const uint64_t position = header.firstSample + header.skipped + offset;
        const int pass = schedule.passOf(position);
        const PixelPosition pixel = schedule.getPixel(pass, position);
        const uint32_t seed = pixelSeed(pixel.x, pixel.y);
        // Passes before coarsePasses all start at index 0, and each later one goes on where the
        // one before it ended. With 4 samples per pixel, pass coarsePasses starts at 4 and the
        // next at 8.
        const uint32_t firstIndex = uint32_t(std::max(pass - (coarsePasses - 1), 0)) * header.samplesPerPixel;
        for (uint32_t j = 0; j < header.samplesPerPixel; j++) {
            const uint32_t index = firstIndex + j;
            const auto [u, v] = getSamplerValuePair(seed, index, pixelDimension, 0);
            const auto survival = float(getSamplerValue(seed, index, survivalDimension, 0));
            // As floats, the numbers may have been rounded up to 1.
            auto fraction = [](float value) { return value < 1 ? value : 0; };
            // A fraction of 1 would put the sample into the next pixel. x and y are places in the
            // image, while px and py count from the region's corner. The header is only pointed
            // at, so the bundle must outlive this use of it.
            out.push_back({region.x + pixel.x + double(fraction(u)), region.y + pixel.y + double(fraction(v)),
                           pixel.x, pixel.y, AColor(0, 0, 0, 0), int(index), seed, fraction(survival), pass,
                           &header});
        }
    }
}

// --- results

std::vector<std::byte> ResultBlock::encode() const {
    std::vector<std::byte> block;
    appendValue(block, header);
    appendValues<PixelSample>(block, samples);
    if (pick) {
        appendValue(block, uint32_t(pick->hits.size()));
        appendValue(block, pick->tag);
        appendValues<RTPickHit>(block, pick->hits);
    }
    return block;
}

std::optional<ResultBlock> ResultBlock::decode(Bytes bytes, int sampleCount) {
    ResultBlock result;
    if (!takeValue(bytes, result.header) || !takeValues(bytes, uint64_t(sampleCount), result.samples))
        return {};
    // A single NaN would spoil every later sum it enters, so such a pixel becomes black and
    // transparent but keeps its place.
    for (PixelSample& sample : result.samples)
        if (!isFinite(sample.color, sample.backdrop)) sample = {sample.x, sample.y, AColor(0, 0, 0, 0)};
    if (bytes.empty()) return result;
    Pick& pick = result.pick.emplace();
    uint32_t count;
    if (!takeValue(bytes, count) || !takeValue(bytes, pick.tag) || !takeValues(bytes, count, pick.hits))
        return {};
    return result;
}

std::vector<ResultBlock> collectResults(const Bundle& bundle, const Schedule& schedule,
                                        std::span<const RTSample> traced) {
    const RTBundleHeader& header = bundle.header;
    const Region& region = schedule.region;
    std::vector<ResultBlock> blocks;
    // The range starts at firstSample, before the skipped positions, so these count for their pass
    // as well. A pass in which nothing was sampled still gets a block.
    schedule.forPasses(header.firstSample, header.skipped + header.positions, [&](int pass, uint64_t count) {
        ResultBlock& block = blocks.emplace_back();
        for (; !traced.empty() && traced[0].pass == pass; traced = traced.subspan(header.samplesPerPixel)) {
            AColor sum(0, 0, 0, 0);
            Color backdrop;
            for (const RTSample& sample : traced.first(header.samplesPerPixel)) {
                if (!isFinite(sample.color, sample.backdrop)) continue;
                sum += sample.color;
                backdrop += sample.backdrop;
            }
            // Samples left out above still count in the divisor: of four, with one NaN and three
            // of value 1, the mean is 0.75.
            const float share = 1 / float(header.samplesPerPixel);
            block.samples.push_back({uint16_t(traced[0].px + region.x), uint16_t(traced[0].py + region.y),
                                     sum * share, backdrop * share});
        }
        // If the bundle covers 100 positions of this pass and 30 were sampled, 70 are reported as
        // skipped.
        block.header.skipped = count - block.samples.size();
        block.header.slotByte = getSlotByte(pass);
        block.header.ticket = bundle.getTicket();
    });
    if (!blocks.empty()) blocks.back().header.isLast = 1;
    return blocks;
}

} // namespace KUtils
