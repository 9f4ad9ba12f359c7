// Writes render images (klimg), anew or at the end of a file.

#include "imageio/klimg/ri_file.h"

#include "imageio/region/pixel_formats.h"
#include "imageio/region/region_data.h"

#include <zlib.h>

#include <bit>
#include <climits>
#include <cstring>

using namespace KUtils;

namespace {

// For an array T is the whole array, so bytesOf(note) covers its klimgNoteSize bytes. The span
// points into the caller's value, which has to outlive the write.
template<class T> std::span<const std::byte> bytesOf(const T& value) {
    return std::as_bytes(std::span(&value, 1));
}

std::span<const std::byte> bytesOf(const void* data, size_t size) {
    return {static_cast<const std::byte*>(data), size};
}

// The braces fill name with zeros and the copy stops one byte before its end, so a long name is
// cut and still ends in a zero.
KLImgChannelRecord makeRecord(int index, int type, int alias, int flags, const char* name) {
    KLImgChannelRecord record = {index, type, alias, flags, ""};
    if (name) std::memcpy(record.name, name, strnlen(name, sizeof record.name - 1));
    return record;
}

} // namespace

// --- the file

ErrorCode RIFile::open(const char* source, const char* fileName, PStream* supplied, unsigned access) {
    // A supplied stream is used as it stands, neither opened nor rewound here; otherwise the file
    // gets a PFileStream of its own. An access of 0 creates the file. If that fails, stream stays
    // null and later calls answer "No file stream".
    ownStream.reset();
    stream = supplied;
    if (supplied) return {};
    ownStream = std::make_unique<PFileStream>();
    int error = access ? ownStream->openFile(fileName, access, shareRead, openExisting)
                       : ownStream->create(fileName, 0);
    if (error) return ErrorCode(source, error, "Error creating file \"%s\" (%i)", fileName, error);
    stream = ownStream.get();
    return {};
}

ErrorCode RIFile::Create(const char* fileName, PStream* supplied) {
    mode = writing;
    before = {};
    infoTags.clear();
    return open("RIFile::Create", fileName, supplied, 0);
}

ErrorCode RIFile::Open(const char* fileName, PStream* supplied) {
    mode = reading;
    infoTags.clear();
    return open("RIFile::Open", fileName, supplied, fileRead);
}

// WriteTagHeader turns this mode down, so tags can be added only once the mode has become writing;
// the tests call ReadInfoTags in between. A supplied stream that is closed gets opened, and is let
// go if that fails.
ErrorCode RIFile::Append(const char* fileName, PStream* supplied) {
    mode = appending;
    ErrorCode result = open("RIFile::Append", fileName, supplied, fileRead | fileWrite);
    if (!supplied || supplied->isOpen()) return result;
    if (int error = supplied->open()) {
        stream = nullptr;
        return ErrorCode("RIFile::Append", error, "Error creating file \"%s\" (%i)", fileName, error);
    }
    return {};
}

// Forgets the stream, so a second call reports an error. The table is written only in writing
// mode. If it does not fit behind tags added to an older file, they are cut off at before.end and
// the former table, if there was one, is written again; the caller still gets the first error.
ErrorCode RIFile::Close() {
    ErrorCode result;
    if (!stream) {
        result.addError("RIFile::Close", -1, "No file stream.\n");
    } else if (stream->isOpen()) {
        if (mode == writing) result = writeInfoTable();
        if (result.error() && before.end) {
            cutAt(before.end, before.tagCount);
            if (before.hasTable) writeInfoTable();
        }
        if (stream->close()) result.addError("RIFile::Close", -1, "Error closing stream.");
    }
    stream = nullptr;
    before = {};
    infoTags.clear();
    return result;
}

// A short write counts as a failure even when the stream gives no error code, so *error can be 0
// after false is returned. The size has to fit an unsigned.
bool RIFile::write(const void* data, size_t size, int* error) {
    unsigned written = 0;
    int code = stream->write(data, unsigned(size), written);
    if (error) *error = code;
    return !code && written == size;
}

// Takes back everything from position on, in the stream and in the list, and leaves the stream
// there for the next tag. tagCount must not exceed the list's length, or resize would add empty
// entries.
void RIFile::cutAt(int64_t position, size_t tagCount) {
    // Streams over memory keep the bytes, which the next tag overwrites.
    if (!stream->seek(position)) stream->truncate();
    infoTags.resize(tagCount);
}

// Leaves the stream just behind the offset field, near the start of the file, so whoever goes on
// writing tags has to seek first.
bool RIFile::writeTableOffset(int64_t offset) {
    return !stream->seek(offsetof(KLImgHeader, tableOffset)) && write(&offset, sizeof offset);
}

