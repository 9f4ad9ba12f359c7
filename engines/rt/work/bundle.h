#pragma once

// What travels between the engine's image and those who render for it, on this machine or another: bundles of
// work one way, blocks of results the other. Readers check everything.

#include "engines/common/gpu_engine.h"
#include "engines/rt/work/bytes.h"
#include "engines/rt/work/schedule.h"

#include <optional>

namespace KUtils {

struct PickRequest {
    double x, y;    // in the image
    double epsilon; // hits that follow one another closer than this are one
    int32_t maxHitsPlus1, tag;
};

struct Bundle {
    static constexpr uint64_t mostSamples = 1 << 22;
    static constexpr int mostPasses = 8; // that a work list may go through
    static constexpr int lastPass = INT32_MAX / 2;

    RTBundleHeader header{};
    std::vector<std::byte> workList; // empty: every position gets samples
    std::vector<std::byte> changes;  // of the scene, as the command queue lists them
    std::optional<PickRequest> pick;

    static constexpr size_t emptyChangeList = 8; // bytes
    bool hasChanges() const { return changes.size() > emptyChangeList; }
    Region getRegion() const {
        return {header.regionX, header.regionY, header.regionWidth, header.regionHeight};
    }
    uint32_t getTicket() const { return uint32_t(header.firstSample); }

    std::vector<std::byte> encode() const;
    static std::optional<Bundle> decode(Bytes);
};

// The samples of a bundle with their places in the image, those of a pixel side by side. Throws when the
// bundle's numbers do not fit each other or the schedule.
void generateBundleSamples(const Bundle&, const Schedule&, std::vector<RTSample>& out);

// The mean of a pixel's samples in one pass.
struct PixelSample {
    uint16_t x, y; // in the image
    AColor color;
    Color backdrop = {}; // the part of `color` that shows the environment, see ShadeResult
};
static_assert(sizeof(PixelSample) == 32);

// Passes are collected in a ring of slots.
constexpr int slotCount = 128;
constexpr uint8_t coarseSlot = 0x80;
constexpr uint8_t getSlotByte(int pass) {
    return uint8_t(pass % slotCount) | (pass < coarsePasses ? coarseSlot : 0);
}

// What a bundle has brought for one pass.
struct ResultBlock {
    struct Header {
        uint64_t skipped = 0; // positions of the pass that got no sample
        uint8_t slotByte = 0;
        uint8_t isLast = 0; // of its bundle
        uint16_t unused = 0;
        uint32_t ticket = 0; // of its bundle
    } header;
    struct Pick {
        uint32_t tag;
        std::vector<RTPickHit> hits;
    };

    std::vector<PixelSample> samples;
    std::optional<Pick> pick;

    std::vector<std::byte> encode() const;
    static std::optional<ResultBlock> decode(Bytes, int sampleCount);
};
static_assert(sizeof(ResultBlock::Header) == 16 && sizeof(RTPickHit) == 16);

// A block for each pass that the bundle touches.
std::vector<ResultBlock> collectResults(const Bundle&, const Schedule&, std::span<const RTSample> traced);

} // namespace KUtils
