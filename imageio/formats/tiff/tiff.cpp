// TIFF, through libtiff.

#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/formats/tiff/tiff_pixels.h"
#include "imageio/region/pixel_formats.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace {

// The library's own conversion, for all that TIFFPixels does not read.
void loadRGBA(TIFF* tiff, const IMGINFO& image, ImgBuffer* buffer) {
    allocateImage(buffer, image.width, image.height);
    const size_t width = size_t(image.width), height = size_t(image.height);
    // Zeroed because the last argument of TIFFReadRGBAImage, 0, lets it go on after errors in the
    // data: what it cannot decode then stays 0 and is not stray memory.
    const std::unique_ptr<uint32_t, void (*)(void*)> raster(
        static_cast<uint32_t*>(std::calloc(width * height, sizeof(uint32_t))), std::free);
    if (!raster) throw ImgErrorCode::memory;
    if (!TIFFReadRGBAImage(tiff, uint32_t(width), uint32_t(height), raster.get(), 0))
        throw ImgErrorCode::unsupported;
    const uint32_t* p = raster.get();
    // With a height of 60 the first row of the raster goes to y = 59 and the last to y = 0.
    for (int y = image.height - 1; y >= 0; y--) // its rows run upwards
        for (int x = 0; x < image.width; x++, p++)
            buffer->setPixel(x, y,
                             KUtils::AColor(TIFFGetR(*p) / 255.0f, TIFFGetG(*p) / 255.0f,
                                            TIFFGetB(*p) / 255.0f,
                                            image.channels == 4 ? TIFFGetA(*p) / 255.0f : 1));
}

// Writes an uncompressed RGB or RGBA file row by row. The constructor sets the tags, which must be
// there before the first row; then come the calls of writeRow and at last end(). If something
// throws before that, replace() is not reached.
class TIFFWriter {
public:
    TIFFWriter(const char* fileName, int width, int height, int samples, int bits, bool interleaved,
               int rowsPerStrip)
        : place(fileName), tiff(openTIFF(place.path(), getMode(width, height, samples, bits))) {
        set(TIFFTAG_IMAGEWIDTH, width);
        set(TIFFTAG_IMAGELENGTH, height);
        set(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        set(TIFFTAG_PLANARCONFIG, interleaved ? PLANARCONFIG_CONTIG : PLANARCONFIG_SEPARATE);
        set(TIFFTAG_SAMPLEFORMAT, bits == 32 ? SAMPLEFORMAT_IEEEFP : SAMPLEFORMAT_UINT);
        set(TIFFTAG_BITSPERSAMPLE, bits);
        set(TIFFTAG_SAMPLESPERPIXEL, samples);
        if (samples == 4) {
            const uint16_t alpha = EXTRASAMPLE_ASSOCALPHA; // without it other programs drop the alpha
            // This tag takes a count and a pointer, so it cannot go through set(). The value
            // declares colours that are already multiplied by alpha; the class itself does not
            // multiply them.
            TIFFSetField(tiff.get(), TIFFTAG_EXTRASAMPLES, 1, &alpha);
        }
        set(TIFFTAG_COMPRESSION, COMPRESSION_NONE);
        set(TIFFTAG_ROWSPERSTRIP, rowsPerStrip);
    }

    // The sample selects the plane and matters only when planes are stored apart.
    void writeRow(void* row, int y, int sample = 0) {
        if (TIFFWriteScanline(tiff.get(), row, uint32_t(y), uint16_t(sample)) < 0) throw ImgErrorCode::write;
    }
    void end() {
        if (!TIFFFlush(tiff.get())) throw ImgErrorCode::write; // closing cannot tell
        // The handle is closed before replace(), so that the file is complete and no longer open
        // by then.
        tiff.reset();
        place.replace();
    }

private:
    // Places in a plain file have 32 bits: a larger one takes the form for files above 4 GB. Besides the
    // pixels there is a table of places and one of lengths, with an entry for each row of each plane.
    static const char* getMode(int width, int height, int samples, int bits) {
        // An entry takes 4 bytes in each of the two tables, hence 8 a row; the 4096 leave room for
        // header and tags. For 20000 by 20000 pixels of four floats, rows is 80000 and the pixels
        // take 6.4 billion bytes, which is above 4294967295 and gives "w8". The cast comes first,
        // as these products do not fit an int. Strips of several rows need fewer entries, so the
        // estimate is then merely too high.
        const int64_t rows = int64_t(height) * samples, tables = 8 * rows + 4096;
        return rows * width * (bits / 8) + tables > UINT32_MAX ? "w8" : "w";
    }
    // TIFFSetField takes its value as a variable argument, where an int serves for tags of 16 and
    // of 32 bits alike.
    void set(ttag_t tag, int value) {
        if (!TIFFSetField(tiff.get(), tag, value)) throw ImgErrorCode::write;
    }

    // Must stay before tiff: the path is needed to open the handle, and members are destroyed in
    // reverse, so the file is closed before its place goes.
    NewFile place;
    TIFFHandle tiff;
};

// T is the type of a sample in the file, Value the type read from the frame buffer. They differ
// for 8 bits alone, where 16-bit values are read and then narrowed.
template<class T>
void writeRows(TIFFWriter& writer, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
               bool interleaved) {
    constexpr bool isFloat = std::is_same_v<T, float>;
    using Value = std::conditional_t<isFloat, float, uint16_t>; // a frame buffer shows sRGB in integers alone
    const size_t channels = alphaChannel >= 0 ? 4 : 3, planes = interleaved ? 1 : channels;
    const int format =
        channels == 4 ? (isFloat ? pixelRGBAFloat : pixelRGBA16) : (isFloat ? pixelRGBFloat : pixelRGB16);
    std::vector<Value> colors(size_t(pixels->getWidth()) * channels);
    // One row of one plane. For 100 RGB pixels that is 300 samples interleaved, or 100 in each of
    // three planes.
    std::vector<T> samples(colors.size() / planes);
    for (int y = 0; y < pixels->getHeight(); y++) {
        readPixelRow(pixels, colorChannel, alphaChannel, y, format, false, colors.data(),
                     colors.size() * sizeof(Value));
        for (size_t plane = 0; plane < planes; plane++) {
            // Starts at the channel of this plane and steps over the others: with three planes,
            // plane 1 takes values 1, 4, 7 and so on. Interleaved, the step is 1 and the row is
            // taken as it is.
            const Value* color = colors.data() + plane;
            for (size_t i = 0; i < samples.size(); i++) {
                const Value value = color[i * planes];
                // Adding 128 rounds to the nearest: 128 gives 0, 129 gives 1 and 65535 gives 255.
                // The sum is an int, so it cannot overflow 16 bits.
                samples[i] = sizeof(T) == 1 ? T((value + 128) / 257) : T(value); // 65535 / 255 is 257
            }
            writer.writeRow(samples.data(), y, int(plane));
        }
    }
}

} // namespace

