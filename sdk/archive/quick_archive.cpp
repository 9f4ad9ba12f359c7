#include "sdk/archive/quick_archive.h"

#include "sdk/files/replacement_file.h"
#include "sdk/text/wide_text.h"

#include <algorithm>
#include <cstring>
#include <fstream>

namespace OrlKeloCore {

QuickArchive::QuickArchive(int initialPages) { ensurePages(size_t(std::max(initialPages, 0))); }

QuickArchive::QuickArchive(const char* data, unsigned length) { writeBytes(data, length); }

void QuickArchive::clear() {
    pages.clear();
    readCursor = writeCursor = size = 0;
}

void QuickArchive::ensurePages(size_t count) {
    while (pages.size() < count) addPage();
}

void QuickArchive::putByte(uint64_t position, unsigned char byte) {
    ensurePages(position / pageSize + 1);
    (*pages[position / pageSize])[position % pageSize] = byte;
    size = std::max(size, position + 1);
}

bool QuickArchive::getByte(uint64_t position, unsigned char& byte) const {
    if (position / pageSize >= pages.size()) return false;
    byte = (*pages[position / pageSize])[position % pageSize];
    return true;
}

void QuickArchive::writeBytes(const void* data, size_t length) {
    auto* bytes = static_cast<const unsigned char*>(data);
    for (size_t chunk; length > 0; bytes += chunk, length -= chunk, writeCursor += chunk) {
        size_t offset = writeCursor % pageSize;
        chunk = std::min(length, pageSize - offset);
        ensurePages(writeCursor / pageSize + 1);
        std::memcpy(pages[writeCursor / pageSize]->data() + offset, bytes, chunk);
    }
    size = std::max(size, writeCursor);
}

void QuickArchive::readBytes(void* data, size_t length) {
    auto* bytes = static_cast<unsigned char*>(data);
    uint64_t end = readCursor + length;
    while (readCursor < end && readCursor / pageSize < pages.size()) {
        size_t offset = readCursor % pageSize, chunk = std::min<size_t>(end - readCursor, pageSize - offset);
        std::memcpy(bytes, pages[readCursor / pageSize]->data() + offset, chunk);
        bytes += chunk;
        readCursor += chunk;
    }
    readCursor = end;
}

void QuickArchive::writeImageRect(const ImageRect& value) {
    for (int32_t corner : {value.left, value.top, value.right, value.bottom}) writeInt(corner);
}

void QuickArchive::writeWString(const std::wstring& value) { writeString(wideToUtf8(value)); }

void QuickArchive::writeSizedBlock(const void* data, size_t length) {
    writeUInt(uint32_t(length));
    writeBytes(data, length);
}

void QuickArchive::readImageRect(ImageRect& value) {
    value = {};
    for (int32_t* corner : {&value.left, &value.top, &value.right, &value.bottom}) readInt(*corner);
    value.width = int32_t(uint32_t(value.right) - uint32_t(value.left));
    value.height = int32_t(uint32_t(value.bottom) - uint32_t(value.top));
}

void QuickArchive::readString(std::string& value) {
    auto length = take<uint32_t>();
    uint64_t end = readCursor + length, archiveEnd = pages.size() * pageSize;
    value.resize(std::min<uint64_t>(length, archiveEnd - std::min(readCursor, archiveEnd)));
    readBytes(value.data(), value.size());
    readCursor = end;
    value.resize(std::min(value.find('\0'), value.size()));
}

void QuickArchive::readWString(std::wstring& value) {
    std::string narrow;
    readString(narrow);
    value = narrowToWide(narrow);
}

uint32_t QuickArchive::readSizedBlock(void* data, uint32_t max, bool rewindOnMismatch) {
    uint64_t start = readCursor;
    auto length = take<uint32_t>();
    uint64_t end = readCursor + length;
    readBytes(data, std::min(length, max));
    readCursor = length != max && rewindOnMismatch ? start : end;
    return length;
}

bool QuickArchive::saveToStream(std::ostream& out) const {
    auto count = uint32_t(pages.size());
    out.write(reinterpret_cast<const char*>(&count), sizeof count);
    for (auto& page : pages) out.write(reinterpret_cast<const char*>(page->data()), pageSize);
    return bool(out.flush());
}

// The count is believed only as far as pages follow.
bool QuickArchive::loadFromStream(std::istream& in) {
    clear();
    uint32_t count = 0;
    in.read(reinterpret_cast<char*>(&count), sizeof count);
    while (in && pages.size() < count) {
        addPage();
        in.read(reinterpret_cast<char*>(pages.back()->data()), pageSize);
    }
    if (!in) clear();
    size = pages.size() * pageSize;
    return !pages.empty();
}

bool QuickArchive::saveToFile(const std::string& name) const {
    KUtils::ReplacementFile place;
    if (place.create(name.c_str())) return false;
    std::ofstream file(place.path(), std::ios::binary);
    const bool written = saveToStream(file);
    file.close();
    return written && file && place.replace() == 0;
}

bool QuickArchive::saveToFile(const std::wstring& name) const { return saveToFile(wideToUtf8(name)); }

bool QuickArchive::loadFromFile(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    return file && loadFromStream(file);
}

bool QuickArchive::loadFromFile(const std::wstring& name) { return loadFromFile(wideToUtf8(name)); }

} // namespace OrlKeloCore
