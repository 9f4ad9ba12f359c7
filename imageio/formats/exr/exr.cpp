// OpenEXR: reading, and writing of pixels in memory.

#include "imageio/formats/exr/exr.h"

#include "imageio/codec/codecs.h"
#include "imageio/codec/library_files.h"
#include "imageio/formats/exr/exr_files.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfInputFile.h>
#include <ImfPartType.h>
#include <ImfRgbaFile.h>
#include <ImfThreading.h>
#include <ImfTiledInputFile.h>
#include <ImfTiledRgbaFile.h>
#include <ImfVersion.h>

#include <algorithm>
#include <array>
#include <strings.h>
#include <vector>

using Imath::Box2i;
using KUtils::AColor;

// Reads OpenEXR pictures into float buffers or packed words, and writes pixels from memory as RGBA
// files. Each reader opens a CheckedEXRStream first, which walks through the headers and compares
// the sizes they tell with the file's length before the library sees them. EXRPixels then gives
// the library a frame buffer, spreads luminance over the colours and copies the rows into the
// image buffer. The readers run inside readEXR, which turns exceptions into error codes, and they
// fill the caller's info last, so a failed read leaves it as it was. Windows in EXR include both
// corners, hence the + 1 in widths and heights.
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
    info->alphaKind = KUtils::AlphaKind::multiplied;
}

// How many times smaller a compression makes an image of one colour, which shrinks most.
static double getBestRatio(Imf::Compression compression) {
    // The ratio is an upper bound: too large a value only lets more files through, while too small
    // a one would refuse good files. PIZ has 256 * 16 / 10 = 409.6, rounded up to 410, and B44 has
    // 32 / 3 = 10.7, rounded up to 11.
    switch (compression) {
    case Imf::NO_COMPRESSION:
        return 1;
    case Imf::RLE_COMPRESSION:
        return 64;
    case Imf::PIZ_COMPRESSION: // ten bits for a run of 256 halfs
        return 410;
    case Imf::ZIP_COMPRESSION:
    case Imf::ZIPS_COMPRESSION:
    case Imf::PXR24_COMPRESSION: // drops one byte of four first
        return deflateRatio * 4 / 3.0;
    case Imf::B44_COMPRESSION:
    case Imf::B44A_COMPRESSION: // 3 bytes for 16 halfs
        return 11;
    default:
        // For a compression not listed here the ratio is so large that the length of the file
        // hardly limits the picture.
        return 1e6;
    }
}

// Estimates the uncompressed size of the pixels from the header alone, then has it compared with
// the length of the file.
static void requireData(const char* fileName, const Imf::Header& header) {
    double pixelBytes = 0;
    for (auto i = header.channels().begin(); i != header.channels().end(); ++i) {
        const Imf::Channel& channel = i.channel();
        // A channel with sampling 2 x 2 has one value for four pixels. Half floats Y, RY and BY
        // thus make 2 + 0.5 + 0.5 = 3 bytes per pixel.
        pixelBytes += (channel.type == Imf::HALF ? 2.0 : 4.0) / channel.xSampling / channel.ySampling;
    }
    // A header with no channels, or with very sparse ones, still counts one byte per pixel, so
    // that a huge window is not free.
    pixelBytes = std::max(pixelBytes, 1.0);
    if (header.hasType() && Imf::isDeepData(header.type())) pixelBytes = 4; // a sample count, perhaps 0
    const Box2i& window = header.dataWindow();
    // The corners become doubles before they are subtracted, as the width of a window between
    // extreme ints would overflow an int.
    const double bytes =
        pixelBytes * (double(window.max.x) - window.min.x + 1) * (double(window.max.y) - window.min.y + 1);
    requireData(fileName, bytes, getBestRatio(header.compression()));
    // A tile has a size of its own in the header, independent of the window, so it is held against
    // the bytes of the whole picture.
    if (header.hasTileDescription())
        requireFittingTile(pixelBytes * header.tileDescription().xSize * header.tileDescription().ySize,
                           bytes);
}

