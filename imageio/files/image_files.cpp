/*
 * Chooses the codec for an image file. Loading tries the format whose extension the name has; if
 * that fails or no extension fits, the first bytes of the file decide. Saving goes only by the
 * name or by a row that the caller gives. The tables for reading and for saving have their own
 * orders, so a row number of one means nothing in the other, and type ids link the content check
 * to the reading table.
 */
#include "imageio/files/image_files.h"

#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "sdk/files/paths.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <strings.h>

using std::string_view;

// clang-format off
const ImageFormatEntry imageFormatTable[imageFormatCount] = {
    {".PNG",             LoadPNGFile,  LoadPNGHeader,  typePNG},
    {".TGA",             LoadTGAFile,  LoadTGAHeader,  typeTGA},
    {".JPG|.JPEG|.JPE",  LoadJPEGFile, LoadJPEGHeader, typeJPEG},
    {".BMP",             LoadBMPFile,  LoadBMPHeader,  typeBMP},
    {".EXR",             LoadEXRFile,  LoadEXRHeader,  typeEXR},
    {".HDR",             loadHDRFile,  loadHDRHeader,  typeHDR},
    {".SGI|.RGB|.RGBA",  LoadSGIFile,  LoadSGIHeader,  typeSGI},
    {".PIC",             LoadPICFile,  LoadPICHeader,  typePIC},
    {".TIF|.TIFF",       LoadTIFFile,  LoadTIFHeader,  typeTIFF},
    {".PSD",             nullptr,      loadPSDHeader,  typePSD},
    {".DDS",             LoadDDSFile,  LoadDDSHeader,  typeDDS},
};

// The row number is the formatIndex of the save functions, so moving a row changes what callers
// get. The first extension of a row is also its key: with "tiff;tif" the TIFF writer would no
// longer be found. A row without a writer, such as psd, ends as unsupported when saving.
const ImageFileTypeEntry imageFileTypeTable[imageFileTypeCount] = {
    {"png",          "Portable Network Graphics (*.png)"},
    {"bmp",          "Windows bitmap (*.bmp)"},
    {"tga",          "Targa image file (*.tga)"},
    {"hdr",          "Radiance High-Dynamic Range image (*.hdr)"},
    {"sgi;rgb;rgba", "Silicon Graphics (*.sgi *.rgb *.rgba)"},
    {"jpg;jpeg",     "JPEG image file (*.jpg *.jpeg)"},
    {"exr",          "OpenEXR image file (*.exr)"},
    {"pic",          "Softimage PICT file (*.pic)"},
    {"tif;tiff",     "Tagged image file format (*.tif *.tiff)"},
    {"psd",          "Photoshop (*.psd)"},
    {"klimg",        "Kelo image file (*.klimg)"},
};
// clang-format on

namespace {

// Calls take(part) for each part of a list until one answers true.
template<class Take> bool anyPart(string_view list, char separator, Take&& take) {
    for (;;) {
        // After the last separator end is npos, and substr then gives the whole rest. An empty
        // list therefore still yields one empty part.
        size_t end = list.find(separator);
        if (take(list.substr(0, end))) return true;
        if (end == list.npos) return false;
        list.remove_prefix(end + 1);
    }
}

// GIF, WebP and Photoshop's large documents: known, but not read.
bool isOfOtherKind(const char* fileName) {
    char start[6] = {};
    // A file that is missing or shorter leaves zeros in start, which match none of the signatures
    // below.
    if (FileHandle file(openFileRetry(fileName, "rb")); file)
        (void)!std::fread(start, 1, sizeof start, file.get());
    const string_view found(start, sizeof start);
    // The length is given because the text contains a zero byte, at which a plain literal would
    // end.
    return found.starts_with("GIF8") || found.starts_with("RIFF") || found == string_view("8BPS\0\2", 6);
}

// Loads or reads a header, as read(format) does, with the format of the name and then with that of the
// content.
template<class Read> ErrorCode readByNameThenContent(const char* source, const char* fileName, Read&& read) {
    // Without this check a missing file with an unknown extension would end as a format error,
    // since the content check gives -1 for it too.
    if (!fileExists(fileName))
        return ErrorCode(source, int(ImgErrorCode::open), "Failed to open file: no such file");
    ErrorCode error;
    int tried = -1;
    // Stops at the first row that fits the name, whether or not its loader succeeds.
    for (int i = 0; i < imageFormatCount && tried < 0; i++) {
        if (!matchFileExtension(imageFormatTable[i].extensions, fileName)) continue;
        error = read(imageFormatTable[i]);
        if (!error.error()) return error;
        tried = i;
    }
    int found = detectImageFormat(fileName);
    // Content that is not recognised replaces the error of the first attempt.
    if (found < 0)
        return imgError(isOfOtherKind(fileName) ? ImgErrorCode::unsupported : ImgErrorCode::format);
    // A format that has already failed is not tried again; its own error is returned. A JPEG named
    // a.png, once refused as row 0, is found by content as row 2 and read as that.
    return found == tried ? error : read(imageFormatTable[found]);
}

} // namespace

