#pragma once

// Walks through the tree of a material.

#include "assets/model/materials.h"

namespace OrlKeloCore {

// The materials of one type, without those below them. Of two children the second comes first; references
// are followed, the sub-materials of a multi-material are not.
std::vector<MaterialPtr> collectNestedMaterials(const MaterialPtr& material, int typeId);
bool holdsInstance(const MaterialPtr& material); // anywhere, in multi-materials too

template<class Class> std::shared_ptr<Class> firstNested(const MaterialPtr& material) {
    const auto found = collectNestedMaterials(material, Class::classId);
    return found.empty() ? nullptr : std::static_pointer_cast<Class>(found.front());
}

MaterialPtr resolveMaterialReference(const MaterialPtr& material); // a reference's copy, else the material
bool isUsableMaterial(const MaterialPtr& material);

// Going down from the root by first children only: the material whose first child is the target.
MaterialPtr findParentMaterial(const MaterialPtr& root, const MaterialPtr& target);

} // namespace OrlKeloCore
