#pragma once

// Textures and other files that a scene names, on their way from the workstation to a render server. The
// server asks for those that it lacks, when the render first needs them.

#include "platform/file.h"

#include <kelo/renderer.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <list>
#include <map>
#include <mutex>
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
    int64_t version = 0; // a hash of its contents
    bool operator==(const FileState&) const = default;
};

struct FilePart {
    FileState state;
    std::string bytes = {};
};

// A file of this machine. Its contents are read again only when it has changed.
class KnownFile {
public:
    explicit KnownFile(std::string path) : path(std::move(path)) {}
    // Opens the file. seed: of the version. isWanted: false makes it give up, as it takes long to read a
    // large file.
    FileState open(platform::File&, uint64_t seed, const std::function<bool()>& isWanted);

private:
    const std::string path;
    std::mutex mutex; // of the fields below
    FileState state;
    std::filesystem::file_time_type changed; // the time of change when the file had this state
};

// The workstation's side: it gives the files that its scene names, and no others. Any thread may read.
class OfferedFiles {
public:
    explicit OfferedFiles(KeloRenderer&);
    FilePart read(const std::string& name, int64_t offset);
    void close() { isOn = false; } // whoever reads a large file to know its version gives up

private:
    bool isInScene(const std::string& name);
    FilePart readPart(KnownFile&, int64_t offset);

    KeloRenderer& renderer;
    std::atomic<bool> isOn = false;
    uint64_t seed = 0; // of the versions
    std::mutex mutex;
    std::map<std::string, KnownFile> files; // that have been asked for, by their names
};

// The server's side: copies of workstations' files, which stay for later scenes. Their paths are numbered, so
// that no name from the network chooses where a file is written.
class FileCopies {
public:
    // Whether a file of this machine has the contents of the workstation's.
    bool isSame(const std::string& own, const FileState&, const std::function<bool()>& isWanted);
    std::string find(const std::string& name, const FileState&); // the copy's path, or an empty one
    std::string newPath(const std::string& name);                // where the next copy belongs
    void add(const std::string& name, const FileState&, const std::string& path);
    bool dropOldest(); // false: there is none, or the scene that is being rendered uses it
    void endScene();   // drops the oldest copies until the others fit into the room for copies

private:
    struct Copy {
        std::string name;
        FileState state;
        std::string path;
        int scene; // the last that used it
    };
    std::list<Copy> copies; // the one that was used last stands at the end
    std::map<std::string, KnownFile> ownFiles;
    int made = 0, scene = 0;
};

} // namespace KUtils
