// OpenEXR: reading, and writing of pixels in memory.

#include "imageio/formats/exr/exr.h"

#include "imageio/codec/codecs.h"
#include "imageio/codec/library_files.h"
#include "imageio/formats/exr/exr_files.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfInputFile.h>
#include <ImfRgbaFile.h>
#include <ImfThreading.h>
#include <ImfTiledRgbaFile.h>

#include <algorithm>
#include <strings.h>
#include <vector>

using Imath::Box2i;
using KUtils::AColor;

void setIMGINFOFromEXR(IMGINFO* info, const Box2i& data, const Box2i& display) {
    *info = {};
    info->width = info->dataWidth = data.max.x - data.min.x + 1;
    info->height = info->dataHeight = data.max.y - data.min.y + 1;
    info->dataX = data.min.x;
    info->dataY = data.min.y;
    info->displayX = display.min.x;
    info->displayY = display.min.y;
    info->displayWidth = display.max.x - display.min.x + 1;
    info->displayHeight = display.max.y - display.min.y + 1;
    info->bitsPerPixel = 32;
    info->channels = 4;
}

void requireEXRData(const char* fileName, const Imf::Header& header) {
    const Box2i& window = header.dataWindow();
    double bytes = 0;
    for (auto i = header.channels().begin(); i != header.channels().end(); ++i) {
        const Imf::Channel& channel = i.channel();
        bytes += (channel.type == Imf::HALF ? 2.0 : 4.0) / channel.xSampling / channel.ySampling;
    }
    bytes *= (double(window.max.x) - window.min.x + 1) * (double(window.max.y) - window.min.y + 1);
    const Imf::Compression compression = header.compression();
    const bool unlimited = compression == Imf::DWAA_COMPRESSION || compression == Imf::DWAB_COMPRESSION;
    requireData(fileName, bytes, compression == Imf::NO_COMPRESSION ? 1 : unlimited ? 1e6 : 4096);
}

ErrorCode LoadEXRHeader(const char* fileName, IMGINFO* info) {
    return readEXR([&] {
        Imf::StdIFStream_PStream stream(fileName);
        const Imf::InputFile file(stream, Imf::globalThreadCount());
        const Imf::Header& header = file.header();
        IMGINFO image;
        setIMGINFOFromEXR(&image, header.dataWindow(), header.displayWindow());
        image.bitsPerPixel = 16;
        for (auto i = header.channels().begin(); i != header.channels().end(); ++i)
            for (const char* color : {"R", "G", "B", "A"})
                if (!strcasecmp(i.name(), color) && i.channel().type == Imf::FLOAT) image.bitsPerPixel = 32;
        if (info) *info = image;
    });
}

ErrorCode LoadEXRFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return readEXR([&] {
        Imf::StdIFStream_PStream stream(fileName);
        Imf::InputFile file(stream, Imf::globalThreadCount());
        const Imf::Header& header = file.header();
        const Box2i& window = header.dataWindow();
        requireEXRData(fileName, header);
        IMGINFO image;
        setIMGINFOFromEXR(&image, window, header.displayWindow());
        allocateImage(buffer, image.width, image.height);

        const Imf::ChannelList& channels = header.channels();
        const bool grey = channels.findChannel("Y") && !channels.findChannel("R") &&
                          !channels.findChannel("G") && !channels.findChannel("B");
        const int bandRows = std::clamp((8 << 20) / int(sizeof(AColor)) / image.width, 1, image.height);
        std::vector<AColor> band(size_t(image.width) * bandRows);
        for (int top = 0; top < image.height; top += bandRows) {
            const int rows = std::min(bandRows, image.height - top);
            const Box2i lines({window.min.x, window.min.y + top},
                              {window.max.x, window.min.y + top + rows - 1});
            Imf::FrameBuffer frame;
            const auto add = [&](const char* name, float& first, double fill) {
                frame.insert(name,
                             Imf::Slice::Make(Imf::FLOAT, &first, lines, sizeof(AColor), 0, 1, 1, fill));
            };
            add(grey ? "Y" : "R", band[0].color.r, 0);
            add("G", band[0].color.g, 0);
            add("B", band[0].color.b, 0);
            add("A", band[0].alpha, 1);
            file.setFrameBuffer(frame);
            file.readPixels(lines.min.y, lines.max.y);
            if (grey)
                for (AColor& pixel : band) pixel.color = KUtils::Color(pixel.color.r);
            for (int y = 0; y < rows; y++)
                buffer->setPixels(0, top + y, image.width, &band[size_t(y) * size_t(image.width)]);
        }
        if (info) *info = image;
    });
}

