/*
 * Reads the pixels of a render image file tile by tile, and appends smaller levels to such a file.
 * open() reads the table of tags, takes the tile size from the largest bucket and notes in `tags`
 * which tags cover each tile; readTile() fetches their pixels later, on demand. planLevels()
 * extends `sizes` by the smaller levels, and a level's place in `sizes` is also its place in
 * `tags` and `tiles`. addTo() goes through the places in order, since each level is mixed from an
 * earlier one that is read back through the tiles.
 */
#include "bitmaps/buffers/klimg_levels.h"

#include "bitmaps/buffers/mip_levels.h"
#include "imageio/codec/image_error.h"
#include "sdk/progress/progress_callback.h"

#include <kelo/channel.h>
#include <kelo/fragment.h>

#include <algorithm>
#include <cstring>

namespace KUtils {

namespace {

// Finds the channel list of a render. The file's table of tags doesn't name it, but it stands before the
// first pixels.
struct ChannelListSearch final : RIFileCallback {
    explicit ChannelListSearch(std::vector<int>& aliases) : aliases(aliases) {}
    // Stops at the first pixels, so a large render without a list isn't read to its end.
    int acceptTag(const KLImgTagHeader& tag) override {
        return tag.isChannelData() ? stop : tag.type == tagChannelList ? process : skip;
    }
    bool channelInfo(int, int, int alias, const char*) override {
        // Keeps all aliases in the file's order, wanted or not, as getChannel looks them up by a
        // bucket's index.
        aliases.push_back(alias);
        return true;
    }
    bool channelCount(int) override { return true; }
    bool resolution(int, int, float) override { return true; }
    bool channelData(std::span<const std::byte>, int, int, int, int, int, int, int, int) override {
        return true;
    }

