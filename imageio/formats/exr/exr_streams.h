#pragma once

// EXR files through the system's own streams, so that their names are UTF-8.

#include "sdk/files/stream.h"

#include <ImfIO.h>

#include <memory>

namespace Imf {

// Each of these two streams either opens a file of its own or uses a stream that its caller keeps.
class StdIFStream_PStream : public IStream {
public:
    explicit StdIFStream_PStream(const char fileName[]);
    StdIFStream_PStream(PStream* stream, const char fileName[]) : IStream(fileName), stream(stream) {}

    bool read(char data[], int count) override;
    uint64_t tellg() override;
    void seekg(uint64_t position) override;

private:
    std::unique_ptr<PStream> file, buffered; // `buffered` uses `file`, so it is destroyed first
    PStream* stream;
};

class StdOFStream_PStream : public OStream {
public:
    explicit StdOFStream_PStream(const char fileName[]);
    StdOFStream_PStream(PStream* stream, const char fileName[]) : OStream(fileName), stream(stream) {}

    void write(const char data[], int count) override;
    uint64_t tellp() override;
    void seekp(uint64_t position) override;

    // The library's files write their last bytes when they are destroyed and then keep an error to
    // themselves: this tells whether everything went well up to the closing of the stream.
    bool close();

private:
    std::unique_ptr<PStream> file;
    PStream* stream;
    bool error = false;
};

} // namespace Imf
