#pragma once

// For programs that link this library; the renderer does not use it.
//
// What dialogs ask of render image files: is it one, its note, a small picture of it. File names are UTF-8.

#include <kelo/pixels.h>

#include <cstdint>

class PStream;

struct KLImgPreviewInfo {
    int width = 0, height = 0; // of the image
    KUtils::RISceneInfo scene;
};

bool isKLImgFile(const char* fileName);

bool readKLImgNote(const char* fileName, char* note, int capacity); // empty when there is none
bool replaceKLImgNote(const char* fileName, const char* text, KLImgPreviewInfo* info);
bool replaceKLImgNote(PStream& file, const char* text, KLImgPreviewInfo* info);

// width x height pixels of three bytes. A file without a stored preview is shown by its pixels; where they do
// not reach stands fillColor, red in its lowest byte.
bool getKLImgPreview(const char* fileName, int width, int height, uint8_t* rgb, KLImgPreviewInfo* info,
                     bool keepAspect, uint32_t fillColor);
