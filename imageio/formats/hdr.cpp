// Radiance high-dynamic-range images: a text header, then pixels of three mantissas and a shared exponent, of
// which each row may be run-length encoded, component after component.
//
//   #?RGBE
//   GAMMA=1              any lines of this kind
//   FORMAT=32-bit_rle_rgbe
//                        an empty line ends them
//   -Y height +X width
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/region/pixel_formats.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <string>
#include <vector>

using KUtils::Color;

namespace {

using RGBE = std::array<uint8_t, 4>;

// The largest component sets the shared exponent, and each mantissa is cut down to a whole number
// on that scale. For (1, 0.5, 0.25), frexp gives 0.5 and exponent 1, so scale is 0.5 * 256 / 1 =
// 128 and the pixel becomes 128, 64, 32, 129.
RGBE encode(const float* rgb) {
    float largest = std::max({rgb[0], rgb[1], rgb[2]});
    // Written as a negation so that a NaN in largest also gives the zero pixel. The limit keeps
    // the exponent byte well above 0, which decode takes for black.
    if (!(largest >= 1e-32f)) return {};
    int exponent;
    float scale = std::frexp(largest, &exponent) * 256 / largest;
    // Negative and NaN components fail the comparison and become 0. No product reaches 256,
    // because the fraction from frexp is below 1.
    auto mantissa = [&](float value) { return value > 0 ? uint8_t(value * scale) : uint8_t(0); };
    if (exponent > 127 || std::isinf(largest)) return {255, 255, 255, 255}; // more than the format holds
    return {mantissa(rgb[0]), mantissa(rgb[1]), mantissa(rgb[2]), uint8_t(exponent + 128)};
}

// Reverses encode: 136 is the bias of 128 plus 8 for the mantissa bits. An exponent byte of 129
// gives a factor of 1/128, so mantissa 128 is 1.0 again.
Color decode(const RGBE& pixel) {
    if (!pixel[3]) return {};
    return Color(pixel[0], pixel[1], pixel[2]) * std::ldexp(1.0f, pixel[3] - 136);
}

struct FormatError {
    // Not owned, so it must outlive the throw; string literals do.
    const char* text;
};

// Runs a part of the reader; what fails is told on standard error and becomes the given code.
template<class Read> void readOrThrow(ImgErrorCode code, Read&& read) {
    // perror below prints errno, so a value left by some earlier call must not remain.
    errno = 0;
    try {
        read();
    } catch (const FormatError& error) {
        std::fprintf(stderr, "RGBE bad file format: %s\n", error.text);
        throw code;
    } catch (ImgErrorCode) {
        std::perror("RGBE read error");
        throw code;
    }
}

// Longer lines are cut: nothing in a header needs more.
std::string readLine(FileReader& file) {
    // The newline is consumed but not returned, so an empty line gives an empty string. A zero
    // byte before the newline is an error.
    std::string line;
    while (char c = char(file.readByte())) {
        if (c == '\n') return line;
        if (line.size() < 127) line += c;
    }
    throw FormatError{"no FORMAT specifier found"};
}

// Gamma and exposure are not applied to the pixels, so all lines but the last are passed over.
void readHeader(FileReader& file, int& width, int& height) {
    while (!readLine(file).empty()) {
    }
    std::string line = readLine(file);
    long long first, second;
    char sign;
    if (std::sscanf(line.c_str(), "%cY %lld %cX %lld", &sign, &first, &sign, &second) != 4 &&
        std::sscanf(line.c_str(), "%cX %lld %cY %lld", &sign, &first, &sign, &second) != 4)
        throw FormatError{"missing image size specifier"};
    // Both are at least 1, which readRow needs to have a first pixel and a row.size() - 1 that
    // does not wrap. The upper limit keeps 12 times the width within a signed 32-bit number.
    if (first < 1 || second < 1 || first > INT32_MAX || second > INT32_MAX / 12)
        throw FormatError{"image size out of range"};
    height = int(first);
    width = int(second);
}

void fillInfo(IMGINFO* info, int width, int height) {
    if (!info) return;
    info->width = width;
    info->height = height;
    info->bitsPerPixel = 32;
    info->channels = 4;
    info->bytesPerPixel = 16;
}

// Fills one byte of every pixel in the row. The bytes 131, 7 stand for three sevens, while 3, 7,
// 8, 9 are three values as they are; a count of 128 is still such a literal piece.
void readComponent(FileReader& file, std::vector<RGBE>& row, size_t component) {
    for (size_t x = 0; x < row.size();) {
        size_t count = file.readByte();
        bool run = count > 128;
        if (run) count -= 128;
        // A count of 0 would make no progress, and one beyond the rest of the row would write past
        // its end.
        if (!count || count > row.size() - x) throw FormatError{"bad scanline data"};
        uint8_t value = file.readByte();
        for (size_t end = x + count; x < end; x++) {
            row[x][component] = value;
            // The first value was read before the loop, so a literal piece reads another only
            // while one of its pixels is still to come.
            if (!run && x + 1 < end) value = file.readByte();
        }
    }
}

// The upper end is the largest width that the row marker can state, 127 << 8 | 255.
bool mayHaveRuns(size_t width) { return width >= 8 && width <= 32767; }

void readRow(FileReader& file, std::vector<RGBE>& row) {
    file.read(row.data(), 4);
    // These four bytes are either the first pixel of a flat row or a marker: 2, 2 and the width in
    // two bytes. A width of 1920 is marked 2, 2, 7, 128. After a marker, readComponent overwrites
    // row[0].
    const RGBE start = row[0];
    if (!mayHaveRuns(row.size()) || start[0] != 2 || start[1] != 2 || start[2] > 127) {
        file.read(row.data() + 1, (row.size() - 1) * 4);
        return;
    }
    if (size_t(start[2] << 8 | start[3]) != row.size()) throw FormatError{"wrong scanline width"};
    for (size_t component = 0; component < 4; component++) readComponent(file, row, component);
}

// The smaller of a flat row and the best encoded one, which has a marker of 4 bytes and, for each
// of four components, 2 bytes per run of up to 127 pixels. For a width of 1920 that is 16 runs, so
// 4 + 8 * 16 = 132 bytes instead of 7680.
uint64_t leastRowSize(uint64_t width) {
    return mayHaveRuns(width) ? std::min(4 * width, 4 + 8 * ((width + 126) / 127)) : 4 * width;
}

// getRow(y) gives the red, green and blue of each pixel.
template<class GetRow> void writeHDR(const char* fileName, int width, int height, GetRow&& getRow) {
    FileWriter file(fileName);
    if (std::fprintf(file.stream(), "#?RGBE\nGAMMA=1\nEXPOSURE=1\nFORMAT=32-bit_rle_rgbe\n\n-Y %d +X %d\n",
                     height, width) < 0)
        throw ImgErrorCode::write;
    std::vector<RGBE> row(width);
    for (int y = 0; y < height; y++) {
        const float* rgb = getRow(y);
        // Rows are written flat. None can be mistaken for a marker by readRow: the largest
        // mantissa from encode is at least 128 unless the pixel is all zero, so 2, 2 and a third
        // byte up to 127 cannot occur.
        for (RGBE& pixel : row) {
            pixel = encode(rgb);
            rgb += 3;
        }
        file.write(row.data(), row.size() * 4);
    }
    file.finish();
}

} // namespace

