// OpenEXR: the images of a frame buffer.

#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/formats/exr/exr_files.h"
#include "imageio/region/pixel_formats.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfOutputFile.h>
#include <ImfThreading.h>

#include <cstdio>
#include <list>
#include <vector>

// The camera goes in after the user's attributes, so its value wins for a name such as cameraFov.
// A bad text does not stop the save: the message goes to stderr and the header is used with what
// it has.
static Imf::Header makeHeader(int width, int height) {
    // This constructor lets the data window start at (0, 0), so the slices can point at the start
    // of a row without an offset.
    Imf::Header header(width, height, 1, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                       exrCompression(imageWriterSettings.exrCompression, Imf::ZIP_COMPRESSION));
    const ErrorCode error = setEXRExtraAttributes(header, getExrAttributes().c_str());
    if (error.error()) {
        char text[512];
        error.getErrorString(text, sizeof text);
        std::fprintf(stderr, "%s\n", text);
    }
    if (imageWriterSettings.exrCamera.valid) setEXRCamera(header, imageWriterSettings.exrCamera.camera);
    return header;
}

namespace {

// A render channel beside the picture. Single numbers keep all their digits: they are depths and ids.
class Layer {
public:
    // isSingle() reads type, so type has to be declared before row: members are initialised in the
    // order of their declaration.
    Layer(int channel, int type, int width)
        : channel(channel), type(type), row(size_t(width) * (isSingle() ? 1 : 3)) {}

    // The frame keeps addresses inside row, which therefore must not be resized afterwards. The
    // last 0 is the step between lines, so each line is taken from the same place. A channel of
    // two components still has three floats a pixel, and the third is not declared.
    void declare(const std::vector<std::string>& names, Imf::Header& header, Imf::FrameBuffer& frame) {
        const size_t step = (isSingle() ? 1 : 3) * sizeof(float);
        for (size_t i = 0; i < names.size(); i++) {
            header.channels().insert(names[i], Imf::Channel(getPixelType()));
            frame.insert(names[i], Imf::Slice(getPixelType(), reinterpret_cast<char*>(&row[i]), step, 0));
        }
    }
    void readRow(PixelBufferInterface* pixels, int y) {
        // Ints lie in the same four-byte places as floats, and a UINT slice takes their bits as
        // they are.
        const int format = type == KUtils::channelTypeInt ? pixelInt
                           : isSingle()                   ? pixelGreyFloat
                                                          : pixelRGBFloat;
        readPixelRow(pixels, channel, -1, y, format, false, row.data(), row.size() * sizeof(float));
        // Vectors come as the colours that show them.
        if (type == KUtils::channelTypeVector)
            for (float& value : row) value = 2 * value - 1;
        // This comes last, because the arithmetic above needs floats: 0 has become -1, 0.5 has
        // become 0 and 1 has stayed 1.
        if (getPixelType() == Imf::HALF) toHalfInPlace(row);
    }

private:
    bool isSingle() const { return type == KUtils::channelTypeInt || type == KUtils::channelTypeFloat; }
    // Both declare and readRow ask for this, so exrBits has to stay the same during a save;
    // otherwise the rows would not fit the declared type.
    Imf::PixelType getPixelType() const {
        if (type == KUtils::channelTypeInt) return Imf::UINT;
        return isSingle() || imageWriterSettings.exrBits == 32 ? Imf::FLOAT : Imf::HALF;
    }

    int channel, type;
    std::vector<float> row;
};

// All channels but colour and alpha. One whose name is taken gets its number behind it.
std::list<Layer> declareLayers(PixelBufferInterface* pixels, Imf::Header& header, Imf::FrameBuffer& frame) {
    std::list<Layer> layers;
    KUtils::ChannelInfo info = {};
    for (int i = 0; pixels->getChannelInfo(i, &info); i++) {
        if (info.alias == KUtils::channelRGBColor || info.alias == KUtils::channelAlphaElement) continue;
        std::string name = info.name;
        // The first float depth finds no Z in the header and takes that name; a second one keeps
        // its own.
        std::vector<std::string> names =
            namesInFile(info.type, info.alias, name, !header.channels().findChannel("Z"));
        // The number is added to the previous attempt: Light as channel 5 becomes Light5 and, if
        // that is taken too, Light55. The name grows each time, so the loop comes to an end.
        while (!names.empty() && (names[0].empty() || header.channels().findChannel(names[0])))
            names = namesInFile(info.type, info.alias, name += std::to_string(i), false);
        if (!names.empty())
            layers.emplace_back(i, info.type, pixels->getWidth()).declare(names, header, frame);
    }
    return layers;
}

} // namespace