ErrorCode RIFile::writeInfoTable() {
    // The table is itself a tag, with the INFOTAG entries as its data: one entry takes 40 bytes of
    // tag header and 48 of data. The offset in the file header is set only once the table is out
    // whole; a table cut short is taken back by writeTag.
    const int64_t start = stream->tell();
    const size_t count = infoTags.size();
    infoTags.reserve(count + 1); // its own header joins the list for a moment, which must not move
    ErrorCode error = writeTag("RIFile::Close", tagInfoTable, {int(count)},
                               {bytesOf(infoTags.data(), count * sizeof(INFOTAG))},
                               "Error writing info tags buffer.", false);
    if (!error.error() && !writeTableOffset(start)) {
        error.addError("RIFile::Close", -1, "Error writing info tags offset.");
        // Part of the offset may have been stored, so it is set to 0, which stands for no table,
        // before the table itself is cut off.
        writeTableOffset(0);
        cutAt(start, count);
    }
    return error;
}

// --- tags

ErrorCode RIFile::WriteHeader(int) {
    if (!stream) return ErrorCode("RIFile::WriteHeader", -1, "No file stream");
    header = {{'B', 'R', 'K', 'L'}, {1, 3}, 0, 1, {}};
    if (!write(&header, sizeof header))
        return ErrorCode("RIFile::WriteHeader", -1, "Error writing to stream.");
    return {};
}

// Writes the fixed part of a tag and lists it. The caller has to write exactly length bytes behind
// it, because the stored size counts them. Tags without data, such as the resolution, are complete
// after this call.
ErrorCode RIFile::WriteTagHeader(int type, int64_t length, const TagParams& p) {
    constexpr const char* source = "RIFile::WriteTagHeader";
    if (!stream) return ErrorCode(source, -1, "No file stream");
    if (mode != writing) return ErrorCode(source, -1, "The file is not ready for writing");
    const int64_t size = length + int64_t(sizeof(KLImgTagHeader));
    // The sum is made in 64 bits and has to fit the 32-bit size of the tag: behind a header of 40
    // bytes, 2147483607 bytes of data pass and one more is refused.
    if (length < 0 || size > INT_MAX) return ErrorCode(source, -1, "Too much data for a tag");
    const INFOTAG entry = {{type, int32_t(size), p}, stream->tell()};
    if (int error = 0; !write(&entry.tag, sizeof entry.tag, &error)) {
        cutAt(entry.offset, infoTags.size());
        return ErrorCode(source, -1, "Error writing to stream (%i).", error);
    }
    infoTags.push_back(entry);
    return {};
}

// dataError may print the stream's error.
ErrorCode RIFile::writeTag(const char* source, int type, const TagParams& p,
                           std::initializer_list<Bytes> data, const char* dataError, bool listed) {
    if (!stream) return ErrorCode(source, -1, "No file stream");
    // Both are noted before the header goes out, so that a failure in the data can remove header,
    // data and list entry together and the file ends with a whole tag.
    const int64_t start = stream->tell();
    const size_t tagCount = infoTags.size();
    int64_t length = 0;
    for (Bytes part : data) length += int64_t(part.size());

    ErrorCode headerError = WriteTagHeader(type, length, p);
    if (headerError.error()) return ErrorCode(headerError, source, -1, "Error writing tag header.");
    // WriteTagHeader has just listed the tag. Without its entry it is missing from the table and
    // is found only by scanning the file.
    if (!listed) infoTags.pop_back();
    for (Bytes part : data)
        if (int error = 0; !write(part.data(), part.size(), &error)) {
            cutAt(start, tagCount);
            return ErrorCode(source, -1, dataError, error);
        }
    return {};
}

ErrorCode RIFile::WTResolution(int width, int height, float pixelAspect) {
    // The parameters are ints, so the bits of the float are stored: 1.5 goes out as 1069547520,
    // where a conversion would leave 1.
    return WriteTagHeader(tagResolution, 0, {width, height, std::bit_cast<int>(pixelAspect)});
}

ErrorCode RIFile::WTTileInfo(int bucketWidth, int bucketHeight, int variableSize) {
    return WriteTagHeader(tagTileInfo, 0, {bucketWidth, bucketHeight, variableSize});
}

