/*
 * Keeps two lists of names by position and a map of names by material id, and packs them into one
 * block of bytes and back. An unknown type, or an index beyond a list, reads as zero or null and
 * changes nothing. writeBlock and readBlock have to agree on the order: the two lists, a word that
 * says whether materials follow, then the materials as a list whose positions are the ids.
 */
#include "scenedata/klmesh/mesh_sets.h"

#include "scenedata/klmesh/records.h"

namespace KUtils {

namespace {

constexpr size_t longestName = 1024;

std::optional<std::string> nameOf(const char* text) {
    return text ? std::optional<std::string>(text) : std::nullopt;
}

} // namespace

int DefaultMeshSetsData::getCount(int type) const {
    if (isList(type)) return int(lists[type].size());
    return type == materials ? int(materialNames.size()) : 0;
}

void DefaultMeshSetsData::setCount(int type, int count) {
    if (isList(type)) lists[type].resize(size_t(std::max(count, 0)));
}

const char* DefaultMeshSetsData::getName(int type, int index) const {
    if (type == materials) {
        const auto found = materialNames.find(index);
        return found == materialNames.end() ? nullptr : found->second.c_str();
    }
    if (index < 0 || index >= getCount(type)) return nullptr;
    const std::optional<std::string>& name = lists[type][size_t(index)];
    return name ? name->c_str() : nullptr;
}

void DefaultMeshSetsData::setName(int type, int index, const char* name) {
    if (type == materials && name) materialNames.emplace(index, name);
    if (isList(type) && index >= 0 && index < getCount(type)) lists[type][size_t(index)] = nameOf(name);
}

int DefaultMeshSetsData::addDefaultUVSetNames(int count) {
    for (int k = 0; k < count; k++) lists[uvSets].push_back("uvmap" + std::to_string(k + 1));
    return std::max(count, 0);
}

// A null name matches an entry without one, so unnamed sets share an index.
int DefaultMeshSetsData::findOrAdd(Names& names, const char* name) {
    const auto index = size_t(std::ranges::find(names, nameOf(name)) - names.begin());
    if (index == names.size()) names.push_back(nameOf(name));
    return int(index);
}

// Id 0 becomes mtl1. The sum is made in 64 bits, as the largest int plus 1 would overflow.
void DefaultMeshSetsData::ensureMaterialName(int id) {
    materialNames.emplace(id, "mtl" + std::to_string(int64_t(id) + 1));
}

std::vector<std::byte> DefaultMeshSetsData::writeBlock() const {
    std::vector<std::byte> block;
    const auto put = [&](auto items) { std::ranges::copy(std::as_bytes(items), std::back_inserter(block)); };
    const auto putWord = [&](uint32_t word) { put(std::span(&word, 1)); };
    const auto putList = [&](int type, int64_t count) {
        putWord(uint32_t(count));
        for (int64_t i = 0; i < count; i++) {
            const char* name = getName(type, int(i));
            const std::string_view text = std::string_view(name ? name : "").substr(0, longestName);
            putWord(uint32_t(text.size()));
            put(std::span(text));
        }
    };
    putList(uvSets, getCount(uvSets));
    putList(otherSets, getCount(otherSets));
    putWord(1); // materials follow, by their ids
    // Entries run from 0 to the highest id, with empty text in the gaps: ids 0 and 3 give four
    // entries. Negative ids are left out.
    putList(materials,
            materialNames.empty() ? 0 : std::max<int64_t>(materialNames.rbegin()->first + int64_t(1), 0));
    return block;
}

void DefaultMeshSetsData::readBlock(std::span<const std::byte> block) {
    BlockReader in(block);
    const auto takeList = [&] {
        Names names;
        // Testing good in each round ends the loop when the bytes run out, however large the count
        // is.
        for (uint32_t left = in.takeWord(); left > 0 && in.good; left--)
            if (const std::string name = in.takeText(); in.good) names.push_back(name.substr(0, longestName));
        return names;
    };
    for (Names& list : lists) list = takeList();
    if (!in.takeWord()) return;
    int id = 0;
    // emplace keeps names that are here already, while the two lists were replaced.
    for (const std::optional<std::string>& name : takeList()) materialNames.emplace(id++, *name);
}

} // namespace KUtils
