// Reads render images (klimg).

#include "imageio/klimg/ri_file.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

using namespace KUtils;

ElementError getElements(const KLImgTagHeader& tag, bool compressed, std::span<const std::byte> data,
                         std::vector<std::byte>& buffer, std::span<const std::byte>& elements) {
    const int64_t size = tag.getElementBytes();
    if (size < 0) return ElementError::wrongSize;
    // Says why unpacking failed, in case the data does not pass as plain elements further down
    // either.
    auto result = ElementError::wrongSize;
    constexpr int64_t mostPacked = 1032; // of bytes that deflate puts into one
    // Keeps a damaged width or height from causing a huge allocation: 1000 packed bytes can give
    // at most 1032000, so a tag that claims more is not unpacked.
    if (compressed && size <= int64_t(data.size()) * mostPacked) {
        if (buffer.size() < size_t(size) + 1)
            buffer.resize(size_t(size) + 1); // data too long is seen by the 1
        // Goes in as the room and comes out as the bytes written. A bucket of 16 x 16 colours has
        // 3072 bytes and gets room for 3073; a result of 3073 is then a wrong size, and still more
        // makes uncompress() fail.
        uLongf length = uLongf(size) + 1;
        int code = uncompress(reinterpret_cast<Bytef*>(buffer.data()), &length,
                              reinterpret_cast<const Bytef*>(data.data()), data.size());
        if (code == Z_OK && length == uLongf(size)) {
            elements = std::span(buffer).first(length);
            return ElementError::none;
        }
        if (code != Z_OK) result = ElementError::damaged;
    }
    // Texture tiles may not be compressed, whatever the file's header says.
    if (compressed ? int64_t(data.size()) != size : int64_t(data.size()) < size) return result;
    // Plain data is not copied: the elements point into the caller's bytes and last no longer than
    // those do.
    elements = data.first(size_t(size));
    return ElementError::none;
}

bool RIFile::read(void* buffer, int64_t size, int* error) {
    unsigned count = 0;
    // The stream takes an unsigned count, so sizes outside its range fail here instead of being
    // cut. Reaching the end early also gives false, but leaves the error code 0.
    int code = size < 0 || size > UINT_MAX ? -1 : stream->read(buffer, unsigned(size), count);
    if (error) *error = code;
    return !code && count == size;
}

int RIFile::readHeader(int readError, int formatError) {
    header = {};
    // Going back to the start is what allows several passes over one open file.
    if (stream->seek(0)) return readError;
    int error = 0;
    const bool whole = read(&header, sizeof header, &error);
    // A stream that fails is told apart from a file that is too short, which counts as a wrong
    // format below.
    if (error) return readError;
    return whole && !std::memcmp(header.magic, "BRKL", 4) ? 0 : formatError;
}

// --- the info table

int RIFile::ReadInfoTags() {
    // The list comes from the file's own table if the header points to one, otherwise from a walk
    // over all tags. Unless the file was opened for reading, both ways end in beginAppending().
    infoTags.clear();
    if (!stream) return -1;
    if (int error = readHeader(-2, -2); error) {
        stream->close();
        return error;
    }
    if (header.tableOffset) {
        if (int error = readInfoTable()) return error;
        return mode == reading ? 0 : beginAppending(header.tableOffset);
    }
    int64_t end = 0;
    if (int error = scanTags(end)) {
        infoTags.clear();
        stream->close();
        return error;
    }
    return mode == reading ? 0 : beginAppending(end);
}

int RIFile::readInfoTable() {
    constexpr int failed = -5;
    KLImgTagHeader table = {};
    if (stream->seek(header.tableOffset) || !read(&table, sizeof table) || table.type != tagInfoTable)
        return failed;
    // Computed in 64 bits, as the entry count comes from the file: 3 entries take 144 bytes.
    const int64_t size = int64_t(table.p[0]) * int64_t(sizeof(INFOTAG)), left = getRemaining();
    // Checks that cutting off the table removes nothing else.
    if (size < 0 || size > left || (mode != reading && (size != table.getDataSize() || size != left)))
        return failed;
    infoTags.resize(size_t(table.p[0]));
    if (read(infoTags.data(), size)) return 0;
    infoTags.clear();
    return failed;
}

// end: behind the last tag that is whole.
int RIFile::scanTags(int64_t& end) {
    const int64_t size = stream->getSize();
    // An entry's offset is that of the tag's header, not of its data; the first tag follows the 32
    // bytes of the file header. If its size is 140, the next one is at 172.
    INFOTAG entry = {{}, sizeof(KLImgHeader)};
    end = entry.offset;
    while (read(&entry.tag, sizeof entry.tag)) {
        if (entry.tag.getDataSize() < 0) return -3;
        const int64_t next = entry.offset + entry.tag.size;
        if (entry.tag.type != tagInfoTable) {
            infoTags.push_back(entry);
            // A last tag that is cut short is listed, but end stays in front of it, so
            // beginAppending() drops it from the list and from the file.
            if (next <= size) end = next;
        }
        if (stream->seekCur(entry.tag.getDataSize())) return -4;
        entry.offset = next;
    }
    return stream->eof() ? 0 : -3;
}