ErrorCode LoadEXRFileRGBA32(const char* fileName, uint32_t* packedPixels, IMGINFO* info) {
    return readEXR([&] {
        Imf::StdIFStream_PStream stream(fileName);
        Imf::RgbaInputFile file(stream, Imf::globalThreadCount());
        const Box2i& window = file.dataWindow();
        requireEXRData(fileName, file.header());
        IMGINFO image;
        setIMGINFOFromEXR(&image, window, file.displayWindow());
        std::vector<Imf::Rgba> pixels(size_t(image.width) * image.height);
        file.setFrameBuffer(Imf::ComputeBasePointer(pixels.data(), window), 1, size_t(image.width));
        file.readPixels(window.min.y, window.max.y);
        const auto toByte = [](float value) {
            return value > 0 ? uint32_t(std::min(value * 256, 255.0f)) : 0;
        };
        std::transform(pixels.begin(), pixels.end(), packedPixels, [&](const Imf::Rgba& p) {
            return toByte(p.a) << 24 | toByte(p.r) << 16 | toByte(p.g) << 8 | toByte(p.b);
        });
        if (info) *info = image;
    });
}

ErrorCode LoadEXRLevel(const char* fileName, ImgBuffer* buffer, IMGINFO* info, int level) {
    return readEXR([&] {
        Imf::StdIFStream_PStream stream(fileName);
        Imf::TiledRgbaInputFile file(stream, Imf::globalThreadCount());
        requireEXRData(fileName, file.header());
        if (!file.isValidLevel(level, level)) throw ImgErrorCode::read;
        const int width = file.levelWidth(level), height = file.levelHeight(level);
        std::vector<Imf::Rgba> pixels(size_t(width) * height);
        file.setFrameBuffer(Imf::ComputeBasePointer(pixels.data(), file.dataWindow().min, width), 1,
                            size_t(width));
        file.readTiles(0, file.numXTiles(level) - 1, 0, file.numYTiles(level) - 1, level);
        allocateImage(buffer, width, height);
        const Imf::Rgba* p = pixels.data();
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++, p++) buffer->setPixel(x, y, AColor(p->r, p->g, p->b, p->a));
        if (info) {
            *info = {};
            info->width = width;
            info->height = height;
            info->bitsPerPixel = 32;
            info->channels = 4;
        }
    });
}

ErrorCode getTiledEXRSize(const char* fileName, int* width, int* height) {
    return readEXR([&] {
        Imf::StdIFStream_PStream stream(fileName);
        const Imf::TiledRgbaInputFile file(stream, Imf::globalThreadCount());
        const Box2i& window = file.dataWindow();
        *width = window.max.x - window.min.x + 1;
        *height = window.max.y - window.min.y + 1;
    });
}

template<class ToRgba>
static ErrorCode savePixels(const char* fileName, const IMGINFO* info, const ToRgba& toRgba) {
    try {
        writeEXR(fileName, [&](Imf::OStream& stream) {
            const Imf::Header header(info->width, info->height, 1, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                                     Imf::PIZ_COMPRESSION);
            Imf::RgbaOutputFile file(stream, header, Imf::WRITE_RGBA, Imf::globalThreadCount());
            std::vector<Imf::Rgba> pixels(size_t(info->width) * info->height);
            for (size_t i = 0; i < pixels.size(); i++) pixels[i] = toRgba(i);
            file.setFrameBuffer(pixels.data(), 1, size_t(info->width));
            file.writePixels(info->height);
        });
        return {};
    } catch (const std::bad_alloc&) {
        return imgError(ImgErrorCode::memory);
    } catch (...) {
        return imgError(ImgErrorCode::write);
    }
}

ErrorCode SaveEXRFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return savePixels(fileName, info, [&](size_t i) {
        const AColor color = AColor::fromARGB32(packedPixels[i]);
        return Imf::Rgba(color.color.r, color.color.g, color.color.b, color.alpha);
    });
}

ErrorCode SaveEXRFileFloat(const char* fileName, const IMGINFO* info, const float* rgba) {
    return savePixels(fileName, info, [&](size_t i) {
        const float* p = rgba + i * 4;
        return Imf::Rgba(toHalf(p[0]), toHalf(p[1]), toHalf(p[2]), toHalf(p[3]));
    });
}