bool matchFileExtension(const char* patterns, const char* fileName) {
    string_view name = fileName;
    return anyPart(patterns, '|', [&](string_view pattern) {
        // The name has to be longer than the pattern, so ".png" alone does not match, while
        // "a.PNG" does. Patterns include the dot, which keeps "apng" out.
        return name.size() > pattern.size() &&
               !strncasecmp(name.end() - pattern.size(), pattern.data(), pattern.size());
    });
}

int findImageFormat(int typeId) {
    for (int i = 0; i < imageFormatCount; i++)
        if (imageFormatTable[i].typeId == typeId) return i;
    return -1;
}

int findImageFileType(const char* fileName, std::string* firstExtension) {
    string_view extension = fileName;
    // A name without a dot is taken as an extension itself, so "png" works like "a.png".
    if (size_t dot = extension.rfind('.'); dot != extension.npos) extension.remove_prefix(dot + 1);
    for (int i = 0; i < imageFileTypeCount; i++) {
        string_view known = imageFileTypeTable[i].extensions;
        // A shortened extension finds the first type that begins with it.
        if (!anyPart(known, ';', [&](string_view entry) {
                // An extension longer than the entry does not fit. Among shortened ones the order
                // of the rows decides: "t" gives tga, "ti" gives tif.
                return entry.size() >= extension.size() &&
                       !strncasecmp(entry.data(), extension.data(), extension.size());
            }))
            continue;
        // Gives the row's key, not the extension of the name: "a.jpeg" yields "jpg". The string
        // stays untouched when no row fits.
        if (firstExtension) *firstExtension = known.substr(0, known.find(';'));
        return i;
    }
    return -1;
}

bool isKLImgFileName(const char* fileName) {
    std::string type;
    return findImageFileType(fileName, &type) >= 0 && type == "klimg";
}

int detectImageFormat(const char* fileName) {
    FileHandle file(openFileRetry(fileName, "rb"));
    if (!file) return -1;
    // Filled with zeros so that the signatures can be compared without asking how much was read.
    uint8_t start[1024] = {};
    size_t count = std::fread(start, 1, sizeof start, file.get());
    if (!count) return -1;

    auto begins = [&](string_view magic) { return !std::memcmp(start, magic.data(), magic.size()); };
    auto be16 = [&](int at) { return start[at] << 8 | start[at + 1]; };
    // The upper half is made unsigned before the shift, which could otherwise overflow an int.
    auto be32 = [&](int at) { return uint32_t(be16(at)) << 16 | uint32_t(be16(at + 2)); };
    // Signed, so a size above 32767 turns negative and fails the test for a Targa.
    auto le16 = [&](int at) { return int16_t(start[at + 1] << 8 | start[at]); };
    auto within = [](uint32_t value, uint32_t low, uint32_t high) { return value >= low && value <= high; };
    // A Targa file does not begin with a signature, so its header fields have to be plausible: at
    // least 18 bytes, a positive width and height, and a depth of at most 8 or a multiple of 8. A
    // depth of 24 passes, 15 does not.
    auto isTarga = [&] {
        int depth = start[16];
        return count >= 18 && std::strchr("\1\2\3\x9\xA\xB", start[2]) && le16(12) > 0 && le16(14) > 0 &&
               (depth <= 8 || depth % 8 == 0);
    };
    auto isPSD = [&] {
        // Sets of bits, one for each allowed value. 0x39F has bits 0 to 4 and 7 to 9, so modes 5
        // and 6 are refused. Depth 32 is compared apart below, because a 32-bit value cannot be
        // shifted by 32.
        constexpr uint32_t depths = 1u << 1 | 1u << 8 | 1u << 16, modes = 0x39F;
        return count > 25 && begins("8BPS") && be16(4) == 1 && within(be16(12), 1, 56) &&
               within(be32(14), 1, 30000) && within(be32(18), 1, 30000) &&
               (be16(22) == 32 || (be16(22) < 32 && depths >> be16(22) & 1)) && be16(24) < 10 &&
               modes >> be16(24) & 1;
    };
    // The first test that holds decides. Targa comes after the signatures because its weak test
    // could claim files of other formats. Patterns with a zero byte carry their length, since a
    // view of a plain literal ends there.
    int type = begins("\x89PNG\r\n\x1A\n")                    ? typePNG
               : begins("\xFF\xD8\xFF") && start[3] >= 0xC0   ? typeJPEG
               : begins("BM")                                 ? typeBMP
               : begins("\x76\x2F\x31\x01")                   ? typeEXR
               : begins("#?")                                 ? typeHDR
               : begins("\x01\xDA")                           ? typeSGI
               : begins("\x53\x80\xF6\x34")                   ? typePIC
               : begins({"II*\0", 4}) || begins({"MM\0*", 4}) ? typeTIFF
               : begins({"II+\0", 4}) || begins({"MM\0+", 4}) ? typeTIFF // files that may be above 4 GB
               : begins("DDS ")                               ? typeDDS
               : isTarga()                                    ? typeTGA
               : isPSD()                                      ? typePSD
                                                              : -1;
    // For -1 this gives -1 again, as no row has a negative type.
    return findImageFormat(type);
}

