/*
 * Writes rendered regions to an EXR file, with a channel for each component that has a name in the
 * file. ExrFile only passes its calls on to one of two writers, chosen at construction: one stores
 * each bucket as a tile, the other waits for a region as large as the image and writes it in
 * strips. Both use the settings, channel list and staging code of their common base. Name,
 * resolution, depth, compression and render region must be set before the channels, because the
 * tiled writer builds its header from them at that point; camera and extra attributes follow, then
 * regions, then Close.
 */
#include "imageio/formats/exr/exr_file.h"

#include "imageio/formats/exr/exr_files.h"
#include "imageio/region/pixel_formats.h"
#include "imageio/region/region_data.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfOutputFile.h>
#include <ImfThreading.h>
#include <ImfTiledOutputFile.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

using namespace KUtils;
using Imath::Box2i;

// Wraps the exception that is being handled in a new error.
static ErrorCode wrapException(const char* source, const char* message) {
    // To be called only from a catch block: the bare throw raises the current exception again to
    // find its type, and without one it would end the program. The first error stays inside the
    // new one as its cause.
    ErrorCode cause;
    try {
        throw;
    } catch (const ErrorCode& error) {
        cause = error;
    } catch (ImgErrorCode code) {
        cause = imgError(code);
    } catch (const std::exception& exception) {
        cause = ErrorCode(nullptr, -1, "%s", exception.what());
    }
    return ErrorCode(cause, source, -1, "%s", message);
}

// ExrFile fills the public settings directly, without checks. The writers read them later, when
// they build a header or stage pixels.
class ExrFile::Writer {
public:
    virtual ~Writer() = default;
    virtual ErrorCode setChannels(const Table<RegionChannelCallback*>* list) = 0;
    virtual ErrorCode setCameraInfo(const CameraRecord&) = 0;
    virtual ErrorCode setExtraAttributes(const char*) = 0;
    virtual ErrorCode writeRegion(KLRegionData&) = 0;
    virtual ErrorCode close() = 0;

    std::string fileName;
    int width = 0, height = 0;
    float pixelAspect = 1;
    int tileWidth = 0, tileHeight = 0;
    bool variableBucketSize = false;
    // The first number is -1 while no render region is set. Otherwise left, top, width and height
    // follow it.
    int renderRegion[5] = {-1};
    Imf::PixelType pixelType = Imf::HALF;
    Imf::Compression compression = Imf::ZIPS_COMPRESSION;
    bool cropToAlpha = false;

protected:
    struct Channel {
        int index; // in the list, as in the region data
        int type;
        bool isPicture, isAlpha;
        std::vector<std::string> names; // one for each component that the file has
        // The library gets pointers into this vector, so it must stay unchanged from
        // setFrameBuffer until the pixels are written. It is kept between calls to reuse its
        // memory.
        std::vector<float> staged;      // the pixels on their way into the file
    };

    void recordChannels(const Table<RegionChannelCallback*>& list);
    Imf::Header makeHeader(const Box2i& dataWindow) const;
    Imf::FrameBuffer stage(KLRegionData& region, const Imath::V2i& corner, const Box2i& part);

    std::vector<Channel> channels;

private:
    // Integers keep their 32 bits at any depth of the file. makeHeader and stage both ask here, as
    // the library refuses a slice whose type differs from that in the header.
    Imf::PixelType typeOf(const Channel& channel) const {
        return channel.type == channelTypeInt ? Imf::UINT : pixelType;
    }
};

void ExrFile::Writer::recordChannels(const Table<RegionChannelCallback*>& list) {
    const auto hasPixels = [](RegionChannelCallback* channel) {
        return channel && !(channel->getFlags() & channelWithoutPixelBuffer);
    };
    // True when exactly one channel with pixels is a depth, however many others there are. It only
    // affects the names.
    const bool onlyDepth = std::count_if(list.begin(), list.end(), [&](RegionChannelCallback* channel) {
                               return hasPixels(channel) && channel->getAlias() == channelZDepth;
                           }) == 1;
    channels.clear();
    for (int i = 0; i < list.count(); i++) {
        if (!hasPixels(list[i])) continue;
        const int type = list[i]->getType(), alias = list[i]->getAlias();
        const char* name = list[i]->getName();
        // The index counts skipped entries too, because the region data is addressed by place in
        // the full list. If entry 1 has no pixels, entry 2 still keeps index 2.
        channels.push_back({i,
                            type,
                            alias == channelRGBColor && type == channelTypeColor,
                            alias == channelAlphaElement && type == channelTypeColor,
                            namesInFile(type, alias, name ? name : "", onlyDepth),
                            {}});
    }
}

