#include "scenedata/values/stored_params.h"
#include "scenedata/values/tests/bytes.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace OrlKeloCore;

namespace {

const Bytes realKeys(version(1), 2, 8, false, 1.0, 5.f, 2.0, 7.f);
const Bytes transformKeys(2, 8, 1.0, shiftedBy(2), 2.0, shiftedBy(4));
const Bytes faces(version(1), 3, 4, 12, 0, 2, 1, "faces");
const Bytes vertices(version(1), 1, 12, 12, 1.f, 2.f, 3.f, "tverts");
const Bytes channels(version(1), "maps", 2, version(1), 7, true, faces, true, vertices, version(1), 9, false,
                     false);

TEST(KeyedValues, BlendOrJumpBetweenKeys) {
    AnimatedReal smooth(true), stepped(false);
    smooth.setKey(10, 2);
    stepped.setKey(10, 2);
    EXPECT_EQ(smooth.evaluate(-1), 0);
    EXPECT_EQ(smooth.evaluate(1), 5);
    EXPECT_EQ(smooth.evaluate(3), 10);
    EXPECT_EQ(stepped.evaluate(1), 0);
    EXPECT_EQ(stepped.evaluate(2 - 1e-13), 10);
    EXPECT_FALSE(smooth == stepped);

    smooth.setKey(7, 2 + 1e-13);
    EXPECT_EQ(smooth.getNumKeys(), 2);
    EXPECT_EQ(smooth.getKeyTime(1), 2);
    EXPECT_EQ(smooth.evaluate(2), 7);
    EXPECT_TRUE(std::isnan(smooth.getKeyTime(2)));

    AnimatedInt whole(true);
    whole.setKey(-3, 2);
    EXPECT_EQ(whole.evaluate(1), -1);
}

TEST(KeyedValues, OnlyNumbersKeepTheirFirstKeyWhenRead) {
    AnimatedReal real(true);
    ASSERT_TRUE(readsWhole(real, realKeys));
    EXPECT_EQ(storedForm(real), Bytes(version(1), 3, 8, false, 0.0, 0.f, 1.0, 5.f, 2.0, 7.f).text);

    AnimatedTransform transform;
    ASSERT_TRUE(readsWhole(transform, Bytes(version(1), transformKeys)));
    EXPECT_EQ(storedForm(transform), Bytes(version(1), transformKeys).text);
    EXPECT_EQ(transform.evaluate(1.5).offs.x, 3);

    ASSERT_TRUE(readsWhole(transform, Bytes(version(1), 0, 8)));
    EXPECT_EQ(transform.evaluate(1), KUtils::Transform::identity());
    EXPECT_TRUE(refuses(transform, Bytes(version(1), 1, 8, double(NAN), shiftedBy(1))));
    EXPECT_TRUE(refuses(transform, Bytes(version(1), 0, 4)));
    EXPECT_TRUE(transform == AnimatedTransform());
}

TEST(StoredParams, AnimatedOnesReadEveryVersion) {
    DefAnimTransformParam place("");
    ASSERT_TRUE(readsWhole(place, Bytes(version(1), "old", transformKeys)));
    EXPECT_STREQ(place.getName(), "old");
    EXPECT_EQ(place.getTransform(0, 0.5).offs.x, 1);

    const Bytes newest(version(2), "new", version(1), transformKeys);
    ASSERT_TRUE(readsWhole(place, newest));
    EXPECT_EQ(storedForm(place), newest.text);

    DefAnimRealParam real("");
    ASSERT_TRUE(readsWhole(real, Bytes(version(1), "size", realKeys)));
    EXPECT_EQ(real.getDouble(0, 1.5), 5);
    auto* keys = static_cast<KUtils::MyInterpolatingInterface*>(real.newInterface(0xBABADED00001));
    EXPECT_EQ(keys->getNumKeyFrames(), 3);
    EXPECT_TRUE(keys->isIncremental());
    EXPECT_TRUE(readsWhole(real, Bytes(version(3))));
    EXPECT_EQ(keys->getNumKeyFrames(), 1);
}

TEST(StoredParams, MapChannelsAreReadAsNestedLists) {
    DefGeomMapChannel maps("");
    ASSERT_TRUE(readsWhole(maps, channels));
    EXPECT_EQ(storedForm(maps), channels.text);
    EXPECT_EQ(maps.getCount(0), 2);
    EXPECT_EQ(maps.findChannel(9), maps.getChannel(1));

    for (auto [index, number, vertexCount, indexCount] :
         {std::array{0, 7, 1, 3}, {1, 9, 0, 0}, {2, 0, 0, 0}}) {
        const auto channel = maps.openList(index);
        EXPECT_EQ(maps.getInt(0, 0), number);
        for (auto [list, count] : {std::pair{1, vertexCount}, {2, indexCount}}) {
            const auto inner = maps.openList(list);
            EXPECT_EQ(maps.getCount(0), count);
            maps.closeList(inner);
        }
        maps.closeList(channel);
    }

    const auto copy = maps.getChannel(0)->clone();
    maps.getChannel(0)->faces->table()[1] = 0;
    EXPECT_EQ(storedForm(*copy->faces), faces.text);
}

TEST(StoredParams, CountsAreHeldAgainstTheBytes) {
    DefSerialIntListParam list("");
    EXPECT_TRUE(readsWhole(list, Bytes(version(1), 1, 4, 8, 5, 6, "longer block")));
    EXPECT_TRUE(refuses(list, Bytes(version(1), 2, 4, 4, 5, "shorter block")));
    EXPECT_TRUE(refuses(list, Bytes(version(1), 0x40000001, 4, 4, 5, "wraps round")));

    // Every cut, and every four bytes in turn as the largest count.
    DefGeomMapChannel maps("");
    DefAnimRealParam real("");
    const std::pair<OrlithSerializable*, Bytes> records[] = {{&maps, channels},
                                                             {&real, Bytes(version(1), "size", realKeys)}};
    for (const auto& [object, whole] : records)
        for (size_t at = 0; at < whole.text.size(); at++) {
            Bytes damaged = whole;
            damaged.text.replace(at, 4, 4, '\xFF');
            refuses(*object, damaged);
            EXPECT_LT(storedForm(*object).size(), 2 * whole.text.size());
            damaged.text.resize(at);
            EXPECT_TRUE(refuses(*object, damaged)) << at;
        }
}

TEST(StoredParams, ListsOfTextsAndPairs) {
    OrlKeloCore::DefStringListParam texts("names", {L"é"});
    EXPECT_STREQ(texts.getString(0, 0), "é");
    EXPECT_EQ(texts.getString(1, 0), nullptr);

    PluginBase first, second;
    DefPluginPairListParam named("pairs");
    named.add("Wood", &first);
    named.add("wood", &second);
    EXPECT_EQ(named.find("WOOD"), &first);
    const auto pair = named.openList(1);
    EXPECT_STREQ(named.getString(0, 0), "wood");
    EXPECT_EQ(named.getObject(1, 0), &second);
    named.closeList(pair);
    EXPECT_EQ(named.getObject(1, 0), nullptr);

    DefMultiMtlParam materials("mtls");
    EXPECT_FALSE(materials.add(nullptr, 1));
    EXPECT_FALSE(materials.add(&first, -1));
    EXPECT_TRUE(materials.add(&first, 4));
    const auto entry = materials.openList(0);
    EXPECT_EQ(materials.getCount(0), 2);
    EXPECT_EQ(materials.getInt(0, 0), 4);
    EXPECT_EQ(materials.getObject(1, 0), &first);
    materials.closeList(entry);
    EXPECT_EQ(materials.getCount(0), 1);
    EXPECT_EQ(materials.getInt(0, 0), -1);
}

} // namespace
