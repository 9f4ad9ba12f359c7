// Reads a light map: indirect light that was stored in a file. The file holds the mark "kllmap1" with a
// closing zero, the numbers of samples and of nodes, the samples, and the nodes, which give their children by
// index; all in little-endian words.

#include "sdk/files/file_stream.h"

#include <kelo/gpu_source.h>

#include <cstring>

using namespace KUtils;

namespace {

struct Header {
    char mark[8];
    uint32_t sampleCount, nodeCount;
};

struct StoredNode {
    float f0to5[6];
    uint32_t flags;
    float f7;
    int32_t left, right; // -1: none
    float f10;
};

constexpr uint32_t leftIsSample = 0x80, rightIsSample = 0x40;

template<class T> bool read(PStream& stream, T& record) {
    unsigned count = 0;
    return stream.read(&record, sizeof record, count) == 0 && count == sizeof record;
}

// A child node must stand behind its parent in the file, so that no walk through the tree goes in circles.
bool findChild(LightMap& map, int64_t parent, int32_t number, bool isSample, void*& child) {
    if (number == -1) return true;
    if (isSample && number >= 0 && number < map.samples.count()) child = &map.samples[number];
    if (!isSample && number > parent && number < map.nodes.count()) child = &map.nodes[number];
    return child != nullptr;
}

bool readMap(PStream& stream, LightMap& map) {
    Header header;
    if (!read(stream, header) || std::memcmp(header.mark, "kllmap1", sizeof header.mark) != 0) return false;
    const uint64_t size =
        sizeof header + header.sampleCount * sizeof(LightMapSample) + header.nodeCount * sizeof(StoredNode);
    if (size != uint64_t(stream.getSize())) return false;

    for (uint32_t i = 0; i < header.sampleCount; i++)
        if (!read(stream, *map.samples.newElement())) return false;
    for (uint32_t i = 0; i < header.nodeCount; i++) map.nodes.newElement();
    for (uint32_t i = 0; i < header.nodeCount; i++) {
        StoredNode stored;
        if (!read(stream, stored)) return false;
        KDNode& node = map.nodes[i];
        std::copy_n(stored.f0to5, 6, node.f0to5);
        node.flags = stored.flags;
        node.f7 = stored.f7;
        node.f10 = stored.f10;
        if (!findChild(map, i, stored.left, stored.flags & leftIsSample, node.left) ||
            !findChild(map, i, stored.right, stored.flags & rightIsSample, node.right))
            return false;
    }
    return true;
}

} // namespace

int LightMap::loadLightMap(const char* path) {
    freeMem();
    PFileStream file;
    if (path && file.openFile(path, fileRead, shareRead, openExisting) == 0 && readMap(file, *this)) return 0;
    freeMem();
    return 1;
}

void LightMap::freeMem() {
    samples.freeMem();
    nodes.freeMem();
}
