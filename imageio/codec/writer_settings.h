#pragma once

// What the user chose for the files to be written. The writers read it when they write. Nothing locks it but
// its one text.

#include "sdk/text/char_string.h"

#include <kelo/pixels.h>

#include <mutex>
#include <string>

struct ImageWriterSettings {
    int pngCompression = 5; // zlib level
    int pngBits = 8;        // per channel, as the others
    int jpegQuality = 85;
    int tiffBits = 8;
    bool tiffInterleaved = false; // the samples of a pixel together, else one plane a channel
    int sgiBits = 8;
    int tgaImageType = 2;             // 10 run-length, else plain
    int exrBits = 32;                 // 32 float, else half
    int exrCompression = 0;           // 1 none, 2 RLE, 3 ZIPS, 5 PIZ, 6 PXR24, else ZIP
    KUtils::CharString exrAttributes; // name=value; name=value
    KUtils::ExrCameraBlock exrCamera = {};
    const PluginBase* owner = nullptr; // the last writer through which any were set: they end with it
};
inline ImageWriterSettings imageWriterSettings;

// Guards exrAttributes: another renderer may set it, which frees the old text, while a file is written.
inline std::mutex exrAttributesLock;
inline std::string getExrAttributes() {
    const std::lock_guard lock(exrAttributesLock);
    return imageWriterSettings.exrAttributes.orEmpty();
}
