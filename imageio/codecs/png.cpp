// PNG, through libpng.

#include "imageio/codecs/library_files.h"
#include "imageio/files/codecs.h"
#include "imageio/files/writer_settings.h"

#include <png.h>

#include <csetjmp>
#include <vector>

namespace {

// An error handler of libpng must not return. The 1 is what setjmp in guarded() then yields; the
// message is dropped.
void jumpBack(png_structp png, png_const_charp) { png_longjmp(png, 1); }
// Without this handler libpng would print its warnings to stderr.
void ignoreWarning(png_structp, png_const_charp) {}

// libpng leaves a failed call with a jump, which lands here. The calls own nothing, so the jump skips no
// destructor.
template<class Calls> void guarded(png_structp png, ImgErrorCode failure, const Calls& calls) {
    // setjmp yields 0 at first and the calls run; after a jump it yields 1 and the exception
    // starts here, outside libpng's C frames. The jump buffer is set anew for each group of calls,
    // because one whose guarded() has returned must not be jumped to.
    if (setjmp(png_jmpbuf(png))) throw failure;
    calls();
}

// Colour types that are not listed end in unsupported, and so does describe(), which asks here.
int channelsOf(int colorType) {
    switch (colorType) {
    case PNG_COLOR_TYPE_GRAY:
        return 1;
    case PNG_COLOR_TYPE_RGB:
        return 3;
    case PNG_COLOR_TYPE_RGB_ALPHA:
        return 4;
    }
    throw ImgErrorCode::unsupported;
}

// Owns the open file and both libpng structures, hence no copies. readInfo() must come first, as
// describe() and the row calls rely on what it read.
class PngReader {
public:
    explicit PngReader(const char* fileName) : file(openForReading(fileName)) {
        png_byte signature[8] = {};
        // Checked before libpng is set up, so a file that is shorter than 8 bytes or of another
        // kind is a format error.
        if (std::fread(signature, 1, 8, file.get()) != 8 || png_sig_cmp(signature, 0, 8))
            throw ImgErrorCode::format;
        png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, jumpBack, ignoreWarning);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info) {
            // The destructor does not run when the constructor throws, so whatever was made is
            // freed here.
            png_destroy_read_struct(&png, nullptr, nullptr);
            throw ImgErrorCode::internal;
        }
    }
    ~PngReader() { png_destroy_read_struct(&png, &info, nullptr); }
    PngReader(const PngReader&) = delete;

    // Damaged and truncated data both arrive as a jump and are reported as a format error.
    template<class Calls> void call(const Calls& calls) { guarded(png, ImgErrorCode::format, calls); }

    void readInfo() {
        call([this] {
            png_init_io(png, file.get());
            // The constructor has already consumed the 8 signature bytes; without this call libpng
            // would look for them again.
            png_set_sig_bytes(png, 8);
            png_read_info(png, info);
        });
    }
    // Tells the state libpng is in: the file's own layout after readInfo(), that of the converted
    // rows after png_read_update_info. The bytes are rounded down, so 2-bit gray gives 2 bits and
    // 0 bytes per pixel.
    IMGINFO describe() const {
        IMGINFO result = {};
        result.width = int(png_get_image_width(png, info));
        result.height = int(png_get_image_height(png, info));
        result.channels = channelsOf(png_get_color_type(png, info));
        const int depth = png_get_bit_depth(png, info);
        result.bitsPerPixel = depth * png_get_channels(png, info);
        result.bytesPerPixel = depth * result.channels / 8;
        return result;
    }

    FileHandle file;
    png_structp png = nullptr;
    png_infop info = nullptr;
};

// One channel is gray and serves all three colours, and without alpha the pixel is opaque: gray
// 0x80 is stored as 0xFF808080.
void storeRow8(ImgBuffer& buffer, int y, int width, int channels, const png_byte* p) {
    for (int x = 0; x < width; x++, p += channels) {
        const uint32_t alpha = channels == 4 ? p[3] : 255;
        const uint32_t green = channels > 1 ? p[1] : p[0], blue = channels > 1 ? p[2] : p[0];
        buffer.setPixelPacked(x, y, alpha << 24 | uint32_t(p[0]) << 16 | green << 8 | blue);
    }
}

void storeRow16(ImgBuffer& buffer, int y, int width, int channels, const png_byte* p) {
    // Takes the next big-endian sample and moves on: the bytes 0x80 0x00 are 32768, which gives
    // about 0.50001. Each use consumes two bytes, so the components below must be read in file
    // order, and gray must reuse red instead of reading again.
    const auto next = [&p] {
        p += 2;
        return float(p[-2] << 8 | p[-1]) / 65535.0f;
    };
    for (int x = 0; x < width; x++) {
        KUtils::AColor color;
        color.color.r = next();
        color.color.g = channels > 1 ? next() : color.color.r;
        color.color.b = channels > 1 ? next() : color.color.r;
        color.alpha = channels == 4 ? next() : 1;
        buffer.setPixel(x, y, color);
    }
}

