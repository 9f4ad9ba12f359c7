#pragma once

// Edits of a scene as the command queue lists them. Lists come over the network: the reader checks all.

#include "kelo/scene.h"

#include <optional>
#include <string_view>

namespace KUtils {

struct KELO_API ChangeRecord {
    enum Kind : uint8_t {
        deletePlugin = 0,
        touchPlugin = 1,
        createPlugin = 2,
        changeParam = 3,
        recompileGeometry = 4,
        reload = 5, // the scene is emptied; what follows builds the next one
        construct = 6,
        changeInstanceID = 7,
        endOfSet = 8,
        readFile = 10,
        chooseView = 11, // the one that gives the camera; no instance: the first
    };

    bool setParameter(KeloScene&) const;                           // of changeParam; false: it does not fit
    void setCamera(KeloRenderer&) const;                           // of chooseView
    std::optional<std::pair<uint32_t, uint32_t>> getWords() const; // of changeInstanceID

    Kind kind = endOfSet;
    bool isLocal = false; // the host has made the edit on its own render's scene, with all that follows
    PluginID type = 0;
    InstanceID instance = 0;
    const char* name = ""; // of the new plug-in, the parameter or the file
    std::string_view value = {};
};

// Reads the records of a list. They point into its bytes, which must stay.
class KELO_API ChangeList {
public:
    ChangeList(const void* bytes, size_t size);
    bool next(ChangeRecord&); // false at the end, and at a record that is not whole
    bool isAtEnd() const { return left == 0; }

    int dataIndex = 0; // how many of the queue's records lie before its end

private:
    std::string_view rest;
    int left = -1;
};

} // namespace KUtils
