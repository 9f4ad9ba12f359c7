#pragma once

// Hands out images by file name: each is loaded once for all who want it alike, and freed when nobody does.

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
    const char* layer = nullptr; // of layered files, as the next
    const char* alpha = nullptr;
    int useWindows = 1;
    int useLuminanceAlpha = 0; // images without coverage take their luminance for it
    int reserved2 = 0;
};

// Any thread may call it.
class BmpManager : public PluginBase {
public:
    virtual BitmapHandle* getBitmapHandle(const BitmapLoadParams*) = 0; // null without a file name
    virtual void releaseBitmapHandle(BitmapHandle*) = 0;
    virtual BmpFloatBuf* getBitmapBuffer(BitmapHandle*) = 0; // null until it is loaded
    virtual void unloadAll(int destroyHandles) = 0;
    // Tells an error once; a file that could not be loaded stays so until it is unloaded.
    virtual ErrorCode loadBitmap(BitmapHandle*, ResourceManager*, ThreadManager*, ProgressCallback*) = 0;
    virtual void unloadBitmap(BitmapHandle*) = 0;
    virtual void setFilterType(BitmapHandle*, int type) = 0;
    virtual int getTileKind(BitmapHandle*) = 0; // not 0: the buffer is a MultiBuffer
    virtual void setAbortOnMissingAsset(int) = 0;
    virtual int getAbortOnMissingAsset() = 0;
    virtual void releaseTiles() = 0;
};

// Asked for files that stand nowhere else: writes where it found one, and answers whether it did.
class AssetResolver {
public:
    virtual int resolve(char* path, int size, int reserved) = 0;

protected:
    ~AssetResolver() = default;
};

BmpManager* newDefaultBmpManager(AssetResolver* = nullptr);
BmpManager* newDefaultBmpManager(int keepLoaded, AssetResolver*); // images stay when nobody wants them
void deleteDefaultBmpManager(BmpManager*);

} // namespace KUtils
