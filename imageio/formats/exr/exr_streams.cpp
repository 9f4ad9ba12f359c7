/*
 * Lets the OpenEXR library read and write through a PStream. Calls go on to the stream behind, and
 * a code other than 0 or a short transfer becomes an Iex exception, the kind the library itself
 * throws. The output stream also remembers failed writes and seeks. Its user destroys the
 * library's file first and then asks close() for the verdict.
 */
#include "imageio/formats/exr/exr_streams.h"

#include "sdk/files/buffered_stream.h"
#include "sdk/files/file_stream.h"

#include <Iex.h>

#include <string>

namespace Imf {

// The constructors that take a stream also accept a null pointer; its first use then ends here
// with an exception.
static void check(PStream* stream, const char* where) {
    if (!stream) throw Iex::LogicExc(where);
}

StdIFStream_PStream::StdIFStream_PStream(const char fileName[]) : IStream(fileName) {
    auto opened = std::make_unique<PFileStream>();
    if (const int code = opened->openFile(fileName, fileRead, shareRead, openExisting))
        throw Iex::IoExc("StdIFStream/PStream - open error: " + std::to_string(code));
    file = std::move(opened);
    buffered = std::make_unique<PBufferedStream>(PBufferedStream::reading, file.get(), 4096);
    // Reading, telling and seeking all go through the buffer and not to the file directly, so they
    // agree on one position.
    stream = buffered.get();
}

bool StdIFStream_PStream::read(char data[], int count) {
    check(stream, "StdIFStream/PStream - read: no input stream");
    if (!count) return true; // rows without samples are read too, even at the file's end
    // Nothing left at all has its own message. If 10 of 16 requested bytes are left, the check of
    // done below reports it.
    if (stream->eof()) throw Iex::InputExc("StdIFStream/PStream - unexpected end of file.");
    unsigned done = 0;
    if (const int code = stream->read(data, unsigned(count), done))
        throw Iex::IoExc("StdIFStream/PStream - read error: " + std::to_string(code));
    if (done != unsigned(count))
        throw Iex::InputExc("StdIFStream/PStream - early end of file: read " + std::to_string(done) +
                            " out of " + std::to_string(count) + " requested bytes.");
    return true;
}

uint64_t StdIFStream_PStream::tellg() {
    check(stream, "StdIFStream/PStream - tellg: no input stream");
    return uint64_t(stream->tell());
}

void StdIFStream_PStream::seekg(uint64_t position) {
    check(stream, "StdIFStream/PStream - seekg: no input stream");
    if (const int code = stream->seek(int64_t(position)))
        throw Iex::IoExc("StdIFStream/PStream - seek error: " + std::to_string(code));
}

StdOFStream_PStream::StdOFStream_PStream(const char fileName[]) : OStream(fileName) {
    auto opened = std::make_unique<PFileStream>();
    if (const int code = opened->create(fileName, 0))
        throw Iex::IoExc("StdOFStream/PStream - open error: " + std::to_string(code));
    file = std::move(opened);
    stream = file.get();
}

void StdOFStream_PStream::write(const char data[], int count) {
    check(stream, "StdOFStream/PStream - write: no output stream");
    unsigned done = 0;
    const int code = stream->write(data, unsigned(count), done);
    // Noted before the throw, so that close() knows of it even if the exception is swallowed.
    error |= code || done != unsigned(count);
    if (code) throw Iex::IoExc("StdOFStream/PStream - write error: " + std::to_string(code));
    if (done != unsigned(count))
        throw Iex::IoExc("StdOFStream/PStream - write error, written " + std::to_string(done) + " out of " +
                         std::to_string(count) + " requested bytes.");
}

// Closes a file of its own even after an error. A caller's stream stays open, and then only the
// noted errors count.
bool StdOFStream_PStream::close() {
    if (file && file->close()) error = true;
    return !error;
}

uint64_t StdOFStream_PStream::tellp() {
    check(stream, "StdOFStream/PStream - tellp: no output stream");
    return uint64_t(stream->tell());
}

void StdOFStream_PStream::seekp(uint64_t position) {
    check(stream, "StdOFStream/PStream - seekp: no output stream");
    if (const int code = stream->seek(int64_t(position))) {
        // The library goes back to fill in its table of offsets, so a failed seek spoils a file as
        // a lost write does.
        error = true;
        throw Iex::IoExc("StdOFStream/PStream - seek error: " + std::to_string(code));
    }
}

} // namespace Imf
