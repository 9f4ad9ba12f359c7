// PNG, through libpng.

#include "imageio/codec/codecs.h"
#include "imageio/codec/library_files.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/region/pixel_formats.h"

#include <png.h>

#include <algorithm>
#include <csetjmp>
#include <vector>

namespace {

// libpng does not allow an error handler to return. The jump goes to the point that guarded set
// last.
void jumpBack(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void ignoreWarning(png_structp, png_const_charp) {}

// libpng leaves a failed call with a jump, which lands here. The calls own nothing, so the jump skips no
// destructor.
template<class Calls> void guarded(png_structp png, ImgErrorCode failure, const Calls& calls) {
    // The jump target dies with this function, so every libpng call that may fail has to be made
    // inside one.
    if (setjmp(png_jmpbuf(png))) throw failure;
    calls();
}

// Grey with alpha ends in the throw, and so does a palette unless describe has replaced it first.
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

class PngReader {
public:
    explicit PngReader(const char* fileName) : file(openForReading(fileName)) {
        png_byte signature[8] = {};
        // These 8 bytes are gone from the stream afterwards, so readInfo has to tell libpng that
        // they were already read.
        if (std::fread(signature, 1, 8, file.get()) != 8 || png_sig_cmp(signature, 0, 8))
            throw ImgErrorCode::format;
        png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, jumpBack, ignoreWarning);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info) {
            // The destructor does not run when a constructor throws, so the struct is released
            // here. libpng accepts a null one; the file closes as a member.
            png_destroy_read_struct(&png, nullptr, nullptr);
            throw ImgErrorCode::internal;
        }
    }
    ~PngReader() { png_destroy_read_struct(&png, &info, nullptr); }
    // A copy would destroy the same libpng structs a second time.
    PngReader(const PngReader&) = delete;

    template<class Calls> void call(const Calls& calls) { guarded(png, ImgErrorCode::format, calls); }

    // Must be called once before describe, which only asks for what was read here.
    void readInfo() {
        call([this] {
            png_init_io(png, file.get());
            png_set_sig_bytes(png, 8);
            png_read_info(png, info);
        });
    }
    // expanded: with its palette and transparent colour resolved, and at least 8 bits a channel.
    IMGINFO describe(bool expanded) const {
        int colorType = png_get_color_type(png, info), depth = png_get_bit_depth(png, info);
        if (expanded) {
            // The palette type is replaced before alpha is added to it, since the combined value
            // would match no case in channelsOf. A 4-bit palette image with transparency thus
            // becomes 4 channels, 32 bits and 4 bytes a pixel.
            if (colorType == PNG_COLOR_TYPE_PALETTE) colorType = PNG_COLOR_TYPE_RGB;
            if (png_get_valid(png, info, PNG_INFO_tRNS)) colorType |= PNG_COLOR_MASK_ALPHA;
            depth = std::max(depth, 8);
        }
        IMGINFO result = {};
        result.width = int(png_get_image_width(png, info));
        result.height = int(png_get_image_height(png, info));
        result.channels = channelsOf(colorType);
        result.bitsPerPixel = depth * result.channels;
        result.bytesPerPixel = result.bitsPerPixel / 8;
        result.alphaKind = KUtils::AlphaKind::straight;
        return result;
    }

    FileHandle file;
    png_structp png = nullptr;
    png_infop info = nullptr;
};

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

    // First step of writing: begin, then one writeRow for each row from the top, then end. Only 3
    // and 4 channels are meant; whatever is not 4 is declared as RGB.
    void begin(int width, int height, int bits, int channels, int compression) {
        call([&] {
            png_init_io(png, file.stream());
            png_set_compression_level(png, compression);
            png_set_IHDR(png, info, png_uint_32(width), png_uint_32(height), bits,
                         channels == 4 ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                         PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
            png_write_info(png, info);
            // Rows of 16 bits are expected in the byte order of a little-endian machine. Set after
            // png_write_info, it affects only the rows that follow.
            if (bits == 16) png_set_swap(png); // the file is big-endian
        });
    }
    void writeRow(const void* row) {
        call([&] { png_write_row(png, static_cast<png_const_bytep>(row)); });
    }
    void end() {
        // Writes the closing chunks, so it needs all rows before it and the file still open.
        call([this] { png_write_end(png, nullptr); });
        file.finish();
    }

    // Public so that a caller can set further transformations between begin and the first row.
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
        // describe(false) reports the image as stored, so a palette image is refused here though
        // LoadPNGFile can expand it.
        reader.readInfo();
        *info = reader.describe(false);
    });
}