// Declares the channels in the header and the frame at the same time, then sends the image through
// buffers of a single row.
static void saveRows(Imf::OStream& stream, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                     int flags, bool withLayers) {
    const int width = pixels->getWidth(), height = pixels->getHeight();
    Imf::Header header = makeHeader(width, height);
    KUtils::ChannelInfo channel = {};
    // Only a channel of ints is written as ids, even if the flag is set. channel.name is used
    // below only when this is true, and then getChannelInfo has filled it.
    const bool ids = flags & KUtils::writerIntegerIDs && pixels->getChannelInfo(colorChannel, &channel) &&
                     channel.type == KUtils::channelTypeInt;
    const Imf::PixelType type = ids ? Imf::UINT : imageWriterSettings.exrBits == 32 ? Imf::FLOAT : Imf::HALF;

    const size_t values = ids ? 1 : 4; // a pixel
    std::vector<float> row(values * size_t(width));
    Imf::FrameBuffer frame;
    const auto add = [&](const char* name, size_t value) {
        header.channels().insert(name, Imf::Channel(type));
        char* first = reinterpret_cast<char*>(row.data() + value);
        // All lines are written from the same place.
        frame.insert(name, Imf::Slice(type, first, values * sizeof(float), 0));
    };
    if (ids) {
        add(channel.name, 0);
    } else {
        add("R", 0);
        add("G", 1);
        add("B", 2);
        // Without an alpha channel the pixels still have four floats, as the rows are read as
        // RGBA; the fourth is just not declared.
        if (alphaChannel >= 0) add("A", 3);
    }
    std::list<Layer> layers;
    // The picture's channels are in the header by now, so a layer called R is the one that gets a
    // new name.
    if (withLayers) layers = declareLayers(pixels, header, frame);

    // The constructor writes the header, so all channels must be in it before. As the last local
    // declared, file is destroyed before the buffers that its slices point to, and before writeEXR
    // closes the stream.
    Imf::OutputFile file(stream, header, Imf::globalThreadCount());
    file.setFrameBuffer(frame);
    for (int y = 0; y < height; y++) {
        // The row and all layers must hold line y before writePixels(1), which takes the next line
        // from every slice.
        readPixelRow(pixels, colorChannel, alphaChannel, y, ids ? pixelInt : pixelRGBAFloat, false,
                     row.data(), row.size() * sizeof(float));
        if (type == Imf::HALF) toHalfInPlace(row);
        for (Layer& layer : layers) layer.readRow(pixels, y);
        file.writePixels(1);
    }
}

// The library's exceptions derive from std::exception. They leave writeEXR before they are caught
// here, so its replace() is not reached. The caller gets only the write error; the text goes to
// stderr.
static ErrorCode save(const char* fileName, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                      int flags, bool withLayers) {
    return catchImgErrors([&] {
        try {
            writeEXR(fileName, [&](Imf::OStream& stream) {
                saveRows(stream, pixels, colorChannel, alphaChannel, flags, withLayers);
            });
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
            throw ImgErrorCode::write;
        }
    });
}

ErrorCode SaveEXRFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                      int flags) {
    return save(fileName, pixels, colorChannel, alphaChannel, flags, false);
}

// With flags of 0 the picture is never written as ids, even when colorChannel holds ints.
ErrorCode saveEXRWithLayers(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                            int alphaChannel) {
    return save(fileName, pixels, colorChannel, alphaChannel, 0, true);
}
