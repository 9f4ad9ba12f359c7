/*
 * Finds a folder for temporary files, deletes files and splits paths at their last separator.
 */
#include "sdk/files/folders.h"

#include "platform/environment.h"
#include "platform/file.h"
#include "sdk/text/wide_text.h"

#include <filesystem>

bool isDirectoryWritable(const std::string& path) { return platform::isWritableFolder(path.c_str()); }

std::string findWritableTempDir() {
    for (const char* variable : {"TMP", "TEMP", "USERPROFILE", "windir", "TMPDIR"})
        if (auto folder = platform::getEnvironment(variable);
            folder && isPlainAsciiPath(*folder) && isDirectoryWritable(*folder))
            return *folder;
    return "/tmp";
}

bool deleteFile(const std::wstring& path) {
    std::filesystem::path file = wideToUtf8(path);
    std::error_code error;
    // remove() would also delete an empty folder, so folders are refused first. A missing file
    // gives false.
    return !std::filesystem::is_directory(file, error) && std::filesystem::remove(file, error);
}

// Without a separator npos + 1 wraps to 0, so the whole path is the file name.
static size_t folderLength(const std::wstring& path) { return path.find_last_of(L"/\\") + 1; }

std::wstring getFileName(const std::wstring& path) { return path.substr(folderLength(path)); }

std::wstring getDriveAndFolder(const std::wstring& path) {
    size_t drive = path.size() > 1 && path[1] == L':' ? 2 : 0;
    // max() keeps the length from going below zero for C:x, where no separator follows the drive.
    std::wstring folder = path.substr(drive, std::max(folderLength(path), drive) - drive);
    bool windows = drive || path.find(L'\\') != path.npos;
    return path.substr(0, drive) + (windows ? L"\\" : L"") + folder;
}
