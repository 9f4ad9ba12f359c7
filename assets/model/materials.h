#pragma once

// A material is a tree: layers at its leaves, and above them wrappers that each add one effect and materials
// that combine two others. Members called option... are kept, but mean nothing here.

#include "assets/record/families.h"

namespace OrlKeloCore {

struct MaterialWithoutAsset : BaseMaterial {
    void writeXML(AssetXmlWriter&, const std::wstring&) final {}
};

struct WrapperMaterial : BaseMaterial {
    MaterialPtr baseMaterial;
};

struct TwoSidedMaterial : BaseMaterial {
    MaterialPtr front, back;
    bool force1Sided = false;
};

struct MaterialSingleBRDF : Member<MaterialSingleBRDF, MaterialWithoutAsset, 0, "MtlSingleBRDF"> {
    Record record() override;
    void reset() override; // the BRDF stays

    BRDFPtr brdf;
    int option1 = 0, option2 = 0;
};

struct MaterialLayeredBRDF : Member<MaterialLayeredBRDF, BaseMaterial, 1, "MtlOrlith"> {
    Record record() override;
    void reset() override;
    void writeXML(AssetXmlWriter&, const std::wstring& parentUrl) override;

    // Writes each layer as an asset, below the url by the name that is given for it, then the material with
    // some further parameters.
    void writeLayout(AssetXmlWriter&, const std::wstring& url, const std::vector<std::wstring>& names,
                     const Fields& further);
    std::vector<std::wstring> layerNames() const;
    std::vector<BRDFPtr> getBRDFsOfType(int typeId) const;

    std::vector<BRDFPtr> brdfs;
    int doubleSided = 1, option1 = 0, option2 = 1, option3 = 1, option4 = 0;
};

struct MaterialMulti : Member<MaterialMulti, MaterialWithoutAsset, 2, "MtlMulti"> {
    Record record() override;
    void reset() override;

    std::vector<MaterialPtr> subMaterials;
};

struct MaterialBump : Member<MaterialBump, WrapperMaterial, 3, "MtlBump"> {
    Record record() override;
    void reset() override;

    TexturePtr bumpTexture;
    float bumpTexMult = 1;
};

// An instance stores only its name, and equals nothing.
struct MaterialInstance : Member<MaterialInstance, MaterialWithoutAsset, 4> {
    MaterialInstance() = default;
    MaterialInstance(const BaseMaterial& named, MaterialPtr target) { assign(named, std::move(target)); }
    void assign(const BaseMaterial& named, MaterialPtr newTarget);

    Record record() override;
    void reset() override;
    MaterialPtr clone() override { return copy(); }
    bool isEqual(const MaterialPtr&) override { return false; }

    MaterialPtr target;
};

struct Material2Sided : Member<Material2Sided, TwoSidedMaterial, 5, "Mtl2Sided"> {
    Record record() override;

    Color translucency, transparency;
    TexturePtr translucencyTex, transparencyTex;
    float translucencyTexMult = 1, transparencyTexMult = 1;
};

// In old scenes, a material that stands for one of the modeller's own.
struct MaterialLinked : Member<MaterialLinked, MaterialWithoutAsset, 6> {
    class IdData : public OrlithSerializable {
    public:
        enum Kind { firstTextKind, secondTextKind, numberKind };
        explicit IdData(int kind = numberKind) : kind(kind) {}

        std::wstring text() const { return holdsText() ? storedText : L""; }
        // does nothing for a record that holds a number; setNumber does nothing for one that holds a text
        void setText(const std::wstring&);
        void setNumber(int);
        bool equals(const IdData&) const;

        bool serialize(QuickArchive&) override;
        bool deserialize(QuickArchive&) override;

    private:
        bool holdsText() const { return kind == firstTextKind || kind == secondTextKind; }

        int kind, number = 0;
        std::wstring storedText;
    };

    Record record() override;
    void reset() override;
    bool isEqual(const MaterialPtr& other) override;

    IdData idData;
    MaterialPtr linked;
};

struct MaterialSkp2Sided : Member<MaterialSkp2Sided, TwoSidedMaterial, 7, "MtlSkp2Sided"> {
    Record record() override;
};

// This wrapper and the next have no asset of their own: only a layout shows what they add.
struct MaterialOverrideEnvironment
    : Member<MaterialOverrideEnvironment, WrapperMaterial, 8, "MtlOverrideEnvironment"> {
    Record record() override;
    void writeXML(AssetXmlWriter&, const std::wstring& parentUrl) override;

    TexturePtr giTexture, bgTexture, reflectTexture, refractTexture;
    Color giColor, bgColor, reflectColor, refractColor;
    float bgTexMult = 1, giTexMult = 1, reflectTexMult = 1, refractTexMult = 1;
    bool overrideBg = false, overrideGi = false, overrideReflect = false, overrideRefract = false;
};

struct MaterialDisplaced : Member<MaterialDisplaced, WrapperMaterial, 9, "MtlDisplaced"> {
    Record record() override;
    void writeXML(AssetXmlWriter&, const std::wstring& parentUrl) override;

    TexturePtr displaceTexture;
    float displaceTexMult = 1, displaceShift = 0, displaceEdgeLength = 4;
    int displaceMaxSubdivs = 256, displaceContinuity = 1, displaceViewDependent = 1, displaceUseGlobals = 1;
};

struct MaterialObjectExclusion : Member<MaterialObjectExclusion, WrapperMaterial, 10, "MtlObjectExclusion"> {
    Record record() override;

    int mode = 0;
    std::vector<std::wstring> objectNames;
    bool shortCircuit = true;
};

struct MaterialAlphaContribution
    : Member<MaterialAlphaContribution, WrapperMaterial, 11, "MtlAlphaContribution"> {
    Record record() override;

    TexturePtr alphaTexture;
    float alphaTexMult = 1, alpha = 1;
};

struct MaterialAngleBlend : Member<MaterialAngleBlend, BaseMaterial, 12, "MtlAngleBlend"> {
    Record record() override;

    MaterialPtr mtlOne, mtlTwo;
    float startAngle = 75, stopAngle = 150;
};

// Names a material of the scene. Its record carries a copy of that material, for readers without the scene.
struct MaterialReference : Member<MaterialReference, MaterialWithoutAsset, 13> {
    MaterialReference() = default;
    MaterialReference(const MaterialReference& other) : Member(other), referenceUuid(other.referenceUuid) {}

    Record record() override;
    void reset() override;
    MaterialPtr clone() override { return copy(); }
    bool isEqual(const MaterialPtr& other) override;

    MaterialPtr target() const; // the scene's material, else the copy

    std::wstring referenceUuid;
    MaterialPtr referenced; // as it was when the reference was last read or stored

private:
    bool writeTarget(QuickArchive&);
};

struct MaterialToon : Member<MaterialToon, WrapperMaterial, 14, "MtlToon"> {
    Record record() override;
    MaterialPtr cloneKeepingName() override { return deepCopy(Names::renewed); } // only its own name is kept

    Color lineColor;
    float distort = 0, opacity = 1, lineWidth = 1.5f;
    TexturePtr lineColorTex, distortTex, opacityTex, lineWidthTex;
    float lineColorTexMult = 1, distortTexMult = 1, opacityTexMult = 1, lineWidthTexMult = 1;
    float zThreshold = 0.95f, traceBias = 0.02f, normalThreshold = 0.7f, lineUnits = 1, silhouetteMult = 1.5f;
    bool doSecondary = true, divideByDist = false, doSilhouetteMult = false;
};

} // namespace OrlKeloCore
