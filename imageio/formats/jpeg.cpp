// JPEG, through libjpeg.

#include "imageio/codec/codecs.h"
#include "imageio/codec/library_files.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/region/pixel_formats.h"

#include <csetjmp>
#include <vector>

#include <jpeglib.h> // wants <cstdio> before it

#include <jerror.h>

namespace {

struct ErrorManager : jpeg_error_mgr {
    ErrorManager() {
        // Fills in all the standard handlers, so it has to come before the three replacements
        // below.
        jpeg_std_error(this);
        error_exit = [](j_common_ptr codec) {
            // The cast back from the base holds only because both codec owners set err to an
            // ErrorManager.
            std::longjmp(static_cast<ErrorManager*>(codec->err)->recovery, 1);
        };
        output_message = [](j_common_ptr) {};
        emit_message = [](j_common_ptr codec, int level) {
            auto* errors = static_cast<ErrorManager*>(codec->err);
            // Levels below 0 are warnings. The flags are only ever set, so a warning during one
            // row is still known at the later ones.
            errors->fileHasEnded |= level < 0 && errors->msg_code == JWRN_JPEG_EOF;
            errors->lacksPixels |= level < 0 && errors->msg_code == JWRN_HIT_MARKER;
        };
    }
    bool fileHasEnded = false;
    bool lacksPixels = false; // does more than lack its end mark
    std::jmp_buf recovery;
};

// libjpeg must not return from a fatal error: it jumps, and lands here. The calls own nothing, so the jump
// skips no destructor.
template<class Calls> void guarded(ErrorManager& errors, ImgErrorCode failure, const Calls& calls) {
    // setjmp first returns 0 and the calls run; after a jump it returns 1 and the failure goes on
    // as a C++ exception. The buffer is valid only while this function is active, so each libjpeg
    // call that may fail needs its own trip through here.
    if (setjmp(errors.recovery)) throw failure;
    calls();
}

struct Decompressor : jpeg_decompress_struct {
    // The base is zeroed so that the destructor also works when jpeg_create_decompress failed:
    // libjpeg then finds no memory manager and releases nothing.
    Decompressor() : jpeg_decompress_struct() {}
    ~Decompressor() { jpeg_destroy_decompress(this); }
};
struct Compressor : jpeg_compress_struct {
    Compressor() : jpeg_compress_struct() {}
    ~Compressor() { jpeg_destroy_compress(this); }
};

class JpegReader {
public:
    explicit JpegReader(const char* fileName) : file(openForReading(fileName)) {
        // Set before the create call, which may already report an error through it.
        codec.err = &errors;
        call([this] {
            jpeg_create_decompress(&codec);
            jpeg_stdio_src(&codec, file.get());
            jpeg_read_header(&codec, TRUE);
        });
    }

    template<class Calls> void call(const Calls& calls) { guarded(errors, ImgErrorCode::format, calls); }
    // Arithmetic coding does not tell whether pixels are missing.
    bool isCut() const { return errors.fileHasEnded && (errors.lacksPixels || codec.arith_code); }

private:
    // Members are destroyed in reverse order, so codec goes first, while the stream and the error
    // manager it points to still exist. Keep codec last.
    FileHandle file;
    ErrorManager errors;

public:
    Decompressor codec;
};

class JpegWriter {
public:
    // Leaves the codec ready for rows. The caller then gives exactly height rows to writeRow and
    // calls end; libjpeg treats too few rows as an error.
    JpegWriter(const char* fileName, int width, int height, int quality) : file(fileName) {
        codec.err = &errors;
        call([&] {
            jpeg_create_compress(&codec);
            jpeg_stdio_dest(&codec, file.stream());
            codec.image_width = JDIMENSION(width);
            codec.image_height = JDIMENSION(height);
            codec.input_components = 3;
            codec.in_color_space = JCS_RGB;
            // The defaults depend on in_color_space, so that is set before. They also include
            // quality tables, so the wanted quality has to follow.
            jpeg_set_defaults(&codec);
            jpeg_set_quality(&codec, quality, TRUE);
            jpeg_start_compress(&codec, TRUE);
        });
    }

    void writeRow(uint8_t* row) {
        // libjpeg takes an array of row pointers; the address of the parameter serves as an array
        // of one.
        call([&] { jpeg_write_scanlines(&codec, &row, 1); });
    }
    void end() {
        // This writes out what libjpeg still buffers and the end mark, so it must precede
        // finishing the file.
        call([this] { jpeg_finish_compress(&codec); });
        file.finish();
    }

private:
    template<class Calls> void call(const Calls& calls) { guarded(errors, ImgErrorCode::write, calls); }

