/*
 * Gives the codecs block-wise reading, writing that leaves the old file alone until the end, and
 * checked access to pixels. A reader holds one block of the file, and reads and seeks go to the
 * disk only when that block lacks the position they want. A writer normally fills a temporary file
 * beside the target, and finish renames it over the target; without finish the temporary is
 * removed. Failures are thrown as error codes.
 */
#include "imageio/files/codec_io.h"

#include "platform/paths.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>

namespace fs = std::filesystem;

FileReader::FileReader(const char* fileName, ImgErrorCode atEnd)
    : atEnd(atEnd), file(openFileRetry(fileName, "rb")) {
    if (!file) throw makeOpenError();
    if (fseeko(file.get(), 0, SEEK_END) || (fileSize = ftello(file.get())) < 0 ||
        fseeko(file.get(), 0, SEEK_SET))
        throw ImgErrorCode::read;
    std::setvbuf(file.get(), nullptr, _IONBF, 0);
}

void FileReader::refill() {
    // Must come before the new read, as it needs the length of the old block.
    bufferStart += int64_t(filled);
    next = 0;
    filled = std::fread(buffer.data(), 1, buffer.size(), file.get());
    if (!filled) throw std::ferror(file.get()) ? ImgErrorCode::read : atEnd;
}

void FileReader::read(void* data, size_t bytes) {
    auto* out = static_cast<uint8_t*>(data);
    while (bytes) {
        if (next == filled) refill();
        size_t part = std::min(bytes, filled - next);
        std::memcpy(out, &buffer[next], part);
        next += part, out += part, bytes -= part;
    }
}

void FileReader::seek(int64_t position) {
    if (position < 0 || position > fileSize) throw atEnd;
    // The end of the block counts as inside. With 100 bytes from position 200, seek(300) sets next
    // to 100, and the next read refills from 300.
    if (position >= bufferStart && position <= bufferStart + int64_t(filled)) {
        next = size_t(position - bufferStart);
        return;
    }
    if (fseeko(file.get(), position, SEEK_SET)) throw ImgErrorCode::read;
    bufferStart = position;
    // An empty block makes read refill at once and adds nothing to bufferStart there.
    next = filled = 0;
}

NewFile::NewFile(const char* fileName) : target(platform::nativePath(fileName)) {
    std::error_code ignored;
    fs::file_status old = fs::status(target, ignored);
    if (fs::exists(old)) {
        // Opening for update proves that the file can be written without cutting its content. The
        // rename alone would not notice a write-protected file.
        if (!FileHandle(openFileRetry(fileName, "r+b")))
            throw makeOpenError();       // a folder, or write-protected
        if (!fs::is_regular_file(old)) { // a device or a pipe has no old content to keep
            temporary = target;
            return;
        }
        if (fs::path real = fs::canonical(target, ignored); !ignored)
            target = real; // a link goes on pointing there
    }
    static std::atomic<unsigned> count = 0;
    do {
        unsigned number = unsigned(uintptr_t(this) >> 4) * 31 + count++;
        temporary = fs::path(target).replace_filename(".image-" + std::to_string(number) + ".tmp");
        // With "x" an existing file is an error, so another process's temporary is never
        // overwritten; the counter then gives the next number.
        FileHandle created(openFileRetry(temporary.c_str(), "wbx"));
        if (created) break;
        if (errno != EEXIST) {
            temporary.clear();
            throw makeOpenError();
        }
    } while (true);
    // The rename puts the new file's permissions in place of the old ones.
    if (fs::exists(old)) fs::permissions(temporary, old.permissions(), ignored);
}

NewFile::~NewFile() {
    if (temporary != target) std::remove(temporary.c_str());
}

void NewFile::replace() {
    if (temporary == target) return;
    if (std::rename(temporary.c_str(), target.c_str())) throw ImgErrorCode::write;
    temporary = target;
}

FileWriter::FileWriter(const char* fileName) : place(fileName), file(openFileRetry(place.path(), "wb")) {
    if (!file) throw makeOpenError();
}

void FileWriter::finish() {
    // Asked before closing, which ends the stream. Closing writes the last buffered bytes and can
    // itself fail.
    bool failed = std::ferror(file.get());
    if (std::fclose(file.release()) || failed) throw ImgErrorCode::write;
    place.replace();
}

void readPixelRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y, int format,
                  bool bgr, void* row, size_t bytes) {
    int width = pixels->getWidth();
    const int rect[6] = {0, y, width, y + 1, width, 1};
    if (!pixels->getPixels(colorChannel, alphaChannel, rect, format, int(bytes), row, bgr, 0, nullptr))
        throw ErrorCode(nullptr, int(ImgErrorCode::write), "%s", "");
}

void allocateImage(ImgBuffer* buffer, int64_t width, int64_t height) {
    if (width < 0 || height < 0 || width > INT_MAX || height > INT_MAX) throw ImgErrorCode::format;
    buffer->setSize(int(width), int(height));
    if (!buffer->allocate()) throw ImgErrorCode::memory;
}
