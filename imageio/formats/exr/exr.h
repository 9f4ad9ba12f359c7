#pragma once

// Reading of EXR files beyond whole images.

#include "imageio/codec/codec_io.h"
#include "imageio/formats/exr/exr_streams.h"

#include <ImathBox.h>
#include <ImfFrameBuffer.h>
#include <ImfHeader.h>

#include <cstdio>
#include <vector>

void setIMGINFOFromEXR(IMGINFO* info, const Imath::Box2i& data, const Imath::Box2i& display);

// The library takes memory for whatever sizes a header tells as soon as it opens a file. This stream has
// looked at them first, and throws when the file is too short for them.
class CheckedEXRStream : public Imf::StdIFStream_PStream {
public:
    explicit CheckedEXRStream(const char* fileName);

private:
    void checkAttributes(const char* fileName);
};

// Some pixels of a file as floats, row after row: its colours, or its luminance as grey.
class EXRPixels {
public:
    // read() has the file fill the frame buffer that it was given.
    template<class File, class Read> void take(File& file, const Imath::Box2i& window, const Read& read) {
        file.setFrameBuffer(layOut(file.header(), window));
        read();
        finish();
    }
    void store(ImgBuffer& buffer, int left, int top) const;

private:
    Imf::FrameBuffer layOut(const Imf::Header&, const Imath::Box2i& window);
    void finish();

    std::vector<KUtils::AColor> pixels;
    int width = 0, height = 0;
    bool isGrey = false;
};

// Fills width x height words.
ErrorCode LoadEXRFileRGBA32(const char* fileName, uint32_t* packedPixels, IMGINFO* info);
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