    FileWriter file;
    ErrorManager errors;
    Compressor codec;
};

// The inks are cyan, magenta, yellow and black, from the lowest byte on. Some files store the opposite: how
// much of the paper each ink leaves white.
uint32_t fromInks(uint32_t inks, bool asPaper) {
    // Everything is turned into paper left white, then each colour is dimmed by the white that
    // black leaves. Full cyan alone, 0x000000FF, inverts to 0xFFFFFF00: white is 255, red 0, green
    // and blue 255, so the result is 0xFF00FFFF. With black at 128 white is 127, and a channel of
    // 255 becomes 127.
    const uint32_t paper = asPaper ? inks : ~inks, white = paper >> 24;
    auto get = [&](int shift) { return (paper >> shift & 255) * white / 255; };
    return 0xFF000000 | get(0) << 16 | get(8) << 8 | get(16);
}

} // namespace

ErrorCode LoadJPEGHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        const JpegReader reader(fileName);
        // Only five fields are set and the rest keep their values. Unlike in LoadJPEGFile, info
        // must not be null.
        info->width = int(reader.codec.image_width);
        info->height = int(reader.codec.image_height);
        info->channels = 4; // the texture code takes every JPEG file as float colours
        info->bitsPerPixel = 128;
        info->bytesPerPixel = 16;
    });
}

ErrorCode LoadJPEGFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        JpegReader reader(fileName);
        // The claimed size is weighed against the file before any decoding or allocation: 4096 x
        // 4096 pixels make 262144 blocks, so at least 32768 bytes. The product is taken in double,
        // as it may exceed 32 bits.
        jpeg_decompress_struct& codec = reader.codec;
        // Every block of 8 x 8 pixels takes a bit at least; arithmetic coding can halve that a few times.
        requireData(fileName, double(codec.image_width) * codec.image_height / 64 / 8,
                    codec.arith_code ? 64 : 1);
        const int components = codec.num_components;
        if (components != 1 && components != 3 && components != 4) throw ImgErrorCode::format;
        // Must stand between reading the header, which chooses a default, and starting the
        // decoder. Four components keep the default, CMYK, and fromInks converts them.
        if (components != 4) codec.out_color_space = JCS_EXT_BGRA; // words 0xAARRGGBB, opaque
        reader.call([&] { jpeg_start_decompress(&codec); });
        // The output size is known only once decompression has started.
        const int width = int(codec.output_width), height = int(codec.output_height);
        buffer->setSize(width, height);
        if (!buffer->allocate()) throw ImgErrorCode::memory;

        bool isCut = false;
        // Both output forms take four bytes a pixel, so one row of words fits either and can be
        // converted in place.
        std::vector<uint32_t> row(codec.output_width);
        for (int y = 0; y < height; y++) {
            auto* p = reinterpret_cast<uint8_t*>(row.data());
            reader.call([&] { jpeg_read_scanlines(&codec, &p, 1); });
            if (components == 4)
                for (uint32_t& word : row) word = fromInks(word, codec.saw_Adobe_marker);
            buffer->setPixelsPacked(0, y, width, row.data());
            constexpr int blockRows = 16; // some files only lack the mark after the last of them
            // At the end of the data libjpeg warns and goes on with made-up content, so the reader
            // is asked after each row. With a height of 100, a cut counts if known by row 83; from
            // row 84 on it is ignored. An image of 16 rows or fewer is never marked.
            isCut |= reader.isCut() && y < height - blockRows;
        }
        reader.call([&] { jpeg_finish_decompress(&codec); });
        // Filled only after everything succeeded, so a failed load leaves info as it was. The
        // numbers follow the components in the file: a grey one gives 1 channel, 8 bits and 4
        // bytes.
        if (info) {
            *info = {};
            info->width = width;
            info->height = height;
            info->channels = components;
            info->bitsPerPixel = 8 * components;
            info->bytesPerPixel = 4 * components;
            info->isCut = isCut;
        }
    });
}

ErrorCode SaveJPEGFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                       int /*alphaChannel*/) {
    return catchImgErrors([&] {
        const int width = pixels->getWidth(), height = pixels->getHeight();
        JpegWriter writer(fileName, width, height, imageWriterSettings.jpegQuality);
        std::vector<uint8_t> row(size_t(width) * 3);
        for (int y = 0; y < height; y++) {
            // The -1 stands for no alpha channel, which JPEG cannot store.
            readPixelRow(pixels, colorChannel, -1, y, pixelRGB8, false, row.data(), row.size());
            writer.writeRow(row.data());
        }
        writer.end();
    });
}

ErrorCode SaveJPEGFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        // The quality is fixed here; the writer settings apply only to SaveJPEGFile.
        JpegWriter writer(fileName, info->width, info->height, 85);
        std::vector<uint8_t> row(size_t(info->width) * 3);
        for (int y = 0; y < info->height; y++) {
            for (size_t x = 0; x < size_t(info->width); x++) {
                const uint32_t argb = packedPixels[size_t(y) * info->width + x];
                // Shifting takes the bytes by value, whatever the byte order of the machine, and
                // drops alpha: 0xFF336699 becomes 0x33, 0x66, 0x99.
                row[x * 3] = uint8_t(argb >> 16);
                row[x * 3 + 1] = uint8_t(argb >> 8);
                row[x * 3 + 2] = uint8_t(argb);
            }
            writer.writeRow(row.data());
        }
        writer.end();
    });
}
