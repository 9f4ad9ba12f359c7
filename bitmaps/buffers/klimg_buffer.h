#pragma once

// Textures that are read piece by piece from render image files. Other images get such a file beside them,
// which is made once and again when the image has changed.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>
#include <string>

namespace KUtils {

class ResourceManager;
class ThreadManager;

// load() answers ImgErrorCode::write when the file beside the image can't be made.
std::unique_ptr<BmpFloatBuf> newKLImgBmpBuffer(ResourceManager*, ThreadManager*);

// Makes a render image file beside an image, if there is none yet or the image is newer. It appears when it
// is whole. path receives its name. See BmpFloatBuf::setCurve.
ErrorCode convertToKLImg(const char* fileName, const char* layer, const char* alpha, ResourceManager*,
                         ThreadManager*, ProgressCallback*, const ColorCurve*, std::string& path);

} // namespace KUtils