ErrorCode RIFile::WTChannelInfo(const Table<RegionChannelCallback*>* channels) {
    constexpr const char* source = "RIFile::WTChannelInfo";
    if (!stream) return ErrorCode(source, -1, "No file stream");
    if (!channels) return ErrorCode(source, -1, "No channel list.");
    std::vector<KLImgChannelRecord> records;
    // A null channel still takes a place, with type 0 and alias -1, so that the ones behind it
    // keep their index.
    for (RegionChannelCallback* channel : *channels)
        records.push_back(channel ? makeRecord(int(records.size()), channel->getType(), channel->getAlias(),
                                               channel->getFlags(), channel->getName())
                                  : makeRecord(int(records.size()), 0, -1, 0, nullptr));
    return writeTag(source, tagChannelList, {int(records.size()), sizeof(KLImgChannelRecord)},
                    {std::as_bytes(std::span(records))}, "Error writing channels", false);
}

ErrorCode RIFile::WTChannelInfo(KLRegionData* region) {
    constexpr const char* source = "RIFile::WTChannelInfo";
    if (!stream) return ErrorCode(source, -1, "No file stream");
    if (!region) return ErrorCode(source, -1, "No region data.");
    std::vector<KLImgChannelRecord> records;
    for (int i = 0; i < region->getNumChannels(); i++) {
        const KLRegionData::Channel& channel = *region->getChannel(i);
        records.push_back(makeRecord(i, channel.type, channel.alias, channel.flags, channel.name));
    }
    return writeTag(source, tagChannelList, {int(records.size()), sizeof(KLImgChannelRecord)},
                    {std::as_bytes(std::span(records))}, "Error writing info for channels.");
}

ErrorCode RIFile::WTCameraInfo(const CameraRecord& camera) {
    return writeTag("RIFile::WTCameraInfo", tagCamera, {}, {bytesOf(camera)},
                    "Error writing camera information", false);
}

ErrorCode RIFile::WTRenderRegion(const int region[5]) {
    return writeTag("RIFile::WTRenderRegion", tagRenderRegion, {}, {bytesOf(region, 5 * sizeof(int))},
                    "Error writing render region", false);
}

ErrorCode RIFile::WTSceneInfo(const RISceneInfo& info) {
    const char* text = info.text.orEmpty();
    return writeTag("RIFile::WTSceneInfo", tagSceneInfo, {},
                    {bytesOf(info.value), bytesOf(text, std::strlen(text) + 1)}, "Error writing scene info",
                    false);
}

ErrorCode RIFile::WTPreview(const uint8_t* rgb, int width, int height) {
    constexpr const char* source = "RIFile::WTPreview";
    const int64_t size = getPixelBytes(width, height, 3);
    if (!rgb || size < 0) return ErrorCode(source, -1, "No data buffer.");
    return writeTag(source, tagPreview, {width, height}, {bytesOf(rgb, size_t(size))},
                    "Error writing preview buffer (%i).");
}

ErrorCode RIFile::WTStamp(const void* bytes, int length) {
    constexpr const char* source = "RIFile::WTStamp";
    if (!bytes || length < 0) return ErrorCode(source, -1, "No stamp");
    return writeTag(source, tagStamp, {length}, {bytesOf(bytes, size_t(length))},
                    "Error writing stamp buffer (%i).");
}

ErrorCode RIFile::WTNote(const char* text) {
    constexpr const char* source = "RIFile::WTNote";
    if (!text) return ErrorCode(source, -1, "No note");
    // The note takes klimgNoteSize bytes however short the text is, so a later one can be written
    // over it in place. The last byte stays zero: of 2000 letters 1023 are kept.
    char note[klimgNoteSize] = {};
    std::memcpy(note, text, strnlen(text, sizeof note - 1));
    return writeTag(source, tagNote, {}, {bytesOf(note)}, "Error writing note (%i).");
}

// --- pixels

RIFile::Bytes RIFile::pack(Bytes data, int effort) {
    // compressBound gives the worst case, so the result fits. The buffer is used again, so the
    // returned bytes hold until the next call of pack. No bytes mean a failure, as zlib's output
    // is not empty even for empty input.
    uLongf length = compressBound(data.size());
    if (packed.size() < length) packed.resize(length);
    const int error = compress2(reinterpret_cast<Bytef*>(packed.data()), &length,
                                reinterpret_cast<const Bytef*>(data.data()), data.size(), effort);
    return Bytes(packed).first(error == Z_OK ? length : 0);
}

