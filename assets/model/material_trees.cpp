#include "assets/model/material_trees.h"

#include <algorithm>
#include <set>

namespace OrlKeloCore {

namespace {

constexpr int maxFollowed = 256;
constexpr size_t maxInside = 16;

struct Walk {
    uint64_t number = 0;
    std::vector<const BaseMaterial*> inside = {};
    int followed = 0;
    bool wasCut = false;
};
thread_local Walk walk;

MaterialPtr firstChildOf(BaseMaterial* material) {
    if (auto* wrapper = dynamic_cast<WrapperMaterial*>(material)) return wrapper->baseMaterial;
    if (auto* link = dynamic_cast<MaterialLinked*>(material)) return link->linked;
    if (auto* blend = dynamic_cast<MaterialAngleBlend*>(material)) return blend->mtlOne;
    return nullptr;
}

void collect(const MaterialPtr& material, int typeId, std::vector<MaterialPtr>& found) {
    if (!material) return;
    if (material->typeId() == typeId) return found.push_back(material);
    const Nesting nesting;
    if (nesting.isTooDeep()) return;

    if (auto* reference = dynamic_cast<MaterialReference*>(material.get())) {
        const MaterialPtr target = reference->target();
        if (const FollowedReference followed(target); followed.leadsOn()) collect(target, typeId, found);
    } else if (auto* sides = dynamic_cast<TwoSidedMaterial*>(material.get())) {
        collect(sides->back, typeId, found);
        collect(sides->front, typeId, found);
    } else {
        if (auto* blend = dynamic_cast<MaterialAngleBlend*>(material.get()))
            collect(blend->mtlTwo, typeId, found);
        collect(firstChildOf(material.get()), typeId, found);
    }
}

} // namespace

FollowedReference::FollowedReference(const MaterialPtr& target) {
    if (walk.number != nesting.walkNumber()) walk = {nesting.walkNumber()};
    if (!target) return;
    const bool isRing = std::ranges::count(walk.inside, target.get()) > 0;
    if (isRing || walk.followed == maxFollowed || walk.inside.size() == maxInside) {
        walk.wasCut = true;
        return;
    }
    walk.inside.push_back(target.get());
    walk.followed++;
    isEntered = true;
}

FollowedReference::~FollowedReference() {
    if (isEntered) walk.inside.pop_back();
}

bool FollowedReference::walkWasCut() const { return walk.wasCut; }

std::vector<MaterialPtr> collectNestedMaterials(const MaterialPtr& material, int typeId) {
    std::vector<MaterialPtr> found;
    collect(material, typeId, found);
    return found;
}

MaterialPtr resolveMaterialReference(const MaterialPtr& material) {
    const auto* reference = dynamic_cast<MaterialReference*>(material.get());
    return reference ? reference->referenced : material;
}

bool isUsableMaterial(const MaterialPtr& material) {
    const auto* reference = dynamic_cast<MaterialReference*>(material.get());
    return reference ? !reference->referenceUuid.empty() : material != nullptr;
}

MaterialPtr findParentMaterial(const MaterialPtr& root, const MaterialPtr& target) {
    if (!target) return nullptr;
    std::set<MaterialPtr> seen;
    for (MaterialPtr parent = root; parent && seen.insert(parent).second; parent = firstChildOf(parent.get()))
        if (firstChildOf(parent.get()) == target) return parent;
    return nullptr;
}

} // namespace OrlKeloCore
