#pragma once

// Files and views of them in memory. Operations give 0 or the system's error number.

#include <cstdint>

namespace platform {

bool isWritableFolder(const char* path);
void allowManyOpenFiles(); // as many as the system grants to this process

class File {
public:
    enum Contents { existing, openOrCreate, truncateOrCreate, createNew };

    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() { close(); }

    int open(const char* name, bool read, bool write, Contents); // closes the one before; folders are refused
    int close();
    // The whole request, unless the file ends or the system fails.
    int read(void* buffer, unsigned length, unsigned& count);
    int write(const void* data, unsigned length, unsigned& written);
    int seek(int64_t offset, int whence); // SEEK_SET, SEEK_CUR, SEEK_END
    int64_t tell();                       // -1 on error, as size()
    int64_t size();
    int truncate(); // at the position
    int sync();     // until the disk has it

private:
    friend class FileView;
    int handle = -1;
};

// A part of a file as memory; it stays when the file is closed.
class FileView {
public:
    FileView() = default;
    FileView(const FileView&) = delete;
    FileView& operator=(const FileView&) = delete;
    ~FileView() { unmap(); }

    int map(const File&, int64_t offset, int64_t size, bool readOnly); // the part must lie inside the file
    int sync();
    void unmap();
    char* data() const { return start + before; }

private:
    char* start = nullptr;
    // A view starts on a page: `before` bytes lie between its start and the part that was asked for.
    uint64_t before = 0, length = 0;
};

} // namespace platform
