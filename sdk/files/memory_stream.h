#pragma once

// Streams over memory: a buffer of fixed size, and storage that grows and never moves what was written.

#include "sdk/files/stream.h"

#include <memory>
#include <vector>

class PBufStream : public PStream {
public:
    void allocate(int64_t size);             // a buffer of its own, set to zero
    int setBuffer(void* data, int64_t size); // the caller's
    char* getBuffer() const { return buffer; }

    int open() override;
    int close() override {
        openCount--;
        return 0;
    }
    int flush() override { return 0; }
    int write(const void* data, unsigned length, unsigned& written) override;
    int read(void* data, unsigned length, unsigned& count) override;
    int seek(int64_t position) override;
    int seekCur(int64_t delta) override { return seek(movedBy(position, delta)); }
    int seekEnd(int64_t offset) override; // offset 0 is the last byte
    int64_t getSize() override { return size; }
    int64_t tell() override { return position; }
    int eof() override { return position >= size; }
    int isOpen() override { return openCount; }

private:
    std::unique_ptr<char[]> own;
    char* buffer = nullptr;
    int64_t size = 0, position = 0;
    int openCount = 0;
};

class PMemStream : public PStream {
public:
    explicit PMemStream(unsigned blockSize) : blockSize(blockSize ? blockSize : 1) {}

    int open() override; // rewinds; what was written stays
    int close() override {
        opened = false;
        return 0;
    }
    int flush() override { return 0; }
    int write(const void* data, unsigned length, unsigned& written) override;
    int read(void* buffer, unsigned length, unsigned& count) override;
    int seek(int64_t position) override;
    int seekCur(int64_t delta) override { return seek(movedBy(position, delta)); }
    int seekEnd(int64_t) override { return seek(size); }
    int64_t getSize() override { return size; }
    int64_t tell() override { return position; }
    int eof() override { return position == size; }
    int isOpen() override { return opened; }

    void freeAll() { reset(true); }
    void reset(bool free); // empties it; without free the blocks are used again
    int writeTo(PStream& stream);

private:
    template<class Visit> void visitBlocks(unsigned length, Visit visit);

    std::vector<std::unique_ptr<char[]>> blocks;
    unsigned blockSize;
    int64_t size = 0, position = 0;
    bool opened = false;
};