ErrorCode RIFile::WTChan(const void* elements, int channel, int type, int x, int y, int width, int height,
                         int p5, int p6) {
    constexpr const char* source = "RIFile::WTChan";
    if (!elements) return ErrorCode(source, -1, "No buffer channel.");
    // The place in the list is the channel type. Type 0 is refused by the range check below. Types
    // 2 and 5 share one tag, and the type kept as first parameter tells them apart.
    constexpr int tagTypes[] = {0, tagFloatData, tagFloat3Data, tagFloat2Data, tagIntData, tagFloat3Data};
    if (type < 1 || type >= int(std::size(tagTypes)))
        return ErrorCode(source, -1, "Unknown channel type %i.", type);
    if (!stream) return ErrorCode(source, -1, "No file stream");

    const TagParams p = {type, x, y, width, height, p5, p6, channel};
    const int64_t size = getPixelBytes(width, height, getChannelElementSize(type));
    if (size < 0) return ErrorCode(source, -1, "Error writing tag header.");
    Bytes data = bytesOf(elements, size_t(size));
    if (header.isCompressed()) data = pack(data, Z_BEST_COMPRESSION);
    if (data.empty() && size) return ErrorCode(source, -1, "Error compressing data buffer.");
    return writeTag(source, tagTypes[type], p, {data}, "Error writing data buffer.");
}

ErrorCode RIFile::WTRegion(KLRegionData* region, int, int p5, int p6) {
    int r[8];
    region->getRegion(r);
    // Runs from the last channel to the first: of six, 5 is written first and 0 last. r[0] and
    // r[1] are the position, r[4] and r[5] the width and height. Channels without a buffer are
    // passed over.
    for (int i = region->getNumChannels(); i-- > 0;) {
        const KLRegionData::Channel& channel = *region->getChannel(i);
        if (!channel.buffer) continue;
        const void* elements = channel.buffer.get();
        std::vector<Color> cutOut;
        if (channel.alias == channelRGBColor && channel.type == channelTypeColor) {
            cutOut.resize(size_t(r[4]) * size_t(r[5]));
            region->copyCutOut(0, int64_t(cutOut.size()), cutOut.data());
            elements = cutOut.data();
        }
        ErrorCode error = WTChan(elements, i, channel.type, r[0], r[1], r[4], r[5], p5, p6);
        if (!error.error()) continue;
        // Close tries to finish the file with the tags that fitted and drops the stream, so later
        // tags are refused until a file is opened again.
        Close();
        return ErrorCode(error, "RIFile::WTRegion", -1, "Error writing channel buffer.");
    }
    return {};
}

ErrorCode RIFile::writeElements(const char* source, int type, const void* elements, const TagParams& p) {
    if (!stream) return ErrorCode(source, -1, "No file stream");
    if (!elements) return ErrorCode(source, -1, "No data buffer.");
    // The type and parameters decide how many bytes are read from elements, so the caller's buffer
    // has to hold that many. They go out raw, whatever the header says about compression.
    const int64_t size = KLImgTagHeader{type, 0, p}.getElementBytes();
    if (size < 0) return ErrorCode(source, -1, "Error writing tag header.");
    return writeTag(source, type, p, {bytesOf(elements, size_t(size))}, "Error writing data buffer (%i).");
}

ErrorCode RIFile::writeTile(const float* colors, int alias, int x, int y, int w, int h, int level, int set) {
    // The last two arguments change places: set becomes p[5] and level p[6].
    const TagParams p = {alias, x, y, w, h, set, level, -1};
    const Bytes raw = bytesOf(colors, size_t(w) * size_t(h) * 3 * sizeof(float));
    // The packed bytes are taken only if they are fewer than the raw ones, so a 2 x 2 tile takes
    // at most its 48 bytes. A failed pack falls back to the raw data too.
    const Bytes shorter = pack(raw, Z_BEST_SPEED);
    return writeTag("RIFile::writeTile", tagFloat3Data, p,
                    {shorter.empty() || shorter.size() >= raw.size() ? raw : shorter},
                    "Error writing data buffer (%i).");
}

ErrorCode RIFile::WT3Float(const float* v, int p0, int x, int y, int w, int h, int p5, int p6, int p7) {
    return writeElements("RIFile::WT3Float", tagFloat3Data, v, {p0, x, y, w, h, p5, p6, p7});
}
ErrorCode RIFile::WT2Float(const float* v, int p0, int x, int y, int w, int h, int p5, int p6, int p7) {
    return writeElements("RIFile::WT2Float", tagFloat2Data, v, {p0, x, y, w, h, p5, p6, p7});
}
ErrorCode RIFile::WTFloat(const float* v, int p0, int x, int y, int w, int h, int p5, int p6, int p7) {
    return writeElements("RIFile::WTFloat", tagFloatData, v, {p0, x, y, w, h, p5, p6, p7});
}
ErrorCode RIFile::WTInt(const int* v, int p0, int x, int y, int w, int h, int p5, int p6, int p7) {
    return writeElements("RIFile::WTInt", tagIntData, v, {p0, x, y, w, h, p5, p6, p7});
}
