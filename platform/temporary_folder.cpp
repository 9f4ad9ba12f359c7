#include "platform/temporary_folder.h"

#include "platform/paths.h"

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <unistd.h>

namespace platform {

// The system frees the lock when its process ends, however that happens. -1: another process holds it.
static int lockFolder(const std::string& path) {
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder < 0 || flock(folder, LOCK_EX | LOCK_NB) == 0) return folder;
    close(folder);
    return -1;
}

static void removeFolder(const std::string& path, int lock) {
    std::error_code ignored; // those of other users stay
    std::filesystem::remove_all(path, ignored);
    close(lock);
}

TemporaryFolder::TemporaryFolder(const std::string& start) {
    const std::string parent(folderOf(start));
    for (const std::string& name : findFiles(start + "*"))
        if (const int free = lockFolder(parent + name); free >= 0) removeFolder(parent + name, free);

    // The folder gets its name when it is locked: until then it would count as left behind.
    path = parent + ".XXXXXX";
    if (!mkdtemp(path.data())) path.clear();
    if (path.empty()) return;
    lock = lockFolder(path);
    const std::string name = start + path.substr(path.size() - 6);
    if (rename(path.c_str(), name.c_str()) == 0) path = name;
}

TemporaryFolder::~TemporaryFolder() {
    if (!path.empty()) removeFolder(path, lock);
}

} // namespace platform
