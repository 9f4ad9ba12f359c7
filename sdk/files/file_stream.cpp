/*
 * Gives files the stream interface in two ways. PFileStream passes its calls to a platform file
 * and counts successful opens. PMMFileStream maps the file and then copies to and from memory,
 * with its own position and a size of -1 while there is no view. setFile() only notes the name and
 * access, which take effect at the next open().
 */
#include "sdk/files/file_stream.h"

#include <cstdio>
#include <cstring>
#include <filesystem>

using platform::File;

int PFileStream::open() {
    File::Contents contents = openMode == openOrCreate    ? File::openOrCreate
                              : openMode == openTruncated ? File::truncateOrCreate
                                                          : File::existing;
    int error = file.open(name.c_str(), access & fileRead, access & fileWrite, contents);
    if (!error) openCount++;
    return error;
}

int PFileStream::create(const char* newName, int append) {
    if (newName) name = newName;
    int error =
        file.open(name.c_str(), true, true, append == 1 ? File::openOrCreate : File::truncateOrCreate);
    // Only an append of exactly 1 keeps the old contents; writes then go behind them.
    if (!error && append == 1) error = file.seek(0, SEEK_END);
    if (!error) openCount++;
    return error;
}

int PFileStream::close() {
    int error = file.close();
    if (!error) openCount--;
    return error;
}

int PFileStream::flush() { return file.sync() ? -1 : 0; }
int PFileStream::write(const void* data, unsigned length, unsigned& written) {
    return file.write(data, length, written);
}
int PFileStream::read(void* buffer, unsigned length, unsigned& count) {
    return file.read(buffer, length, count);
}
int PFileStream::seek(int64_t position) { return file.seek(position, SEEK_SET); }
int PFileStream::seekCur(int64_t delta) { return file.seek(delta, SEEK_CUR); }
int PFileStream::seekEnd(int64_t offset) { return file.seek(offset, SEEK_END); }
int64_t PFileStream::getSize() { return file.size(); }
int PFileStream::truncate() { return file.truncate(); }
int64_t PFileStream::tell() { return file.tell(); }
int PFileStream::eof() { return tell() >= getSize(); }

int PFileStream::openFile(const char* newName, unsigned newAccess, unsigned share, int newOpenMode) {
    setFile(newName, newAccess, share, newOpenMode);
    // open() is virtual, so a PMMFileStream maps the file here.
    return open();
}

int64_t PFileStream::fileSize(const char* other) {
    std::error_code error;
    auto size = std::filesystem::file_size(other, error);
    return error ? -1 : int64_t(size);
}

int PFileStream::setFile(const char* newName, unsigned newAccess, unsigned, int newOpenMode) {
    // A null name becomes an empty one, which PMMFileStream::open() refuses.
    name = newName ? newName : "";
    access = newAccess;
    openMode = newOpenMode;
    return 0;
}

int PMMFileStream::mapView(const File& mapped, int64_t offset, int64_t newSize, bool onlyRead) {
    if (newSize < 0) return -1;
    // A failed mapping must leave the stream marked as having no view.
    size = -1;
    if (int error = view.map(mapped, offset, newSize, onlyRead)) return error;
    size = newSize;
    readOnly = onlyRead;
    position = 0;
    openCount++;
    return 0;
}

int PMMFileStream::open() {
    if (size >= 0) return 0;
    if (name.empty()) return -1;
    // Lives until the end of this function only; afterwards the stream works with the view alone.
    File whole;
    bool writes = access & fileWrite;
    if (int error = whole.open(name.c_str(), true, writes, File::existing)) return error;
    return mapView(whole, 0, whole.size(), !writes);
}

int PMMFileStream::close() {
    if (size < 0) return 0;
    // Changes are synced while the view is still there. An error is returned, but the view goes
    // all the same.
    int error = view.sync();
    view.unmap();
    openCount--;
    position = 0;
    size = -1;
    return error;
}

int PMMFileStream::flush() { return size < 0 ? -1 : view.sync(); }

int PMMFileStream::write(const void* data, unsigned length, unsigned& written) {
    written = 0;
    // All or nothing, as the view cannot grow: with size 10 and position 8, two bytes fit and
    // three are refused. Without a view the size of -1 refuses even a length of 0.
    if (readOnly || position + int64_t(length) > size) return -1;
    if (length) std::memcpy(view.data() + position, data, length);
    position += written = length;
    return 0;
}

int PMMFileStream::read(void* buffer, unsigned length, unsigned& count) {
    count = 0;
    // A read past the end fails as a whole and does not return the bytes that are left.
    if (position + int64_t(length) > size) return -1;
    if (length) std::memcpy(buffer, view.data() + position, length);
    position += count = length;
    return 0;
}

int PMMFileStream::seek(int64_t newPosition) {
    if (newPosition < 0 || newPosition >= size) return -1;
    position = newPosition;
    return 0;
}

int PMMFileStream::seekCur(int64_t delta) { return seek(movedBy(position, delta)); }

int PMMFileStream::seekEnd(int64_t offset) {
    if (offset < 0 || offset > size) return -1;
    // Sets the position itself, because seek() refuses the end and an offset of 0 leads there.
    position = size - offset;
    return 0;
}

int64_t PMMFileStream::getSize() { return size; }
int64_t PMMFileStream::tell() { return size < 0 ? -1 : position; }
int PMMFileStream::eof() { return size < 0 || position == size; }
