#pragma once

// Reads and writes render image files of the format "klimg".
//
// Writing: Create, WriteHeader, tags in any order, Close. Adding to a file: Append, ReadInfoTags, tags,
// Close. A tag that cannot be written whole leaves no trace, and a file that cannot take more keeps what it
// held.

#include "imageio/klimg/klimg_format.h"
#include "imageio/klimg/ri_file_base.h"
#include "imageio/klimg/ri_file_callback.h"
#include "sdk/files/file_stream.h"

#include <initializer_list>
#include <memory>
#include <span>
#include <vector>

class RIFile : public RIFileBase {
public:
    using TagParams = std::array<int32_t, 8>;

    ErrorCode Create(const char* fileName, PStream* stream = nullptr) override;
    ErrorCode Open(const char* fileName, PStream* stream = nullptr) override;
    ErrorCode Append(const char* fileName, PStream* stream = nullptr);
    ErrorCode Close() override;

    ErrorCode WriteHeader(int) override;
    ErrorCode WriteTagHeader(int type, int64_t dataLength, const TagParams& p);
    ErrorCode WTResolution(int width, int height, float pixelAspect) override;
    ErrorCode WTTileInfo(int bucketWidth, int bucketHeight, int variableSize) override;
    ErrorCode WTRegion(KLRegionData*, int, int p5, int p6) override; // closes the file when it fails
    ErrorCode WTChannelInfo(const KUtils::Table<KUtils::RegionChannelCallback*>*) override;
    ErrorCode WTChannelInfo(KLRegionData*) override;
    ErrorCode WTCameraInfo(const KUtils::CameraRecord&) override;
    ErrorCode WTRenderRegion(const int region[5]) override;
    ErrorCode WTSceneInfo(const KUtils::RISceneInfo&) override;
    ErrorCode WTChan(const void* elements, int channel, int type, int x, int y, int width, int height, int p5,
                     int p6);
    // Elements as they are, width x height of them, row after row.
    ErrorCode WT3Float(const float*, int p0, int x, int y, int width, int height, int p5, int p6, int p7);
    ErrorCode WT2Float(const float*, int p0, int x, int y, int width, int height, int p5, int p6, int p7);
    ErrorCode WTFloat(const float*, int p0, int x, int y, int width, int height, int p5, int p6, int p7);
    ErrorCode WTInt(const int*, int p0, int x, int y, int width, int height, int p5, int p6, int p7);
    // A texture's tile: colours of the channel with that alias, packed quickly where that makes them shorter.
    // set: which of several sets of levels it belongs to.
    ErrorCode writeTile(const float*, int alias, int x, int y, int width, int height, int level, int set);
    ErrorCode WTPreview(const uint8_t* rgb, int width, int height);
    ErrorCode WTStamp(const void* bytes, int length);
    ErrorCode WTNote(const char* text);

    int ReadTags(RIFileCallback&) override;

    // Single tags by their place in the info table, which is read from the file or built by scanning it.
    // After Append() this takes the old table off the file's end.
    int ReadInfoTags();
    int findTag(int type, int start) const;
    int findNextRegionTag(int index) const;
    const INFOTAG* getTagInfo(int index) const;
    int getNumTags() const { return int(infoTags.size()); }
    int64_t getTagDataSize(int index) const; // -1: no such tag, or the file does not hold its data
    int readTagData(int index, void* buffer);

protected:
    int readHeader(int readError, int formatError);
    int processTag(const KLImgTagHeader&, RIFileCallback&);
    bool read(void* buffer, int64_t size, int* error = nullptr); // all of it
    int64_t getRemaining() const { return stream->getSize() - stream->tell(); }

    PStream* stream = nullptr;
    KLImgHeader header = {};

private:
    using Bytes = std::span<const std::byte>;

    ErrorCode open(const char* source, const char* fileName, PStream* supplied, unsigned access);
    bool write(const void* data, size_t size, int* error = nullptr);
    ErrorCode writeTag(const char* source, int type, const TagParams& p, std::initializer_list<Bytes> data,
                       const char* dataError, bool listed = true);
    Bytes pack(Bytes data, int effort); // empty: it failed
    ErrorCode writeElements(const char* source, int type, const void* elements, const TagParams& p);
    ErrorCode writeInfoTable();
    bool writeTableOffset(int64_t offset);
    void cutAt(int64_t position, size_t tagCount);

    int readInfoTable();
    int scanTags(int64_t& end);
    int beginAppending(int64_t end);

    int processChannelData(const KLImgTagHeader&, RIFileCallback&);
    int processChannelList(const KLImgTagHeader&, RIFileCallback&);
    int processNote(const KLImgTagHeader&, RIFileCallback&);
    bool replaceNote(const char* text);

    enum { reading, writing, appending } mode = reading; // appending: not yet where tags can be written
    std::unique_ptr<PFileStream> ownStream;
    std::vector<INFOTAG> infoTags;
    std::vector<std::byte> packed, raw; // of channel data; they only grow

    // What an appended file held before. It gets this back when its new table cannot be written.
    struct {
        int64_t end;
        size_t tagCount;
        bool hasTable;
    } before = {};
};

// The elements of a channel tag, in data itself or unpacked into the buffer, which only grows.
enum class ElementError { none, damaged, wrongSize };
ElementError getElements(const KLImgTagHeader&, bool compressed, std::span<const std::byte> data,
                         std::vector<std::byte>& buffer, std::span<const std::byte>& elements);
