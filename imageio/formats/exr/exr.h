#pragma once

// Reading of EXR files beyond whole images.

#include "imageio/codec/codec_io.h"

#include <ImathBox.h>
#include <ImfHeader.h>

#include <cstdio>

void setIMGINFOFromEXR(IMGINFO* info, const Imath::Box2i& data, const Imath::Box2i& display);

// Throws when the file is too short for the size that its header tells.
void requireEXRData(const char* fileName, const Imf::Header& header);

ErrorCode LoadEXRFileRGBA32(const char* fileName, uint32_t* packedPixels,
                            IMGINFO* info); // width x height words
ErrorCode LoadEXRLevel(const char* fileName, ImgBuffer* buffer, IMGINFO* info, int level); // of a tiled file
ErrorCode getTiledEXRSize(const char* fileName, int* width, int* height);

// Runs read; an exception of the library goes to the standard error stream.
template<class Read> ErrorCode readEXR(const Read& read) {
    return catchImgErrors([&] {
        try {
            read();
        } catch (const std::bad_alloc&) {
            throw;
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
            throw ImgErrorCode::read;
        }
    });
}
