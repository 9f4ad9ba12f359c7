/*
 * Carries materials between the scene list and the modeller, in both directions. Towards the
 * modeller, the first diffuse layer is reduced to a texture, a color and an alpha, and materials
 * that refer to the changed one are refreshed after it; the full record goes into attributes. The
 * other way, a script of the product does the conversion. The stored name ties the two sides
 * together: StoreMaterialAttributes writes it and FindSkpMaterial searches for it.
 * ResolveLinkedMaterial changes a material's tree alone and leaves both lists to its caller.
 */
#include "assets/ruby/material_editor.h"

#include "assets/model/brdfs.h"
#include "assets/model/material_trees.h"
#include "assets/model/scene_materials.h"

#include <algorithm>

using namespace OrlKeloCore;

namespace {

SceneMaterials& scene() { return *SceneMaterials::getInstance(); }
const HostObjects& host() { return HostObjects::instance(); }

bool isSkpMaterial(const Value& value) { return value.isExactly(host().materialClass.raw()); }

// Stored paths are those of Windows, where a drive's colon also ends a folder.
std::wstring fileNameOf(const std::wstring& path) {
    // C:/maps/wood.png is cut at 8, after the last slash. C:wood.png has no slash: npos plus 1
    // wraps to 0, and the drive moves the cut to 2. Both give wood.png.
    const bool hasDrive = path.size() > 1 && path[1] == L':';
    return path.substr(std::max<size_t>(path.find_last_of(L"/\\") + 1, hasDrive ? 2 : 0));
}

// Empty when the tree has no layered material or that one has no diffuse layer. Callers must test
// for this before they take the front.
std::vector<BRDFPtr> diffuseLayersOf(const MaterialPtr& material) {
    const auto layered = firstNested<MaterialLayeredBRDF>(material);
    return layered ? layered->getBRDFsOfType(Diffuse_BRDF::classId) : std::vector<BRDFPtr>();
}

// What the modeller can show of a diffuse layer.
struct Look {
    Value texturePath;
    std::optional<Color> color; // none: the modeller keeps its own under the texture
};

// Three cases in order: the color texture is an image file; it blends an image with a plain color;
// or neither, and then the layer's own color goes with a nil path, which takes an old texture
// away.
Look lookOf(const Diffuse_BRDF& layer) {
    if (const Value path = textureFileToRuby(layer.color_tex); path.isPresent()) return {path, std::nullopt};
    // Either side of the blend may be the image, so both orders are tried. A blend of two images
    // finds no plain color and ends in the last case.
    if (const auto* blend = dynamic_cast<BlendTexture*>(layer.color_tex.get()))
        for (const auto& [image, tint] :
             {std::pair{blend->color_a, blend->color_b}, {blend->color_b, blend->color_a}}) {
            const Value path = textureFileToRuby(image);
            const auto* plain = dynamic_cast<AColorTexture*>(tint.get());
            if (path.isPresent() && plain) return {path, plain->texture.color};
        }
    return {Value(), layer.color};
}

// None when the modeller does not tell which materials it has.
std::optional<bool> isNameTakenInModel(const std::wstring& name) {
    const Value wanted(name), materials = SkpMaterialEditor::ModelMaterials();
    const Value length = callProtected(materials, "length");
    if (!length.isPresent()) return std::nullopt;
    for (int i = 0, count = length.as<int>(); i < count; i++) {
        const Value material = callProtected(materials, "[]", {i});
        for (const char* getter : {"name", "display_name"}) {
            // casecmp gives 0 for names that differ at most in the case of their letters, and nil
            // for what it cannot compare. Nil must not count as a match.
            const Value order = callProtected(callProtected(material, getter), "casecmp", {wanted});
            if (!order.isNil() && order.as<int>() == 0) return true;
        }
    }
    return false;
}

// Lowers the flag when an exception leaves the scope, too. The editor is one object for the whole
// process, so a flag left up would stop the update of references for good.
struct RaisedFlag {
    explicit RaisedFlag(bool& flag) : flag(flag) { flag = true; }
    ~RaisedFlag() { flag = false; }
    bool& flag;
};

} // namespace

SkpMaterialEditor& SkpMaterialEditor::instance() {
    static SkpMaterialEditor editor;
    return editor;
}

void SkpMaterialEditor::ApplyToSkpMaterial(const MaterialPtr& material, const Value& skpMaterial) {
    if (firstNested<MaterialLinked>(material)) return;
    const auto layers = diffuseLayersOf(material);
    if (layers.empty()) return;
    ApplyDiffuseLayer(layers.front(), skpMaterial);
    callProtected(host().product, "evaluate_material", {skpMaterial});

    // UpdateReferencingSkpMaterials calls this method again for each material it finds. The flag
    // keeps that to one level: where C refers to B and B to A, applying A goes on to B but not to
    // C, and two materials that refer to each other do not recurse without end.
    if (isUpdatingReferences) return;
    const RaisedFlag updating(isUpdatingReferences);
    UpdateReferencingSkpMaterials(material);
}