// The display window is the full resolution, while dataWindow may be just a part of it. The
// channels must be recorded before.
Imf::Header ExrFile::Writer::makeHeader(const Box2i& dataWindow) const {
    Imf::Header header(width, height, dataWindow, pixelAspect, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                       compression);
    for (const Channel& channel : channels)
        for (const std::string& name : channel.names)
            header.channels().insert(name, Imf::Channel(typeOf(channel)));
    return header;
}

// Copies a part of the region to where the library can take it from. The region's first pixel stands at
// corner.
Imf::FrameBuffer ExrFile::Writer::stage(KLRegionData& region, const Imath::V2i& corner, const Box2i& part) {
    const size_t columns = size_t(part.max.x - part.min.x + 1), rows = size_t(part.max.y - part.min.y + 1);
    Imf::FrameBuffer frame;
    for (Channel& channel : channels) {
        const KLRegionData::Channel* source = region.getChannel(channel.index);
        // A type other than the recorded one would have another size per pixel, and the copy below
        // would read it wrongly.
        if (!source || !source->buffer || source->type != channel.type) continue; // the library writes zeros
        // Counts units of four bytes: 3 for a colour of 12 bytes, 1 for a single value.
        const size_t components = size_t(getChannelElementSize(channel.type)) / sizeof(float);
        channel.staged.resize(rows * columns * components);
        for (size_t y = 0; y < rows; y++) {
            // Index of the row's first pixel in the region. With corner (0, 0), a region 640 wide
            // and a part that starts at (5, 100), row 0 begins at 100 * 640 + 5 = 64005.
            const size_t first = (size_t(part.min.y - corner.y) + y) * size_t(region.getWidth()) +
                                 size_t(part.min.x - corner.x);
            float* row = &channel.staged[y * columns * components];
            if (channel.isPicture)
                region.copyCutOut(int64_t(first), int64_t(columns), reinterpret_cast<Color*>(row));
            else
                std::memcpy(row, source->pixels<float>() + first * components,
                            columns * components * sizeof(float));
        }
        // Alpha arrives as a colour, and its mean goes into the first component, where the slice
        // for the first name points: (0.2, 0.4, 0.6) gives 0.4. This has to happen while the
        // values are still floats.
        if (channel.isAlpha)
            for (size_t i = 0; i < channel.staged.size(); i += 3)
                channel.staged[i] = (channel.staged[i] + channel.staged[i + 1] + channel.staged[i + 2]) / 3;
        const Imf::PixelType type = typeOf(channel);
        // Integer channels are skipped here: their bits were copied unchanged into the float
        // vector and go to the file as UINT.
        if (type == Imf::HALF) toHalfInPlace(channel.staged);
        // Component i starts i floats into the pixel, and the stride remains that of whole floats
        // even for halfs, since each half stays in the place of its float.
        for (size_t i = 0; i < channel.names.size(); i++)
            frame.insert(channel.names[i],
                         Imf::Slice::Make(type, &channel.staged[i], part, components * sizeof(float)));
    }
    return frame;
}

// --- Buckets as tiles ---

class ExrFile::TiledWriter : public Writer {
public:
    // Finishes a file that nobody closed. An error is lost here, so callers who want to know of it
    // must call Close.
    ~TiledWriter() override { close(); }

