#pragma once

// Hands out images by file name. Each is loaded once for all that ask for it with the same options, and freed
// when none of them needs it any more.

#include "bitmaps/buffers/texture_buffer.h"
#include "sdk/plugin/plugin.h"

namespace KUtils {

class BitmapHandle;
class ResourceManager;
class ThreadManager;

enum BufferKind : int {
    bufferUnfiltered = 0,
    bufferMipMap = 1,
    bufferSummedArea = 2,
    bufferTileCache = 3, // converted once into a file beside the image, and read from there piece by piece
};

struct BitmapLoadParams {
    int reserved = 1;
    const char* fileName = nullptr; // UTF-8; may stand for a set of tiles
    int bufferKind = bufferMipMap;
    int filterType = 0;          // MipMapBmpFloatBuf::setFilterType
    const char* layer = nullptr; // layer and alpha: parts of a layered file
    const char* alpha = nullptr;
    int useWindows = 1;
    int useLuminanceAlpha = 0; // opaque images get their luminance as alpha
    int colorSpace = 0;        // colorSpace and gamma: how the file's numbers stand for light, see ColorCurve
    float gamma = 1;
    int reserved2 = 0;
};

// Any thread may call these functions.
class BmpManager : public PluginBase {
public:
    virtual BitmapHandle* getBitmapHandle(const BitmapLoadParams*) = 0; // null without a file name
    virtual void releaseBitmapHandle(BitmapHandle*) = 0;
    virtual BmpFloatBuf* getBitmapBuffer(BitmapHandle*) = 0; // null until it is loaded
    virtual void unloadAll(int destroyHandles) = 0;
    // Returns a file's error only once. A file that has failed isn't tried again until it is unloaded.
    virtual ErrorCode loadBitmap(BitmapHandle*, ResourceManager*, ThreadManager*, ProgressCallback*) = 0;
    virtual void unloadBitmap(BitmapHandle*) = 0;
    virtual void setFilterType(BitmapHandle*, int type) = 0;
    virtual int getTileKind(BitmapHandle*) = 0; // not 0: the buffer is a MultiBuffer
    virtual void setAbortOnMissingAsset(int) = 0;
    virtual int getAbortOnMissingAsset() = 0;
    virtual void releaseTiles() = 0;
};

// Asked for assets that are found nowhere else. resolve() writes the file's place into path, and returns
// whether it has found one.
class AssetResolver {
public:
    virtual int resolve(char* path, int size, int reserved) = 0;

protected:
    ~AssetResolver() = default;
};

BmpManager* newDefaultBmpManager(AssetResolver* = nullptr);
BmpManager* newDefaultBmpManager(int keepLoaded, AssetResolver*); // images stay loaded when unused
void deleteDefaultBmpManager(BmpManager*);

} // namespace KUtils
