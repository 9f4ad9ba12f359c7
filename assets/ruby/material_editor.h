#pragma once

// Keeps the modeller's materials in step with those of the scene list. One of the modeller's, called
// skpMaterial here, carries a scene material's record in its attributes and shows its diffuse layer.

#include "assets/ruby/values.h"

class SkpMaterialEditor {
public:
    using BRDFPtr = OrlKeloCore::BRDFPtr;
    using MaterialPtr = OrlKeloCore::MaterialPtr;

    static constexpr const char* MaterialNameKey = "kelo_material_name";
    static constexpr const char* MaterialTypeKey = "kelo_material_type";
    // Holds a material's name, on entities of old scenes.
    static constexpr const char* MaterialKey = "kelo_material";

    static SkpMaterialEditor& instance();

    // Copies a scene material to the modeller's material.
    void ApplyToSkpMaterial(const MaterialPtr&, const Value& skpMaterial);
    bool StoreMaterialAttributes(const Value& skpMaterial, const std::wstring& name, bool refresh);
    static bool ClearMaterialAttributes(const Value& skpMaterial);
    static void ApplyDiffuseLayer(const BRDFPtr&, const Value& skpMaterial);
    static void SetSkpTexture(const Value& skpMaterial, const Value& path); // nil takes it away
    static std::vector<MaterialPtr> FindReferencingMaterials(const MaterialPtr&);
    void UpdateReferencingSkpMaterials(const MaterialPtr&);

    // Asks the product's scripts to convert the modeller's material.
    static void SetFromSkpMaterial(const MaterialPtr&, const Value& skpMaterial);
    static void SetBasicKeloMaterial(const BRDFPtr&, const Value& skpMaterial);

    // The modeller's materials; nil where there is none.
    static Value ModelMaterials();
    static Value AllSkpMaterials();
    static Value FindSkpMaterial(const MaterialPtr&); // the first that carries it
    static Value AddSkpMaterial(const std::wstring& name);
    static bool IsSkpMaterialNameFree(const std::wstring& name);
    static std::wstring UniqueSkpMaterialName(const std::wstring& name); // free in the scene list too

    // Removes a material from the scene list, and the modeller's material that carries it. True when there
    // was one.
    static bool RemoveMaterial(const std::wstring& name);
    // Takes the one link out of a material's tree, in place. Null where that cannot be done.
    static MaterialPtr ResolveLinkedMaterial(const MaterialPtr&);
    static void ClearHostSyncFlags(const MaterialPtr&);

private:
    bool isUpdatingReferences = false;
};
