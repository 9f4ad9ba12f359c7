/*
 * Searches a material tree depth first for materials of one type or for an instance, and finds the
 * parent of a material. collect and holdsInstance recurse through anyChild, which fixes the order
 * of the children, and one ReferenceWalk serves a whole search. findParentMaterial goes a simpler
 * way, by firstChildOf alone, so it passes neither references nor two-sided materials.
 */
#include "assets/model/material_trees.h"

#include "assets/record/nesting.h"

#include <algorithm>
#include <set>

namespace OrlKeloCore {

namespace {

constexpr int mostReferences = 4096; // that a search follows

MaterialPtr firstChildOf(BaseMaterial* material) {
    if (auto* wrapper = dynamic_cast<WrapperMaterial*>(material)) return wrapper->baseMaterial;
    if (auto* link = dynamic_cast<MaterialLinked*>(material)) return link->linked;
    if (auto* blend = dynamic_cast<MaterialAngleBlend*>(material)) return blend->mtlOne;
    return nullptr;
}

// Calls visit for each child until it answers true. Of two children the second comes first.
template<class Visit> bool anyChild(const MaterialPtr& material, ReferenceWalk& walk, const Visit& visit) {
    // found stays false when the walk does not run the callback, so a reference that is not
    // followed counts as a branch without a match.
    if (auto* reference = dynamic_cast<MaterialReference*>(material.get())) {
        const MaterialPtr target = reference->target();
        bool found = false;
        if (target) walk.follow(target.get(), [&] { found = visit(target); });
        return found;
    }
    if (auto* sides = dynamic_cast<TwoSidedMaterial*>(material.get()))
        return visit(sides->back) || visit(sides->front);
    auto* blend = dynamic_cast<MaterialAngleBlend*>(material.get());
    // A leaf gives a null child here, and an empty side does so above, so visit must accept null.
    return (blend && visit(blend->mtlTwo)) || visit(firstChildOf(material.get()));
}

bool collect(const MaterialPtr& material, int typeId, ReferenceWalk& walk, std::vector<MaterialPtr>& found) {
    const Nesting nesting;
    if (!material || nesting.isTooDeep()) return false;
    if (material->typeId() == typeId)
        found.push_back(material);
    else
        anyChild(material, walk,
                 [&](const MaterialPtr& child) { return collect(child, typeId, walk, found); });
    // False even after a match, or anyChild would stop there: of a blend whose two materials both
    // match, only mtlTwo would be found.
    return false;
}

bool holdsInstance(const MaterialPtr& material, ReferenceWalk& walk) {
    const Nesting nesting;
    if (!material || nesting.isTooDeep()) return false;
    if (material->typeId() == MaterialInstance::classId) return true;
    const auto isIn = [&](const MaterialPtr& child) { return holdsInstance(child, walk); };
    // anyChild passes over sub-materials, so this search goes through them itself.
    auto* multi = dynamic_cast<MaterialMulti*>(material.get());
    return multi ? std::ranges::any_of(multi->subMaterials, isIn) : anyChild(material, walk, isIn);
}

} // namespace

std::vector<MaterialPtr> collectNestedMaterials(const MaterialPtr& material, int typeId) {
    std::vector<MaterialPtr> found;
    ReferenceWalk walk(mostReferences);
    collect(material, typeId, walk, found);
    return found;
}

bool holdsInstance(const MaterialPtr& material) {
    ReferenceWalk walk(mostReferences);
    return holdsInstance(material, walk);
}

MaterialPtr resolveMaterialReference(const MaterialPtr& material) {
    const auto* reference = dynamic_cast<MaterialReference*>(material.get());
    return reference ? reference->referenced : material;
}

// For a reference a uuid is enough, even if it leads to no material.
bool isUsableMaterial(const MaterialPtr& material) {
    const auto* reference = dynamic_cast<MaterialReference*>(material.get());
    return reference ? !reference->referenceUuid.empty() : material != nullptr;
}

MaterialPtr findParentMaterial(const MaterialPtr& root, const MaterialPtr& target) {
    if (!target) return nullptr;
    // A material already passed ends the loop, so a ring of first children cannot hold it forever.
    std::set<MaterialPtr> seen;
    for (MaterialPtr parent = root; parent && seen.insert(parent).second; parent = firstChildOf(parent.get()))
        if (firstChildOf(parent.get()) == target) return parent;
    return nullptr;
}

} // namespace OrlKeloCore
