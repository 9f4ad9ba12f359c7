#pragma once

// The render image file "klimg": a header, then tags back to back, each with its data. The last one is a
// table of the others, so that a bucket is found without reading all. Numbers are little-endian, as in
// memory.

#include <array>
#include <cstdint>

enum KLImgTag : int32_t {
    tagResolution = 256, // p0 width, p1 height, p2 pixel aspect as a float's bits
    tagTileInfo,         // p0, p1 bucket size, p2 buckets differ in size
    // Pixels of a channel: p1 to p4 x, y, width, height, p5 and p6 the writer's, p7 index in the channel
    // list. p0 is the channel's type, and in texture tiles its alias.
    tagFloat3Data,
    tagFloat2Data,
    tagFloatData,
    tagIntData,
    tagChannelList, // p0 channels, p1 size of a record
    tagInfoTable,   // p0 entries
    tagCamera,
    tagRenderRegion,
    tagPreview, // p0 width, p1 height; three bytes a pixel
    tagSceneInfo,
    tagStamp, // p0 bytes
    tagNote,
    tagAlphaKind, // p0 an AlphaKind
    tagSource,    // of a converted file: p0 and p1 its size, p2 and p3 its time of change
};

// Bytes of so many pixels; -1 when a tag cannot hold them.
constexpr int64_t getPixelBytes(int32_t width, int32_t height, int size) {
    const int64_t count = int64_t(width) * height;
    return width < 0 || height < 0 || count > INT32_MAX / size ? -1 : count * size;
}

struct KLImgTagHeader {
    int32_t type, size; // with this header
    std::array<int32_t, 8> p;

    int64_t getDataSize() const { return int64_t(size) - 40; }
    bool isChannelData() const { return type >= tagFloat3Data && type <= tagIntData; }
    int getElementSize() const { return type == tagFloat3Data ? 12 : type == tagFloat2Data ? 8 : 4; }
    int64_t getElementBytes() const { return getPixelBytes(p[3], p[4], getElementSize()); }
};
static_assert(sizeof(KLImgTagHeader) == 40);

struct INFOTAG {
    KLImgTagHeader tag;
    int64_t offset;
};
static_assert(sizeof(INFOTAG) == 48);

struct [[gnu::packed]] KLImgHeader {
    char magic[4];
    int32_t version[2];
    int64_t tableOffset; // 0: there is none
    int32_t flags;
    int32_t reserved[2];

    static constexpr int32_t compressedData = 1;
    bool isCompressed() const { return flags & compressedData; }
};
static_assert(sizeof(KLImgHeader) == 32);

struct KLImgChannelRecord {
    int32_t index, type, alias, flags;
    char name[64];
};
static_assert(sizeof(KLImgChannelRecord) == 80);

constexpr int klimgNoteSize = 1024;
