/*
 * Reads and replaces small files whose folder others may write to: the reader judges the file it
 * has already opened, and the writer fills a new file beside the target and renames it.
 */
#include "platform/private_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace platform {

std::optional<std::string> readPrivateFile(const std::string& path) {
    // O_NONBLOCK keeps open from waiting for a writer when the name belongs to a pipe.
    const int file = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return {};
    std::optional<std::string> contents;
    struct stat facts;
    // Asking the open handle, not the path, means that the file examined is the file read.
    if (fstat(file, &facts) == 0 && S_ISREG(facts.st_mode) && facts.st_uid == geteuid() &&
        !(facts.st_mode & (S_IWGRP | S_IWOTH))) {
        contents.emplace(size_t(facts.st_size), '\0');
        if (read(file, contents->data(), contents->size()) != facts.st_size) contents.reset();
    }
    close(file);
    return contents;
}

bool writePrivateFile(const std::string& path, const std::string& contents) {
    // In the same folder it is on the same file system, which rename needs to replace the target
    // in one step.
    std::string fresh = path + ".XXXXXX";
    const int file = mkostemp(fresh.data(), O_CLOEXEC); // for its owner alone
    if (file < 0) return false;
    const bool isWhole = write(file, contents.data(), contents.size()) == ssize_t(contents.size());
    if (close(file) == 0 && isWhole && std::rename(fresh.c_str(), path.c_str()) == 0) return true;
    unlink(fresh.c_str());
    return false;
}

} // namespace platform
