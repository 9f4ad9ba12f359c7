#pragma once

// The materials of the scene, by name and by uuid; letter case counts in neither. There is one list in a
// process, for one thread.

#include "assets/record/families.h"

#include <map>

namespace OrlKeloCore {

std::wstring stripTrailingDigits(std::wstring name);
std::wstring makeValidMaterialName(std::wstring name); // no blanks, and no digit first
std::wstring defaultMaterialName();

class SceneMaterials : public OrlithSerializable {
public:
    static const std::shared_ptr<SceneMaterials>& getInstance();

    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override; // what was read before a failure stays
    void writeXML(AssetXmlWriter&);

    MaterialPtr find(const std::wstring& name) const;
    MaterialPtr findByUuid(const std::wstring& uuid) const;
    std::wstring uuidOf(const std::wstring& name) const;
    bool isNameFree(const std::wstring& name) const { return !materials.contains(name); }
    std::wstring uniqueName(const std::wstring& name) const; // valid, and numbered where that is needed
    void collectNames(std::vector<std::wstring>& names) const;
    int count() const; // -1 when names and uuids do not match in number

    void clear();
    bool add(const MaterialPtr& material);                                 // false without a name of its own
    bool rename(const std::wstring& oldName, const MaterialPtr& material); // which has its new name already
    bool remove(const std::wstring& name);

private:
    template<class T> using ByText = std::map<std::wstring, T, WideLessIgnoringCase>;

    ByText<std::wstring>::const_iterator findIdEntryByName(const std::wstring& name) const;
    bool readUuids(QuickArchive&);

    ByText<MaterialPtr> materials;
    ByText<std::wstring> uuids;
    // How far the numbers behind a name are known to be taken, so that a new material need not count from 1
    // again.
    mutable ByText<int> takenNumbers;
};

} // namespace OrlKeloCore