ErrorCode loadHDRHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        int width, height;
        // A bad header is reported as a read error here, but as a format error by loadHDRFile.
        readOrThrow(ImgErrorCode::read, [&] { readHeader(file, width, height); });
        fillInfo(info, width, height);
    });
}

ErrorCode loadHDRFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        int width, height;
        readOrThrow(ImgErrorCode::format, [&] { readHeader(file, width, height); });
        fillInfo(info, width, height);
        // Checked before the allocation, so the size claimed by the header is weighed against the
        // file first. The limits in readHeader keep the product within 64 bits.
        file.require(leastRowSize(uint64_t(width)) * uint64_t(height));
        allocateImage(buffer, width, height);
        std::vector<RGBE> row(width);
        for (int y = 0; y < height; y++) {
            readOrThrow(ImgErrorCode::read, [&] { readRow(file, row); });
            for (int x = 0; x < width; x++) buffer->setPixel(x, y, KUtils::AColor(decode(row[size_t(x)])));
        }
    });
}

ErrorCode saveHDRFloatFile(const char* fileName, const IMGINFO* info, const float* rgb) {
    return catchImgErrors([&] {
        // The floats are packed without padding, three a pixel. The cast makes the offset a size_t
        // product, so it is not computed in int.
        writeHDR(fileName, info->width, info->height,
                 [&](int y) { return rgb + size_t(y) * info->width * 3; });
    });
}

ErrorCode saveHDRBuffer(const char* fileName, PixelBufferInterface* pixels, int channel) {
    return catchImgErrors([&] {
        // One row serves the whole image: writeHDR has encoded it before it asks for the next.
        std::vector<float> row(3 * size_t(pixels->getWidth()));
        writeHDR(fileName, pixels->getWidth(), pixels->getHeight(), [&](int y) {
            readPixelRow(pixels, channel, -1, y, pixelRGBFloat, false, row.data(), row.size() * 4);
            return row.data();
        });
    });
}
