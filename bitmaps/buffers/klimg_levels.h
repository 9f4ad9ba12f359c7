#pragma once

// The colours of a render image file with their smaller levels, as tiles.

#include "bitmaps/buffers/tiled_image.h"
#include "imageio/klimg/ri_file.h"

#include <mutex>
#include <string>

namespace KUtils {

class ProgressCallback;

class KLImgLevels {
public:
    KLImgLevels(ResourceManager*, ThreadManager*);

    // See BmpFloatBuf::setCurve; set before the file is opened. A file may hold smaller levels for several
    // curves: one scene takes the image for sRGB, and the next one doesn't.
    const ColorCurve* curve = nullptr;
    // Take the smaller levels of older programs, which are means of the file's numbers: better than none
    // where nobody may write to the file.
    bool olderLevels = false;

    // Opens the finest level, and reports what the file lacks.
    ErrorCode open(const char* path, ProgressCallback*);
    void close();
    const TiledLevelSize& getSize(int level) const { return sizes[size_t(level)]; }
    int getWidth() const { return sizes.empty() ? 0 : sizes[0].width; }
    int getHeight() const { return sizes.empty() ? 0 : sizes[0].height; }
    bool isWhole() const { return hasAllTiles; } // of the finest level
    AlphaKind getAlphaKind() const { return alphaKind; }
    bool isStraight() const { return alphaKind == AlphaKind::straight; }

    bool openSmallerLevels(); // false when the file does not hold all of them
    int count() const { return std::min(tiles.count(), levelCount); }
    // The tiles hold the smaller levels of straight colours twice. In the second set alpha does not count.
    TiledImage<AColorBmp> tiles;
    int getPlace(int level, bool alone) const {
        return alone && level && hasLevelsTwice() ? levelCount - 1 + level : level;
    }

    // Adds the smaller levels to a file that nobody else uses. False if that fails or the user aborts.
    static bool addTo(const char* path, ResourceManager*, ThreadManager*, ProgressCallback*,
                      const ColorCurve*);

private:
    struct TileTag { // a bucket of the file that lies on a tile
        int tile, channel, tag;
        auto operator<=>(const TileTag&) const = default;
    };

    ErrorCode readHeader(const char* fileName, ProgressCallback*);
    bool readChannels(const char* path);
    int getChannel(const KLImgTagHeader&) const; // 0 colour, 1 alpha, -1 another one
    bool hasLevelsTwice() const { return isStraight() && !olderLevels; }
    void planLevels();
    bool findTiles(int place); // false if the file lacks some of them
    void openTiles();
    bool writeLevel(int place, ProgressCallback*);
    bool readTile(int tileX, int tileY, int place, ImgBuffer&);

    int getLevel(int place) const { return place < levelCount ? place : place - levelCount + 1; }
    // What the tags of a place have in p5 and p6. Programs that know nothing of sets look for the plain level
    // in p6, and so find only those of set 0.
    int getSet(int place) const {
        constexpr int alone = INT32_MIN; // a curve's id is never negative
        return (place && curve && !olderLevels ? curve->getId() : 0) | (place < levelCount ? 0 : alone);
    }
    int getLevelInSet(int place) const { return getLevel(place) + (getSet(place) ? 256 : 0); }

    RIFile file;
    std::mutex reading;       // all threads read through the one stream of `file`
    std::vector<int> aliases; // of the file's channels
    bool hasColor = false, hasAlpha = false, hasAllTiles = false;
    AlphaKind alphaKind = AlphaKind::unknown;
    int levelCount = 1;
    std::vector<TiledLevelSize> sizes;      // of each place in `tiles`
    std::vector<std::vector<TileTag>> tags; // of each place, sorted
};

} // namespace KUtils
