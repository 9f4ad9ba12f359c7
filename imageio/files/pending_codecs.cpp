#include "imageio/files/codecs.h"

// Formats whose codec is still being written.
ErrorCode LoadBMPHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadBMPFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveBMPFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
ErrorCode LoadTGAHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadTGAFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveTGAFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
ErrorCode LoadSGIHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadSGIFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SaveSGIFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
ErrorCode LoadPICHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadPICFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode SavePICFile(const char*, PixelBufferInterface*, int, int) {
    return imgError(ImgErrorCode::unsupported);
}
ErrorCode LoadDDSHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode LoadDDSFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode loadHDRHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode loadHDRFile(const char*, ImgBuffer*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode saveHDRBuffer(const char*, PixelBufferInterface*, int) {
    return imgError(ImgErrorCode::unsupported);
}
ErrorCode loadPSDHeader(const char*, IMGINFO*) { return imgError(ImgErrorCode::unsupported); }
ErrorCode loadPSDFile(const char*, const char*, const char*, ImgBuffer*, IMGINFO*) {
    return imgError(ImgErrorCode::unsupported);
}
