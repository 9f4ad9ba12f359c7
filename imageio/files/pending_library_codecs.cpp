#include "imageio/files/codecs.h"

// Formats whose codec is still being written.
ErrorCode LoadPNGHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadPNGFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SavePNGFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}

ErrorCode LoadJPEGHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadJPEGFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveJPEGFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}

ErrorCode LoadTIFHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadTIFFFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveTIFFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}

ErrorCode LoadEXRHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadEXRFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveEXRFile(const char*, PixelBufferInterface*, int, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
