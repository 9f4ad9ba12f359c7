// Every reader on damaged records. Whatever is accepted must also survive being compared, copied, written
// and turned into text. KELO_FUZZ_ROUNDS makes the run longer.

#include "assets/model/lights.h"
#include "assets/model/material_layouts.h"
#include "assets/model/scene_materials.h"
#include "assets/options/all_options.h"
#include "assets/record/asset_xml_writer.h"
#include "assets/tests/samples.h"

#include <gtest/gtest.h>

#include <random>

using namespace OrlKeloCore;

namespace {

// Overwrites bytes of the sample records at random and hands them to the readers, which must
// either refuse a record or yield an object that still works. A test draws a damaged record, moves
// on if it is refused, and otherwise turns the object into text and stores and reads it once more.
// The generator starts from a fixed seed in each test, so a failure can be repeated. The accepted
// objects are counted and each test ends by asking for a minimum, since readers that refused
// everything would otherwise pass.
class Damage : public testing::Test {
protected:
    // The scene's list is a singleton that outlives the fixture, so materials left in it could
    // still be found by the next test.
    void TearDown() override { SceneMaterials::getInstance()->clear(); }

    // Counts, type numbers and version words at any place, stray bytes, and pieces of other records.
    Bytes damaged(Bytes bytes) {
        const uint32_t words[] = {0,          1,          2,          12,         13, version(1),
                                  version(2), version(3), 0x7FC00000, 0x7FFFFFFF, ~0u};
        for (size_t changes = 1 + below(3); changes > 0; changes--) {
            const size_t at = below(bytes.text.size());
            const std::string& other = all[below(all.size())].newest.text;
            const std::string replacements[] = {
                Bytes(words[below(std::size(words))]).text, {char(below(256))}, other};
            const std::string& replacement = replacements[below(std::size(replacements))];
            // The erased part stops at the end of the text, so a record can grow: 4 bytes put at
            // position 8 of 10 erase 2 and leave 12.
            bytes.text.replace(at, replacement.size(), replacement);
        }
        return bytes;
    }

    void useMaterial(const MaterialPtr& material) {
        material->isEqual(material->clone());
        assetText([&](AssetXmlWriter& writer) { writeMaterialLayoutAssets(writer, material); });
    }

    // What has been accepted can be written, and read again.
    void expectStorable(OrlithSerializable& object, OrlithSerializable& second) {
        Bytes stored;
        stored.text = storedForm(object);
        // A failed ASSERT_TRUE leaves only this helper: the caller's loop goes on, and the object
        // is not counted.
        ASSERT_TRUE(readsWhole(second, stored));
        accepted++;
    }

    size_t below(size_t limit) { return random() % limit; }

    const std::vector<Sample> all = samples();
    // With 0 rounds, which atoi also gives for text that is no number, the tests fail at their
    // final count, as 0 is not greater than 0.
    const int rounds = std::getenv("KELO_FUZZ_ROUNDS") ? std::atoi(std::getenv("KELO_FUZZ_ROUNDS")) : 40;
    int accepted = 0;
    std::mt19937 random{1};
    DefaultSunKeeper keeper;
};

TEST_F(Damage, SingleRecords) {
    for (const Sample& sample : all) {
        std::vector<Bytes> versions{sample.newest};
        for (const OldVersion& old : sample.older) versions.push_back(old.bytes);
        for (const Bytes& whole : versions)
            for (int round = 0; round < rounds; round++) {
                const auto object = sample.create();
                if (refuses(*object, damaged(whole))) continue;
                Document{*object};
                if (const auto material = std::dynamic_pointer_cast<BaseMaterial>(object))
                    useMaterial(material);
                expectStorable(*object, *sample.create());
            }
    }
    EXPECT_GT(accepted, 10 * rounds);
}

TEST_F(Damage, Options) {
    // Both objects serve all rounds, so a reader also meets whatever earlier records left in them.
    AllOptions options, second;
    for (int number : {0, 9, 20, 23})
        for (int round = 0; round < rounds; round++) {
            if (refuses(options, damaged(optionsOfVersion(number)))) continue;
            Document{options};
            expectStorable(options, second);
        }
    EXPECT_GT(accepted, rounds / 4);
}

// The samples' reference names one of the list's materials: itself, or any other.
TEST_F(Damage, SceneLists) {
    std::vector<Bytes> materials;
    for (const Sample& sample : all)
        if (sample.family == Sample::material) materials.push_back(Bytes(sample.type, sample.newest));
    // Holds a reference (type 13) to the uuid U. The pair that ends the list below gives U either
    // to Ring, which closes a circle, or to M.
    const Bytes ring(3, version(3), 1.f, false, 13, version(1), version(1), "R", "U", version(1), "Ring");

    SceneMaterials& scene = *SceneMaterials::getInstance();
    SceneMaterials second;
    for (int round = 0; round < 20 * rounds; round++) {
        const Bytes list(version(2), 2, ring, materials[below(materials.size())], 1, "U",
                         below(2) ? "Ring" : "M");
        if (refuses(scene, damaged(list))) continue;
        std::vector<std::wstring> names;
        scene.collectNames(names);
        for (const std::wstring& name : names) useMaterial(scene.find(name));
        expectStorable(scene, second);
    }
    EXPECT_GT(accepted, rounds);
}

} // namespace
