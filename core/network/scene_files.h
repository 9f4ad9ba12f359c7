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
    int64_t offset = stateOnly; // of the first byte that is wanted; in the message the file's name follows
};

// The answer to a FileRequest. In the message the file's bytes from the offset on follow.
struct FileState {
    static constexpr int64_t missing = -1; // the workstation too renders without this file
    static constexpr int64_t refused = -2;
    int64_t size = missing;
    int64_t version = 0; // changes whenever the file does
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
    // Returns nothing for a name that the scene does not give, and an empty path where the file is missing.
    std::optional<std::string> findPath(const std::string& name);
    FilePart readPart(const std::string& path, int64_t offset) const;

    KeloRenderer& renderer;
    bool isOn = false;
    int64_t firstVersion = 0;
    std::mutex mutex;
    std::map<std::string, std::string> paths; // of the files that have been asked for, by their names
};

// The server's side: copies of workstations' files, which stay for later scenes. Their paths are numbered, so
// that no name from the network chooses where a file is written.
class FileCopies {
public:
    std::string find(const std::string& name, const FileState&); // the copy's path, or an empty one
    std::string newPath(const std::string& name);                // where the next copy belongs
    void add(const std::string& name, const FileState&, const std::string& path);
    void dropOldest(); // until the others fit into the room for copies

private:
    struct Copy {
        std::string name;
        FileState state;
        std::string path;
    };
    std::list<Copy> copies; // the one that was used last stands at the end
    int made = 0;
};

} // namespace KUtils
