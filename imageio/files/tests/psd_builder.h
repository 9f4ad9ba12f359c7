/*
 * Assembles Photoshop files in memory, with big-endian numbers and a length before each block.
 * layered() is the usual way in: it turns a list of TestLayer into a layer block through
 * layerBlock(), adds merged planes and an alpha name, and has document() join the sections in file
 * order. stored() encodes the planes, each starting with its own compression code.
 */
#pragma once

// Photoshop documents of 4 x 1 pixels, put together by hand.

#include "imageio/files/tests/byte_builder.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>
#include <zlib.h>

using RGB = std::array<uint8_t, 3>;

// Layers are listed from the bottom up, so a group is written as end, its members, then group().
enum { noSection = 0, openGroup = 1, groupEnd = 3 };

struct Mask {
    int left, right;
    // Needs right - left samples; outside is the value beyond them.
    Bytes samples;
    uint8_t outside = 0, flags = 0; // 2 disabled, 4 inverted
};

struct TestLayer {
    RGB color = {};
    std::string key = "norm";
    int opacity = 255;
    int section = noSection;
    std::string name = "x"; // ASCII
    bool hidden = false, clipped = false;
    int fill = 255;
    int left = 0, right = 4;
    int compression = 0;
    // Ids in file order: -1 takes its row from alpha, 0 to 2 index color.
    std::vector<int> channels = {-1, 0, 1, 2};
    std::vector<Mask> mask = {}; // one or none
    // Used as it stands, so its length must follow any change of left or right.
    Bytes alpha = {255, 255, 255, 255};
};

inline TestLayer group(const char* name = "Group", const char* key = "norm", int opacity = 255) {
    TestLayer layer;
    layer.section = openGroup;
    layer.name = name;
    layer.key = key;
    layer.opacity = opacity;
    layer.right = 0;
    layer.channels = {};
    return layer;
}

inline const TestLayer end = [] {
    TestLayer layer = group("</Layer group>");
    layer.section = groupEnd;
    return layer;
}();

inline Bytes sized(const Bytes& block) { return be32(uint32_t(block.size())) + block; }
// Adds no padding; the data that layerBlock passes has an even length, such as 4 + 2n bytes for a
// name of n letters.
inline Bytes tagged(const char* key, const Bytes& data) { return text("8BIM") + text(key) + sized(data); }
inline Bytes unicode(const std::string& name) {
    Bytes units;
    for (char c : name) units += {0, uint8_t(c)};
    return be32(uint32_t(name.size())) + units;
}

// A plane of one row, depth bits a sample.
inline Bytes stored(Bytes row, int compression, int depth) {
    Bytes wide;
    if (depth == 16) {
        // The low byte 0x77 makes a 16-bit sample differ from a plain widened one: 5 becomes
        // 0x0577.
        for (uint8_t sample : row) wide += {sample, 0x77};
        row = wide;
    }
    // Works from the end so that each difference uses a neighbour not yet changed: 5, 7, 10
    // becomes 5, 2, 3. The row must not be empty.
    if (compression == 3)
        for (size_t i = row.size(); --i > 0;) {
            if (depth == 8)
                row[i] -= row[i - 1];
            else if (i > 2 && i % 2) {
                // Differences run over whole 16-bit samples and wrap: 0x0577 followed by 0x0377
                // stores 0xFE00.
                int difference = (row[i - 1] << 8 | row[i]) - (row[i - 3] << 8 | row[i - 2]);
                row[i - 1] = uint8_t(difference >> 8);
                row[i] = uint8_t(difference);
            }
        }
    // 0x80 is a packet that does nothing; then come all bytes but the last, and the last in a
    // packet of its own. Four bytes pack into seven, and the row must have at least two.
    if (compression == 1) {
        Bytes packed =
            Bytes{0x80, uint8_t(row.size() - 2)} + Bytes(row.begin(), row.end() - 1) + Bytes{0, row.back()};
        row = be16(uint32_t(packed.size())) + packed;
    }
    if (compression >= 2) {
        uLongf size = compressBound(row.size());
        Bytes zipped(size);
        // size goes in as the room available and comes back as the length used, to which the row
        // is cut.
        compress(zipped.data(), &size, row.data(), row.size());
        row.assign(zipped.begin(), zipped.begin() + std::ptrdiff_t(size));
    }
    return be16(uint32_t(compression)) + row;
}