// Tags are to be written from end on. What stands there, the old table or half a tag of a writer that died,
// goes away; without the table's offset the file can be read at any moment until Close() writes the new one.
int RIFile::beginAppending(int64_t end) {
    while (!infoTags.empty() && infoTags.back().offset >= end) infoTags.pop_back();
    // Cleared before the table is cut off, since otherwise the header would point to a table that
    // is gone. If that fails, the old offset is written again and the tags stay as they were.
    if (header.tableOffset && !writeTableOffset(0)) {
        writeTableOffset(header.tableOffset);
        return -6;
    }
    before = {end, infoTags.size(), header.tableOffset != 0};
    cutAt(end, infoTags.size());
    mode = writing;
    return 0;
}

int RIFile::findTag(int type, int start) const {
    // The start itself is looked at, so a search goes on from the last result plus 1. A negative
    // start finds nothing.
    for (int i = start; i >= 0 && i < getNumTags(); i++)
        if (infoTags[size_t(i)].tag.type == type) return i;
    return -1;
}

int RIFile::findNextRegionTag(int index) const {
    // Here the given index is left out: -1 begins the walk, and passing in each result leads to
    // the next pixel tag.
    for (int i = std::max(index, -1) + 1; i < getNumTags(); i++)
        if (infoTags[size_t(i)].tag.isChannelData()) return i;
    return -1;
}

const INFOTAG* RIFile::getTagInfo(int index) const {
    // The pointer goes into the list and is valid until that changes, as by reading the info tags
    // again.
    return index >= 0 && index < getNumTags() ? &infoTags[size_t(index)] : nullptr;
}

int64_t RIFile::getTagDataSize(int index) const {
    const INFOTAG* entry = getTagInfo(index);
    if (!entry || !stream || entry->tag.getDataSize() < 0 || entry->offset < 0) return -1;
    // Subtracting avoids an overflow that a damaged offset could cause in a sum. In a file of 1000
    // bytes a tag of size 140 at 860 fits and gives 100; at 861 the answer is -1.
    return entry->offset <= stream->getSize() - entry->tag.size ? entry->tag.getDataSize() : -1;
}

int RIFile::readTagData(int index, void* buffer) {
    const INFOTAG* entry = getTagInfo(index);
    if (!entry || !stream) return -1;
    const int64_t back = stream->tell(); // where the next tag goes while the file is written
    int result = -2;
    // The buffer needs room for the whole data, which getTagDataSize() tells.
    if (!stream->seek(entry->offset + int64_t(sizeof entry->tag)))
        result = read(buffer, entry->tag.getDataSize()) ? 0 : -3;
    if (mode == writing) stream->seek(back);
    return result;
}

// --- all tags in a row

int RIFile::ReadTags(RIFileCallback& callback) {
    if (!stream || !stream->isOpen()) return -1;
    if (int error = readHeader(-2, -3)) return error;
    KLImgTagHeader tag = {};
    while (read(&tag, sizeof tag)) {
        const int64_t start = stream->tell();
        // A size below 40 would lead the loop backwards: with size 0 the seek would return to this
        // same header, again and again.
        if (tag.getDataSize() < 0) return -4;
        if (int error = processTag(tag, callback)) return error;
        // Counted from the start of the data, so processTag() may read all of it, a part or
        // nothing.
        if (stream->seek(start + tag.getDataSize())) return -5;
    }
    return stream->eof() ? 0 : -4;
}

