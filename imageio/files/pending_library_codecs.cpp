/*
 * Answers header reads, loads and saves of EXR alike with the unsupported error, touching no file
 * or buffer.
 */
#include "imageio/files/codecs.h"

// Formats whose codec is still being written.
ErrorCode LoadEXRHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadEXRFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveEXRFile(const char*, PixelBufferInterface*, int, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
