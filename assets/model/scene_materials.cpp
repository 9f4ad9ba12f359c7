/*
 * Holds the scene's materials in two maps that must agree: one from name to material, one from
 * uuid to name. A lookup by uuid therefore takes two steps, and add, rename and remove have to
 * keep both maps in step. uniqueName offers names that are still free and remembers in
 * takenNumbers how far it has counted for each stem.
 */
#include "assets/model/scene_materials.h"

#include <algorithm>

namespace OrlKeloCore {

namespace {

bool isDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }

} // namespace

std::wstring stripTrailingDigits(std::wstring name) {
    while (!name.empty() && isDigit(name.back())) name.pop_back();
    return name;
}

// Spaces are replaced before the first character is tested: "2 Coats" becomes "a2_Coats". An empty
// name stays empty.
std::wstring makeValidMaterialName(std::wstring name) {
    std::ranges::replace(name, L' ', L'_');
    return !name.empty() && isDigit(name.front()) ? L"a" + name : name;
}

std::wstring defaultMaterialName() { return L"Default_Kelo_Material"; }

const std::shared_ptr<SceneMaterials>& SceneMaterials::getInstance() {
    static const auto instance = std::make_shared<SceneMaterials>();
    return instance;
}

bool SceneMaterials::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(2));
    archive.writeUInt(uint32_t(materials.size()));
    for (const auto& [name, material] : materials) {
        // Each material starts with a fresh walk, so references followed for one do not count
        // against the next.
        archive.references = {};
        if (!writeMaterial(archive, material)) return false;
    }
    archive.writeUInt(uint32_t(uuids.size()));
    for (const auto& [uuid, name] : uuids) {
        archive.writeWString(uuid);
        archive.writeWString(name);
    }
    return true;
}

bool SceneMaterials::deserialize(QuickArchive& archive) {
    // The old content goes first, so a failed read leaves the materials read up to then, not the
    // former scene.
    clear();
    const auto word = archive.take<uint32_t>();
    const bool hasUuids = word == versionWord(2);
    if (!hasUuids && word != versionWord(1)) return false;

    for (auto left = archive.take<uint32_t>(); left > 0; left--) {
        MaterialPtr material;
        if (!readMaterial(archive, material)) return false;
        // Version 2 stores its uuids after the materials; for version 1, add has to make the uuid
        // entries, and it refuses a name that occurs twice.
        if (hasUuids)
            materials.emplace(material->name, material);
        else if (!add(material))
            return false;
    }
    return hasUuids ? readUuids(archive) : !archive.ranOut();
}

bool SceneMaterials::readUuids(QuickArchive& archive) {
    for (auto left = archive.take<uint32_t>(); left > 0; left--) {
        std::wstring uuid, name;
        archive.readWString(uuid);
        archive.readWString(name);
        // Ends the loop when the data runs out, whatever count was stored.
        if (archive.ranOut()) return false;
        uuids.emplace(uuid, name);
    }
    return !archive.ranOut();
}

void SceneMaterials::writeXML(AssetXmlWriter& writer) {
    for (const auto& [name, material] : materials) material->writeXML(writer, L"");
}

MaterialPtr SceneMaterials::find(const std::wstring& name) const {
    const auto entry = materials.find(name);
    return entry == materials.end() ? nullptr : entry->second;
}

MaterialPtr SceneMaterials::findByUuid(const std::wstring& uuid) const {
    const auto entry = uuids.find(uuid);
    return entry == uuids.end() ? nullptr : find(entry->second);
}

auto SceneMaterials::findIdEntryByName(const std::wstring& name) const
    -> ByText<std::wstring>::const_iterator {
    return std::ranges::find_if(uuids,
                                [&](const auto& entry) { return equalIgnoringCase(entry.second, name); });
}

std::wstring SceneMaterials::uuidOf(const std::wstring& name) const {
    const auto entry = findIdEntryByName(name);
    return entry == uuids.end() ? L"" : entry->first;
}

std::wstring SceneMaterials::uniqueName(const std::wstring& name) const {
    const std::wstring stem = stripTrailingDigits(name);
    std::wstring candidate = makeValidMaterialName(stem);
    if (isNameFree(candidate)) return candidate;
    // With "Steel" and "Steel1" taken, "Steel7" leads to "Steel2": its own number is dropped. The
    // loop counts in the map entry itself, so the next call for this stem goes on from there.
    for (int& taken = takenNumbers[stem];; taken++) {
        candidate = makeValidMaterialName(stem + std::to_wstring(taken + 1));
        if (isNameFree(candidate)) return candidate;
    }
}

void SceneMaterials::collectNames(std::vector<std::wstring>& names) const {
    names.clear();
    for (const auto& [name, material] : materials) names.push_back(name);
}

// The result is -1 if the two maps differ in size.
int SceneMaterials::count() const { return materials.size() == uuids.size() ? int(materials.size()) : -1; }

void SceneMaterials::clear() { *this = SceneMaterials(); }

bool SceneMaterials::add(const MaterialPtr& material) {
    if (!material || material->name.empty() || !materials.emplace(material->name, material).second)
        return false;
    // A uuid made here goes into the map only; the material's own stays empty.
    uuids.emplace(material->uuid.empty() ? createUuidString() : material->uuid, material->name);
    return true;
}

bool SceneMaterials::rename(const std::wstring& oldName, const MaterialPtr& material) {
    const bool isOtherName = !equalIgnoringCase(oldName, material->name);
    if (isNameFree(oldName) || (isOtherName && !isNameFree(material->name))) return false;
    const auto entry = findIdEntryByName(oldName);
    if (isOtherName && entry != uuids.end()) uuids[entry->first] = material->name;
    // Erased first, because emplace does not replace an entry, and the new material may have the
    // same name as the old one.
    materials.erase(oldName);
    materials.emplace(material->name, material);
    takenNumbers.clear();
    return true;
}

bool SceneMaterials::remove(const std::wstring& name) {
    if (isNameFree(name)) return false;
    if (const auto entry = findIdEntryByName(name); entry != uuids.end()) uuids.erase(entry);
    materials.erase(materials.find(name));
    // A number counted as taken may be free again, so counting starts anew.
    takenNumbers.clear();
    return true;
}

} // namespace OrlKeloCore