// Each attribute has a name, a type and a size. The library would take memory for any size, so the file must
// be long enough to hold it.
void CheckedEXRStream::checkAttributes(const char* fileName) {
    // Skips a text that ends with a zero byte and tells whether it had any characters. An empty
    // one is a single zero, and the loop then reads nothing more.
    const auto skipText = [this] {
        char first, last;
        read(&first, 1);
        for (last = first; last;) read(&last, 1);
        return first != 0;
    };
    // An empty name ends the header, so the loop stops just behind that zero. Otherwise the type
    // follows, then four bytes of size, then the value.
    while (skipText()) {
        skipText();
        uint32_t size;
        read(reinterpret_cast<char*>(&size), sizeof size);
        // Attributes are not compressed, so the ratio is 1: a size of 1000 needs 1000 bytes of
        // file.
        requireData(fileName, size, 1);
        seekg(tellg() + size);
    }
}

// Reads all headers of the file: those of several parts end with a zero.
CheckedEXRStream::CheckedEXRStream(const char* fileName) : StdIFStream_PStream(fileName) {
    int32_t start[2]; // magic number, version
    read(reinterpret_cast<char*>(start), sizeof start);
    // For a file with another magic number the loop does not run at all, and the stream is merely
    // rewound.
    for (char next = start[0] == Imf::MAGIC; next;) { // the library refuses all others itself
        // The attributes are walked first and the same header is then read again from its start,
        // because readFrom already takes memory for the sizes it finds.
        const uint64_t place = tellg();
        checkAttributes(fileName);
        seekg(place);
        Imf::Header header;
        header.readFrom(*this, start[1]);
        requireData(fileName, header);
        if (!Imf::isMultiPart(start[1])) break;
        // Looks one byte ahead: a zero ends the list of headers, anything else is the first letter
        // of the next header's first attribute. The seek gives that byte back.
        read(&next, 1);
        seekg(tellg() - 1);
    }
    // The library expects to find the magic number first when it opens the stream.
    seekg(0);
}

// An alpha or the colour differences RY and BY may be there too. Callers that care about these
// look for them themselves.
static bool hasOnlyLuminance(const Imf::ChannelList& channels) {
    return channels.findChannel("Y") && !channels.findChannel("R") && !channels.findChannel("G") &&
           !channels.findChannel("B");
}

using ColorNames = std::array<std::string, 4>; // red, green, blue and alpha

// What the picture's channels are called. Where all colours lie in layers, as compositors save them, the
// picture is the layer with an alpha, which other passes seldom have.
static ColorNames getColorNames(const Imf::ChannelList& channels) {
    const ColorNames plain = {"R", "G", "B", "A"};
    ColorNames found = plain;
    for (auto i = channels.begin(); i != channels.end(); ++i) {
        const std::string name = i.name();
        // One colour or luminance without a layer is enough to settle on the plain names when the
        // walk meets it.
        if (name == "R" || name == "G" || name == "B" || name == "Y") return plain;
        for (ColorNames names :
             {ColorNames{".R", ".G", ".B", ".A"}, ColorNames{".red", ".green", ".blue", ".alpha"}}) {
            // Only a red channel starts the test, so a layer is looked at once for each way of
            // naming. From "beauty.R" come the layer "beauty" and the names "beauty.G", "beauty.B"
            // and "beauty.A".
            if (!name.ends_with(names[0])) continue;
            const std::string layer = name.substr(0, name.size() - names[0].size());
            for (std::string& color : names) color = layer + color;
            if (!channels.findChannel(names[1]) || !channels.findChannel(names[2])) continue;
            if (channels.findChannel(names[3])) return names;
            // The first layer with three colours but no alpha is kept in reserve, while the walk
            // goes on for one that has an alpha. Being equal to plain means that none is kept yet.
            if (found == plain) found = names;
        }
    }
    return found;
}

// Sizes the pixels for the window and describes them to the library. The slices point into the
// vector, so it must not be resized between this call and the end of the reading.
Imf::FrameBuffer EXRPixels::layOut(const Imf::Header& header, const Box2i& window) {
    width = window.max.x - window.min.x + 1;
    height = window.max.y - window.min.y + 1;
    isGrey = hasOnlyLuminance(header.channels());
    pixels.resize(size_t(width) * size_t(height));
    Imf::FrameBuffer frame;
    const auto [red, green, blue, alpha] = getColorNames(header.channels());
    const auto add = [&](const std::string& name, float& first, double fill) {
        // The pointer is that of the window's first pixel, and Make shifts it for windows that
        // don't start at 0. The row stride of 0 has it worked out from the width. Channels of
        // other types are converted to float while reading.
        frame.insert(name, Imf::Slice::Make(Imf::FLOAT, &first, window, sizeof(AColor), 0, 1, 1, fill));
    };
    // Luminance goes to red for now, and finish() spreads it. A name that the file lacks is filled
    // with the last argument: colours become 0 and alpha 1, so a picture without alpha is opaque.
    add(isGrey ? "Y" : red, pixels[0].color.r, 0);
    add(green, pixels[0].color.g, 0);
    add(blue, pixels[0].color.b, 0);
    add(alpha, pixels[0].alpha, 1);
    return frame;
}

