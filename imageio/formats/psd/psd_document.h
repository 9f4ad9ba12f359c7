#pragma once

// A Photoshop document as the reader finds it. Pixels stay in the file until somebody asks for them;
// everything is brought to 8 bits and cut to the image.

#include "imageio/codec/codec_io.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace psd {

struct Rect {
    int64_t top = 0, left = 0, bottom = 0, right = 0; // bottom and right are the first outside

    int64_t width() const { return std::max<int64_t>(right - left, 0); }
    int64_t height() const { return std::max<int64_t>(bottom - top, 0); }
    bool empty() const { return !width() || !height(); }
    bool contains(int64_t x, int64_t y) const { return x >= left && x < right && y >= top && y < bottom; }
    size_t index(int64_t x, int64_t y) const { return size_t((y - top) * width() + x - left); }
    Rect cut(const Rect& to) const {
        return {std::max(top, to.top), std::max(left, to.left), std::min(bottom, to.bottom),
                std::min(right, to.right)};
    }
    Rect join(const Rect& other) const {
        if (empty()) return other;
        if (other.empty()) return *this;
        return {std::min(top, other.top), std::min(left, other.left), std::max(bottom, other.bottom),
                std::max(right, other.right)};
    }
};

struct Pixel {
    uint8_t r = 0, g = 0, b = 0, a = 0;
};

struct Canvas {
    Rect rect;
    std::vector<Pixel> pixels;

    Canvas() = default;
    explicit Canvas(const Rect& rect) : rect(rect), pixels(size_t(rect.width() * rect.height())) {}
    Pixel& at(int64_t x, int64_t y) { return pixels[rect.index(x, y)]; }
};

enum ChannelId { transparency = -1, userMask = -2 }; // and the colours 0, 1, 2, 3

struct Channel {
    int id = 0;
    Rect area;
    int compression = 0;  // 0 raw, 1 PackBits, 2 zip, 3 zip with prediction
    int64_t rowTable = 0; // PackBits: where the stored length of each row stands
    int64_t position = 0, length = 0;
};

struct LayerMask {
    Rect area;
    uint8_t outside = 0; // its value there
    bool disabled = false, inverted = false;
};

struct Layer {
    enum Section { layer, group, groupEnd };

    std::vector<Channel> channels;
    Rect rect;
    std::string blendKey;
    uint8_t opacity = 255;
    bool visible = true, clipped = false;
    std::u16string name;
    Section section = layer;
    std::unique_ptr<LayerMask> mask;

    const Channel* find(int id) const {
        auto found =
            std::find_if(channels.begin(), channels.end(), [&](const Channel& c) { return c.id == id; });
        return found == channels.end() ? nullptr : &*found;
    }
};

enum Mode { bitmap, greyscale, indexed, rgb, cmyk, multichannel = 7, duotone, lab };

struct Header {
    Rect rect;
    int channels, depth, mode;
};
Header readHeader(FileReader& file);

struct Document : Header {
    // Throws ImgErrorCode. Layers are read on request only, as most callers want the merged image.
    Document(const char* fileName, bool withLayers);

    // The samples of a channel with 8 bits each, over the part of its area that lies within clip; a damaged
    // or missing part reads as zeros.
    std::vector<uint8_t> readChannel(const Channel& channel, const Rect& clip);
    int colorCount() const;
    Pixel toRGB(const uint8_t* components) const; // opaque

    FileReader file;
    std::vector<Pixel> colorTable; // empty or 256 entries
    std::vector<std::u16string> alphaNames;
    std::vector<Layer> layers; // the lowest first
    std::vector<Channel> merged;
    bool mergedIsTransparent = false; // as its first alpha channel says; not known once layers are read

private:
    void readColorTable();
    void readResources();
    void readDuotoneColors(int64_t end);
    std::u16string readName(int64_t end);
    void readLayerSection();
    void skipLayerSection();
    void readLayers(int64_t sectionEnd);
    Layer readLayerRecord(int64_t end);
    void readLayerExtras(Layer& layer, int64_t end);
    void locateChannel(Layer& layer, Channel& channel, int64_t end);
    void readMerged();
};

// A byte of a fraction, truncated; the sliver keeps a byte that went through a fraction unchanged.
inline uint8_t toByte(float fraction) {
    return fraction > 0 ? uint8_t(std::min(fraction * 255 + 0.002f, 255.0f)) : 0;
}

std::u16string fromUTF8(const char* text);

// What a load delivers: the merged image when either name is empty or the layer is "Composite", else the
// top-level group of that name. alphaName chooses an alpha channel of the document; "Default" leaves the
// alpha as it is, and without a name the merged image has its own transparency.
Canvas compose(Document& document, const char* layerName, const char* alphaName);

} // namespace psd
