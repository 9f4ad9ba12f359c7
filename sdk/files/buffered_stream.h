#pragma once

// A buffer in front of another stream, which it uses and does not own: for reading or for writing, as told at
// the start. What was written reaches the inner stream with flush() or close(), not with the destructor.

#include "sdk/files/stream.h"

#include <vector>

class PBufferedStream : public PStream {
public:
    enum Mode { reading = 0, writing = 1 };

    PBufferedStream() = default;
    PBufferedStream(int mode, PStream* inner, unsigned bufferSize) { setup(mode, inner, bufferSize); }
    void setup(int mode, PStream* inner, unsigned bufferSize);
    PStream* getStream() const { return inner; }

    int open() override;
    int close() override;
    int flush() override;
    int write(const void* data, unsigned length, unsigned& written) override;
    int read(void* buffer, unsigned length, unsigned& count) override;
    int seek(int64_t position) override;
    int seekCur(int64_t delta) override { return seek(movedBy(tell(), delta)); }
    int seekEnd(int64_t offset) override;
    int64_t getSize() override;
    int64_t tell() override;
    int eof() override;
    int isOpen() override { return inner ? inner->isOpen() : 0; }

private:
    int writePending();
    int load();

    PStream* inner = nullptr;
    int mode = reading;
    std::vector<char> buffer;
    // Reading: the buffer holds length bytes from base on, and the next byte wanted is at position.
    // Writing: it holds the length bytes that belong behind the inner stream's position.
    int64_t base = 0, position = 0;
    unsigned length = 0;
};
