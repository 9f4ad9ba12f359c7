#pragma once

// The families of stored objects. An archive holds a member as its type number within the family and its
// record; owners share their children, and an empty pointer means none.

#include "assets/record/record.h"
#include "sdk/plugin/plugin.h"
#include "sdk/text/wide_text.h"

namespace OrlKeloCore {

using KUtils::AColor;
using KUtils::Color;
using KUtils::Matrix;
using KUtils::Transform;
using KUtils::Vector;

class StoredObject : public OrlithSerializable, public OrlithXMLSerializable {
public:
    virtual Record record() = 0;
    virtual void reset() = 0;

    bool serialize(QuickArchive& archive) override { return record().write(archive); }
    bool deserialize(QuickArchive& archive) override;
};

class StoredAsset : public StoredObject {
public:
    virtual int typeId() const = 0;

    virtual std::wstring urlBelow(const std::wstring& parentUrl) const;
    void writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) override;
    void writeAssetAt(AssetXmlWriter& writer, const std::wstring& url); // behind those of its children

protected:
    virtual void writeLastParameters(AssetXmlWriter&) {} // parameters that belong to no single field
};

template<class Family> class FamilyBase : public StoredAsset {
public:
    using Pointer = std::shared_ptr<Family>;

    virtual Pointer clone() { return deepCopy(Names::renewed); }
    virtual bool isEqual(const Pointer& other) { return sameType(other) && record().equals(other->record()); }
    bool sameType(const Pointer& other) const { return other && other->typeId() == typeId(); }

protected:
    virtual Pointer copy() const = 0; // shares the children
    Pointer deepCopy(Names names) {
        Pointer result = copy();
        result->record().cloneChildren(names);
        return result;
    }
};

// What a class derives from: its family, its number there and the plug-in that it describes. The values that
// its members are declared with are its defaults.
template<class Self, class Base, int Id, InterfaceName Plugin = ""> class Member : public Base {
public:
    static constexpr int classId = Id;

    int typeId() const final { return Id; }
    std::wstring pluginType() const final { return narrowToWide(Plugin.text); }
    void reset() override {
        Self fresh;
        this->record().takeValues(fresh.record());
    }

protected:
    typename Base::Pointer copy() const final {
        return std::make_shared<Self>(static_cast<const Self&>(*this));
    }
};

// Makes the class of this number, or nothing.
template<class Family, class... Classes> std::shared_ptr<Family> createOneOf(int typeId) {
    std::shared_ptr<Family> object;
    (void)((typeId == Classes::classId && (object = std::make_shared<Classes>())) || ...);
    return object;
}

class BaseBitmap : public FamilyBase<BaseBitmap> {
public:
    std::wstring category() const final { return L"bitmap"; }
};

class BaseUVW : public FamilyBase<BaseUVW> {
public:
    std::wstring category() const final { return L"uvw"; }
    virtual void updateTransforms() = 0; // from the components, which are what a user edits
    void writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) final {
        updateTransforms();
        StoredAsset::writeXML(writer, parentUrl);
    }
};

class BaseTexture : public FamilyBase<BaseTexture> {
public:
    std::wstring category() const final { return L"texture"; }
};

class BaseLight : public FamilyBase<BaseLight> {
public:
    std::wstring category() const final { return L"light"; }
};

class BaseCamera : public FamilyBase<BaseCamera> {
public:
    std::wstring category() const final { return L"settings"; }
};

class Base_BRDF : public FamilyBase<Base_BRDF> {
public:
    std::wstring category() const final { return L"BRDF"; }
    std::wstring urlBelow(const std::wstring& parentUrl) const final { return parentUrl + L"/" + name; }

    std::wstring name;
    bool storedFlag1 = true;
    bool hostSyncLayer = false; // this is the layer that the modeller's own material shows
    bool storedFlag3 = false;

protected:
    Field baseRecord();
    void resetBase();
};

class BaseMaterial : public FamilyBase<BaseMaterial> {
public:
    BaseMaterial() { resetBase(); }
    BaseMaterial(const BaseMaterial& other) : name(other.name) {}
    BaseMaterial& operator=(const BaseMaterial&);

    std::wstring category() const final { return L"material"; }
    std::wstring urlBelow(const std::wstring& parentUrl) const final { return parentUrl + L"/" + name; }

    MaterialPtr clone() override; // under names that no material of the scene has
    virtual MaterialPtr cloneKeepingName() { return deepCopy(Names::kept); }

    std::wstring name;
    std::wstring uuid;       // by which references find it in the scene; a copy has none
    std::wstring storedName; // of an old record, before reading made it unique and valid; else empty

protected:
    Field baseRecord();
    Field legacyName(); // the field in which the first records held the name
    void resetBase();
};

BitmapPtr createBitmap(int typeId);
UVWPtr createUVW(int typeId);
TexturePtr createTexture(int typeId);
LightPtr createLight(int typeId);
BRDFPtr createBRDF(int typeId);
MaterialPtr createMaterial(int typeId);

TexturePtr createBitmapTextureForFile(const std::wstring& path); // none for an empty path

} // namespace OrlKeloCore
