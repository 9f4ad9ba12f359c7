/*
 * Prepares a new file beside the old one and puts it in place by a rename. create() settles the
 * target and makes the temporary file, the caller writes and closes it, and replace() renames it.
 * Equal names in temporary and target mean that there is nothing to rename or delete; otherwise
 * the destructor removes the temporary file.
 */
#include "sdk/files/replacement_file.h"

#include "platform/paths.h"
#include "sdk/files/paths.h"

#include <atomic>
#include <cerrno>
#include <filesystem>

namespace fs = std::filesystem;

namespace KUtils {

int ReplacementFile::create(const char* name) {
    target = platform::nativePath(name);
    std::error_code ignored;
    const fs::file_status old = fs::status(target, ignored);
    if (fs::exists(old)) {
        if (!FileHandle(fopenUtf8(name, "r+b"))) return errno; // a folder, or write-protected
        if (!fs::is_regular_file(old)) { // a device or a pipe has no old content to keep
            temporary = target;
            return 0;
        }
        if (fs::path real = fs::canonical(target, ignored); !ignored)
            target = real; // a symbolic link keeps pointing to its target, which is replaced
    }
    static std::atomic<unsigned> count = 0;
    while (true) {
        const unsigned number = unsigned(uintptr_t(this) >> 4) * 31 + count++;
        // It lies in the target's own folder because a rename cannot cross file systems.
        temporary = fs::path(target).replace_filename(".new-" + std::to_string(number) + ".tmp");
        // The "x" makes opening fail if the name is taken, and the loop then tries another number.
        if (FileHandle(fopenUtf8(temporary.c_str(), "wbx"))) break;
        if (errno == EEXIST) continue;
        temporary.clear();
        return errno;
    }
    if (fs::exists(old)) fs::permissions(temporary, old.permissions(), ignored);
    return 0;
}

ReplacementFile::~ReplacementFile() {
    if (!temporary.empty() && temporary != target) std::remove(temporary.c_str());
}

int ReplacementFile::replace() {
    if (temporary == target) return 0;
    if (std::rename(temporary.c_str(), target.c_str())) return errno;
    temporary = target;
    return 0;
}

} // namespace KUtils
