#pragma once

// Textures that stay in their files: tiled, mip-mapped TIFF and EXR files, of which single tiles are read
// when somebody looks at them.

#include "imageio/codec/image_info.h"

#include <memory>
#include <mutex>
#include <vector>

// readHeader fills these parameters; the loaders use them.
class MipMapTileLoaderParams : public IMGINFO {
public:
    struct Level {
        int32_t tilesAcross, tilesDown, width, height;
    };

    MipMapTileLoaderParams() : IMGINFO() {}

    // Stores the colours of one tile at their place in the level. Any thread may call it.
    virtual ErrorCode loadTile(int tileX, int tileY, int level, ImgBuffer* destination) = 0;
    void closeFile() { // loadTile opens it again
        const std::lock_guard guard(lock);
        file.reset();
    }
    virtual ~MipMapTileLoaderParams() = default;

    int levelCount() const { return int(levels.size()); }
    const Level& getLevel(int i) const { return levels[size_t(i)]; }

    const char* fileName = nullptr;                               // UTF-8, the owner's
    int32_t tiled = 0;                                            // 1: tiles can be loaded
    KUtils::AColor minimum, maximum = KUtils::AColor(1, 1, 1, 1); // of all pixels
    bool roundUp = false;                                         // the levels' sizes
    int32_t tileWidth = 0, tileHeight = 0;
    std::vector<Level> levels;

    struct File { // an open one, as its format's library knows it
        virtual ~File() = default;
    };

protected:
    std::mutex lock; // of the file
    std::unique_ptr<File> file;
};

// A file that is not tiled, or has no levels, is no error: tiled stays 0.
ErrorCode LoadTIFTileHeader(const char* fileName, MipMapTileLoaderParams* params);
ErrorCode LoadEXRTileHeader(const char* fileName, MipMapTileLoaderParams* params);

class TIFTileLoaderParams : public MipMapTileLoaderParams {
public:
    ErrorCode loadTile(int tileX, int tileY, int level, ImgBuffer* destination) override;
};

class EXRTileLoaderParams : public MipMapTileLoaderParams {
public:
    ErrorCode loadTile(int tileX, int tileY, int level, ImgBuffer* destination) override;
};
