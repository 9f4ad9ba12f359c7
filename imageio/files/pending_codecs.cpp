#include "imageio/files/codecs.h"

// Formats whose codec is still being written.
ErrorCode loadPSDHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode loadPSDFile(const char*, const char*, const char*, ImgBuffer*, IMGINFO*) {
    return imgError(ImgErrorCode::unsupported);
}