    ErrorCode setChannels(const Table<RegionChannelCallback*>* list) override {
        const char* source = "ExrTiledFileData::setChannels";
        if (!list) return ErrorCode(source, -1, "No channels specified");
        if (width <= 0 || height <= 0) return ErrorCode(source, -2, "No resolution specified yet");
        try {
            Box2i window({0, 0}, {width - 1, height - 1});
            // A render region replaces the full image as data window: left 100, top 50, width 200
            // and height 100 give (100, 50) to (299, 149).
            if (const int* r = renderRegion; r[0] != -1)
                window = Box2i({r[1], r[2]}, {r[1] + r[3] - 1, r[2] + r[4] - 1});
            recordChannels(*list);
            // Pixel type and compression are fixed in the header from here on. A later change of
            // the type would make stage() disagree with it.
            header = makeHeader(window);
        } catch (...) {
            return wrapException(source, "Error creating OpenExr header");
        }
        return {};
    }

    // The record goes straight into the header, so the channels must have been set before. Once
    // the first region has created the file, a change comes too late to reach it.
    ErrorCode setCameraInfo(const CameraRecord& camera) override {
        if (!header) return ErrorCode("ExrFileDataBase::setCameraInfo", -3, "Header not created yet");
        setEXRCamera(*header, camera);
        return {};
    }
    ErrorCode setExtraAttributes(const char* text) override {
        if (!header) return ErrorCode("ExrFileDataBase::setExtraAttributes", -3, "Header not created yet");
        return setEXRExtraAttributes(*header, text);
    }

    ErrorCode writeRegion(KLRegionData& region) override {
        // The file is created with the first region and not earlier, so that camera and attributes
        // can still get into the header. If that fails, output stays empty and the next region
        // tries again.
        if (!output) {
            ErrorCode error = create();
            if (error.error())
                return ErrorCode(error, "ExrFile::WTRegion", -1, "Error creating OpenExr file");
        }
        int r[8];
        // Left, top, right and bottom of the region are the first four numbers; right and bottom
        // lie one past the last pixel.
        region.getRegion(r);
        try {
            Imf::TiledOutputFile& file = *output->file;
            const Imath::V2i origin = header->dataWindow().min;
            // Tiles are counted from the corner of the data window: with origin 100 and tiles 64
            // wide, a region starting at 228 is tile 2.
            const int x = (r[0] - origin.x) / int(file.tileXSize()),
                      y = (r[1] - origin.y) / int(file.tileYSize());
            // The comparisons with the origin are needed because division rounds towards zero: a
            // region 10 pixels left of it would pass for tile 0. Outside, the tile is an empty
            // box, which no region with pixels matches.
            const bool inside =
                r[0] >= origin.x && r[1] >= origin.y && x < file.numXTiles() && y < file.numYTiles();
            const Box2i tile = inside ? file.dataWindowForTile(x, y) : Box2i({0, 0}, {-1, -1});
            // The region must fill the tile exactly. Tiles at the right and bottom edge are cut
            // off: in an image 100 wide with tiles of 64, the second region has to end at 100 and
            // not at 128.
            if (tile != Box2i({r[0], r[1]}, {r[2] - 1, r[3] - 1}))
                return ErrorCode(
                    "ExrTiledFileData::writeRegion", -1,
                    "Region data ((%i, %i)-(%i, %i)) and tile size ((%i, %i)-(%i, %i)) do not match", r[0],
                    r[1], r[2], r[3], tile.min.x, tile.min.y, tile.max.x + 1, tile.max.y + 1);
            file.setFrameBuffer(stage(region, tile.min, tile));
            // Buckets may come in any order. The header asks for increasing y, so the library
            // holds tiles that come early until their turn.
            file.writeTile(x, y);
        } catch (...) {
            return wrapException("ExrFile::WTRegion", "Error writing tile to .exr file");
        }
        return {};
    }

    ErrorCode close() override {
        // Without its header the writer takes no more regions until setChannels is called again.
        header.reset();
        // Moving the output out first makes a second close, such as the one from the destructor,
        // do nothing, even if this one fails.
        const std::unique_ptr<Output> finished = std::move(output);
        if (!finished) return {};
        try {
            // The order matters: destroying the file writes its table of tile offsets, so the
            // stream must still be open. Closing then shows whether all bytes could be written,
            // and only after that is replace() called.
            finished->file.reset();
            if (!finished->stream.close()) throw ImgErrorCode::write;
            finished->place.replace();
        } catch (...) {
            return wrapException("ExrTiledFileData::close", "Error closing OpenExr file");
        }
        return {};
    }

private:
    // The members depend on each other in this order: the stream opens the path that place gives,
    // and the file writes to the stream. They are destroyed in reverse, so the file goes first on
    // an error too.
    struct Output {
        Output(const char* fileName, const Imf::Header& header) : place(fileName), stream(place.path()) {
            file.emplace(stream, header, Imf::globalThreadCount());
        }
        NewFile place;
        Imf::StdOFStream_PStream stream;
        // Optional, so that close() can destroy it while the stream still exists.
        std::optional<Imf::TiledOutputFile> file;
    };

