/*
 * Wraps system calls on files and on shared mappings of them, turning failures into error numbers.
 * A File owns one handle and a FileView owns one mapping; opening or mapping again first releases
 * what was held. The view needs the File's handle only during map, and reads and writes go through
 * transferAll, which repeats partial transfers.
 */
#include "platform/file.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

// Call it directly on the system call's result, before anything else can change errno.
static int result(int64_t value) { return value < 0 ? errno : 0; }

bool isWritableFolder(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 && S_ISDIR(status.st_mode) && access(path, W_OK | X_OK) == 0;
}

// Raises the soft limit to the hard one, which needs no privileges; a failure leaves the limit as
// it was.
void allowManyOpenFiles() {
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit)) return;
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

int File::open(const char* name, bool read, bool write, Contents contents) {
    close();
    int flags = O_CLOEXEC | (read && write ? O_RDWR : write ? O_WRONLY : O_RDONLY);
    if (contents != existing) flags |= O_CREAT;
    if (contents == truncateOrCreate) flags |= O_TRUNC;
    if (contents == createNew) flags |= O_EXCL;
    do handle = ::open(name, flags, 0666);
    while (handle < 0 && errno == EINTR);
    if (handle < 0) return errno;

    struct stat status;
    // The system opens a folder for reading without complaint, so it is refused here. The error is
    // kept in a variable because close may change errno.
    int error = fstat(handle, &status) < 0 ? errno : S_ISDIR(status.st_mode) ? EISDIR : 0;
    if (error) close();
    return error;
}

int File::close() {
    int closing = handle;
    // Forgotten before the call, so that a failed close is not repeated on a number that may by
    // then belong to another file.
    handle = -1;
    return closing < 0 ? EBADF : result(::close(closing));
}

// On an error, count still tells how much was moved before it.
template<class Transfer> static int transferAll(unsigned length, unsigned& count, Transfer transfer) {
    for (count = 0; count < length;) {
        int64_t moved = transfer(count, length - count);
        if (moved < 0 && errno == EINTR) continue;
        if (moved < 0) return errno;
        // The end of the file is no error: the result is 0 with count below length, so callers
        // must compare the two.
        if (moved == 0) break;
        count += unsigned(moved);
    }
    return 0;
}

int File::read(void* buffer, unsigned length, unsigned& count) {
    return transferAll(length, count, [&](unsigned done, unsigned left) {
        return ::read(handle, static_cast<char*>(buffer) + done, left);
    });
}

int File::write(const void* data, unsigned length, unsigned& written) {
    return transferAll(length, written, [&](unsigned done, unsigned left) {
        return ::write(handle, static_cast<const char*>(data) + done, left);
    });
}

int File::seek(int64_t offset, int whence) { return result(lseek(handle, offset, whence)); }

int64_t File::tell() { return lseek(handle, 0, SEEK_CUR); }

int64_t File::size() {
    struct stat status;
    return fstat(handle, &status) < 0 ? -1 : int64_t(status.st_size);
}

int File::truncate() {
    int64_t end = tell();
    return end < 0 ? errno : result(ftruncate(handle, end));
}

int File::sync() { return result(fsync(handle)); }

// The size is compared with what remains behind offset, as offset + size could overflow. The
// former view is gone even when this fails. A writable view needs a file opened for both reading
// and writing.
int FileView::map(const File& file, int64_t offset, int64_t size, bool readOnly) {
    unmap();
    struct stat status;
    if (fstat(file.handle, &status) < 0) return errno;
    // Touching a page behind the end of the file would end the process.
    if (offset < 0 || size <= 0 || offset > status.st_size || size > status.st_size - offset) return EINVAL;

    // mmap takes only offsets on a page boundary. With pages of 4096, offset 5000 and size 100
    // give before = 904 and length = 1004, mapped from 4096; data() then skips the 904.
    before = uint64_t(offset % sysconf(_SC_PAGESIZE));
    length = before + uint64_t(size);
    void* view = mmap(nullptr, length, readOnly ? PROT_READ : PROT_READ | PROT_WRITE, MAP_SHARED, file.handle,
                      offset - int64_t(before));
    if (view == MAP_FAILED) {
        before = length = 0;
        return errno;
    }
    start = static_cast<char*>(view);
    return 0;
}

// Starts at the page and not at data(), since msync refuses an address inside a page.
int FileView::sync() { return start ? result(msync(start, length, MS_SYNC)) : 0; }

void FileView::unmap() {
    if (start) munmap(start, length);
    start = nullptr;
    before = length = 0;
}

} // namespace platform