ErrorCode LoadTIFHeader(const char* fileName, IMGINFO* info) {
    // The handle is a temporary that lives until readTIFFInfo returns, and then closes the file.
    return catchImgErrors([&] { readTIFFInfo(openTIFF(fileName, readTIFF).get(), info); });
}

// Pixels of a native layout go strip by strip or tile by tile into the buffer; the rest take the
// way through loadRGBA, which needs a second copy of the whole image.
ErrorCode LoadTIFFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    const ErrorCode result = catchImgErrors([&] {
        const TIFFHandle tiff = openTIFF(fileName, readTIFF);
        IMGINFO image = {};
        readTIFFInfo(tiff.get(), &image);
        // Filled before the pixels are read, so the caller has the size even if a later step
        // fails.
        if (info) *info = image;
        requireTIFFTile(fileName, tiff.get());
        TIFFPixels pixels(tiff.get());
        if (!TIFFIsCODECConfigured(uint16_t(pixels.compression))) throw ImgErrorCode::unsupported;
        // The checks up to here come before any allocation, so a file they turn down costs no
        // image memory.
        requireTIFFImage(fileName, tiff.get());
        if (!pixels.native) {
            if (info) info->alphaKind = KUtils::AlphaKind::multiplied; // as the library gives it
            return loadRGBA(tiff.get(), image, buffer);
        }

        allocateImage(buffer, image.width, image.height);
        // The counters have 64 bits because a strip may claim far more rows than the image has:
        // the default of libtiff is 4294967295, which would overflow an int when added.
        if (!pixels.tileWidth)
            for (int64_t y = 0; y < image.height; y += pixels.rowsPerStrip) pixels.loadStrip(int(y), buffer);
        else
            for (int64_t y = 0; y < image.height; y += pixels.tileHeight)
                for (int64_t x = 0; x < image.width; x += pixels.tileWidth)
                    pixels.loadTile(int(x), int(y), buffer);
    });
    // Applies to every failure caught above, even one before the allocation, so freeData() must
    // accept a buffer that was never allocated.
    if (result.error()) buffer->freeData();
    return result;
}

ErrorCode SaveTIFFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        // Any setting other than 16 or 32 means 8 bits.
        const int bits = imageWriterSettings.tiffBits == 16 || imageWriterSettings.tiffBits == 32
                             ? imageWriterSettings.tiffBits
                             : 8;
        const bool interleaved = imageWriterSettings.tiffInterleaved;
        // One row a strip, because writeRows changes planes after each row. libtiff ends a strip
        // when the next row belongs to another one, so strips of several rows would be broken up
        // by separate planes.
        TIFFWriter writer(fileName, pixels->getWidth(), pixels->getHeight(), alphaChannel >= 0 ? 4 : 3, bits,
                          interleaved, 1);
        // The three instances have the same signature, so the choice yields a plain function
        // pointer.
        const auto write = bits == 32   ? writeRows<float>
                           : bits == 16 ? writeRows<uint16_t>
                                        : writeRows<uint8_t>;
        write(writer, pixels, colorChannel, alphaChannel, interleaved);
        writer.end();
    });
}

ErrorCode SaveTIFFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        // Rows are interleaved here and come in order, so a strip can hold eight of them.
        TIFFWriter writer(fileName, info->width, info->height, 4, 8, true, 8);
        std::vector<uint8_t> row(size_t(info->width) * 4);
        for (int y = 0; y < info->height; y++) {
            for (size_t x = 0; x < size_t(info->width); x++) {
                // Alpha is in the top byte, then red, green and blue: 0x80FF4020 is stored as FF,
                // 40, 20, 80. Bytes are taken by shifting, so the order in memory does not matter.
                const uint32_t argb = packedPixels[size_t(y) * info->width + x];
                row[x * 4] = uint8_t(argb >> 16);
                row[x * 4 + 1] = uint8_t(argb >> 8);
                row[x * 4 + 2] = uint8_t(argb);
                row[x * 4 + 3] = uint8_t(argb >> 24);
            }
            writer.writeRow(row.data(), y);
        }
        writer.end();
    });
}