ErrorCode LoadPNGFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        PngReader reader(fileName);
        const png_structp png = reader.png;
        reader.readInfo();
        // Asked before the transformations are set, so this is the size of the rows as stored,
        // without added channels.
        requireData(fileName,
                    double(png_get_rowbytes(png, reader.info)) * png_get_image_height(png, reader.info),
                    deflateRatio);
        // This and wide must be taken before png_read_update_info, after which libpng reports the
        // converted format instead of that of the file.
        const IMGINFO image = reader.describe(true);
        const bool wide = png_get_bit_depth(png, reader.info) == 16;
        int passes = 1;
        // Palette, low depths and transparent colour are expanded first, then grey is spread over
        // three channels. An opaque alpha is added only where none exists. Each pixel thus has 4
        // bytes, or 8 when wide, which the row size below relies on.
        reader.call([&] { // four components a pixel: words 0xAARRGGBB, or numbers of 16 bits
            png_set_expand(png);
            png_set_gray_to_rgb(png);
            png_set_add_alpha(png, 0xFFFF, PNG_FILLER_AFTER);
            if (wide)
                png_set_swap(png);
            else
                png_set_bgr(png);
            // Gives 7 for an interlaced image and 1 otherwise. It has to precede the update, which
            // fixes the row layout.
            passes = png_set_interlace_handling(png);
            png_read_update_info(png, reader.info);
        });
        allocateImage(buffer, image.width, image.height);

        // An interlaced image is complete only after its last pass.
        const size_t rowWords = size_t(image.width) * (wide ? 2 : 1);
        // Each pass fills in only some pixels of rows that earlier passes began, so all rows are
        // kept between passes; otherwise one is reused. An interlaced image of 1000 x 500 with 16
        // bits takes 2000 * 500 words.
        std::vector<uint32_t> rows(rowWords * (passes > 1 ? size_t(image.height) : 1));
        std::vector<KUtils::AColor> colors(wide ? size_t(image.width) : 0);
        for (int pass = 0; pass < passes; pass++)
            for (int y = 0; y < image.height; y++) {
                uint32_t* row = rows.data() + (passes > 1 ? size_t(y) * rowWords : 0);
                reader.call([&] { png_read_row(png, reinterpret_cast<png_bytep>(row), nullptr); });
                // Until the last pass the row is still incomplete, but it must be read to move
                // libpng on.
                if (pass < passes - 1) continue;
                if (!wide) {
                    buffer->setPixelsPacked(0, y, image.width, row);
                    continue;
                }
                const auto* p = reinterpret_cast<const uint16_t*>(row);
                for (KUtils::AColor& color : colors) {
                    // Full scale, 65535, becomes exactly 1.0.
                    color =
                        KUtils::AColor(p[0] / 65535.0f, p[1] / 65535.0f, p[2] / 65535.0f, p[3] / 65535.0f);
                    p += 4;
                }
                buffer->setPixels(0, y, image.width, colors.data());
            }
        // Damage after the pixels still makes the load fail here, with the buffer already filled
        // and info untouched.
        reader.call([&] { png_read_end(png, nullptr); });
        if (info) *info = image;
    });
}

ErrorCode SavePNGFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        const int width = pixels->getWidth(), height = pixels->getHeight();
        // A negative alphaChannel means no alpha, and the file is then written as RGB.
        const int bits = imageWriterSettings.pngBits, channels = alphaChannel >= 0 ? 4 : 3;
        // Checked before the writer is created, so a wrong setting does not touch an existing
        // file.
        if (bits != 8 && bits != 16)
            throw ErrorCode(nullptr, int(ImgErrorCode::internal), "PNG has 8 or 16 bits a channel, not %i",
                            bits);
        PngWriter writer(fileName);
        writer.begin(width, height, bits, channels, imageWriterSettings.pngCompression);
        // 100 pixels with 4 channels of 16 bits take 100 * 4 * 2 = 800 bytes.
        std::vector<png_byte> row(size_t(width) * channels * (bits / 8));
        for (int y = 0; y < height; y++) {
            // PNG stores colours not multiplied by alpha, so images with alpha take a different
            // path from those without.
            if (channels == 4)
                readStraightRow(pixels, colorChannel, alphaChannel, y, bits, false, row.data());
            else
                readPixelRow(pixels, colorChannel, -1, y, bits == 16 ? pixelRGB16 : pixelRGB8, false,
                             row.data(), row.size());
            writer.writeRow(row.data());
        }
        writer.end();
    });
}

ErrorCode SavePNGFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        PngWriter writer(fileName);
        // The depth and compression are fixed here and do not follow the writer settings.
        writer.begin(info->width, info->height, 8, 4, PNG_Z_DEFAULT_COMPRESSION);
        // Has to stand after begin, which writes the header, and before the first row, which it
        // would otherwise miss.
        png_set_bgr(writer.png); // a word 0xAARRGGBB lies in memory as blue, green, red, alpha
        for (int y = 0; y < info->height; y++) writer.writeRow(packedPixels + size_t(y) * info->width);
        writer.end();
    });
}
