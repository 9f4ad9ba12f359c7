/*
 * Checks the parameters through the interfaces a host or plug-in would use: conversion, setting,
 * cloning, lists, nested lists and animation. Interfaces are fetched with queryInterface, so these
 * tests also cover the lookup. rayTime is defined here with a fixed result, which makes the
 * animated textures predictable without a renderer. It also means this program must not link
 * another definition of that function.
 */
#include "sdk/params/animated_params.h"
#include "sdk/params/def_params.h"
#include "sdk/params/nested_params.h"

#include <gtest/gtest.h>

#include <memory>

using namespace KUtils;

// A ray a quarter into the motion interval from 2.04 to 2.06.
double KUtils::rayTime(KeloContext&) { return 2.045; }

namespace {

// Works because timeOf of a constant and the rayTime above both ignore their argument; a texture
// that read the context would read past this one byte.
KeloContext& noContext() { // nobody here looks into it
    static char nothing;
    return reinterpret_cast<KeloContext&>(nothing);
}

// Dereferences the result unchecked, so it is only for parameters that have the interface.
KeloSettableParamInterface& settable(KeloPluginParameter& parameter) {
    return *queryInterface<KeloSettableParamInterface>(&parameter);
}

// The caller owns a clone, hence the unique_ptr.
std::unique_ptr<KeloPluginParameter> clone(KeloPluginParameter& parameter) {
    return std::unique_ptr<KeloPluginParameter>(
        queryInterface<KeloCloneableParamInterface>(&parameter)->clone());
}

// Twelve different numbers, so a swapped row, column or offset shows up in a comparison.
const Transform place({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}, {10, 11, 12});

TEST(Params, ValuesReadAsOtherKinds) {
    DefIntParam whole("i", 7);
    EXPECT_EQ(whole.getFloat(0, 0), 7);
    EXPECT_EQ(whole.getDouble(0, 0), 7);
    EXPECT_EQ(whole.getBool(0, 0), 1);
    // An int has no conversion to Vector, so the getter gives the default.
    EXPECT_EQ(whole.getVector(0, 0), Vector());
    EXPECT_EQ(whole.getCount(0), -1);

    // Conversion to int cuts towards zero, while a bool is true from a magnitude of 1e-12 on. So
    // 1e-11 is 0 as an int yet true, and 5e-13 is false.
    struct {
        double value;
        int asInt, asBool;
    } cases[] = {{5e-13, 0, 0}, {-0.5, 0, 1}, {-2.9, -2, 1}, {1e-11, 0, 1}};
    for (auto [value, asInt, asBool] : cases) {
        DefDoubleParam wide("d", value);
        DefFloatParam narrow("f", float(value));
        for (KeloPluginParameter* parameter : {(KeloPluginParameter*)&wide, (KeloPluginParameter*)&narrow}) {
            EXPECT_EQ(parameter->getInt(0, 0), asInt) << value;
            EXPECT_EQ(parameter->getBool(0, 0), asBool) << value;
            EXPECT_EQ(parameter->getFloat(0, 0), float(value));
        }
    }

    EXPECT_EQ(DefColorParam("c", Color(1, 2, 3)).getAColor(0, 0), AColor(1, 2, 3, 1));
    EXPECT_EQ(DefAColorParam("c", AColor(1, 2, 3, 4)).getColor(0, 0), Color(1, 2, 3));
    // A matrix read as a transform gets a zero offset; the other way round, two lines below, the
    // offset is dropped.
    EXPECT_EQ(DefMatrixParam("m", place.m).getTransform(0, 0), TraceTransform(place.m, {}));
    EXPECT_EQ(DefTransformParam("t", place).getTransform(0, 0), TraceTransform(place));
    EXPECT_EQ(DefTransformParam("t", place).getMatrix(0, 0), place.m);
    EXPECT_STREQ(DefStringParam("s", "text").getString(0, 0), "text");
    EXPECT_EQ(DefStringParam("s", nullptr).getString(0, 0), nullptr);
}

TEST(Params, SettersConvertOrDoNothing) {
    DefIntParam whole("i", 7);
    settable(whole).setFloat(-2.9f, 0, 0);
    EXPECT_EQ(whole.getInt(0, 0), -2);
    // Neither a colour nor a text converts to int, not even the text "9", so both calls leave the
    // -2 in place.
    settable(whole).setColor(Color(1, 1, 1), 0, 0);
    settable(whole).setString("9", 0, 0);
    EXPECT_EQ(whole.getInt(0, 0), -2);

    DefDoubleParam real("d", 0.0);
    // 0.1 has no exact float equal, so this would fail if the value passed through a float on its
    // way.
    settable(real).setDouble(0.1, 0, 0);
    EXPECT_EQ(real.getDouble(0, 0), 0.1);

    DefColorParam color("c", Color());
    // The parameter stores a Color, so the alpha of 0.3 is lost and reads back as 1.
    settable(color).setAColor(AColor(1, 2, 3, 0.3f), 0, 0);
    EXPECT_EQ(color.getAColor(0, 0), AColor(1, 2, 3, 1));
    settable(color).setInt(5, 0, 0);
    EXPECT_EQ(color.getColor(0, 0), Color(1, 2, 3));
    DefAColorParam covered("a", AColor());
    settable(covered).setColor(Color(1, 2, 3), 0, 0);
    EXPECT_EQ(covered.getAColor(0, 0), AColor(1, 2, 3, 1));

    DefTransformParam transform("t", place);
    // Setting a matrix replaces the whole transform: the offset 10, 11, 12 is cleared, not kept.
    settable(transform).setMatrix(Matrix::identity(), 0, 0);
    EXPECT_EQ(transform.getTransform(0, 0), TraceTransform::identity());
    DefMatrixParam matrix("m", Matrix());
    settable(matrix).setTransform(place, 0, 0);
    EXPECT_EQ(matrix.getMatrix(0, 0), place.m);

    DefStringParam text("s", "old");
    // The argument points into the text that is about to be replaced. It works because the setter
    // builds the new value completely before it stores it.
    settable(text).setString(text.getString(0, 0) + 1, 0, 0); // its own text
    EXPECT_STREQ(text.getString(0, 0), "ld");
    settable(text).setString(nullptr, 0, 0);
    EXPECT_EQ(text.getString(0, 0), nullptr);
}

TEST(Params, ConstantsServeAsTextures) {
    DefIntParam whole("i", 7);
    DefFloatParam real("f", 2.5f);
    DefColorParam color("c", Color(1, 2, 3));
    DefVectorParam vector("v", Vector(4, 5, 6));
    DefMatrixParam matrix("m", place.m);
    DefTransformParam transform("t", place);

    EXPECT_EQ(queryInterface<TextureIntInterface>(whole.getObject(0, 0, nullptr))->getTexInt(noContext()), 7);
    auto* floats = queryInterface<TextureFloatInterface>(real.getObject(0, 0, nullptr));
    // Both start away from 2.5, so the checks fail unless both bounds are written.
    float low = 0, high = 1;
    floats->getTexFloatBounds(low, high);
    EXPECT_EQ(floats->getTexFloat(noContext()), 2.5f);
    EXPECT_EQ(low, 2.5f);
    EXPECT_EQ(high, 2.5f);
    // The interface leads back to the parameter that carries it.
    EXPECT_EQ(floats->getPlugin(), &real);
    EXPECT_EQ(queryInterface<TextureInterface>(&color)->getTexColor(noContext()), AColor(1, 2, 3, 1));
    EXPECT_EQ(queryInterface<TextureVectorInterface>(&vector)->getTexVector(noContext()), Vector(4, 5, 6));
    EXPECT_EQ(queryInterface<TextureMatrixInterface>(&matrix)->getTexMatrix(noContext()), place.m);
    EXPECT_EQ(queryInterface<TextureTransformInterface>(&transform)->getTexTransform(noContext()), place);

    // Only constants that can be textures give themselves; a text has no plug-in to offer.
    EXPECT_EQ(DefStringParam("s", "text").getObject(0, 0, nullptr), nullptr);
    // Differs from a known ID only in bit 40, so the lookup must compare more than the low 32
    // bits. The ID of MyInterpolatingInterface is that wide.
    EXPECT_EQ(whole.newInterface(KeloSettableParamInterface::ID | 1ull << 40), nullptr);
    EXPECT_EQ(whole.newInterface(TextureFloatInterface::ID), nullptr);
}

TEST(Params, ClonesStandAlone) {
    // Arrays of their own give addresses that can be told apart from any copy.
    char name[] = "size", text[] = "text";
    DefStringParam own(name, text, true), borrowed(name, text, false);
    auto ownClone = clone(own), borrowedClone = clone(borrowed);
    // Compares pointers, not characters: without copyName the clone keeps the caller's pointer.
    // With it, the clone has a copy of its own, as the checks below show.
    EXPECT_EQ(borrowedClone->getName(), name);
    EXPECT_STREQ(ownClone->getName(), "size");
    EXPECT_NE(ownClone->getName(), own.getName());
    // Different addresses prove that the text was unshared when the clone was made.
    EXPECT_NE(ownClone->getString(0, 0), own.getString(0, 0));
    settable(own).setString("other", 0, 0);
    EXPECT_STREQ(ownClone->getString(0, 0), "text");

    DefIntListParam list("l");
    // Index -1 is outside the list, so each call appends and the list becomes 0 to 4.
    for (int i = 0; i < 5; i++) list.setInt(i, -1, 0);
    auto listClone = clone(list);
    // Overwrites the last element of the original; the clone still has 4 there.
    list.setInt(99, 4, 0);
    EXPECT_EQ(listClone->getCount(0), 5);
    EXPECT_EQ(listClone->getInt(4, 0), 4);
    EXPECT_EQ(listClone->getType(0, 0), paramtype_int);
}

TEST(Params, ListsOverwriteInsideAndAppendOutside) {
    DefIntListParam list("l");
    EXPECT_FALSE(list.getIntList(0));
    // Index 3 of an empty list appends, so the 5 lands at index 0.
    list.setInt(5, 3, 0);
    EXPECT_EQ(list.getCount(0), 1);
    EXPECT_EQ(list.getInt(0, 0), 5);
    list.setCount(4, 0);
    list.setDouble(-7.9, 2, 0);
    // Index 4 equals the count and is therefore outside: the list grows to 5.
    list.setInt(8, 4, 0);
    EXPECT_EQ(list.getCount(0), 5);
    EXPECT_EQ(list.getInt(2, 0), -7);
    for (int outside : {-1, 5, 99}) EXPECT_EQ(list.getInt(outside, 0), 0);
    EXPECT_EQ(list.getIntList(0).count(), 5);
    // The view is the list's own storage, not a copy.
    EXPECT_EQ(list.getIntList(0).data(), list.elementAt(0));
    // Views do not convert, though single reads such as getFloat do.
    EXPECT_EQ(list.getFloatList(0).count(), 0);

    list.openList(0);
    EXPECT_EQ(list.getCount(0), -1);
    list.closeList(nullptr);
    // Empties the list, so the three values that follow are appended at 0, 1 and 2.
    list.reserve(10, 0);
    EXPECT_EQ(list.getCount(0), 0);
    for (int i : {0, 1, 2}) list.setInt(i, i, 0);
    EXPECT_EQ(list.getCount(0), 3);

    DefFloatListParam floats("f");
    floats.setBool(1, 0, 0);
    // Stored as it is, but below 1e-12 and thus false as a bool.
    floats.setDouble(1e-13, 1, 0);
    // A colour has no conversion to float, so nothing is appended either and the count stays 2.
    floats.setColor(Color(1, 1, 1), 2, 0);
    EXPECT_EQ(floats.getCount(0), 2);
    EXPECT_EQ(floats.getFloat(0, 0), 1);
    EXPECT_EQ(floats.getBool(1, 0), 0);

    DefTransformListParam transforms("t");
    transforms.setTransform(place, 0, 0);
    EXPECT_EQ(transforms.getTransform(0, 0), TraceTransform(place));
    // Index 0 exists now, so this overwrites; the offset set before is gone.
    transforms.setMatrix(place.m, 0, 0);
    EXPECT_EQ(transforms.getTransform(0, 0), TraceTransform(place.m, {}));

    DefStringListParam texts("s");
    // Texts are not appended, so this one is dropped until setCount has made room.
    texts.setString("lost", 0, 0);
    EXPECT_EQ(texts.getCount(0), 0);
    texts.setCount(2, 0);
    texts.setString("kept", 0, 0);
    EXPECT_STREQ(texts.getString(0, 0), "kept");
    // An entry made by setCount reads as null until it is set.
    EXPECT_EQ(texts.getString(1, 0), nullptr);
}

TEST(Params, PluginReferences) {
    PluginBase p, q;
    const char *output = "alpha", *told = nullptr;
    DefPluginParam reference("p", &p, output);
    EXPECT_EQ(reference.getObject(0, 0, &told), &p);
    // The same pointer comes back, as the output's name is not copied.
    EXPECT_EQ(told, output);
    // Replaces the output name as well: told goes from "alpha" to null.
    reference.setUserObject(&q, 0, 0);
    EXPECT_EQ(reference.getObject(0, 0, &told), &q);
    EXPECT_EQ(told, nullptr);
    EXPECT_EQ(reference.getType(0, 0), paramtype_object);

    DefPluginListParam list("l");
    // Appends at 0, and setPlugin(1) then appends behind it.
    list.setObject(&p, output, 5, 0);
    list.setPlugin(1, &q);
    // The clone dies at the end of this statement, but the plug-in and the name are not owned by
    // it and stay valid.
    EXPECT_EQ(clone(list)->getObject(0, 0, &told), &p);
    EXPECT_EQ(told, output);
    EXPECT_EQ(list.getObject(2, 0, nullptr), nullptr);
    EXPECT_EQ(list.getObject(-1, 0, nullptr), nullptr);
    // Through the interface reserve does nothing, so both entries survive.
    settable(list).reserve(50, 0);
    EXPECT_EQ(list.getCount(0), 2);
    // Leaves three empty entries; neither plug-in nor output name carries over.
    list.setCount(3, 0);
    EXPECT_EQ(list.getCount(0), 3);
    EXPECT_EQ(list.getObject(0, 0, &told), nullptr);
    EXPECT_EQ(told, nullptr);
    // This overload empties the list, so the plug-in added next is its only entry.
    list.reserve(10);
    list.addPlugin(&q);
    EXPECT_EQ(list.getCount(0), 1);
}

TEST(Params, MappingChannels) {
    // The string is gone after this statement, so the name can only be read later if the parameter
    // has copied it.
    MapChannelParam parameter(std::string("channels").c_str());
    // The numbers 4 and 9 differ from the positions 0 and 1, and each goes into the first vertex,
    // so a mix-up would show.
    for (int idx : {4, 9}) {
        MapChannel channel;
        channel.idx = idx;
        channel.verts.append({float(idx), 0, 0});
        channel.verts.append({0, 1, 0});
        for (int corner : {0, 1, 1}) channel.faces.append(corner);
        parameter.addChannel(channel);
    }
    EXPECT_STREQ(parameter.getName(), "channels");
    EXPECT_EQ(parameter.getCount(0), 2);
    EXPECT_EQ(parameter.getInt(0, 0), 0);
    EXPECT_EQ(parameter.getType(1, 0), paramtype_list);
    // Selects by position: the channel at 1 is number 9. The handle is the level reached.
    EXPECT_EQ(parameter.openList(1), ListHandle(1));
    EXPECT_EQ(parameter.getCount(0), 3);
    EXPECT_EQ(parameter.getInt(0, 0), 9);
    // The vertices are not open yet, so there is no element to read, though the type of list 1 is
    // known.
    EXPECT_EQ(parameter.getVector(0, 0), Vector());
    EXPECT_EQ(parameter.getType(1, 0), paramtype_vector);
    EXPECT_EQ(parameter.getType(-1, 0), paramtype_list);
    // Same index, one level deeper: this opens the vertices.
    EXPECT_EQ(parameter.openList(1), ListHandle(2));
    EXPECT_EQ(parameter.getCount(0), 2);
    EXPECT_EQ(parameter.getType(-1, 0), paramtype_vector);
    EXPECT_EQ(parameter.getVectorList(0)[0], Vector(9, 0, 0));
    EXPECT_EQ(parameter.getVector(2, 0), Vector());
    // The faces are not the open list, so their view is empty.
    EXPECT_EQ(parameter.getIntList(0).count(), 0);
    parameter.closeList(nullptr);
    parameter.openList(2);
    EXPECT_EQ(parameter.getCount(0), 3);
    EXPECT_EQ(parameter.getIntList(0)[2], 1);
    EXPECT_EQ(parameter.getType(-1, 0), paramtype_int);
    // Both levels must be closed, or the next openList would not select a channel.
    parameter.closeList(nullptr);
    parameter.closeList(nullptr);

    parameter.openList(7); // no such channel
    EXPECT_EQ(parameter.getInt(0, 0), 0);
    parameter.openList(1);
    // The list opens, but its channel does not exist: 0 elements.
    EXPECT_EQ(parameter.getCount(0), 0);
    EXPECT_EQ(parameter.getVectorList(0).count(), 0);
}

TEST(Params, MultiMaterials) {
    PluginBase material;
    DefMtlMultiParam parameter("m");
    // Opening is allowed with no materials; the reads that follow give defaults.
    parameter.openList(0); // empty
    EXPECT_EQ(parameter.getInt(0, 0), 0);
    EXPECT_EQ(parameter.getObject(1, 0, nullptr), nullptr);
    parameter.closeList(nullptr);

    parameter.addMaterial(3, &material);
    EXPECT_EQ(parameter.getCount(0), 1);
    EXPECT_TRUE(parameter.openList(0));
    EXPECT_EQ(parameter.getCount(0), 2);
    EXPECT_EQ(parameter.getType(-1, 0), paramtype_list);
    EXPECT_EQ(parameter.getInt(0, 0), 3);
    EXPECT_EQ(parameter.getObject(1, 0, nullptr), &material);
    EXPECT_EQ(parameter.getType(1, 0), paramtype_object);
    // There is nothing below a pair, so the handle is null, yet the level still goes up and the
    // count becomes -1.
    EXPECT_FALSE(parameter.openList(1));
    EXPECT_EQ(parameter.getCount(0), -1);
    EXPECT_EQ(parameter.getType(-1, 0), paramtype_unspecified);
}

// Sets the keys in the order given, which lets a test pass them unsorted or with equal times.
template<class T>
AnimatedValue<T> keys(bool incremental, std::initializer_list<std::pair<double, T>> frames) {
    AnimatedValue<T> animated(incremental);
    for (auto& [time, value] : frames) animated.SetValue(value, time);
    return animated;
}

TEST(Params, AnimatedValuesBlendOrJump) {
    // Times outside the keys hold the nearest one. At 0.25 blending gives 10 + 0.25 * 10 = 12.5,
    // or 12 as an int, while jumping stays at 10. A time 1e-7 before a key already reads that key,
    // even when jumping.
    struct {
        double time, blended, jumping;
    } cases[] = {{-1, 10, 10}, {0, 10, 10}, {0.25, 12.5, 10}, {1 - 1e-7, 20, 20}, {1, 20, 20}, {5, 20, 20}};
    for (auto [time, blended, jumping] : cases) {
        EXPECT_EQ(keys<float>(true, {{1, 20}, {0, 10}}).GetValue(time), float(blended)) << time;
        EXPECT_EQ(keys<int>(true, {{1, 20}, {0, 10}}).GetValue(time), int(blended)) << time;
        EXPECT_EQ(keys<float>(false, {{1, 20}, {0, 10}}).GetValue(time), float(jumping)) << time;
    }
    // The keys lie 1e-9 apart, and both times must still read the first of them.
    for (const double time : {1 - 2e-9, 1 - 1e-9})
        EXPECT_EQ(keys<int>(false, {{1 - 1e-9, 10}, {1, 20}}).GetValue(time), 10)
            << "a step between near keys";
    AnimatedTransform moving = keys<Transform>(true, {{0, Transform()}, {1, place}});
    // Half of place in matrix and offset, so Transform() counts as all zero here, not as the
    // identity.
    EXPECT_EQ(moving.GetValue(0.5), Transform(place.m * 0.5f, place.offs * 0.5f));
    // A second value at the same time replaces the first instead of adding a key.
    EXPECT_EQ(keys<int>(true, {{3, 1}, {3, 2}}).getKeyFrames().size(), 1u);
    EXPECT_EQ(keys<int>(true, {{3, 1}, {3, 2}}).GetValue(99), 2);
}

TEST(Params, AnimatedParameters) {
    DefAnimatedFloatParam floats("f", keys<float>(true, {{2, 0}, {3, 100}}));
    DefAnimatedFloatParam steps("f", keys<float>(false, {{2, 0}, {3, 100}}));
    DefAnimatedIntParam whole("i", keys<int>(true, {{2, 0}, {3, 100}}));
    DefAnimatedTransformParam moving("t", keys<Transform>(true, {{0, place}}));
    // At the ray time 2.045 the blend from 0 at 2 to 100 at 3 is 4.5. The stepping one still holds
    // 0, and the int one gives 4.
    EXPECT_FLOAT_EQ(queryInterface<TextureFloatInterface>(&floats)->getTexFloat(noContext()), 4.5f);
    EXPECT_EQ(queryInterface<TextureFloatInterface>(&steps)->getTexFloat(noContext()), 0);
    EXPECT_EQ(queryInterface<TextureIntInterface>(&whole)->getTexInt(noContext()), 4);
    EXPECT_EQ(queryInterface<TextureTransformInterface>(&moving)->getTexTransform(noContext()), place);
    // The value at 2.035 is 3.5, cut to 3. It comes back as the number and is not reduced to 1.
    EXPECT_EQ(whole.getBool(0, 2.035), 3);
    // Unlike a constant, an animated float does not convert to double: it gives 0 although the key
    // at 3 holds 100.
    EXPECT_EQ(floats.getDouble(0, 3), 0);

    auto* frames = queryInterface<MyInterpolatingInterface>(&floats);
    EXPECT_EQ(frames->getPlugin(), &floats);
    EXPECT_EQ(frames->getNumKeyFrames(), 2);
    EXPECT_EQ(frames->getKeyFrameTime(1), 3);
    // -1 marks an index without a key.
    for (int outside : {-1, 2}) EXPECT_EQ(frames->getKeyFrameTime(outside), -1);

    float low, high;
    // The lowest key is in the middle, so looking at the first and last key would not be enough.
    DefAnimatedFloatParam("f", keys<float>(true, {{0, 0.5f}, {1, -2}, {2, 7}})).getTexFloatBounds(low, high);
    EXPECT_EQ(low, -2);
    EXPECT_EQ(high, 7);

    // Without keys the bounds come out inverted, low above high, and reading a value throws.
    DefAnimatedFloatParam empty("f", AnimatedFloat(true));
    empty.getTexFloatBounds(low, high);
    EXPECT_EQ(low, 1e6f);
    EXPECT_EQ(high, -1e6f);
    EXPECT_EQ(empty.getKeyFrameTime(0), -1);
    EXPECT_THROW(empty.getFloat(0, 0), std::runtime_error);
}

} // namespace
