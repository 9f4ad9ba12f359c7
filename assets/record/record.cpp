/*
 * Reads, writes, compares, resets and clones objects by walking the list of fields in their
 * records. The fields point into a living object, so each operation works directly on its members,
 * in list order. withMember finds the type of a member, and the templates above Record choose what
 * to do with it. Children go back through their own records, so these walks recurse, and Nesting
 * limits the depth of reading, writing and comparing. Reading accepts any version that the record
 * knows, while writing uses the newest.
 */
#include "assets/record/record.h"

#include "assets/record/families.h"
#include "assets/record/nesting.h"

#include <algorithm>

namespace OrlKeloCore {

namespace {

using Child = Field::Child;

template<class T> constexpr bool isChild = false;
template<class Family> constexpr bool isChild<std::shared_ptr<Family>> = true;
template<class T> constexpr bool isList = false;
template<class T> constexpr bool isList<std::vector<T>> = true;
template<class T> constexpr bool isKeyed = false;
template<class T> constexpr bool isKeyed<KeyedValue<T>> = true;

// Calls the action with the field's member, and with the same member of other objects. True without one.
template<class Action, class... Others>
bool withMember(const Action& action, const Field& field, Others&... others) {
    // The other fields must hold the same type of member, or std::get throws. Operations on two
    // records therefore need two objects of one class, whose fields correspond by position.
    return std::visit(
        [&]<class Pointer>(Pointer member) {
            if constexpr (std::is_pointer_v<Pointer>)
                return action(*member, *std::get<Pointer>(others.value)...);
            else
                return true;
        },
        field.value);
}

bool isIn(const Field& field, int version) { return field.first <= version && version <= field.last; }

// A field may depend on its companion as well as on the version. Reading and writing both ask
// this, so that they agree on which bytes exist.
bool hasBytes(const Field& field, int version) {
    return isIn(field, version) && (!field.companion || *field.companion);
}

// isMember is true for fields of the newest version, in which every member has one. Fields of older versions
// alone are a second way to fill a member.
bool isMember(const Field& field, const Record& record) {
    // A typeOnly field creates a child whose record is read elsewhere, so counting it as well
    // could clone or compare the same child twice.
    return isIn(field, record.versions.newest()) && field.child != Child::typeOnly;
}

// The general form is a null pointer, so a family whose children are read by number needs its own
// line below.
template<class Family> std::shared_ptr<Family> (*const create)(int) = nullptr;
template<> constexpr auto create<BaseBitmap> = createBitmap;
template<> constexpr auto create<BaseUVW> = createUVW;
template<> constexpr auto create<BaseTexture> = createTexture;
template<> constexpr auto create<BaseLight> = createLight;
template<> constexpr auto create<Base_BRDF> = createBRDF;
template<> constexpr auto create<BaseMaterial> = createMaterial;

// A bare child is a type number and a record, and an optional one has a byte in front. If that
// byte is zero, the child stays as it was. With recordOnly the child must exist already, and with
// typeOnly its record is left for later. An unknown number creates nothing and fails.
template<class Family> bool readChild(QuickArchive& archive, std::shared_ptr<Family>& child, Child form) {
    if (form == Child::optional && !archive.take<uint8_t>()) return true;
    if (form != Child::recordOnly) child = create<Family>(archive.take<int32_t>());
    return child && (form == Child::typeOnly || child->deserialize(archive));
}

bool writeChild(QuickArchive& archive, StoredAsset* child, Child form) {
    if (form == Child::optional) archive.writeByte(child != nullptr);
    // Only the optional form can express an empty pointer, as the zero byte just written; for the
    // others it is a failure.
    if (!child) return form == Child::optional;
    if (form != Child::recordOnly) archive.writeInt(child->typeId());
    return form == Child::typeOnly || child->serialize(archive);
}

template<class T> bool readValue(QuickArchive& archive, T& value, Child form) {
    if constexpr (isChild<T>) {
        return readChild(archive, value, form);
    } else if constexpr (isList<T>) {
        const auto count = archive.take<uint32_t>();
        // Every element is taken to need at least one byte: with 10 bytes left, a count of 11 is
        // refused before any element is made.
        if (count > archive.bytesLeft()) return false;
        for (uint32_t i = 0; i < count; i++) {
            typename T::value_type element;
            // Checking after each element ends the loop as soon as the archive is exhausted,
            // instead of filling the list up to the count.
            if (!readValue(archive, element, Child::bare) || archive.ranOut()) return false;
            value.push_back(std::move(element));
        }
    } else if constexpr (std::is_base_of_v<OrlithSerializable, T>) {
        return value.deserialize(archive);
    } else if constexpr (std::is_same_v<T, std::wstring>) {
        archive.readWString(value);
    } else if constexpr (std::is_same_v<T, KUtils::TraceTransform>) {
        archive.readTraceTransform(value);
    } else if constexpr (std::is_same_v<T, bool>) {
        archive.readByte(value);
    } else {
        value = archive.take<T>();
    }
    return true;
}

template<class T> bool writeValue(QuickArchive& archive, T& value, Child form) {
    if constexpr (isChild<T>) {
        return writeChild(archive, value.get(), form);
    } else if constexpr (isList<T>) {
        archive.writeUInt(uint32_t(value.size()));
        // Elements are bare, so an empty pointer in a list makes the writing fail, and all_of
        // stops there.
        return std::ranges::all_of(value, [&](auto& each) { return writeValue(archive, each, Child::bare); });
    } else if constexpr (std::is_base_of_v<OrlithSerializable, T>) {
        return value.serialize(archive);
    } else if constexpr (std::is_same_v<T, std::wstring>) {
        archive.writeWString(value);
    } else if constexpr (std::is_same_v<T, KUtils::TraceTransform>) {
        archive.writeTraceTransform(value);
    } else {
        archive.put(value);
    }
    return true;
}

template<class T> bool areEqual(const T& a, const T& b, Field::Comparison comparison) {
    if constexpr (isChild<T>) {
        // Children are equal by content, not by address, and two empty pointers are equal. The
        // comparison passes on to list elements, but a child follows the settings of its own
        // fields.
        return a ? a->isEqual(b) : !b;
    } else if constexpr (isList<T>) {
        return std::ranges::equal(a, b, [&](auto& x, auto& y) { return areEqual(x, y, comparison); });
    } else if constexpr (std::is_same_v<T, std::wstring>) {
        return comparison == Field::Comparison::anyCase ? equalIgnoringCase(a, b) : a == b;
    } else {
        return a == b;
    }
}

template<class T> void replaceByClone(T& value, Names names) {
    // Materials must be tested before the general case, because they alone offer a clone that
    // keeps its name.
    if constexpr (std::is_same_v<T, MaterialPtr>) {
        if (value) value = names == Names::kept ? value->cloneKeepingName() : value->clone();
    } else if constexpr (isChild<T>) {
        if (value) value = value->clone();
    } else if constexpr (isList<T>) {
        for (auto& element : value) replaceByClone(element, names);
    }
}

bool lacksBareChild(const Field& field) {
    const auto isThere = []<class T>(T& member) {
        if constexpr (isChild<T>) return member != nullptr;
        return true;
    };
    // A field without a member counts as present, since withMember returns true for it. Lists do
    // too: their empty pointers show up only when the elements are written.
    return field.child != Child::optional && !withMember(isThere, field);
}

} // namespace

Field step(Field::Step read, Field::Step write) { return Field().storedBy(read, write); }

// The action takes no bytes. It runs at its place in the list, when the fields before it have been
// read and those after it have not.
Field whenRead(std::function<void()> action) {
    return step([action](QuickArchive&) {
        action();
        return true;
    });
}

// The object is captured by reference and must outlive the field.
Field nested(OrlithSerializable& object) {
    return step([&object](QuickArchive& archive) { return object.deserialize(archive); },
                [&object](QuickArchive& archive) { return object.serialize(archive); });
}

// Keeps the place of four bytes: whatever was stored there is skipped, and zero is written.
Field unused() {
    const auto skip = [](QuickArchive& archive) {
        archive.take<int32_t>();
        return true;
    };
    const auto writeZero = [](QuickArchive& archive) {
        archive.writeInt(0);
        return true;
    };
    return step(skip, writeZero);
}

// The archive holds just a path here, from which the texture is made; an empty path gives none.
Field texturePath(TexturePtr& texture) {
    return step([&texture](QuickArchive& archive) {
        std::wstring path;
        archive.readWString(path);
        texture = createBitmapTextureForFile(path);
        return true;
    });
}

bool readMaterial(QuickArchive& archive, MaterialPtr& material) {
    return readChild(archive, material, Child::bare);
}

bool writeMaterial(QuickArchive& archive, const MaterialPtr& material) {
    return writeChild(archive, material.get(), Child::bare);
}

bool Record::read(QuickArchive& archive) const {
    const Nesting nesting;
    if (nesting.isTooDeep()) return false;
    const auto word = archive.take<uint32_t>();
    const int version = int(word >> 16);
    // The upper 16 bits give the version, so a word of the form 0x0003.... means version 3.
    // Building the whole word again from version and tag also checks the lower bits, which rejects
    // the record of another class.
    if (word != versionWord(version, tag) || !versions.has(version)) return false;

    return std::ranges::all_of(fields, [&](const Field& field) {
        if (!hasBytes(field, version)) return true;
        const auto readMember = [&](auto& member) { return readValue(archive, member, field.child); };
        // A read step takes the place of the general reading. Running out of bytes is checked
        // after each field, so no later field is read from an exhausted archive; the fields before
        // it keep what they have read.
        return (field.read ? field.read(archive) : withMember(readMember, field)) && !archive.ranOut();
    });
}

bool Record::write(QuickArchive& archive) const {
    const Nesting nesting;
    if (nesting.isTooDeep()) return false;
    // Checked before the first byte, so a record that lacks a required child of its own adds
    // nothing to the archive.
    if (std::ranges::any_of(fields, lacksBareChild)) return false;
    const int version = versions.newest();
    archive.writeUInt(versionWord(version, tag));

    return std::ranges::all_of(fields, [&](const Field& field) {
        if (!hasBytes(field, version)) return true;
        const auto writeMember = [&](auto& member) { return writeValue(archive, member, field.child); };
        return field.write ? field.write(archive) : withMember(writeMember, field);
    });
}

bool Record::equals(const Record& other) const {
    const Nesting nesting;
    if (nesting.isTooDeep()) return false;
    // A different number of fields means unequal. Fields of older versions alone and those marked
    // none are passed over, and beyond the nesting limit the answer is unequal.
    return std::ranges::equal(fields, other.fields, [&](const Field& ours, const Field& theirs) {
        if (!isMember(ours, *this) || ours.comparison == Field::Comparison::none) return true;
        return withMember([&](auto& a, auto& b) { return areEqual(a, b, ours.comparison); }, ours, theirs);
    });
}

// Both records must come from the same class, since fields are paired by index. Children are
// assigned as pointers, so afterwards both objects share them.
void Record::takeValues(const Record& other) const {
    const auto assign = []<class T>(T& to, T& from) {
        if constexpr (isKeyed<T>)
            to.setKey(from.evaluate(0), 0); // keys at other times stay
        else
            to = from;
        return true;
    };
    for (size_t i = 0; i < fields.size(); i++)
        if (isMember(fields[i], *this)) withMember(assign, fields[i], other.fields[i]);
}

// Meant for a fresh copy that still shares its children: each pointer is replaced in the copy
// alone, and the original keeps its own. Fields marked isShared go on pointing to the same child.
void Record::cloneChildren(Names names) const {
    const auto replace = [&](auto& member) {
        replaceByClone(member, names);
        return true;
    };
    for (const Field& field : fields)
        if (isMember(field, *this) && !field.isShared) withMember(replace, field);
}

bool StoredObject::deserialize(QuickArchive& archive) {
    // The record can be taken before the reset because it points to the members, and reset()
    // changes their values in place. Resetting first gives defaults to members for which an older
    // version has no bytes.
    const Record layout = record();
    if (layout.start == Start::fromDefaults) reset();
    return layout.read(archive);
}

} // namespace OrlKeloCore
