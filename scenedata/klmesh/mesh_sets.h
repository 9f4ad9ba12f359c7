#pragma once

// The names that a mesh file gives to its uvw sets, to other sets of faces, and to its material ids. The
// preview voxel carries them as one block of bytes.

#include <cstddef>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace KUtils {

class DefaultMeshSetsData {
public:
    enum SetType { uvSets = 0, otherSets = 1, materials = 2 }; // two lists, and names by material id
    using Names = std::vector<std::optional<std::string>>;

    int getCount(int type) const;
    void setCount(int type, int count);             // of uvSets or otherSets
    const char* getName(int type, int index) const; // null: none
    // does nothing beyond the end of a list; a material keeps its first name
    void setName(int type, int index, const char* name);

    int addDefaultUVSetNames(int count);
    // These return the index of a name, and append it if it is new.
    int addUVSetName(const char* name) { return findOrAdd(lists[uvSets], name); }
    int addSetName(const char* name) { return findOrAdd(lists[otherSets], name); }
    void ensureMaterialName(int id);
    void ensureDefaultMaterialName() { setName(materials, 0, "default"); }
    const Names& getUVSetNames() const { return lists[uvSets]; }
    const Names& getSetNames() const { return lists[otherSets]; }

    std::vector<std::byte> writeBlock() const;
    void readBlock(std::span<const std::byte>); // a block that ends early gives what it has

private:
    static bool isList(int type) { return type == uvSets || type == otherSets; }
    static int findOrAdd(Names&, const char* name);

    Names lists[2];
    std::map<int, std::string> materialNames;
};

} // namespace KUtils
