/*
 * Each format gets two readers, one that fills only an IMGINFO and one that also stores pixels in
 * an ImgBuffer. Most writers come in two kinds as well: one takes rows from a PixelBufferInterface
 * by channel index, the other takes an array whose size stands in an IMGINFO. The macros declare
 * the formats that fit this pattern, and those that need other arguments are written out below
 * them. Results come back as an ErrorCode.
 */
#pragma once

// What each codec offers to the tables of image_files.cpp. Packed pixels are words 0xAARRGGBB, top row first.

#include "imageio/codec/image_info.h"

#include <kelo/pixels.h>

using KUtils::PixelBufferInterface;

// FORMAT is pasted into the names, so IMAGE_READER(PNG) declares LoadPNGHeader and LoadPNGFile. A
// definition with another spelling or signature would compile and then fail to link.
#define IMAGE_READER(FORMAT)                                                                                 \
    ErrorCode Load##FORMAT##Header(const char* fileName, IMGINFO* info);                                     \
    ErrorCode Load##FORMAT##File(const char* fileName, ImgBuffer* buffer, IMGINFO* info);
// IMAGE_WRITER(PNG) declares SavePNGFile and SavePNGFileRGBA32.
#define IMAGE_WRITER(FORMAT)                                                                                 \
    ErrorCode Save##FORMAT##File(const char* fileName, PixelBufferInterface* pixels, int colorChannel,       \
                                 int alphaChannel);                                                          \
    ErrorCode Save##FORMAT##FileRGBA32(const char* fileName, const IMGINFO* info,                            \
                                       const uint32_t* packedPixels);

// clang-format off
IMAGE_READER(BMP)  IMAGE_WRITER(BMP)
IMAGE_READER(TGA)  IMAGE_WRITER(TGA)
IMAGE_READER(SGI)  IMAGE_WRITER(SGI)
IMAGE_READER(PIC)  IMAGE_WRITER(PIC)
IMAGE_READER(PNG)  IMAGE_WRITER(PNG)
IMAGE_READER(JPEG) IMAGE_WRITER(JPEG)
IMAGE_READER(TIF)  IMAGE_WRITER(TIF)
IMAGE_READER(DDS)
IMAGE_READER(EXR)
#undef IMAGE_READER
#undef IMAGE_WRITER

ErrorCode LoadBMPFileRGBA32(const char* fileName, uint32_t* packedPixels, IMGINFO* info); // always opaque
// clang-format on

ErrorCode SaveEXRFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel, int alphaChannel,
                      int flags);
ErrorCode saveEXRWithLayers(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                            int alphaChannel);
ErrorCode SaveEXRFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels);
ErrorCode SaveEXRFileFloat(const char* fileName, const IMGINFO* info, const float* rgba);

ErrorCode loadHDRHeader(const char* fileName, IMGINFO* info);
ErrorCode loadHDRFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info);
// Takes one channel and no alpha, which is why IMAGE_WRITER cannot declare it.
ErrorCode saveHDRBuffer(const char* fileName, PixelBufferInterface* pixels, int channel);
ErrorCode saveHDRFloatFile(const char* fileName, const IMGINFO* info, const float* rgb);

ErrorCode loadPSDHeader(const char* fileName, IMGINFO* info);
// A layer and an alpha are chosen by name here, so the reader does not fit IMAGE_READER.
ErrorCode loadPSDFile(const char* fileName, const char* layerName, const char* alphaName, ImgBuffer* buffer,
                      IMGINFO* info);
