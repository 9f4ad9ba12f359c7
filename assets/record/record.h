#pragma once

// A stored class lists its fields once, in the order of their bytes:
//
//     return {Versions(1, 4), {
//         field(color).xml(2, "color"),         // in every version; the second parameter of its asset
//         field(units).since(3).xml(1, "units"),
//         texturePath(color_tex).until(2),      // old versions held a file's name here
//         field(color_tex).since(3).xml(3, "color_tex"),
//     }};
//
// Reading any version, writing the newest, comparing, copying, resetting and the asset text all follow from
// that table. It points into the object that made it and is thrown away after use.

#include "scenedata/values/keyed_values.h"
#include "sdk/archive/transform_components.h"

#include <functional>
#include <memory>
#include <variant>
#include <vector>

namespace OrlKeloCore {

class Base_BRDF;
class BaseBitmap;
class BaseCamera;
class BaseLight;
class BaseMaterial;
class BaseTexture;
class BaseUVW;
using BRDFPtr = std::shared_ptr<Base_BRDF>;
using BitmapPtr = std::shared_ptr<BaseBitmap>;
using LightPtr = std::shared_ptr<BaseLight>;
using MaterialPtr = std::shared_ptr<BaseMaterial>;
using TexturePtr = std::shared_ptr<BaseTexture>;
using UVWPtr = std::shared_ptr<BaseUVW>;

// A set of version numbers.
class Versions {
public:
    static constexpr int highest = 31;

    constexpr Versions(int first, int last) : bits((uint64_t(2) << last) - (uint64_t(1) << first)) {}
    constexpr explicit Versions(int only) : Versions(only, only) {}

    constexpr Versions plus(int first, int last) const {
        Versions both = *this;
        both.bits |= Versions(first, last).bits;
        return both;
    }
    constexpr bool has(int version) const { return version <= highest && (bits >> version & 1); }
    constexpr int newest() const { return int(std::bit_width(bits)) - 1; }

private:
    uint64_t bits;
};

// How a value becomes a parameter, where its type does not say it all. A text is the name of a file.
enum class As { itself, flag, complement, componentMatrix };

struct Field {
    using Step = std::function<bool(QuickArchive&)>;
    using Value =
        std::variant<std::monostate, bool*, int32_t*, float*, double*, KUtils::Color*, KUtils::AColor*,
                     KUtils::Vector*, KUtils::Matrix*, KUtils::Transform*, KUtils::TraceTransform*,
                     std::wstring*, TransformComponents*, AnimatedTransform*, AnimatedReal*, BRDFPtr*,
                     BitmapPtr*, LightPtr*, MaterialPtr*, TexturePtr*, UVWPtr*, std::vector<BRDFPtr>*,
                     std::vector<MaterialPtr>*, std::vector<std::wstring>*>;
    // An optional child is a byte that says whether it is there; a bare one its type number and its record.
    enum class Child { optional, bare, typeOnly, recordOnly };
    enum class Comparison { exact, anyCase, none };

    // Which versions hold the field.
    Field&& since(int version) && { return with(first, version); }
    Field&& until(int version) && { return with(last, version); }
    Field&& only(int version) && { return with(first, version).with(last, version); }

    // How the field's object is stored.
    Field&& bare() && { return with(child, Child::bare); }
    Field&& typeOnly() && { return with(child, Child::typeOnly); }
    Field&& recordOnly() && { return with(child, Child::recordOnly); }
    Field&& onlyWith(const TexturePtr& texture) && { return with(companion, &texture); }
    Field&& storedBy(Step reader, Step writer) && { return with(read, reader).with(write, writer); }

    // How copies and comparisons treat the field.
    Field&& sharedByClones() && { return with(isShared, true); }
    Field&& anyCase() && { return with(comparison, Comparison::anyCase); }
    Field&& uncompared() && { return with(comparison, Comparison::none); }

    // Its parameter. Parameters stand in the order of their places; without places, in that of the fields.
    Field&& xml(const char* name, As as = As::itself) && { return with(parameter, name).with(form, as); }
    Field&& xml(int at, const char* name, As as = As::itself) && { return with(place, at).xml(name, as); }
    // the word for this child in its url, in place of the parameter's name
    Field&& under(const char* word) && { return with(slot, word); }
    Field&& userData(const char* text = "") && { return with(isUserData, true).with(label, text); }

    Value value;
    int first = 0, last = Versions::highest;
    Child child = Child::optional;
    const TexturePtr* companion = nullptr;
    Step read, write;
    bool isShared = false;
    Comparison comparison = Comparison::exact;
    const char *parameter = nullptr, *slot = nullptr, *label = "";
    int place = 0;
    As form = As::itself;
    bool isUserData = false;

private:
    template<class T, class V> Field&& with(T& member, const V& setting) {
        member = setting;
        return std::move(*this);
    }
};
using Fields = std::vector<Field>;

template<class T> Field field(T& member) {
    Field entry;
    entry.value = &member;
    return entry;
}

Field step(Field::Step read, Field::Step write = nullptr); // bytes that are no member's own
Field whenRead(std::function<void()> action);              // no bytes at all
Field nested(OrlithSerializable& object);                  // a record of its own
Field unused();                                            // four bytes that are written as 0 and never used
Field texturePath(TexturePtr& texture);                    // a bitmap texture as old records have it

// A keyed value as old records have it: the key at time 0.
template<class T> Field plainKey(KeyedValue<T>& keyed) {
    return step([&keyed](QuickArchive& archive) {
        keyed.setKey(archive.take<T>(), 0);
        return true;
    });
}

enum class Start { fromDefaults, asItIs }; // what an object holds when it begins to read
enum class Names { renewed, kept };        // of the materials in a copy

struct Record {
    Versions versions;
    Fields fields;
    Start start = Start::fromDefaults;
    int tag = 0;

    // False for a version or a child's type that is not known, for children nested too deeply and for a
    // record that is cut short. What was read until then stays.
    bool read(QuickArchive&) const;
    bool write(QuickArchive&) const; // without a bare child, false before anything is written

    // The other record is one of the same class.
    bool equals(const Record& other) const;
    void takeValues(const Record& other) const;

    void cloneChildren(Names) const;
};

// The two halves of an asset's text: first every child as an asset below the url, then the parameters.
void writeChildAssets(AssetXmlWriter&, const Fields&, const std::wstring& url);
void writeParameters(AssetXmlWriter&, const Fields&, const std::wstring& url);

template<class T> Field parameter(const char* name, T& value, As as = As::itself) {
    return field(value).xml(name, as);
}

// A material's type number and its record.
bool readMaterial(QuickArchive&, MaterialPtr& material);
bool writeMaterial(QuickArchive&, const MaterialPtr& material);

} // namespace OrlKeloCore
