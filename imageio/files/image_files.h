#pragma once

// Reads and writes the ordinary image formats. A file is recognised by its name first and by its content when
// the name says nothing or lies. File names are UTF-8.

#include "imageio/codec/image_info.h"

#include <kelo/pixels.h>

#include <cstdint>
#include <string>

// The formats that are read, in the order in which a name is compared with them.
struct ImageFormatEntry {
    char extensions[32]; // ".TIF|.TIFF"
    // Null for PSD, whose loader takes names of layers.
    ErrorCode (*loadFile)(const char* fileName, ImgBuffer*, IMGINFO* infoOrNull);
    ErrorCode (*loadHeader)(const char* fileName, IMGINFO*);
    int typeId;
};
constexpr int imageFormatCount = 11;
extern const ImageFormatEntry imageFormatTable[imageFormatCount];

enum ImageTypeId {
    typeBMP,
    typeEXR,
    typeHDR,
    typeJPEG,
    typePIC,
    typePNG,
    typeSGI,
    typeTGA,
    typeTIFF,
    typePSD,
    typeDDS
};

// The file types that the user chooses from when saving.
struct ImageFileTypeEntry {
    char extensions[64]; // "tif;tiff"
    char description[128];
};
constexpr int imageFileTypeCount = 11;
extern const ImageFileTypeEntry imageFileTypeTable[imageFileTypeCount];

ErrorCode LoadImageHeader(const char* fileName, IMGINFO* info);
// The options, both of which may be null, name a layer and an alpha channel of a PSD document.
ErrorCode LoadImageFile(const char* fileName, const char* psdLayer, const char* psdAlpha, ImgBuffer* buffer,
                        IMGINFO* info);
ErrorCode LoadImageBuffer(const char* fileName, ImgBuffer* buffer, IMGINFO* info);

// alphaChannel: negative for none. formatIndex: a row of imageFileTypeTable, or -1 to go by the name.
ErrorCode SaveImageFile(const char* fileName, KUtils::PixelBufferInterface* pixels, int colorChannel,
                        int alphaChannel, int formatIndex);
ErrorCode SaveImageFileEx(const char* fileName, KUtils::PixelBufferInterface* pixels, int colorChannel,
                          int alphaChannel, int formatIndex, int flags);
// Saves by the name's format; an OpenEXR file also gets all other render channels, as layers.
ErrorCode saveImageWithLayers(const char* fileName, KUtils::PixelBufferInterface* pixels, int colorChannel,
                              int alphaChannel);

// These functions give -1 for what they do not know.
int getImageFileType(const char* fileName);  // type id, by content
int detectImageFormat(const char* fileName); // row of imageFormatTable, by content
int findImageFormat(int typeId);             // row of imageFormatTable
bool matchFileExtension(const char* patterns, const char* fileName);
// Returns a row of imageFileTypeTable.
int findImageFileType(const char* fileName, std::string* firstExtension = nullptr);
inline bool isImageFileName(const char* fileName) { return findImageFileType(fileName) >= 0; }
bool isKLImgFileName(const char* fileName);

bool fileExists(const char* path); // a file or a folder
