// The flat form in which render machines exchange buckets: magic, host name, region, channel count; for each
// channel its type and its pixels.

#include "imageio/region/pixel_formats.h"
#include "imageio/region/region_data.h"
#include "platform/debug.h"

#include <cstring>

using namespace KUtils;

namespace {

constexpr int flatMagic = 0x0F000001;
using FlatHeader = KLRegionData::FlatHeader;

} // namespace

// Meant to be called twice: without a buffer it returns the bytes needed, with one it fills it and
// returns 1. Channels without pixels write their type alone, so fewer bytes may be written than
// were asked for. 0 means that the size doesn't fit an int or that the buffer is too small.
int KLRegionData::getBuffer(uint8_t* buffer, int size) {
    int64_t required = int64_t(sizeof(FlatHeader));
    for (const Channel& channel : channels)
        required += 4 + getPixelCount() * getChannelElementSize(channel.type);
    if (required > INT32_MAX) return 0;
    if (!buffer) return int(required);
    if (size < required) {
        platform::debugOutput("[KLRegionData::getBuffer] buffer not large enough\n");
        return 0;
    }
    FlatHeader header{flatMagic, {}, {x0, y0, x1, y1}, int(channels.size())};
    // copy adds no terminator; the zeroed header, with one byte left over, provides it.
    hostName.copy(header.hostName, sizeof header.hostName - 1);
    auto write = [&buffer](const void* data, int64_t bytes) {
        std::memcpy(buffer, data, size_t(bytes));
        buffer += bytes;
    };
    write(&header, sizeof header);
    for (const Channel& channel : channels) {
        write(&channel.type, sizeof channel.type);
        if (channel.buffer)
            write(channel.buffer.get(), getPixelCount() * getChannelElementSize(channel.type));
    }
    return 1;
}

// Returns 0 with region, channels and pixels unchanged if the header or the length doesn't hold
// up.
int KLRegionData::setBuffer(const uint8_t* buffer, int size) {
    FlatHeader header;
    if (size < int(sizeof header)) return 0;
    std::memcpy(&header, buffer, sizeof header);
    header.hostName[sizeof header.hostName - 1] = 0;
    const int* r = header.region;
    // In 64 bits, as the difference of two ints can overflow an int: -2000000000 to 2000000000 is
    // 4000000000 wide, and is refused.
    int64_t w = int64_t(r[2]) - r[0], h = int64_t(r[3]) - r[1];
    if (header.magic != flatMagic || std::min(w, h) < 0 || std::max(w, h) > INT32_MAX || w * h > INT32_MAX)
        return 0;

    // Find all that will be copied before anything changes.
    struct Copy {
        size_t channel;
        int64_t offset;
    };
    std::vector<Copy> copies;
    bool labelled = false;
    int64_t offset = sizeof header;
    for (size_t i = 0; i < channels.size() && int64_t(i) < header.channelCount; i++) {
        int type;
        labelled |= channels[i].alias == channelDRBucket;
        if (offset + int64_t(sizeof type) > size) return 0;
        std::memcpy(&type, buffer + offset, sizeof type);
        offset += sizeof type;
        // A type that differs ends the list, since the pixels behind it may have another size; the
        // channels before it are still taken.
        if (type != channels[i].type) break;
        if (channels[i].flags & channelWithoutPixelBuffer) continue;
        copies.push_back({i, offset});
        offset += w * h * getChannelElementSize(type);
        if (offset > size) return 0;
    }

    // allocBuffers measures its buffers against the region, so the region goes first; the copies
    // come last because they need those buffers.
    setRegion(r);
    allocBuffers();
    for (const Copy& copy : copies) {
        Channel& channel = channels[copy.channel];
        std::memcpy(channel.buffer.get(), buffer + copy.offset,
                    size_t(w * h * getChannelElementSize(channel.type)));
    }
    if (labelled) labelBucket(header.hostName);
    return 1;
}
