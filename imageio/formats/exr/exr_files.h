#pragma once

// What every writer of EXR files needs: a file that appears only when it is complete, and a header that
// carries the camera and the user's own attributes.

#include "imageio/codec/codec_io.h"
#include "imageio/formats/exr/exr_streams.h"

#include <kelo/pixels.h>

#include <ImfCompression.h>
#include <ImfHeader.h>
#include <half.h>

#include <string>
#include <vector>

// write gets the stream, makes the library's file over it and destroys that. Throws ErrorCode when the file
// cannot be opened, ImgErrorCode::write for lost bytes, and whatever write throws.
template<class Write> void writeEXR(const char* fileName, const Write& write) {
    NewFile place(fileName);
    Imf::StdOFStream_PStream stream(place.path());
    write(stream);
    if (!stream.close()) throw ImgErrorCode::write;
    place.replace();
}

Imf::Compression exrCompression(int setting, Imf::Compression otherwise);

// The names of a render channel's components in the file. A depth channel is "Z" if it is the only one.
std::vector<std::string> namesInFile(int type, int alias, const std::string& name, bool onlyDepth);

half toHalf(float); // finite numbers stay finite

// Each float becomes a half in the first two bytes of its place.
void toHalfInPlace(std::vector<float>& values);

void setEXRCamera(Imf::Header& header, const KUtils::CameraRecord& camera);

// "name = value; name = value". A value is an int, a float, a tuple such as (1, 2, 3.5) or a text. What
// stands before an error is in the header.
ErrorCode setEXRExtraAttributes(Imf::Header& header, const char* text);
