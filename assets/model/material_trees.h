#pragma once

// Walks through the tree of a material.

#include "assets/model/materials.h"
#include "assets/record/nesting.h"

namespace OrlKeloCore {

// The materials of one type, without those below them. Of two children the second comes first; references
// are followed, the sub-materials of a multi-material are not.
std::vector<MaterialPtr> collectNestedMaterials(const MaterialPtr& material, int typeId);

template<class Class> std::shared_ptr<Class> firstNested(const MaterialPtr& material) {
    const auto found = collectNestedMaterials(material, Class::classId);
    return found.empty() ? nullptr : std::static_pointer_cast<Class>(found.front());
}

MaterialPtr resolveMaterialReference(const MaterialPtr& material); // a reference's copy, else the material
bool isUsableMaterial(const MaterialPtr& material);

// Going down from the root by first children only: the material whose first child is the target.
MaterialPtr findParentMaterial(const MaterialPtr& root, const MaterialPtr& target);

// A walk's step across a reference. References can form rings, and a few of them more paths than any walk
// could finish: a reference leads nowhere when the walk is inside its target already, or has followed more of
// them than any real material has.
class FollowedReference {
public:
    explicit FollowedReference(const MaterialPtr& target);
    FollowedReference(const FollowedReference&) = delete;
    ~FollowedReference();

    bool leadsOn() const { return isEntered; }
    bool walkWasCut() const; // at any reference so far

private:
    Nesting nesting;
    bool isEntered = false;
};

} // namespace OrlKeloCore
