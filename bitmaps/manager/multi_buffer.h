#pragma once

// The set of images behind a tiled file name. Each is loaded when a lookup first needs it.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>
#include <string>

namespace KUtils {

class AssetResolver;
class BmpManager;
class ResourceManager;
class ThreadManager;
class TileLookupContext;

class MultiBuffer : public BmpFloatBuf {
public:
    // uv: the texture's coordinates. The context tells which of the images they mean.
    virtual AColor getFilteredColorAt(const float uv[2], const float size[2], TileLookupContext&,
                                      bool alone = false) = 0;
    virtual AColor getNearestColorAt(const float uv[2], TileLookupContext&) = 0;
    virtual AColor getInterpolatedColorAt(const float uv[2], TileLookupContext&, bool alone = false) = 0;
};

std::unique_ptr<MultiBuffer> newMultiBuffer(const std::string& name, ResourceManager*, ThreadManager*,
                                            BmpManager&, AssetResolver*);

} // namespace KUtils