int getImageFileType(const char* fileName) {
    int row = detectImageFormat(fileName);
    // Type ids are not row numbers: PNG is row 0 but has the id 5.
    return row < 0 ? -1 : imageFormatTable[row].typeId;
}

ErrorCode LoadImageHeader(const char* fileName, IMGINFO* info) {
    *info = {};
    return readByNameThenContent("LoadImageHeader", fileName, [&](const ImageFormatEntry& format) {
        return format.loadHeader(fileName, info);
    });
}

ErrorCode LoadImageFile(const char* fileName, const char* psdLayer, const char* psdAlpha, ImgBuffer* buffer,
                        IMGINFO* info) {
    if (info) *info = {};
    return readByNameThenContent("LoadImageFile", fileName, [&](const ImageFormatEntry& format) {
        return format.loadFile ? format.loadFile(fileName, buffer, info)
                               : loadPSDFile(fileName, psdLayer, psdAlpha, buffer, info);
    });
}

ErrorCode LoadImageBuffer(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return LoadImageFile(fileName, nullptr, nullptr, buffer, info);
}

ErrorCode SaveImageFileEx(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                          int alphaChannel, int formatIndex, int flags) {
    if (formatIndex == -1) formatIndex = findImageFileType(fileName);
    // Also catches the -1 of a name that was not recognised.
    if (formatIndex < 0 || formatIndex >= imageFileTypeCount) return imgError(ImgErrorCode::unsupported);
    string_view type = imageFileTypeTable[formatIndex].extensions;
    type = type.substr(0, type.find(';'));

    // These two stand apart because their writers take other arguments: HDR gets no alpha channel,
    // and only EXR gets the flags.
    if (type == "hdr") return saveHDRBuffer(fileName, pixels, colorChannel);
    if (type == "exr") return SaveEXRFile(fileName, pixels, colorChannel, alphaChannel, flags);
    constexpr struct {
        string_view type;
        ErrorCode (*save)(const char*, PixelBufferInterface*, int, int);
    } writers[] = {{"png", SavePNGFile}, {"bmp", SaveBMPFile},  {"tga", SaveTGAFile}, {"pic", SavePICFile},
                   {"sgi", SaveSGIFile}, {"jpg", SaveJPEGFile}, {"tif", SaveTIFFile}};
    for (const auto& writer : writers)
        if (writer.type == type) return writer.save(fileName, pixels, colorChannel, alphaChannel);
    return imgError(ImgErrorCode::unsupported);
}

ErrorCode SaveImageFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                        int alphaChannel, int formatIndex) {
    return SaveImageFileEx(fileName, pixels, colorChannel, alphaChannel, formatIndex, 0);
}

ErrorCode saveImageWithLayers(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                              int alphaChannel) {
    const int format = findImageFileType(fileName);
    // The name is only searched for its extension, no such file is opened. Asking for the row
    // keeps the comparison right when the table is reordered.
    if (format == findImageFileType("layers.exr"))
        return saveEXRWithLayers(fileName, pixels, colorChannel, alphaChannel);
    return SaveImageFile(fileName, pixels, colorChannel, alphaChannel, format);
}

bool fileExists(const char* path) { return KUtils::fileExistsUtf8(path); }
