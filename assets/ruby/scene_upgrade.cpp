/*
 * Moves an old scene, whose entities name their material in an attribute, to one where the
 * modeller's own materials carry the records. After the user's consent and a back-up, the work
 * runs inside one operation of the modeller. Links are taken out of the materials first, then the
 * modeller's materials are made or filled, and a map from old names to these moves the entities
 * over. Steps that fail must throw and not just return, because runSceneUpgrade restores the scene
 * list and aborts the operation from its handlers.
 */
#include "assets/ruby/scene_upgrade.h"

#include "assets/model/material_trees.h"
#include "assets/model/scene_materials.h"
#include "assets/ruby/material_editor.h"
#include "platform/file.h"
#include "sdk/files/paths.h"

#include <cerrno>
#include <set>
#include <utility>

using namespace OrlKeloCore;

namespace {

using Editor = SkpMaterialEditor;
using MaterialsByOldName = std::map<std::wstring, Value>;

constexpr const char* upgradePrompt =
    "We have made some changes to the way we handle materials in Kelo for DizuruZe. An upgrade will be "
    "required to convert your older scenes to work with the new setup. Would you like to proceed?";
constexpr const char* backUpFailedPrompt =
    "We were unable to back up this file automatically - you should do so "
    "before continuing. Would you like to proceed with the upgrade anyway?";
constexpr const char* backUpName = "Unnamed_TovSR1_Upgrade_Backup.skp";

SceneMaterials& scene() { return *SceneMaterials::getInstance(); }

std::string messageBoxCall(const std::string& message) {
    std::string call = "UI.messagebox \"";
    for (char c : message) {
        // The message becomes a double-quoted Ruby string that is evaluated. A bare quote would
        // end it, and a # before a brace would run what follows as code.
        if (c == '"' || c == '\\' || c == '#') call += '\\';
        call += c;
    }
    return call + '"';
}

void showMessageBox(const std::string& message) { evalRubyText(messageBoxCall(message)); }

bool askYesNo(const std::string& message) {
    constexpr int yes = 6;
    // The call is built without parentheses so that this argument can be added. Whatever is not
    // the number for yes counts as no.
    return evalRubyText(messageBoxCall(message) + ", MB_YESNO") == Value(yes);
}

bool copyContent(platform::File& source, platform::File& target) {
    char block[4096];
    for (unsigned length = 0, written = 0;;) {
        if (source.read(block, sizeof block, length) != 0) return false;
        // A length of 0 is the end of the file. The results of sync and close count as well, since
        // a write error may show up only there.
        if (length == 0) return target.sync() == 0 && target.close() == 0;
        if (target.write(block, length, written) != 0 || written != length) return false;
    }
}

// Copies the model's file into the current folder, under a name that no file has: an existing one may be
// another model's only back-up, or this very model. Gives the name, or nothing.
std::optional<std::string> copyToBackUp(const std::wstring& path) {
    platform::File source, target;
    if (source.open(wideToUtf8(path).c_str(), true, false, platform::File::existing) != 0)
        return std::nullopt;

    std::string name = backUpName;
    // createNew tests for the name and takes it in one step, so no existing file is overwritten.
    // Only EEXIST leads to the next number; with another error, such as a folder that cannot be
    // written to, the loop would go on for ever.
    for (int n = 1; const int error = target.open(name.c_str(), false, true, platform::File::createNew);
         n++) {
        if (error != EEXIST) return std::nullopt;
        name = KUtils::insertBeforeExtension(backUpName, std::to_string(n), false);
    }
    if (copyContent(source, target)) return name;
    // A part of a copy must not be left to pass for a back-up.
    KUtils::deleteFileUtf8(name.c_str());
    return std::nullopt;
}

bool backUpModelFile(const Value& model) {
    // A model that was never saved has no path. The copy then fails and the user decides whether
    // to go on.
    const auto name = copyToBackUp(fromRubyString(callProtected(model, "path")).value_or(L""));
    if (!name) return askYesNo(backUpFailedPrompt);
    showMessageBox("We have backed up this file to '" + *name +
                   "' in case you are unhappy with the file upgrade changes");
    return true;
}

// A material that was linked, and is in the scene list without its link now.
struct FormerLink {
    MaterialPtr material;
    std::wstring linkText;
    Value skpMaterial; // nil when the modeller has lost it
};

// A list of its own, because the loops over it add, remove and rename entries in the scene list.
std::vector<MaterialPtr> materialsToUpgrade() {
    std::vector<std::wstring> names;
    scene().collectNames(names);
    std::vector<MaterialPtr> materials;
    for (const std::wstring& name : names)
        if (!equalIgnoringCase(name, defaultMaterialName())) materials.push_back(scene().find(name));
    return materials;
}

std::wstring nameOnEntities(const BaseMaterial& material) {
    return material.storedName.empty() ? material.name : material.storedName;
}

// Raises a RuntimeError, which is a StandardError, so runSceneUpgrade takes the upgrade back and
// warns.
void failUnless(bool isDone, const BaseMaterial& material) {
    if (!isDone) ruby::raise(rb_eRuntimeError, "Failed to keep the material " + wideToUtf8(material.name));
}

void rename(const MaterialPtr& material, const std::wstring& name) {
    // The exchange sets the new name and hands the old one to the list, which needs it to find the
    // entry.
    failUnless(scene().rename(std::exchange(material->name, name), material), *material);
}

// The material keeps its name and its uuid, so that references still find it.
std::optional<FormerLink> takeLinkOut(const MaterialPtr& material) {
    const auto link = firstNested<MaterialLinked>(material);
    const MaterialPtr resolved = link ? Editor::ResolveLinkedMaterial(material) : nullptr;
    if (!resolved) return std::nullopt;

    const std::wstring linkText = link->idData.text();
    const Value skpMaterial = callProtected(HostObjects::instance().product, "find_skp_material", {linkText});
    // Has to be asked for before the entry is removed, as the list is searched by name.
    resolved->uuid = scene().uuidOf(material->name);
    resolved->storedName = material->storedName;
    // RemoveMaterial also deletes the modeller's material. When the link leads to the very one
    // that carries this record, it must stay, because storeOnLinkedSkpMaterial will fill it.
    if (!skpMaterial.isPresent() || Editor::FindSkpMaterial(material) == skpMaterial)
        scene().remove(material->name); // nothing takes the place of the one that carries it
    else
        Editor::RemoveMaterial(material->name);
    failUnless(scene().add(resolved), *resolved);
    return FormerLink{resolved, linkText, skpMaterial};
}

Value giveNewSkpMaterial(const MaterialPtr& material) {
    // A new name is sought only when needed: UniqueSkpMaterialName also sees this material's own
    // entry in the scene list, so even a free Wood would become Wood1.
    if (!Editor::IsSkpMaterialNameFree(material->name))
        rename(material, Editor::UniqueSkpMaterialName(material->name));
    const Value skpMaterial = Editor::AddSkpMaterial(material->name);
    failUnless(Editor::instance().StoreMaterialAttributes(skpMaterial, material->name, true), *material);
    return skpMaterial;
}

void storeOnLinkedSkpMaterial(const FormerLink& link) {
    // The material takes the link's text as its name if the scene list has room for it, and
    // otherwise keeps its own.
    if (!link.linkText.empty() && scene().isNameFree(link.linkText)) rename(link.material, link.linkText);
    const bool isStored =
        Editor::instance().StoreMaterialAttributes(link.skpMaterial, link.material->name, false);
    failUnless(isStored, *link.material);
    Editor::SetFromSkpMaterial(link.material, link.skpMaterial);
}

// Plain materials come before the former links: they make room for the names that the links take. A tree
// whose links cannot be taken out counts as plain.
MaterialsByOldName upgradeSceneMaterials() {
    std::vector<FormerLink> links;
    std::set<MaterialPtr> withSkpMaterial;
    for (const MaterialPtr& material : materialsToUpgrade())
        if (const auto link = takeLinkOut(material); link && link->skpMaterial.isPresent()) {
            links.push_back(*link);
            withSkpMaterial.insert(link->material);
        }

    MaterialsByOldName byOldName;
    // Read again, since taking the links out has replaced entries. Former links whose modeller's
    // material is lost are handled here like plain ones.
    for (const MaterialPtr& material : materialsToUpgrade()) {
        if (withSkpMaterial.contains(material)) continue;
        // Must be taken before giveNewSkpMaterial, which may rename the material. Entities still
        // hold the old name.
        const std::wstring oldName = nameOnEntities(*material);
        byOldName.emplace(oldName, giveNewSkpMaterial(material));
    }

    // Each of the modeller's materials carries one record. Of several that link to it the first is carried;
    // the others keep their layers beside it.
    std::map<VALUE, MaterialPtr> carried;
    for (const FormerLink& link : links) {
        byOldName.emplace(nameOnEntities(*link.material), link.skpMaterial);
        // Say A, B and C link to one material. A is stored on it, B is equal to A and needs
        // nothing more, and C differs and gets a new one. The line above has already pointed the
        // entities of all three to the shared material.
        const auto [first, isFirst] = carried.emplace(link.skpMaterial.raw(), link.material);
        if (isFirst)
            storeOnLinkedSkpMaterial(link);
        else if (!first->second->isEqual(link.material))
            giveNewSkpMaterial(link.material);
    }
    return byOldName;
}

// An entity that cannot be moved must not lose its attribute: here every error ends the upgrade.
void reassignEntityMaterials(const MaterialsByOldName& byOldName) {
    const Value entities = HostObjects::instance().product.call("grab_all_entities");
    if (!entities.isKindOf(Value(rb_cArray))) return;
    for (long i = 0; i < entities.size(); i++) {
        const Value entity = entities[i], stored = getAttributeValue(entity, Editor::MaterialKey);
        if (!stored.isPresent()) continue;
        const auto oldName = fromRubyString(stored);
        if (oldName && byOldName.contains(*oldName)) entity.call("material=", {byOldName.at(*oldName)});
        // Comes after the assignment, so an error there leaves the attribute in place. An entity
        // whose name is not in the map keeps its present material.
        deleteAttributeValue(entity, Editor::MaterialKey);
    }
}

bool isDone(const char* call) { return evalRubyText(call) == Value(true); }

// Takes a copy because reading moves through the archive, while the caller's is const.
void abortUpgradeOperation(QuickArchive storedMaterials) {
    scene().deserialize(storedMaterials);
    evalRubyText("Dizuruze.active_model.abort_operation");
}

void runSceneUpgrade(const QuickArchive& storedMaterials) {
    // Nothing has been changed yet, so there is nothing to take back.
    if (!isDone("Dizuruze.active_model.start_operation('Tov Scene Upgrade')"))
        return warn("Failed to start operation for Tov Scene Upgrade");
    try {
        reassignEntityMaterials(upgradeSceneMaterials());
        // A failed commit is raised to reach the same handlers as the other errors.
        if (!isDone("Dizuruze.active_model.commit_operation"))
            ruby::raise(rb_eRuntimeError, "Failed to commit operation for SR1 Scene Upgrade");
    } catch (const ruby::Jump& jump) {
        abortUpgradeOperation(storedMaterials);
        // Only a StandardError ends here with a warning. An interrupt, an exit or a jump that is
        // no exception has to travel on to Ruby once the scene is restored.
        if (!jump.isException || !jump.cause.isKindOf(Value(rb_eStandardError))) throw;
        warn("Tov Scene Upgrade was taken back: " + jump.cause.call("message").as<std::string>());
    } catch (...) {
        abortUpgradeOperation(storedMaterials);
        throw;
    }
}

} // namespace

void upgradeScene(const QuickArchive& storedMaterials) {
    const Value model = callProtected(HostObjects::instance().modeller, "active_model");
    // Each step runs only if the one before it agreed, so a no to either question leaves the scene
    // as it was read.
    if (model.isPresent() && askYesNo(upgradePrompt) && backUpModelFile(model))
        runSceneUpgrade(storedMaterials);
}