bool SkpMaterialEditor::StoreMaterialAttributes(const Value& skpMaterial, const std::wstring& name,
                                                bool refresh) {
    const MaterialPtr material = scene().find(name);
    QuickArchive archive;
    // The record is made before the first attribute is set, so a material that is not found or
    // cannot be written leaves skpMaterial as it was.
    if (!skpMaterial.isPresent() || !material || !material->serialize(archive)) return false;

    // Each attribute is tried even if the one before it failed. After false some of them may be
    // set.
    const bool hasName = setAttributeValue(skpMaterial, MaterialNameKey, material->name);
    const bool hasType = setAttributeValue(skpMaterial, MaterialTypeKey, material->typeId());
    const bool hasRecord = setAttributeValue(skpMaterial, MaterialKey, archiveToRubyBytes(archive));
    if (!hasName || !hasType || !hasRecord) return false;
    if (refresh) ApplyToSkpMaterial(material, skpMaterial);
    return true;
}

bool SkpMaterialEditor::ClearMaterialAttributes(const Value& skpMaterial) {
    return deleteAttributeValue(skpMaterial, MaterialKey) &&
           deleteAttributeValue(skpMaterial, MaterialNameKey) &&
           deleteAttributeValue(skpMaterial, MaterialTypeKey);
}

void SkpMaterialEditor::ApplyDiffuseLayer(const BRDFPtr& brdf, const Value& skpMaterial) {
    const auto* layer = dynamic_cast<Diffuse_BRDF*>(brdf.get());
    if (!layer) return;
    const Look look = lookOf(*layer);
    SetSkpTexture(skpMaterial, look.texturePath);
    if (look.color) callProtected(skpMaterial, "color=", {colorToRubyArray(*look.color)});

    // The modeller has one alpha and not one for each channel, so the opacities are averaged: 1,
    // 0.5 and 0 make 1.5, and a third of that is 0.5.
    const Color opacity = layer->transparency.whiteComplement();
    callProtected(skpMaterial, "alpha=", {(double(opacity.b) + opacity.g + opacity.r) * 0.33333334f});
}

// The modeller gets a copy of the image, so that it is still there when the file has moved.
void SkpMaterialEditor::SetSkpTexture(const Value& skpMaterial, const Value& path) {
    // Nil has to pass, since it is the request to take the texture away.
    if (!isSkpMaterial(skpMaterial) || !(path.isNil() || path.isExactly(rb_cString))) return;
    const Value current = callProtected(skpMaterial, "texture");
    if (current.isPresent() && path.isPresent()) {
        const auto file = fromRubyString(callProtected(current, "filename"));
        // Folders are left out of the comparison: with D:/old/Wood.png in place, C:/new/wood.png
        // counts as the same image and the texture stays.
        if (file && equalIgnoringCase(fileNameOf(*file), fileNameOf(path.as<std::wstring>()))) return;
    }
    callProtected(skpMaterial, "texture=", {path});
}

std::vector<MaterialPtr> SkpMaterialEditor::FindReferencingMaterials(const MaterialPtr& material) {
    const std::wstring uuid = scene().uuidOf(material->name);
    std::vector<std::wstring> names;
    scene().collectNames(names);

    std::vector<MaterialPtr> referencing;
    for (const std::wstring& name : names) {
        const MaterialPtr other = scene().find(name);
        const auto reference = firstNested<MaterialReference>(other);
        // References hold a uuid and not a name, so they survive a rename. The first reference in
        // each tree is the one that counts.
        if (reference && equalIgnoringCase(reference->referenceUuid, uuid)) referencing.push_back(other);
    }
    return referencing;
}

void SkpMaterialEditor::UpdateReferencingSkpMaterials(const MaterialPtr& material) {
    for (const MaterialPtr& other : FindReferencingMaterials(material)) {
        const Value skpMaterial = FindSkpMaterial(other);
        ApplyToSkpMaterial(other, skpMaterial);
        // Asked for here as well, because ApplyToSkpMaterial returns before its own request when
        // the tree has no diffuse layer.
        callProtected(host().product, "evaluate_material", {skpMaterial});
    }
}

void SkpMaterialEditor::SetFromSkpMaterial(const MaterialPtr& material, const Value& skpMaterial) {
    const auto layers = diffuseLayersOf(material);
    if (layers.empty()) return;
    // A marked layer wins over the first one. ApplyToSkpMaterial does not look at the mark.
    const auto marked = std::ranges::find_if(layers, &Base_BRDF::hostSyncLayer);
    SetBasicKeloMaterial(marked == layers.end() ? layers.front() : *marked, skpMaterial);
}