int RIFile::processTag(const KLImgTagHeader& tag, RIFileCallback& callback) {
    // Any other answer than stop or skip is taken as process.
    if (int answer = callback.acceptTag(tag); answer != RIFileCallback::process) {
        if (answer == RIFileCallback::stop) return -9;
        if (answer == RIFileCallback::skip) return 0;
    }
    if (tag.isChannelData()) return processChannelData(tag, callback);

    // Limited to what the file still holds, so that the checks and allocations below do not rely
    // on the tag's own claim.
    const int64_t size = std::min(tag.getDataSize(), getRemaining());
    auto readValue = [&](auto& value) { return int64_t(sizeof value) <= size && read(&value, sizeof value); };
    switch (tag.type) {
    case tagResolution:
        // Zero bits mean that no aspect was stored, and square pixels are assumed.
        return callback.resolution(tag.p[0], tag.p[1], tag.p[2] ? std::bit_cast<float>(tag.p[2]) : 1.0f)
                   ? 0
                   : -12;
    case tagChannelList:
        return processChannelList(tag, callback);
    case tagCamera: {
        CameraRecord camera = {};
        if (!readValue(camera)) return -1;
        return callback.cameraInfo(camera) ? 0 : -18;
    }
    case tagRenderRegion: {
        int region[5] = {};
        if (!readValue(region)) return -1;
        return callback.renderRegion(region) ? 0 : -19;
    }
    case tagPreview: {
        // A preview of 200 x 100 needs 60000 bytes; sizes that are negative or too large for a tag
        // give -1.
        const int64_t bytes = getPixelBytes(tag.p[0], tag.p[1], 3);
        if (bytes < 0 || bytes > size) return -20;
        std::vector<uint8_t> rgb(static_cast<size_t>(bytes));
        if (!read(rgb.data(), bytes)) return -20;
        return callback.preview(rgb, tag.p[0] * tag.p[1], tag.p[0], tag.p[1]) ? 0 : -21;
    }
    case tagSceneInfo: {
        RISceneInfo info;
        if (!readValue(info.value)) return -1;
        // What follows the fixed part is text. The extra byte stays zero and ends it, and the size
        // cannot be negative because readValue() has found room for the fixed part.
        std::vector<char> text(size_t(size - int64_t(sizeof info.value) + 1));
        if (!read(text.data(), int64_t(text.size()) - 1)) return -1;
        info.text = text.data();
        return callback.sceneInfo(info) ? 0 : -1;
    }
    case tagStamp: {
        if (tag.p[0] < 0 || tag.p[0] > size) return -22;
        PBufStream bytes;
        bytes.allocate(tag.p[0]);
        bytes.open();
        if (!read(bytes.getBuffer(), tag.p[0])) return -22;
        return callback.stamp(bytes) ? 0 : -23;
    }
    case tagNote:
        return processNote(tag, callback);
    // Unknown tags are no error; ReadTags() seeks past their data.
    default:
        return 0;
    }
}

int RIFile::processChannelData(const KLImgTagHeader& tag, RIFileCallback& callback) {
    const bool compressed = header.isCompressed();
    // Plain data may be longer than its elements, and the surplus is not read. An impossible width
    // or height makes this -1, which the next line refuses.
    const int64_t size = compressed ? tag.getDataSize() : std::min(tag.getDataSize(), tag.getElementBytes());
    if (size < 0 || size > getRemaining()) return compressed ? -13 : -16;
    if (packed.size() < size_t(size)) packed.resize(size_t(size));
    if (!read(packed.data(), size)) return compressed ? -13 : -16;

    Bytes elements;
    auto error = getElements(tag, compressed, Bytes(packed).first(size_t(size)), raw, elements);
    if (error != ElementError::none) return !compressed ? -16 : error == ElementError::damaged ? -14 : -15;
    const TagParams& p = tag.p;
    // The product fits an int, since getElements() has refused sizes for which it would not. The
    // elements lie in packed or raw, which the next pixel tag overwrites.
    return callback.channelData(elements, p[3] * p[4], p[7], p[1], p[2], p[3], p[4], p[5], p[6]) ? 0 : -17;
}

int RIFile::processChannelList(const KLImgTagHeader& tag, RIFileCallback& callback) {
    const int count = tag.p[0];
    if (tag.p[1] != sizeof(KLImgChannelRecord)) return 0;
    // Dividing the data size, instead of multiplying the count, leaves no room for overflow.
    if (count < 0 || count > tag.getDataSize() / int64_t(sizeof(KLImgChannelRecord))) return -10;
    if (!callback.channelCount(count)) return -10;
    for (int i = 0; i < count; i++) {
        KLImgChannelRecord record;
        if (!read(&record, sizeof record)) break;
        // The name in the file may fill all 64 bytes without a closing zero.
        record.name[sizeof record.name - 1] = 0;
        if (!callback.channelInfo(record.index, record.type, record.alias, record.name)) return -11;
    }
    return 0;
}

int RIFile::processNote(const KLImgTagHeader& tag, RIFileCallback& callback) {
    constexpr int failed = -24;
    // The call with null only asks which way to go: true has the text read and passed in a second
    // call, whose answer is not used, false leads to the replacement below.
    if (callback.note(nullptr)) {
        const int64_t size = std::min(tag.getDataSize(), getRemaining());
        std::vector<char> text(size_t(size + 1));
        if (!read(text.data(), size)) return failed;
        callback.note(text.data());
        return 0;
    }
    // half a tag of a writer that died: appending removes it
    if (tag.getDataSize() > getRemaining()) return 0;
    const char* text = callback.noteText();
    if (!text) return 0;
    // Only a note of the full fixed size is overwritten, so no other tag moves and the info table
    // stays right.
    return tag.getDataSize() == klimgNoteSize && replaceNote(text) ? 0 : failed;
}

bool RIFile::replaceNote(const char* text) {
    const int64_t start = stream->tell();
    char old[klimgNoteSize], note[klimgNoteSize] = {};
    // At most 1023 bytes are taken, and the rest of the block is zero, so nothing of a longer old
    // note remains behind the new one.
    std::memcpy(note, text, strnlen(text, sizeof note - 1));
    // The old note is read first so that it can be put back if writing the new one fails halfway.
    if (!read(old, sizeof old) || stream->seek(start)) return false;
    if (write(note, sizeof note)) return true;
    if (!stream->seek(start)) write(old, sizeof old);
    return false;
}
