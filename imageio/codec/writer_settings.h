#pragma once

// What the user chose for the files to be written. The writers read it when they write; nothing locks it.

#include "sdk/text/char_string.h"

#include <kelo/pixels.h>

struct ImageWriterSettings {
    int pngCompression = 5; // zlib level
    int pngBits = 8;        // per channel, as the others
    int jpegQuality = 85;
    int tiffBits = 8;
    bool tiffInterleaved = false; // the samples of a pixel together, else one plane a channel
    int sgiBits = 8;
    int tgaImageType = 2;             // 2 plain, 10 run-length
    int exrBits = 32;                 // 32 float, else half
    int exrCompression = 0;           // 1 none, 2 RLE, 3 ZIPS, 5 PIZ, 6 PXR24, else ZIP
    KUtils::CharString exrAttributes; // name=value; name=value
    KUtils::ExrCameraBlock exrCamera = {};
    const PluginBase* teller = nullptr; // the last writer through which any were set: they end with it
};
inline ImageWriterSettings imageWriterSettings;