void SkpMaterialEditor::SetBasicKeloMaterial(const BRDFPtr& brdf, const Value& skpMaterial) {
    if (!dynamic_cast<Diffuse_BRDF*>(brdf.get()) || !isSkpMaterial(skpMaterial)) return;
    if (!callProtected(host().product, "convert_material", {skpMaterial}).isPresent())
        warn("[SkpMaterialEditor::SetBasicKeloMaterial] - failed to convert DizuruZe material to our "
             "representation\n");
}

Value SkpMaterialEditor::ModelMaterials() {
    return callProtected(callProtected(host().modeller, "active_model"), "materials");
}

Value SkpMaterialEditor::AllSkpMaterials() {
    // Without a count the array stays empty, so FindSkpMaterial can loop over it with no test for
    // a missing model.
    const Value materials = ModelMaterials(), length = callProtected(materials, "count");
    const Value all = Value::array();
    for (int i = 0, count = length.isPresent() ? length.as<int>() : 0; i < count; i++)
        all.push(callProtected(materials, "[]", {i}));
    return all;
}

Value SkpMaterialEditor::FindSkpMaterial(const MaterialPtr& material) {
    const Value all = AllSkpMaterials();
    for (long i = 0; i < all.size(); i++) {
        // The attribute decides, not the name that the modeller shows, as the two can differ.
        // Materials that carry no record are passed over.
        const Value stored = getAttributeValue(all[i], MaterialNameKey);
        const auto name = stored.isPresent() ? fromRubyString(stored) : std::nullopt;
        if (name && equalIgnoringCase(*name, material->name)) return all[i];
    }
    return {};
}

Value SkpMaterialEditor::AddSkpMaterial(const std::wstring& name) {
    return callProtected(ModelMaterials(), "add", {name});
}

bool SkpMaterialEditor::IsSkpMaterialNameFree(const std::wstring& name) {
    // When the modeller gives no answer, the name counts as taken.
    return !isNameTakenInModel(name).value_or(true);
}

std::wstring SkpMaterialEditor::UniqueSkpMaterialName(const std::wstring& name) {
    std::wstring candidate = name;
    // Here no answer counts as free, or the loop would never end. Each candidate starts from the
    // given name, so numbers do not pile up: Wood7 leads to Wood1, then Wood2.
    for (int n = 1; !scene().isNameFree(candidate) || isNameTakenInModel(candidate).value_or(false); n++)
        candidate = stripTrailingDigits(name) + std::to_wstring(n);
    return candidate;
}

bool SkpMaterialEditor::RemoveMaterial(const std::wstring& name) {
    const MaterialPtr material = scene().find(name);
    if (!material) return false;
    const Value skpMaterial = FindSkpMaterial(material);
    // The scene material goes first, so false can also mean that it was removed but nothing in the
    // modeller carried it.
    if (!scene().remove(name) || !skpMaterial.isPresent()) return false;
    // Comes before the deletion, so that a material the script leaves in place is no longer found
    // as the carrier.
    ClearMaterialAttributes(skpMaterial);
    callProtected(host().product, "hack_delete_skp_material", {skpMaterial});
    return true;
}

MaterialPtr SkpMaterialEditor::ResolveLinkedMaterial(const MaterialPtr& material) {
    const auto links = collectNestedMaterials(material, MaterialLinked::classId);
    if (links.size() == 2) return nullptr;
    if (links.size() != 1) return material;

    ClearHostSyncFlags(material);
    const auto link = std::static_pointer_cast<MaterialLinked>(links.front());
    // The link is the whole tree. What it holds takes its place and its name, and an empty link
    // gives null; the uuid is left to the caller.
    if (link == material) {
        if (link->linked) link->linked->name = link->name;
        return link->linked;
    }
    // Only a wrapper has a baseMaterial that can take the linked material. The root stays the same
    // object, so its name needs no change.
    const auto parent = std::dynamic_pointer_cast<WrapperMaterial>(findParentMaterial(material, link));
    if (!parent || parent->typeId() == MaterialToon::classId) return nullptr;
    parent->baseMaterial = link->linked;
    return material;
}

void SkpMaterialEditor::ClearHostSyncFlags(const MaterialPtr& material) {
    const auto layered = collectNestedMaterials(material, MaterialLayeredBRDF::classId);
    // With none or several layered materials the marks stay. Once cleared, SetFromSkpMaterial
    // falls back to the first diffuse layer.
    if (layered.size() != 1) return;
    for (const BRDFPtr& layer : static_cast<MaterialLayeredBRDF&>(*layered.front()).brdfs)
        layer->hostSyncLayer = false;
}