    std::vector<int>& aliases;
};

} // namespace

KLImgLevels::KLImgLevels(ResourceManager* resources, ThreadManager* threads) : tiles(resources, threads) {}

void KLImgLevels::close() {
    // The tiles go first, since their reader uses the tags, the sizes and the file.
    tiles.clear();
    tags.clear();
    sizes.clear();
    file.Close();
}

ErrorCode KLImgLevels::open(const char* path, ProgressCallback* progress) {
    close();
    ErrorCode result;
    if (file.Open(path).error()) {
        if (progress) progress->WarningMsg("[KLImgBmpBuffer::load] Cannot open file \"%s\"\n", path);
        result = imgError(ImgErrorCode::open);
    } else {
        result = readHeader(path, progress);
    }
    if (result.error()) {
        // Leaves nothing half open: `sizes` is empty after this, which openSmallerLevels checks.
        close();
        return result;
    }
    // Gaps don't keep a file from opening, as readTile shows them black.
    hasAllTiles = findTiles(0);
    openTiles();
    return result;
}

ErrorCode KLImgLevels::readHeader(const char* path, ProgressCallback* progress) {
    const auto fail = [&](const char* what, ImgErrorCode code) {
        if (progress) progress->WarningMsg("[KLImgBmpBuffer::load] %s file \"%s\"\n", what, path);
        return imgError(code);
    };
    if (file.ReadInfoTags()) return fail("Cannot read", ImgErrorCode::read);
    const INFOTAG* resolution = file.getTagInfo(file.findTag(tagResolution, 0));
    if (!resolution || resolution->tag.p[0] < 1 || resolution->tag.p[1] < 1)
        return fail("Cannot read resolution from", ImgErrorCode::read);
    if (!readChannels(path)) return fail("Cannot read channel info from", ImgErrorCode::format);
    if (!hasColor) return fail("No color information in", ImgErrorCode::format);
    // Just a warning: the error is dropped, and readTile gives the pixels an alpha of 1.
    if (!hasAlpha) fail("No alpha information in", ImgErrorCode::none);
    const INFOTAG* kind = file.getTagInfo(file.findTag(tagAlphaKind, 0));
    alphaKind = kind ? AlphaKind(kind->tag.p[0]) : AlphaKind::unknown;

    // Tiles are as large as the largest bucket, so that no bucket lies on more than four tiles.
    const int width = resolution->tag.p[0], height = resolution->tag.p[1];
    TiledLevelSize size = {width, height, 1, 1};
    for (int i = -1; (i = file.findNextRegionTag(i)) >= 0;) {
        const KLImgTagHeader& tag = file.getTagInfo(i)->tag;
        // Only colour tags of the full image set the tile size.
        if (getChannel(tag) != 0 || tag.p[6] != 0) continue;
        // Grows to the widest bucket: widths of 64, 20 and 64 give 64. It starts at 1 and can't
        // pass the image's width, which is at least 1, so the limits of clamp stay in order.
        size.tileWidth = std::clamp(tag.p[3], size.tileWidth, width);
        size.tileHeight = std::clamp(tag.p[4], size.tileHeight, height);
    }
    sizes = {size};
    return {};
}

bool KLImgLevels::readChannels(const char* path) {
    aliases.clear();
    hasColor = hasAlpha = false;
    if (const int list = file.findTag(tagChannelList, 0); list >= 0) {
        const KLImgTagHeader& tag = file.getTagInfo(list)->tag;
        const int64_t size = file.getTagDataSize(list), count = tag.p[0];
        // The count must fit the data, as that many records are read below. A negative size fails
        // here too, whatever the count.
        if (count < 0 || size < count * int64_t(sizeof(KLImgChannelRecord))) return false;
        // One record more than fits, so there is room for a size that is no multiple of a record.
        std::vector<KLImgChannelRecord> records(size_t(size) / sizeof(KLImgChannelRecord) + 1);
        if (file.readTagData(list, records.data())) return false;
        for (int i = 0; i < count; i++) aliases.push_back(records[size_t(i)].alias);
    } else {
        ChannelListSearch search(aliases);
        // A reader of its own: levels may be appended where `file` stands.
        if (RIFile reader; !reader.Open(path).error()) reader.ReadTags(search);
    }
    for (int alias : aliases) {
        hasColor |= alias == channelRGBColor;
        hasAlpha |= alias == channelAlphaElement;
    }
    // Without a list the tags have to tell by their own aliases. At most the first 30 region tags
    // are asked.
    for (int i = file.findNextRegionTag(-1), n = 0; aliases.empty() && i >= 0 && n < 30;
         i = file.findNextRegionTag(i), n++) {
        const int channel = getChannel(file.getTagInfo(i)->tag);
        hasColor |= channel == 0;
        hasAlpha |= channel == 1;
    }
    return true;
}

// A texture tile's tag holds the channel's alias, that of a render's bucket the channel's index in the list.
int KLImgLevels::getChannel(const KLImgTagHeader& tag) const {
    // Tags without pixels are turned away here, so callers can count on a width and height of at
    // least 1.
    if (tag.type != tagFloat3Data || tag.p[3] < 1 || tag.p[4] < 1 || tag.getElementBytes() < 0) return -1;
    int alias = tag.p[0];
    // An index outside the list leaves the number as it is.
    if (alias <= channelTypeVector && tag.p[7] >= 0 && size_t(tag.p[7]) < aliases.size())
        alias = aliases[size_t(tag.p[7])];
    return alias == channelRGBColor ? 0 : alias == channelAlphaElement ? 1 : -1;
}

// As many levels as bring the smaller side to one pixel, but two at least.
void KLImgLevels::planLevels() {
    // Drops what an earlier call has added, so planning again gives the same levels. The full
    // image must be there already.
    sizes.resize(1);
    do {
        TiledLevelSize next = sizes.back();
        // Half, rounded up: 300 x 5 goes to 150 x 3, 75 x 2 and 38 x 1, which makes 4 levels with
        // the full image. Tiles keep their size on all of them.
        next.width -= next.width / 2;
        next.height -= next.height / 2;
        sizes.push_back(next);
    } while (std::min(sizes.back().width, sizes.back().height) > 1);
    levelCount = int(sizes.size());
    // A second run of the same levels, mixed without regard to alpha (see writeLevel). With 4
    // levels, places 1 to 3 are the first run and 4 to 6 the second.
    for (int level = 1; hasLevelsTwice() && level < levelCount; level++)
        sizes.push_back(TiledLevelSize(sizes[size_t(level)]));
}

// Lists the tags that touch each tile of a place. True if each tile has one for colour and, if the
// file has alpha, one for alpha. Must be called for the places in order, as `tags` is cut or
// extended to end with this one.
bool KLImgLevels::findTiles(int place) {
    const TiledLevelSize& size = sizes[size_t(place)];
    tags.resize(size_t(place) + 1);
    std::vector<TileTag>& found = tags.back();
    found.clear();
    const int64_t tileCount = int64_t(size.across()) * size.down();
    // Tiles are numbered by an int.
    if (tileCount > INT32_MAX) return false;
    for (int i = -1; (i = file.findNextRegionTag(i)) >= 0;) {
        const KLImgTagHeader& tag = file.getTagInfo(i)->tag;
        const int channel = getChannel(tag), x = tag.p[1], y = tag.p[2];
        if (channel < 0 || tag.p[6] != getLevelInSet(place) || (place && tag.p[5] != getSet(place)) ||
            x < 0 || y < 0 || x >= size.width || y >= size.height || tag.p[3] > size.tileWidth ||
            tag.p[4] > size.tileHeight)
            continue;
        // Added in 64 bits, as the numbers come from the file and their sum may not fit into an
        // int.
        const int right = int(std::min<int64_t>(int64_t(x) + tag.p[3], size.width)) - 1,
                  bottom = int(std::min<int64_t>(int64_t(y) + tag.p[4], size.height)) - 1;
        // Buckets needn't lie on the grid: with tiles 64 wide, a bucket over the pixels 32 to 95
        // is listed for columns 0 and 1.
        for (int row = y / size.tileHeight; row <= bottom / size.tileHeight; row++)
            for (int column = x / size.tileWidth; column <= right / size.tileWidth; column++)
                found.push_back({row * size.across() + column, channel, i});
    }
    // readTile searches this list by tile, and the count below needs tags of the same tile and
    // channel side by side.
    std::sort(found.begin(), found.end());
    int64_t parts = 0;
    for (size_t i = 0; i < found.size(); i++)
        parts += i == 0 || found[i].tile != found[i - 1].tile || found[i].channel != found[i - 1].channel;
    // An image of 4 tiles needs 8 pairs of tile and channel with alpha, and 4 without.
    return parts == tileCount * (1 + hasAlpha);
}

void KLImgLevels::openTiles() {
    // Offers just the places that have a list of tags. The reader captures this, so the object has
    // to stay where it is while the tiles are in use.
    tiles.open({sizes.begin(), sizes.begin() + std::ptrdiff_t(tags.size())},
               [this](int x, int y, int level, ImgBuffer& buffer) { return readTile(x, y, level, buffer); });
}

bool KLImgLevels::openSmallerLevels() {
    if (sizes.empty()) return false;
    planLevels();
    // All places or none: at the first gap only the full image keeps its tags, and the tiles
    // aren't opened anew.
    for (int place = 1; place < int(sizes.size()); place++)
        if (!findTiles(place)) {
            tags.resize(1);
            return false;
        }
    openTiles();
    return true;
}

// Where the file has nothing the tile is black.
bool KLImgLevels::readTile(int tileX, int tileY, int place, ImgBuffer& buffer) {
    const TiledLevelSize& size = sizes[size_t(place)];
    const int left = tileX * size.tileWidth, top = tileY * size.tileHeight;
    // Tiles at the right and lower border may be smaller.
    const int width = std::min(size.tileWidth, size.width - left),
              height = std::min(size.tileHeight, size.height - top);
    // Where nothing is read, alpha is 0 if the file has an alpha channel and 1 if not.
    std::vector<AColor> pixels(size_t(width) * size_t(height), AColor(0, 0, 0, !hasAlpha));

    const int index = tileY * size.across() + tileX;
    const std::vector<TileTag>& all = tags[size_t(place)];
    std::vector<std::byte> data, unpacked;
    // The tags of a tile stand together, so the loop ends at the first one of another tile.
    for (auto t = std::lower_bound(all.begin(), all.end(), TileTag{index, 0, 0});
         t != all.end() && t->tile == index; t++) {
        const KLImgTagHeader& tag = file.getTagInfo(t->tag)->tag;
        {
            // Held only while the file is in use. Unpacking works on local data and needs no lock.
            std::lock_guard guard(reading);
            const int64_t bytes = file.getTagDataSize(t->tag);
            if (bytes < 0) continue;
            data.resize(size_t(bytes));
            // A tag that can't be read or unpacked is passed over, so one bad piece doesn't cost
            // the rest of the tile.
            if (file.readTagData(t->tag, data.data())) continue;
        }
        std::span<const std::byte> elements;
        // Only a texture tile whose data has exactly the size of its plain elements is taken as it
        // is.
        const bool raw = tag.p[0] > channelTypeVector && int64_t(data.size()) == tag.getElementBytes();
        if (getElements(tag, !raw, data, unpacked, elements) != ElementError::none) continue;
        // The tag's corner seen from the tile's, negative if it begins further left or above. For
        // a bucket over the pixels 32 to 95 and a tile that begins at 64, tagX is -32: x runs from
        // 0 to 31, and x = 0 reads the bucket's column 32.
        const int tagX = tag.p[1] - left, tagY = tag.p[2] - top, tagWidth = tag.p[3];
        for (int y = std::max(tagY, 0); y < std::min(tagY + tag.p[4], height); y++)
            for (int x = std::max(tagX, 0); x < std::min(tagX + tagWidth, width); x++) {
                Color c;
                // Copied, as the bytes needn't be aligned for a Color.
                std::memcpy(&c,
                            &elements[(size_t(y - tagY) * size_t(tagWidth) + size_t(x - tagX)) * sizeof c],
                            sizeof c);
                AColor& pixel = pixels[size_t(y) * size_t(width) + size_t(x)];
                // Alpha is stored as a colour too, so its intensity is the value.
                if (t->channel == 0)
                    pixel.color = c;
                else
                    pixel.alpha = c.intensity();
            }
    }
    // The smaller levels are stored as light.
    const PixelCode code{place && !olderLevels ? nullptr : curve, alphaKind == AlphaKind::multiplied};
    // Waits until both channels are in place, as a colour multiplied by alpha has to be divided by
    // it before it gets the curve.
    for (AColor& pixel : pixels) pixel = toAColor(code.read(AColorBmp(toColor4(pixel))));
    for (int y = 0; y < height; y++)
        buffer.setPixels(left, top + y, width, &pixels[size_t(y) * size_t(width)]);
    return true;
}

bool KLImgLevels::writeLevel(int place, ProgressCallback* progress) {
    // In the first run, straight colours are weighted by alpha, so a red pixel with alpha 0
    // doesn't tint the mean.
    const bool straight = isStraight() && place < levelCount;
    // Each level is made from the one before, but level 1 of both runs from the full image: with 4
    // levels, place 4 is made from place 0 and not from 3.
    const int from = getLevel(place) > 1 ? place - 1 : 0;
    const TiledLevelSize &size = sizes[size_t(place)], &source = sizes[size_t(from)];
    for (int top = 0; top < size.height; top += size.tileHeight)
        for (int left = 0; left < size.width; left += size.tileWidth) {
            // Leaves the level unfinished in the file. addTo then fails, and its callers don't put
            // their copy in place.
            if (progress && progress->GetAbort()) return false;
            const int width = std::min(size.tileWidth, size.width - left);
            const int height = std::min(size.tileHeight, size.height - top);
            std::vector<Color> colors, alphas;
            for (int y = top; y < top + height; y++) {
                const float any[2] = {};
                TiledImage<AColorBmp>::Lookup lookup(tiles, any);
                // The tiles have already turned the pixels into light, so light is what gets mixed
                // and stored.
                const auto read = [&](int x, int y) {
                    const Color4 pixel = lookup.get(x, y, from);
                    return straight ? weighStraight(pixel) : pixel;
                };
                // Sizes are rounded up, so a pixel needn't stand for exactly two: from 5 rows to
                // 3, each has a share of 5 / 3.
                const PixelCover rows(y, size.height, source.height);
                for (int x = left; x < left + width; x++) {
                    const Color4 sum = mixCovered(PixelCover(x, size.width, source.width), rows, read);
                    const AColor mean = toAColor(straight ? unweighStraight(sum) : sum);
                    colors.push_back(mean.color);
                    alphas.push_back(Color(mean.alpha));
                }
            }
            const auto write = [&](const std::vector<Color>& pixels, int alias) {
                return !file.writeTile(&pixels[0].r, alias, left, top, width, height, getLevelInSet(place),
                                       getSet(place))
                            .error();
            };
            if (!write(colors, channelRGBColor) || (hasAlpha && !write(alphas, channelAlphaElement)))
                return false;
        }
    return true;
}

// Changes the file itself, and a failure can leave it with a part of the levels, so callers pass a
// copy. progress may be null.
bool KLImgLevels::addTo(const char* path, ResourceManager* resources, ThreadManager* threads,
                        ProgressCallback* progress, const ColorCurve* curve) {
    KLImgLevels image(resources, threads);
    image.curve = curve;
    // open() won't do here, as it would close the file that was opened for appending.
    if (image.file.Append(path).error() || image.readHeader(path, nullptr).error()) return false;
    // The result doesn't matter: gaps are mixed into the smaller levels as black.
    image.findTiles(0);
    image.planLevels();
    for (int place = 1; place < int(image.sizes.size()); place++) {
        // A level that is there already is kept, and its tags are now listed for the next level to
        // be mixed from.
        if (image.findTiles(place)) continue;
        // Opened anew for each level, so that the one written before can be read.
        image.openTiles();
        // Searching again checks that the new tiles are there and lists them.
        if (!image.writeLevel(place, progress) || !image.findTiles(place)) return false;
    }
    image.tiles.clear();
    // An error in closing counts as well, since the file was written to.
    return !image.file.Close().error();
}

} // namespace KUtils