// Must run once after each reading, since until then only the red of a grey picture holds its
// luminance.
void EXRPixels::finish() {
    if (isGrey)
        for (AColor& pixel : pixels) pixel.color = KUtils::Color(pixel.color.r);
}

// left and top are places in the buffer, counted from 0, and not coordinates of the data window.
void EXRPixels::store(ImgBuffer& buffer, int left, int top) const {
    for (int y = 0; y < height; y++)
        buffer.setPixels(left, top + y, width, &pixels[size_t(y) * size_t(width)]);
}

// Luminance with two colour differences at half the resolution, which the library puts together.
static void readLuminanceAndChroma(const char* fileName, ImgBuffer& buffer) {
    CheckedEXRStream stream(fileName);
    Imf::RgbaInputFile file(stream, Imf::globalThreadCount());
    const Box2i& window = file.dataWindow();
    std::vector<Imf::Rgba> row(size_t(window.max.x - window.min.x + 1));
    // With a row stride of 0 each line lands in the same row. The base is shifted by the window's
    // left edge: if that is -10, pixel -10 goes to row[0].
    file.setFrameBuffer(Imf::ComputeBasePointer(row.data(), {window.min.x, 0}, 0), 1, 0);
    for (int y = window.min.y; y <= window.max.y; y++) {
        file.readPixels(y);
        for (size_t x = 0; x < row.size(); x++)
            buffer.setPixel(int(x), y - window.min.y, AColor(row[x].r, row[x].g, row[x].b, row[x].a));
    }
}

ErrorCode LoadEXRHeader(const char* fileName, IMGINFO* info) {
    return readEXR([&] {
        CheckedEXRStream stream(fileName);
        const Imf::InputFile file(stream, Imf::globalThreadCount());
        const Imf::Header& header = file.header();
        IMGINFO image;
        setIMGINFOFromEXR(&image, header.dataWindow(), header.displayWindow());
        // Here the depth is that of the file and not of a loaded buffer: 16, unless a channel of
        // the picture, alpha included, is stored as 32-bit floats. Other layers don't count.
        image.bitsPerPixel = 16;
        const ColorNames names = getColorNames(header.channels());
        for (auto i = header.channels().begin(); i != header.channels().end(); ++i)
            for (const std::string& name : names)
                if (!strcasecmp(i.name(), name.c_str()) && i.channel().type == Imf::FLOAT)
                    image.bitsPerPixel = 32;
        if (info) *info = image;
    });
}

ErrorCode LoadEXRFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return readEXR([&] {
        CheckedEXRStream stream(fileName);
        Imf::InputFile file(stream, Imf::globalThreadCount());
        const Imf::Header& header = file.header();
        const Box2i& window = header.dataWindow();
        IMGINFO image;
        setIMGINFOFromEXR(&image, window, header.displayWindow());
        allocateImage(buffer, image.width, image.height);

        const Imf::ChannelList& channels = header.channels();
        // This kind needs the colours rebuilt from channels of different resolution, which a plain
        // InputFile does not do, so the file is opened a second time through the RGBA interface.
        if (hasOnlyLuminance(channels) && channels.findChannel("RY") && channels.findChannel("BY")) {
            readLuminanceAndChroma(fileName, *buffer);
        } else {
            // Bands of about 8 MB keep the second copy of the pixels small. With 16 bytes per
            // pixel and a width of 4096 that is 128 rows. A very wide image still gets one row,
            // and a small one no more than its height.
            const int bandRows = std::clamp((8 << 20) / int(sizeof(AColor)) / image.width, 1, image.height);
            EXRPixels band;
            for (int top = 0; top < image.height; top += bandRows) {
                // top counts rows of the buffer, first and last are lines of the file. With 300
                // rows in bands of 128 the last band starts at 256 and has 44 rows.
                const int first = window.min.y + top,
                          last = first + std::min(bandRows, image.height - top) - 1;
                band.take(file, Box2i({window.min.x, first}, {window.max.x, last}),
                          [&] { file.readPixels(first, last); });
                band.store(*buffer, 0, top);
            }
        }
        if (info) *info = image;
    });
}