inline Bytes rectangle(int left, int right) {
    return be32(0) + be32(uint32_t(left)) + be32(1) + be32(uint32_t(right));
}

// A layer information block, with its length.
inline Bytes layerBlock(const std::vector<TestLayer>& layers, int depth) {
    // The format wants all records before all planes, in the same order, so addChannel appends to
    // both at once.
    Bytes records, data;
    for (const TestLayer& layer : layers) {
        records +=
            rectangle(layer.left, layer.right) + be16(uint32_t(layer.channels.size() + layer.mask.size()));
        auto addChannel = [&](int id, const Bytes& plane) {
            records += be16(uint32_t(id)) + be32(uint32_t(plane.size()));
            data += plane;
        };
        for (int id : layer.channels) {
            Bytes row =
                id < 0 ? layer.alpha : Bytes(size_t(layer.right - layer.left), layer.color[size_t(id)]);
            addChannel(id, stored(row, layer.compression, depth));
        }
        Bytes mask;
        for (const Mask& m : layer.mask) {
            // Masks are stored unpacked whatever the layer's compression.
            addChannel(-2, stored(m.samples, 0, depth));
            mask = rectangle(m.left, m.right) + Bytes{m.outside, m.flags, 0, 0};
        }
        // The short name is always x; the real one goes into luni.
        Bytes extra = sized(mask) + sized({}) + Bytes{1, 'x', 0, 0} + tagged("luni", unicode(layer.name)) +
                      tagged("iOpa", {uint8_t(layer.fill), 0, 0, 0});
        if (layer.section)
            extra += tagged("lsct", be32(uint32_t(layer.section)) + text("8BIM") + text(layer.key.c_str()));
        // A group's record says pass, and its own blend key goes into lsct instead.
        records += text("8BIM") + text(layer.section ? "pass" : layer.key.c_str()) +
                   Bytes{uint8_t(layer.opacity), layer.clipped, uint8_t(layer.hidden ? 2 : 0), 0} +
                   sized(extra);
    }
    Bytes block = be16(uint32_t(layers.size())) + records + data;
    // Padded before sized() measures it, so the length includes the padding: 10 bytes count as 12.
    block.resize((block.size() + 3) / 4 * 4);
    return sized(block);
}

// The merged image: each plane holds the row for its channel.
inline Bytes document(int mode, int depth, const std::vector<Bytes>& planes, const Bytes& colorTable,
                      const Bytes& resources, const Bytes& layerSection) {
    // One compression code, 0, serves all merged planes, so they must come raw and without codes.
    Bytes file = text("8BPS") + be16(1) + zeros(6) + be16(uint32_t(planes.size())) + be32(1) + be32(4) +
                 be16(uint32_t(depth)) + be16(uint32_t(mode)) + sized(colorTable) + sized(resources) +
                 sized(layerSection) + be16(0);
    for (const Bytes& plane : planes) file += plane;
    return file;
}

// Merged pixels of (1, 2, 3) and an alpha channel called "Matte".
inline Bytes layered(const std::vector<TestLayer>& layers, int depth = 8) {
    // The length 6 keeps the closing zero as part of the name.
    Bytes names = unicode(std::string("Matte\0", 6));
    Bytes resources = text("8BIM") + be16(1045) + be16(0) + sized(names) + zeros(names.size() % 2);
    // At 16 bits the ordinary layer block and the global mask stay empty, and the layers follow
    // under Lr16, whose length is the one layerBlock writes.
    Bytes section = depth == 8 ? layerBlock(layers, depth) + be32(0)
                               : be32(0) + be32(0) + text("8BIM") + text("Lr16") + layerBlock(layers, depth);
    std::vector<Bytes> planes;
    for (uint8_t value : {1, 2, 3, 128}) planes.push_back(stored(Bytes(4, value), 0, depth));
    // Drops the code stored() puts first, as document() writes one for all planes.
    for (Bytes& plane : planes) plane.erase(plane.begin(), plane.begin() + 2);
    return document(3, depth, planes, {}, resources, section + zeros(16));
}