// Used in the order begin(), writeRow() once per row from the top, end(). When an exception ends
// the work earlier, finish() is never reached and the file does not take its name.
class PngWriter {
public:
    explicit PngWriter(const char* fileName) : file(fileName) {
        png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, jumpBack, ignoreWarning);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info) {
            png_destroy_write_struct(&png, nullptr);
            throw ImgErrorCode::internal;
        }
    }
    ~PngWriter() { png_destroy_write_struct(&png, &info); }
    PngWriter(const PngWriter&) = delete;

    void begin(int width, int height, int bits, int channels, int compression) {
        call([&] {
            png_init_io(png, file.stream());
            png_set_compression_level(png, compression);
            png_set_IHDR(png, info, png_uint_32(width), png_uint_32(height), bits,
                         channels == 4 ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                         PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
            png_write_info(png, info);
            // Rows of 16 bits are therefore expected as little-endian words.
            if (bits == 16) png_set_swap(png); // the file is big-endian
        });
    }
    void writeRow(const void* row) {
        call([&] { png_write_row(png, static_cast<png_const_bytep>(row)); });
    }
    void end() {
        // Writes the closing chunk, which has to be in the stream before finish() completes the
        // file.
        call([this] { png_write_end(png, nullptr); });
        file.finish();
    }

    // Public so that a caller can set a conversion between begin() and the first row, as
    // SavePNGFileRGBA32 does.
    png_structp png = nullptr;

private:
    template<class Calls> void call(const Calls& calls) { guarded(png, ImgErrorCode::internal, calls); }

    FileWriter file;
    png_infop info = nullptr;
};

} // namespace

ErrorCode LoadPNGHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        PngReader reader(fileName);
        // No pixels are read and nothing is converted, so the description is that of the stored
        // layout. *info is written only on success.
        reader.readInfo();
        *info = reader.describe();
    });
}

ErrorCode LoadPNGFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        PngReader reader(fileName);
        const png_structp png = reader.png;
        reader.readInfo();
        // Must come before the conversions below, while png_get_rowbytes still tells the stored
        // size: 1-bit palette rows grow 24 times as RGB, and good files would be refused. For
        // 10000 x 10000 RGB pixels of 8 bits, 300,000,000 bytes, the file must have at least
        // 290,698 bytes.
        requireData(fileName,
                    double(png_get_rowbytes(png, reader.info)) * png_get_image_height(png, reader.info),
                    deflateRatio);
        int passes = 1;
        reader.call([&] {
            // Palettes become RGB, gray below 8 bits becomes 8 bits and a transparent colour
            // becomes an alpha channel, so the rows have whole bytes per sample.
            // png_read_update_info then makes the getters tell the new layout, which describe()
            // and rowBytes below depend on.
            png_set_expand(png);
            png_set_packing(png);
            passes = png_set_interlace_handling(png);
            png_read_update_info(png, reader.info);
        });
        const IMGINFO image = reader.describe();
        allocateImage(buffer, image.width, image.height);

        // An interlaced image is complete only after its last pass.
        const size_t rowBytes = png_get_rowbytes(png, reader.info);
        // Without interlacing one row is enough and is used again for each y.
        std::vector<png_byte> rows(rowBytes * (passes > 1 ? size_t(image.height) : 1));
        for (int pass = 0; pass < passes; pass++)
            for (int y = 0; y < image.height; y++) {
                // Each pass adds pixels to what the earlier ones left in the row, so a row must
                // get the same memory every time.
                png_byte* row = rows.data() + (passes > 1 ? size_t(y) * rowBytes : 0);
                reader.call([&] { png_read_row(png, row, nullptr); });
                if (pass < passes - 1) continue;
                const bool wide = png_get_bit_depth(png, reader.info) == 16;
                (wide ? storeRow16 : storeRow8)(*buffer, y, image.width, image.channels, row);
            }
        // Reads up to the closing chunk, so a file that is cut after its last row still fails,
        // although the buffer is already filled.
        reader.call([&] { png_read_end(png, nullptr); });
        if (info) *info = image;
    });
}

ErrorCode SavePNGFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        const int width = pixels->getWidth(), height = pixels->getHeight();
        const int bits = imageWriterSettings.pngBits, channels = alphaChannel >= 0 ? 4 : 3;
        PngWriter writer(fileName);
        writer.begin(width, height, bits, channels, imageWriterSettings.pngCompression);
        // Holds one packed row: 100 pixels with alpha at 16 bits take 100 * 4 * 2 = 800 bytes.
        std::vector<png_byte> row(size_t(width) * channels * (bits / 8));
        // 200 and 201 are three channels at 8 and 16 bits, 300 and 301 the same with alpha. The
        // code must agree with the row size above.
        const int format = (channels == 4 ? 300 : 200) + (bits == 16);
        for (int y = 0; y < height; y++) {
            readPixelRow(pixels, colorChannel, alphaChannel, y, format, false, row.data(), row.size());
            writer.writeRow(row.data());
        }
        writer.end();
    });
}

ErrorCode SavePNGFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        PngWriter writer(fileName);
        // The words fix 8 bits and four channels, so the user's bits and compression level are not
        // used here.
        writer.begin(info->width, info->height, 8, 4, PNG_Z_DEFAULT_COMPRESSION);
        png_set_bgr(writer.png); // a word 0xAARRGGBB lies in memory as blue, green, red, alpha
        // The cast keeps the offset from overflowing an int in large images.
        for (int y = 0; y < info->height; y++) writer.writeRow(packedPixels + size_t(y) * info->width);
        writer.end();
    });
}
