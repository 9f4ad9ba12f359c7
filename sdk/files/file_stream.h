#pragma once

// Streams over files: plain, and through a view in memory. Errors are the system's numbers.

#include "platform/file.h"
#include "sdk/files/stream.h"

#include <string>

enum FileAccess : unsigned { fileRead = 0x80000000, fileWrite = 0x40000000 };
enum FileShare : unsigned {
    shareNone = 0,
    shareRead = 1,
    shareWrite = 2
}; // The system is told of no sharing mode: files are always shared here.
enum FileOpenMode : int { openExisting = 0, openOrCreate = 2, openTruncated = 3 };

class PFileStream : public PStream {
public:
    int open() override;
    int close() override;
    int flush() override;
    int write(const void* data, unsigned length, unsigned& written) override;
    int read(void* buffer, unsigned length, unsigned& count) override;
    int seek(int64_t position) override;
    int seekCur(int64_t delta) override;
    int seekEnd(int64_t offset) override;
    int64_t getSize() override;
    int truncate() override;
    int64_t tell() override;
    int eof() override;
    int isOpen() override { return openCount; }

    virtual int openFile(const char* name, unsigned access, unsigned share, int openMode);
    virtual int64_t fileSize(const char* name); // -1: no such file
    virtual int setFile(const char* name, unsigned access, unsigned share, int openMode);
    virtual int create(const char* name, int append); // null keeps the name; reads and writes

protected:
    platform::File file;
    std::string name;
    unsigned access = fileRead | fileWrite;
    int openMode = openOrCreate;
    int openCount = 0;
};

// Reads and writes a file as memory: the whole file named before open(), or the part given to mapView().
class PMMFileStream : public PFileStream {
public:
    int mapView(const platform::File& file, int64_t offset, int64_t size, bool readOnly);

    int open() override;
    int close() override;
    int flush() override;
    int write(const void* data, unsigned length, unsigned& written) override;
    int read(void* buffer, unsigned length, unsigned& count) override;
    int seek(int64_t position) override; // before the end
    int seekCur(int64_t delta) override;
    int seekEnd(int64_t offset) override; // offset bytes before the end
    int64_t getSize() override;
    int truncate() override { return -1; }
    int64_t tell() override;
    int eof() override;
    int64_t fileSize(const char*) override { return -1; }
    int create(const char*, int) override { return -1; }

private:
    platform::FileView view;
    int64_t position = 0, size = -1; // -1: no view
    bool readOnly = true;
};
