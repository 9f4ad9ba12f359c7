/*
 * Saves pixels from memory through the writer that the name selects, and lists the versions of the
 * image libraries. Float pixels go as floats to EXR and HDR; for other names they are first packed
 * into bytes and then take the path of packed pixels.
 */
#include "imageio/files/pixel_files.h"

#include "imageio/codec/codecs.h"

#include <cstdio>
#include <cstring>

#include <OpenEXRConfig.h>
#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>

ErrorCode SaveRGBA32ImageFile(const char* fileName, const IMGINFO* info, const uint32_t* pixels) {
    static constexpr struct {
        const char* type;
        ErrorCode (*save)(const char*, const IMGINFO*, const uint32_t*);
    } writers[] = {
        {"png", SavePNGFileRGBA32}, {"tga", SaveTGAFileRGBA32}, {"jpg", SaveJPEGFileRGBA32},
        {"bmp", SaveBMPFileRGBA32}, {"exr", SaveEXRFileRGBA32}, {"sgi", SaveSGIFileRGBA32},
        {"pic", SavePICFileRGBA32}, {"tif", SaveTIFFileRGBA32},
    };
    // Receives the first extension of the type, so "a.jpeg" finds the writer "jpg". There is none
    // for hdr, which makes packed pixels unsupported there.
    std::string type;
    if (findImageFileType(fileName, &type) >= 0)
        for (const auto& writer : writers)
            if (type == writer.type) return writer.save(fileName, info, pixels);
    return imgError(ImgErrorCode::unsupported);
}

std::unique_ptr<uint32_t[]> convertToRGBA32(const IMGINFO* info, const float* pixels, IMGINFO* packedInfo) {
    const size_t count = size_t(info->width) * size_t(info->height);
    std::unique_ptr<uint32_t[]> packed(new (std::nothrow) uint32_t[count]);
    if (!packed) return nullptr;
    // Negative values and NaN fail the comparison and give 0. The limit is applied before the
    // cast, which is undefined for floats too large for the integer. Fractions are cut: 0.5 gives
    // 127.5 and then 127.
    const auto toByte = [](float v) { return v > 0 ? uint32_t(std::min(v * 255, 255.0f)) : 0; };
    for (size_t i = 0; i < count; i++, pixels += 4)
        packed[i] =
            toByte(pixels[3]) << 24 | toByte(pixels[0]) << 16 | toByte(pixels[1]) << 8 | toByte(pixels[2]);
    *packedInfo = *info;
    packedInfo->bitsPerPixel = 32;
    packedInfo->channels = packedInfo->bytesPerPixel = 4;
    return packed;
}

ErrorCode SaveFloatImageFile(const char* fileName, const IMGINFO* info, const float* pixels) {
    if (matchFileExtension(".EXR", fileName)) return SaveEXRFileFloat(fileName, info, pixels);
    if (matchFileExtension(".HDR", fileName)) {
        std::vector<float> rgb(size_t(info->width) * size_t(info->height) * 3);
        // Skips every fourth float, the alpha: i = 4 reads pixels[5], the green of the second
        // pixel.
        for (size_t i = 0; i < rgb.size(); i++) rgb[i] = pixels[i / 3 * 4 + i % 3];
        return saveHDRFloatFile(fileName, info, rgb.data());
    }
    IMGINFO packedInfo;
    const std::unique_ptr<uint32_t[]> packed = convertToRGBA32(info, pixels, &packedInfo);
    return packed ? SaveRGBA32ImageFile(fileName, &packedInfo, packed.get()) : imgError(ImgErrorCode::memory);
}

void getImageLibraryVersions(std::vector<std::pair<std::string, std::string>>* list) {
    list->clear();
    // 62 is the number of release 6b; later ones are ten times the release, so 80 gives "8".
    list->emplace_back("libjpeg", JPEG_LIB_VERSION == 62 ? "6b" : std::to_string(JPEG_LIB_VERSION / 10));
    // The number holds two decimal digits for each lower part: 10637 gives 1.6.37.
    const unsigned png = png_access_version_number();
    list->emplace_back("libpng", std::to_string(png / 10000) + "." + std::to_string(png % 10000 / 100) + "." +
                                     std::to_string(png % 100));
    char tiff[128];
    // Takes the word after "Version ", at most 127 characters and the ending zero. Without that
    // word libtiff is left out of the list.
    if (const char* version = std::strstr(TIFFGetVersion(), "Version "))
        if (std::sscanf(version + 8, "%127s", tiff) == 1) list->emplace_back("libtiff", tiff);
    list->emplace_back("OpenEXR", OPENEXR_VERSION_STRING);
}