    ErrorCode create() {
        const char* source = "ExrTiledFileData::create";
        // The header holds a single tile size for the whole image, and only tiles at the right and
        // bottom edge may be smaller.
        if (variableBucketSize)
            return ErrorCode(source, -1, "Tiled OpenExr does not support variable bucket size");
        if (!header) return ErrorCode(source, -1, "Header not created yet");
        try {
            // Set only now, so the bucket size may still arrive after the channels, up to the
            // first region.
            header->setTileDescription(
                Imf::TileDescription(unsigned(tileWidth), unsigned(tileHeight), Imf::ONE_LEVEL));
            output = std::make_unique<Output>(fileName.c_str(), *header);
        } catch (...) {
            return wrapException(source, "Error creating OpenExr file");
        }
        return {};
    }

    std::optional<Imf::Header> header;
    std::unique_ptr<Output> output;
};

// --- The whole image at once ---

class ExrFile::ScanLineWriter : public Writer {
public:
    ErrorCode setChannels(const Table<RegionChannelCallback*>* list) override {
        const char* source = "ExrFileData::setChannels";
        if (!list) return ErrorCode(source, -1, "No channels specified");
        if (width <= 0 || height <= 0) return ErrorCode(source, -2, "No resolution specified yet");
        recordChannels(*list);
        return {};
    }
    ErrorCode setCameraInfo(const CameraRecord& record) override {
        camera = record;
        return {};
    }
    ErrorCode setExtraAttributes(const char* text) override {
        // A later text replaces the earlier one and is not added to it.
        extraAttributes = text;
        return {};
    }
    ErrorCode close() override {
        // No file is open between calls, so there is nothing to finish. The empty list makes
        // writeRegion fail until channels are set again.
        channels.clear();
        return {};
    }

    ErrorCode writeRegion(KLRegionData& region) override {
        // Buckets are passed over without an error, since the same pixels come again with the
        // whole image. An image that is a single bucket is written at once.
        if (region.getWidth() != width || region.getHeight() != height) return {}; // a bucket
        if (channels.empty()) return ErrorCode("ExrFileData::createFile", -1, "Header not created yet");
        // Tells the handler below whether the failure came before or after the library had opened
        // the file, which selects the message.
        bool created = false;
        try {
            const Box2i window = findDataWindow(region);
            Imf::Header header = makeHeader(window);
            if (camera) setEXRCamera(header, *camera);
            setEXRExtraAttributes(header, extraAttributes.c_str());
            writeEXR(fileName.c_str(), [&](Imf::OStream& stream) {
                Imf::OutputFile file(stream, header, Imf::globalThreadCount());
                created = true;
                // A strip holds at most 32 MB of a colour channel at 12 bytes per pixel: 33554432
                // / 12 / 1920 gives 1456 rows. Where a single row is larger than that, strips are
                // one row high.
                const int columns = window.max.x - window.min.x + 1,
                          rows = std::max(1, 0x2000000 / 12 / columns);
                for (int y = window.min.y; y <= window.max.y; y += rows) {
                    const Box2i strip({window.min.x, y},
                                      {window.max.x, std::min(y + rows - 1, window.max.y)});
                    // The region is the whole image, so its first pixel is (0, 0) even when the
                    // strip starts further in because of cropping.
                    file.setFrameBuffer(stage(region, {0, 0}, strip));
                    // Takes a number of lines and not a coordinate. The library continues where
                    // the last strip ended, so the strips must follow each other without gaps.
                    file.writePixels(strip.max.y - y + 1);
                }
            });
        } catch (...) {
            return created ? wrapException("ExrFile::WTRegion", "Error writing .exr file")
                           : wrapException("ExrFileData::createFile", "Error creating OpenExr file");
        }
        return {};
    }

private:
    // Every pixel that is not transparent, or the whole image.
    Box2i findDataWindow(KLRegionData& region) const {
        // Cropping needs an alpha of type colour with pixels; if that is missing, the whole image
        // is kept.
        const Box2i whole({0, 0}, {width - 1, height - 1});
        const KLRegionData::Channel* alpha =
            region.getChannel(region.findChannelByAlias(channelAlphaElement));
        if (!cropToAlpha || !alpha || !alpha->buffer || alpha->type != channelTypeColor) return whole;
        Box2i window;
        const Color* pixel = alpha->pixels<Color>();
        // The absolute value lets negative alpha count as visible too, and the tiny limit passes
        // over values that are practically 0.
        const auto visible = [](float v) { return std::abs(v) > 1e-12f; };
        // The pointer runs straight through the rows, which works because writeRegion has already
        // compared the region's size with width and height.
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++, pixel++)
                if (visible(pixel->r) || visible(pixel->g) || visible(pixel->b))
                    window.extendBy(Imath::V2i(x, y));
        // The box starts out empty and grows with each visible pixel: (10, 20) and (30, 25) alone
        // give a window of 21 x 6. An image with no visible pixel would leave it empty, so the
        // whole is written instead.
        return window.isEmpty() ? whole : window;
    }

    std::optional<CameraRecord> camera;
    std::string extraAttributes;
};