ErrorCode LoadEXRFileRGBA32(const char* fileName, uint32_t* packedPixels, IMGINFO* info) {
    return readEXR([&] {
        CheckedEXRStream stream(fileName);
        Imf::RgbaInputFile file(stream, Imf::globalThreadCount());
        const Box2i& window = file.dataWindow();
        IMGINFO image;
        setIMGINFOFromEXR(&image, window, file.displayWindow());
        std::vector<Imf::Rgba> pixels(size_t(image.width) * image.height);
        file.setFrameBuffer(Imf::ComputeBasePointer(pixels.data(), window), 1, size_t(image.width));
        file.readPixels(window.min.y, window.max.y);
        // Cuts the range from 0 to 1 into 256 equal steps: 0.5 gives 128, and 1 would give 256 and
        // is held at 255. Negative values and NaN fail the comparison and become 0.
        const auto toByte = [](float value) {
            return value > 0 ? uint32_t(std::min(value * 256, 255.0f)) : 0;
        };
        // Alpha is in the highest byte, then red, green and blue. The colours are not divided by
        // alpha.
        std::transform(pixels.begin(), pixels.end(), packedPixels, [&](const Imf::Rgba& p) {
            return toByte(p.a) << 24 | toByte(p.r) << 16 | toByte(p.g) << 8 | toByte(p.b);
        });
        if (info) *info = image;
    });
}

// The library throws for a file without tiles, which ends here as a read error. Level 0 is the
// full size.
ErrorCode LoadEXRLevel(const char* fileName, ImgBuffer* buffer, IMGINFO* info, int level) {
    return readEXR([&] {
        CheckedEXRStream stream(fileName);
        Imf::TiledInputFile file(stream, Imf::globalThreadCount());
        // The same number is used across and down, so only levels on the diagonal of a file with
        // separate levels for x and y can be had.
        if (!file.isValidLevel(level, level)) throw ImgErrorCode::read;
        const int width = file.levelWidth(level), height = file.levelHeight(level);
        EXRPixels pixels;
        pixels.take(file, file.dataWindowForLevel(level), [&] {
            file.readTiles(0, file.numXTiles(level) - 1, 0, file.numYTiles(level) - 1, level);
        });
        allocateImage(buffer, width, height);
        pixels.store(*buffer, 0, 0);
        // Only the size and the format are told: a level gets no data offset and no display
        // window.
        if (info) {
            *info = {};
            info->width = width;
            info->height = height;
            info->bitsPerPixel = 32;
            info->channels = 4;
        }
    });
}

// Fails for a file without tiles, and width and height are then left alone.
ErrorCode getTiledEXRSize(const char* fileName, int* width, int* height) {
    return readEXR([&] {
        CheckedEXRStream stream(fileName);
        const Imf::TiledRgbaInputFile file(stream, Imf::globalThreadCount());
        const Box2i& window = file.dataWindow();
        *width = window.max.x - window.min.x + 1;
        *height = window.max.y - window.min.y + 1;
    });
}

// Shared by both savers: toRgba(i) gives pixel i, counted row by row from the top left. The data
// window is the whole image, whatever offsets info holds.
template<class ToRgba>
static ErrorCode savePixels(const char* fileName, const IMGINFO* info, const ToRgba& toRgba) {
    try {
        writeEXR(fileName, [&](Imf::OStream& stream) {
            const Imf::Header header(info->width, info->height, 1, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                                     Imf::PIZ_COMPRESSION);
            // The file object lives inside the lambda, so its destructor has completed the line
            // table in the stream before writeEXR goes on.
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

// The array must hold width x height x 4 floats: pixel 2 has its red at index 8.
ErrorCode SaveEXRFileFloat(const char* fileName, const IMGINFO* info, const float* rgba) {
    return savePixels(fileName, info, [&](size_t i) {
        const float* p = rgba + i * 4;
        return Imf::Rgba(toHalf(p[0]), toHalf(p[1]), toHalf(p[2]), toHalf(p[3]));
    });
}
