/*
 * Picks how a texture is kept in memory from the type of its file and the depth that its header
 * states, and makes the matching buffer. getTextureBufferKind() reads only headers, and
 * createTextureBuffer() turns its answer into a buffer type. Tiled TIFF and EXR buffers also take
 * the resource manager, while the others take at most the threads. A header that can't be read
 * leads to a default kind, not to an error.
 */
#include "bitmaps/buffers/buffer_kinds.h"

#include "bitmaps/buffers/mipmap_buffer.h"
#include "bitmaps/buffers/pixel_types.h"
#include "bitmaps/buffers/tiled_buffer.h"
#include "imageio/codec/codecs.h"
#include "imageio/codec/tile_loaders.h"
#include "imageio/files/image_files.h"
#include "platform/environment.h"

namespace KUtils {

static int getTIFFKind(const char* fileName, bool take16BitsAs8) {
    TIFTileLoaderParams header;
    // The test for channels also protects the division below.
    if (LoadTIFTileHeader(fileName, &header).error() || header.channels <= 0) return kindRGBE32;
    // 48 bits in 3 channels are 16 bits each.
    const int bits = header.bitsPerPixel / header.channels;
    const bool bytes = bits == 8 || (bits == 16 && take16BitsAs8);
    if (header.tiled) return !bytes ? kindTIF : header.channels == 3 ? kindTIF24 : kindTIF32;
    // Depths that no test names, such as 12 bits, end as kindRGBE32.
    return bits >= 32 ? kindAColor : bytes ? kindRGB32 : bits == 16 ? kindRGB64 : kindRGBE32;
}

int getTextureBufferKind(const char* fileName) {
    // On only if the value begins with 1; an unset variable counts as off.
    const bool take16BitsAs8 =
        platform::getEnvironment("KELO_TEXTURES_LOAD_16BIT_AS_8BIT").value_or("").starts_with('1');
    IMGINFO header;
    switch (getImageFileType(fileName)) {
    case typePNG:
        // The division is reached only if the header was read. A PNG that fails here counts as one
        // of 8 bits.
        return !LoadPNGHeader(fileName, &header).error() && header.bitsPerPixel / header.channels == 16 &&
                       !take16BitsAs8
                   ? kindRGB64
                   : kindRGB32;
    case typeEXR:
        // Compares bitsPerPixel itself with 16, without the division by channels that PNG and DDS
        // have.
        return !LoadEXRHeader(fileName, &header).error() && header.bitsPerPixel == 16 ? kindHalfEXR : kindEXR;
    case typeTIFF:
        return getTIFFKind(fileName, take16BitsAs8);
    case typeHDR:
        return kindRGBE32;
    case typeDDS:
        return !LoadDDSHeader(fileName, &header).error() && header.bitsPerPixel / header.channels > 8
                   ? kindAColor
                   : kindRGB32;
    default:
        return kindRGB32;
    }
}

std::unique_ptr<MipMapBmpFloatBuf> createTextureBuffer(ResourceManager* resources, ThreadManager* threads,
                                                       const char* fileName) {
    switch (getTextureBufferKind(fileName)) {
    case kindRGB32:
        return newMipMapBmpBuf<RGB32Bmp>(threads);
    case kindRGBE32:
        return newMipMapBmpBuf<RGBE32Bmp>(threads);
    case kindRGB64:
        return newMipMapBmpBuf<RGB64Bmp>(threads);
    case kindAColor:
        return newMipMapBmpBuf<AColorBmp>(threads);
    case kindTIF:
        return newMipMapTIFBuf<AColorBmp>(resources, threads);
    case kindTIF32:
        return newMipMapTIFBuf<RGB32Bmp>(resources, threads);
    case kindTIF24:
        return newMipMapTIFBuf<RGB24Bmp>(resources, threads);
    case kindHalfEXR:
        return newMipMapEXRBuf<HalfBmp>(resources, threads);
    // Takes kindEXR, the one kind of getTextureBufferKind() without a case above.
    default:
        return newMipMapEXRBuf<AColorBmp>(resources, threads);
    }
}

// Has no cases for the tiled kinds: they get AColorBmp, like any other unlisted number.
std::unique_ptr<MipMapBmpFloatBuf> createInMemoryTextureBuffer(int kind) {
    switch (kind) {
    case kindRGB32:
        return newMipMapBmpBuf<RGB32Bmp>();
    case kindRGBE32:
        return newMipMapBmpBuf<RGBE32Bmp>();
    case kindRGB64:
        return newMipMapBmpBuf<RGB64Bmp>();
    default:
        return newMipMapBmpBuf<AColorBmp>();
    }
}

} // namespace KUtils