// --- The file ---

ExrFile::ExrFile(bool tiled) {
    if (tiled)
        writer = std::make_unique<TiledWriter>();
    else
        writer = std::make_unique<ScanLineWriter>();
}
ExrFile::~ExrFile() = default;

// For tiles this must come before WTChannelInfo, which puts the compression into the header; for a
// whole image it counts up to the region.
void ExrFile::setCompression(int setting) {
    writer->compression = exrCompression(setting, Imf::NO_COMPRESSION);
}
void ExrFile::setCropToAlpha(bool crop) { writer->cropToAlpha = crop; }

// Only remembers the name. Nothing is opened yet, so a path that can't be written shows up with
// the region and not here.
ErrorCode ExrFile::Create(const char* fileName, PStream*) {
    writer->fileName = fileName;
    return {};
}
ErrorCode ExrFile::Open(const char*, PStream*) {
    return ErrorCode("ExrFile::Open", -1, "Operation not supported");
}
ErrorCode ExrFile::Close() { return writer->close(); }

ErrorCode ExrFile::WriteHeader(int bitsPerChannel) {
    // Above 16 bits the pixels are stored as full floats, while 8 and 16 both give halfs.
    writer->pixelType = bitsPerChannel > 16 ? Imf::FLOAT : Imf::HALF;
    return {};
}
ErrorCode ExrFile::WTResolution(int width, int height, float pixelAspect) {
    writer->width = width;
    writer->height = height;
    writer->pixelAspect = pixelAspect;
    return {};
}
ErrorCode ExrFile::WTTileInfo(int bucketWidth, int bucketHeight, int variableSize) {
    writer->tileWidth = bucketWidth;
    writer->tileHeight = bucketHeight;
    writer->variableBucketSize = variableSize;
    return {};
}
// Copies all five numbers, so the array must have them even when the first is -1 for no region.
// Only the tiled writer uses them.
ErrorCode ExrFile::WTRenderRegion(const int region[5]) {
    std::copy_n(region, 5, writer->renderRegion);
    return {};
}

ErrorCode ExrFile::WTChannelInfo(const Table<RegionChannelCallback*>* list) {
    return writer->setChannels(list);
}
ErrorCode ExrFile::WTCameraInfo(const CameraRecord& camera) { return writer->setCameraInfo(camera); }
// Null or empty text counts as success and leaves earlier attributes in place.
ErrorCode ExrFile::WTExtraAttributes(const char* text) {
    return text && *text ? writer->setExtraAttributes(text) : ErrorCode();
}
// A null region is passed over without an error. The three numbers are not used, as the region
// knows its own place.
ErrorCode ExrFile::WTRegion(KLRegionData* region, int, int, int) {
    return region ? writer->writeRegion(*region) : ErrorCode();
}
