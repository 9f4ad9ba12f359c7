#pragma once

// The system's byte stream. Every operation tells its failure as a number: 0 is success.

#include <cstdint>

class PStream {
public:
    virtual ~PStream() = default;
    virtual int open() = 0;
    virtual int close() = 0;
    virtual int flush() = 0;
    virtual int write(const void* data, unsigned length, unsigned& written) = 0;
    virtual int writeString(const char* text); // without its terminator
    // A 16-bit length, then the bytes.
    virtual int writeString16(const void* data, uint16_t length, unsigned& written);
    virtual int read(void* buffer, unsigned length, unsigned& count) = 0;
    virtual int readString16(void* buffer, uint16_t& length, unsigned& count); // room for 65535 bytes
    virtual int readString16z(char* buffer, uint16_t& capacityThenLength, unsigned& count);
    virtual int seek(int64_t position) = 0;
    virtual int seekCur(int64_t delta) = 0;
    virtual int seekEnd(int64_t offset) = 0;
    virtual int64_t getSize() = 0;
    virtual int truncate() { return -1; }
    virtual int64_t tell() = 0;
    virtual int eof() = 0;
    virtual int isOpen() = 0;
};

// The position of seekCur. A sum beyond 64 bits wraps around to a place where no stream seeks.
inline int64_t movedBy(int64_t position, int64_t delta) {
    return int64_t(uint64_t(position) + uint64_t(delta));
}

// Copies until count bytes are through or the source ends. Buffer size 0: 32 KiB.
int copyStream(PStream& destination, PStream& source, int64_t count, int64_t& totalRead,
               int64_t& totalWritten, int bufferSize = 0);
