#pragma once

// Textures and other files that a scene names, on their way from the workstation to a render server. The
// server asks for those that it lacks, when the render first needs them.

#include <kelo/renderer.h>

#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace KUtils {

struct FileRequest {
    static constexpr int64_t stateOnly = -1;
    int64_t offset = stateOnly; // of the bytes that are wanted; the file's name follows
};

// The answer; the bytes from the offset on follow.
struct FileState {
    static constexpr int64_t missing = -1; // on the workstation too: its picture lacks the file as well
    static constexpr int64_t refused = -2;
    int64_t size = missing;
    int64_t version = 0; // another one after each change of the file
    bool operator==(const FileState&) const = default;
};

struct FilePart {
    FileState state;
    std::string bytes;
};

// The workstation's side: it gives the files that its scene names, and no others. Any thread may read.
class OfferedFiles {
public:
    explicit OfferedFiles(KeloRenderer&);
    FilePart read(const std::string& name, int64_t offset);

private:
    std::optional<std::string> findPath(const std::string& name); // nothing for names that the scene lacks
    FilePart readPart(const std::string& path, int64_t offset) const;

    KeloRenderer& renderer;
    bool isOn = false;
    int64_t firstVersion = 0;
    std::mutex mutex;
    std::map<std::string, std::string> paths; // of the files that have been asked for, by their names
};

// The server's side: copies of workstations' files, which stay for later scenes. Their paths are made here,
// whatever the files are called.
class FileCopies {
public:
    std::string find(const std::string& name, const FileState&); // the copy's path, or an empty one
    std::string newPath(const std::string& name);                // in the folder for such files
    void add(const std::string& name, const FileState&, const std::string& path);
    void dropOldest(); // as many as are too much to keep

private:
    struct Copy {
        std::string name;
        FileState state;
        std::string path;
    };
    std::list<Copy> copies; // the last one in use comes last
    int made = 0;
};

} // namespace KUtils
