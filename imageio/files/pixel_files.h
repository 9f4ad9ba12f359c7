#pragma once

// For programs that link this library; the renderer does not use it.
//
// Saves pixels that lie in memory, in the format that the name tells.

#include "imageio/files/image_files.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

// info->width x info->height pixels, top row first: words 0xAARRGGBB, or red, green, blue and alpha as
// floats.
ErrorCode SaveRGBA32ImageFile(const char* fileName, const IMGINFO* info, const uint32_t* pixels);
ErrorCode SaveFloatImageFile(const char* fileName, const IMGINFO* info, const float* pixels);

// Null when the memory cannot be had.
std::unique_ptr<uint32_t[]> convertToRGBA32(const IMGINFO* info, const float* pixels, IMGINFO* packedInfo);

// Names and versions of the libraries that the formats come from.
void getImageLibraryVersions(std::vector<std::pair<std::string, std::string>>* list);
