// OpenEXR: the images of a frame buffer.

#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/formats/exr/exr_files.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfOutputFile.h>
#include <ImfThreading.h>

#include <cstdio>
#include <vector>

static Imf::Header makeHeader(int width, int height) {
    Imf::Header header(width, height, 1, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                       exrCompression(imageWriterSettings.exrCompression, Imf::ZIP_COMPRESSION));
    const ErrorCode error = setEXRExtraAttributes(header, imageWriterSettings.exrAttributes.c_str());
    if (error.error()) {
        char text[512];
        error.getErrorString(text, sizeof text);
        std::fprintf(stderr, "%s\n", text);
    }
    if (imageWriterSettings.exrCamera.valid) setEXRCamera(header, imageWriterSettings.exrCamera.camera);
    return header;
}

static void saveRows(Imf::OStream& stream, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                     int flags) {
    const int width = pixels->getWidth(), height = pixels->getHeight();
    Imf::Header header = makeHeader(width, height);
    KUtils::ChannelInfo channel = {};
    const bool ids = flags & KUtils::writerIntegerIDs && pixels->getChannelInfo(colorChannel, &channel) &&
                     channel.type == KUtils::channelTypeInt;
    const Imf::PixelType type = ids ? Imf::UINT : imageWriterSettings.exrBits == 32 ? Imf::FLOAT : Imf::HALF;

    const size_t values = ids ? 1 : 4; // a pixel
    std::vector<float> row(values * size_t(width));
    Imf::FrameBuffer frame;
    const auto add = [&](const char* name, size_t value) {
        header.channels().insert(name, Imf::Channel(type));
        char* first = reinterpret_cast<char*>(row.data() + value);
        frame.insert(name,
                     Imf::Slice(type, first, values * sizeof(float), 0)); // every line from the same place
    };
    if (ids) {
        add(channel.name, 0);
    } else {
        add("R", 0);
        add("G", 1);
        add("B", 2);
        if (alphaChannel >= 0) add("A", 3);
    }

    Imf::OutputFile file(stream, header, Imf::globalThreadCount());
    file.setFrameBuffer(frame);
    for (int y = 0; y < height; y++) {
        readPixelRow(pixels, colorChannel, alphaChannel, y, ids ? 102 : 303, false, row.data(),
                     row.size() * sizeof(float));
        if (type == Imf::HALF) toHalfInPlace(row);
        file.writePixels(1);
    }
}

ErrorCode SaveEXRFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                      int flags) {
    return catchImgErrors([&] {
        try {
            writeEXR(fileName, [&](Imf::OStream& stream) {
                saveRows(stream, pixels, colorChannel, alphaChannel, flags);
            });
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
            throw ImgErrorCode::write;
        }
    });
}
