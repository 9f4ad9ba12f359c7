// Materials together: the scene's list, trees and references, layouts and files.

#include "assets/files/asset_files.h"
#include "assets/model/material_layouts.h"
#include "assets/model/material_trees.h"
#include "assets/model/scene_materials.h"
#include "assets/record/asset_xml_writer.h"
#include "assets/tests/samples.h"

#include <gmock/gmock.h>

#include <fstream>

using namespace OrlKeloCore;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Checks how materials behave together: in the scene's list, in trees, through references by uuid,
// and when written as layouts or files. Small helpers build materials by hand or from the samples,
// and the tests compare their stored bytes or the urls and parameters of their asset text. The
// tests of the fixture share one singleton list, which is emptied before each of them, so what a
// test adds stays there until the next one starts. References are looked up in that list, which is
// why several tests fill or clear it at a particular moment.
class Materials : public testing::Test {
protected:
    void SetUp() override { scene.clear(); }
    SceneMaterials& scene = *SceneMaterials::getInstance();
};

template<class Class = MaterialLayeredBRDF>
std::shared_ptr<Class> make(std::wstring name, std::wstring uuid = {}) {
    const auto material = std::make_shared<Class>();
    material->name = name;
    material->uuid = uuid;
    return material;
}

MaterialPtr referenceTo(std::wstring uuid) {
    const auto reference = make<MaterialReference>(L"R");
    reference->referenceUuid = uuid;
    return reference;
}

// Type numbers are used in each family, so the family has to match too. Without a matching sample
// the material is returned as constructed.
template<class Class> std::shared_ptr<Class> fromSample() {
    const auto material = std::make_shared<Class>();
    for (const Sample& sample : samples())
        if (sample.family == Sample::material && sample.type == Class::classId)
            readsWhole(*material, sample.newest);
    return material;
}

std::wstring layoutOf(const MaterialPtr& material) {
    return assetText([&](AssetXmlWriter& writer) { writeMaterialLayoutAssets(writer, material); });
}

TEST_F(Materials, NamesAreMadeUniqueAndValid) {
    for (const wchar_t* name : {L"Stone", L"stone1", L"STONE2", L"My_Brick"})
        ASSERT_TRUE(scene.add(make(name)));
    // Digits at the end are dropped before a free number is sought, ignoring case: Stone12 becomes
    // Stone, which is taken, as are stone1 and STONE2, so Stone3 is left. Wood5 loses its digit
    // although nothing else is called Wood. A space becomes an underscore, and a leading digit
    // gets an "a" before it.
    const std::pair<std::wstring, std::wstring> cases[] = {{L"Stone12", L"Stone3"},
                                                           {L"Wood5", L"Wood"},
                                                           {L"My Brick", L"My_Brick1"},
                                                           {L"3D Wood", L"a3D_Wood"},
                                                           {L"2024", L""}};
    for (const auto& [wish, name] : cases) EXPECT_EQ(scene.uniqueName(wish), name);
    // A number becomes free again with its material, and the lowest free one is given out.
    EXPECT_TRUE(scene.remove(L"Stone1"));
    EXPECT_EQ(scene.uniqueName(L"Stone"), L"Stone1");
}

TEST_F(Materials, TheListKeepsNamesAndUuidsInStep) {
    const auto wood = make(L"Wood", L"u"), stone = make(L"Stone");
    ASSERT_TRUE(scene.add(wood) && scene.add(stone));
    EXPECT_FALSE(scene.add(make(L"WOOD")) || scene.add(make(L"")) || scene.add(nullptr));
    // make() gave stone no uuid, yet the list has one under which it can be found.
    EXPECT_EQ(scene.findByUuid(scene.uuidOf(L"stone")), stone);
    EXPECT_EQ(stone->uuid, L"");

    // The new name is set on the material first, and rename() is then told the old one. It fails
    // if the new name is taken, as stone is here, or if the old one is unknown, as Pine is.
    wood->name = L"stone";
    EXPECT_FALSE(scene.rename(L"Wood", wood));
    wood->name = L"Oak";
    EXPECT_FALSE(scene.rename(L"Pine", wood));
    EXPECT_TRUE(scene.rename(L"wood", wood));
    // The uuid follows the material to its new name, and is found in either case.
    EXPECT_EQ(scene.findByUuid(L"U"), wood);
    EXPECT_FALSE(scene.remove(L"Wood"));
    EXPECT_TRUE(scene.remove(L"OAK"));
    EXPECT_EQ(scene.count(), 1);
}

TEST_F(Materials, TheListIsStoredInTheOrderOfItsNames) {
    const auto instance = [](const char* name, const char* uuid) {
        return Bytes(4, version(1), version(2), name, uuid);
    };
    const Bytes a = instance("a", "2"), b = instance("B", "1"), line = instance("_", "3");
    // Names are ordered as if in lower case: "_" is 95, "a" 97 and "b" 98, whereas upper case
    // would put "_" last. The pairs of uuid and name that follow are ordered by uuid instead.
    // Version 1 has no such pairs, but must lead to the same bytes.
    const Bytes newest(version(2), 3, line, a, b, 3, "1", "B", "2", "a", "3", "_");
    for (const Bytes& stored : {Bytes(version(1), 3, b, a, line), newest}) {
        ASSERT_TRUE(readsWhole(scene, stored));
        EXPECT_EQ(storedForm(scene), newest.text);
    }
    // A name that occurs twice in version 2 is read to the end but leaves a count of -1, while
    // version 1 is refused for it below.
    EXPECT_TRUE(readsWhole(scene, Bytes(version(2), 2, a, a, 0)));
    EXPECT_EQ(scene.count(), -1);
    for (const Bytes& bad : {Bytes(version(1), 2, a, a), Bytes(version(3), 0, 0), Bytes(version(1), -1),
                             Bytes(version(2), 0, -1)})
        EXPECT_TRUE(refuses(scene, bad));

    // The same record 5000 times over: unlike the two "a" above, these are told apart by names the
    // list makes up, up to number 4999.
    ASSERT_TRUE(readsWhole(scene, Bytes(version(1), 5000, Bytes(1, version(1), 0, 1, 0, "").times(5000))));
    EXPECT_TRUE(scene.find(L"DefaultMaterial4999"));
    scene.clear();
    scene.add(make(L"Brick"));
    scene.add(make<MaterialMulti>(L"Mute"));
    EXPECT_THAT(Document(assetText([&](auto& writer) { scene.writeXML(writer); })).urls,
                ElementsAre("/Brick"));
}

TEST_F(Materials, WalksThroughATree) {
    const auto one = make(L"One"), two = make(L"Two");
    const auto link = make<MaterialLinked>(L"Link");
    const auto blend = make<MaterialAngleBlend>(L"Blend");
    const auto multi = make<MaterialMulti>(L"Multi");
    link->linked = one;
    blend->mtlOne = link;
    blend->mtlTwo = two;
    multi->subMaterials = {one};
    // The link is passed through but not returned, and two, one step below blend, comes before
    // one, which is two steps below. The children of a MaterialMulti are not visited.
    EXPECT_THAT(collectNestedMaterials(blend, 1), ElementsAre(two, one));
    EXPECT_THAT(collectNestedMaterials(multi, 1), ElementsAre());
    EXPECT_EQ(findParentMaterial(blend, one), link);
    // Hanging directly from a blend or a multi does not count: only the link above is reported as
    // a parent.
    EXPECT_FALSE(findParentMaterial(blend, two) || findParentMaterial(multi, one));
}

TEST_F(Materials, AReferenceCarriesItsMaterialOutOfTheScene) {
    scene.add(make(L"Wood", L"abc"));
    Bytes stored;
    // Has to be stored while Wood is still in the scene, because the record takes the material
    // along.
    stored.text = storedForm(*referenceTo(L"ABC"));
    scene.clear();

    const MaterialPtr reference = createMaterial(13);
    ASSERT_TRUE(readsWhole(*reference, stored));
    EXPECT_EQ(storedForm(*reference), stored.text);
    EXPECT_THAT(Document(layoutOf(reference)).urls, ElementsAre("/Wood"));
    // Equality goes by the uuid, ignoring case; that only one of the two carries Wood makes no
    // difference.
    EXPECT_TRUE(reference->isEqual(referenceTo(L"Abc")));
    // A clone does not take the carried material with it, and the scene is empty, so nothing is
    // found.
    EXPECT_FALSE(resolveMaterialReference(reference->clone()));
}

// Each material refers twice to the next, and the last to the first.
TEST_F(Materials, RingsAndWebsOfReferencesEndAtOnce) {
    // Following both references at each step doubles the paths: 40 materials would already give
    // 2^40, so a walk must remember where it has been. With a count of 1 the material refers to
    // itself.
    for (int count : {1, 2, 40, 500}) {
        for (int i = 0; i < count; i++) {
            const auto blend = make<MaterialAngleBlend>(L"M" + std::to_wstring(i), std::to_wstring(i));
            blend->mtlOne = referenceTo(std::to_wstring((i + 1) % count));
            blend->mtlTwo = blend->mtlOne->clone();
            scene.add(blend);
        }
        // Weak, so that the scene is the only owner. If references owned their targets, the ring
        // would keep itself alive and first would not expire after clear().
        const std::weak_ptr first = scene.find(L"M0");
        EXPECT_THAT(collectNestedMaterials(first.lock(), 1), ElementsAre());
        EXPECT_TRUE(first.lock()->isEqual(first.lock()));
        QuickArchive archive;
        EXPECT_EQ(first.lock()->serialize(archive), count < 40); // rather than with some of them missing
        if (count < 40) {
            Bytes stored;
            stored.text = storedForm(*first.lock());
            EXPECT_TRUE(readsWhole(*createMaterial(12), stored));
        }
        scene.clear();
        EXPECT_TRUE(first.expired());
    }
}

TEST_F(Materials, AFileIsNotWrittenWithoutSomeOfItsReferences) {
    scene.add(make(L"Wood", L"u"));
    const auto multi = make<MaterialMulti>(L"Multi");
    OrlMatFile file;
    for (int count : {1000, 1000000}) {
        multi->subMaterials.resize(size_t(count), referenceTo(L"u"));
        // Both entries are the same multi, so the file meets 2000 references in the first round
        // and 2 million in the second, where write() must report failure.
        file.materials = {multi, multi};
        std::ostringstream out;
        EXPECT_EQ(file.write(out), count == 1000);
    }
}

TEST_F(Materials, DeepNestingIsRefused) {
    // Builds times + 1 textures of type 9 inside each other around one of type 5. The outermost
    // has no type number in the record, as the caller creates it, and each closes with one flag
    // after its child, hence times + 1 flags at the end.
    const auto inverted = [](size_t times) {
        return Bytes(Bytes(version(1), 9).times(times), version(1), 5, version(1), 0, 0, 0, 0,
                     Bytes(false).times(times + 1));
    };
    EXPECT_TRUE(readsWhole(*createTexture(9), inverted(100)));
    EXPECT_TRUE(refuses(*createTexture(9), inverted(200000)));
}

TEST_F(Materials, AllWrappersFoldIntoOneAsset) {
    const auto layered = make(L"Inner");
    // Later names count as taken too: "a" clashes with "A" and cannot become a1 because of the A1
    // that follows, so it becomes a2. A1 stays, and the last A gets the next free number, A3.
    for (const wchar_t* name : {L"A", L"a", L"A1", L"A"}) {
        layered->brdfs.push_back(createBRDF(2));
        layered->brdfs.back()->name = name;
    }
    MaterialPtr top = layered;
    const std::shared_ptr<WrapperMaterial> wrappers[] = {
        fromSample<MaterialBump>(), fromSample<MaterialAlphaContribution>(), fromSample<MaterialDisplaced>(),
        fromSample<MaterialObjectExclusion>(), fromSample<MaterialOverrideEnvironment>()};
    // exchange() makes the wrapper the new top and returns the old one, which becomes its base.
    // Inner ends up at the bottom and the environment override on top.
    for (const auto& wrapper : wrappers) wrapper->baseMaterial = std::exchange(top, wrapper);

    const Document document(layoutOf(top));
    // The parameters do not follow the order of wrapping: alpha was the second wrapper, but stands
    // last.
    EXPECT_EQ(
        document.lastAsset(),
        "double_sided=1 brdfs=/M/A,/M/a2,/M/A1,/M/A3 bump_on?=1 bump_tex_mult=2 "
        "bump_tex=/M/bump_tex/TexAColor "
        "displace_on?=1 displace_shift=3 displace_edge_length=4 displace_tex_mult=2 displace_max_subdivs=5 "
        "displace_continuity=6 displace_view_dependent=7 displace_use_globals=8 "
        "displace_tex=/M/displace_tex/TexAColor "
        "gi_tex=/M/gi_tex/TexBulge bg_tex=/M/bg_tex/TexAColor reflect_tex=/M/reflect_tex/TexInvert "
        "refract_tex=/M/refract_tex/TexBlend gi_color=4,5,6 bg_color=1,2,3 reflect_color=7,8,9 "
        "refract_color=10,11,12 "
        "bg_tex_mult=13 gi_tex_mult=14 reflect_tex_mult=15 refract_tex_mult=16 override_bg?=1 override_gi?=0 "
        "override_reflect?=1 override_refract?=0 ignore_objects?=1 short_circuit?=0 alpha=3 alpha_tex_mult=2 "
        "alpha_tex=/M/alpha_tex/TexAColor");
    // Whatever an asset refers to is written before it, so the material itself comes last.
    EXPECT_EQ(document.urls.front(), "/M/bump_tex/TexAColor");
    EXPECT_THAT(std::vector(document.urls.end() - 6, document.urls.end()),
                ElementsAre("/M/alpha_tex/TexAColor", "/M/A", "/M/a2", "/M/A1", "/M/A3", "/M"));
    EXPECT_EQ(layoutOf(fromSample<MaterialSingleBRDF>()), L"  <Assets>\n  </Assets>\n");
}

TEST_F(Materials, CombiningMaterialsHaveLayoutsOfTheirOwn) {
    const std::tuple<MaterialPtr, const wchar_t*, const char*> cases[] = {
        {fromSample<MaterialAngleBlend>(), L"\"AngleBlendMatLayout",
         "mtl_one=/A mtl_two=/B start_angle=1 stop_angle=2"},
        {fromSample<Material2Sided>(), L"\"TwoSidedMatLayout",
         "front=/A back=/B translucency=1,2,3 force_1sided?=1"},
        {fromSample<MaterialSkp2Sided>(), L"\"SkpTwoSidedMatLayout", "back=/B force_1sided?=1"},
        {fromSample<MaterialToon>(), L"\"ToonMatLayout",
         "base_mtl=/A lineColorTex=/M/color_tex/TexBlend distortTex=/M/distort_tex/TexInvert "
         "opacityTex=/M/opacity_tex/TexBulge lineWidthTex=/M/width_tex/TexAColor lineColor=7,8,9 "
         "lineColorTexMult=10 "
         "distort=5 distortTexMult=6 opacity=3 opacityTexMult=4 lineWidth=1 lineWidthTexMult=2 zThreshold=11 "
         "traceBias=12 "
         "normalThreshold=13 silhouetteMult=15 doSecondary?=0 divideByDist?=1 doSilhouetteMult?=1"}};
    for (const auto& [material, layout, parameters] : cases) {
        const std::wstring text = layoutOf(material);
        // The quotation mark in the layout ties the match to the start of the value; without it
        // TwoSidedMatLayout would also be found in SkpTwoSidedMatLayout.
        EXPECT_THAT(text, HasSubstr(layout));
        EXPECT_EQ(Document(text).lastAsset(), parameters);
        EXPECT_EQ(Document(text).parameters.at(Document(text).urls.front()), "double_sided=1 brdfs=");
    }
}

// Needs the sha256sum program. If it gives no output the sum is empty, and the comparison fails.
std::string sha256(const std::string& bytes) {
    const std::string path = testing::TempDir() + wideToUtf8(createUuidString());
    // The temporary stream is destroyed at the end of this statement, so the file is complete and
    // closed before the program reads it.
    std::ofstream(path, std::ios::binary) << bytes;
    // Only the 64 hex digits are read; the file name printed after them is left out.
    std::string sum(64, ' ');
    FILE* output = popen(("sha256sum '" + path + "'").c_str(), "r");
    sum.resize(std::fread(sum.data(), 1, sum.size(), output));
    pclose(output);
    std::remove(path.c_str());
    return sum;
}

TEST_F(Materials, AFileHasItsKnownBytes) {
    const auto wall = make(L"Wall");
    wall->brdfs = {createBRDF(1), createBRDF(2)};
    const auto rough = make<MaterialBump>(L"Rough");
    rough->baseMaterial = wall;
    OrlMatFile written, read;
    written.materials = {rough};

    std::stringstream stream;
    ASSERT_TRUE(written.write(stream));
    // A change to the stored format changes this sum, and so would anything random in the bytes,
    // such as a fresh uuid.
    EXPECT_EQ(sha256(stream.str()), "96cec6378b44c1c17fb4a4a41461344075c93ca8b5e4303bc112e523352d7941");
    ASSERT_TRUE(read.read(stream));
    EXPECT_THAT(
        Document(*read.materials.at(read.indexOf(L"ROUGH"))).urls,
        ElementsAre("/Rough/Wall/BRDFRefraction", "/Rough/Wall/BRDFDiffuse", "/Rough/Wall", "/Rough"));
    // Wall is stored inside Rough, and only the outermost materials have an index.
    EXPECT_EQ(read.indexOf(L"Wall"), -1);

    // On Linux each write to this device fails for lack of space. A buffered stream notices only
    // when flushed, so write() has to flush before it reports success.
    std::ofstream full("/dev/full");
    EXPECT_FALSE(written.write(full));
}

TEST_F(Materials, AFileThatFailsChangesNothing) {
    OrlMatFile file;
    // In the last set the first material is fit to be written and the second is not, so all must
    // be checked before the first byte goes out.
    for (const std::vector<MaterialPtr>& materials :
         {std::vector<MaterialPtr>{}, {nullptr}, {make(L"A"), createMaterial(6)}}) {
        std::ostringstream out;
        file.materials = materials;
        EXPECT_FALSE(file.write(out));
        EXPECT_EQ(out.str(), "");
    }

    const Bytes one(4, version(1), version(1), "A");
    // Among these are a record that ends after its version, counts of 0 and -1, and a version 4.
    for (const Bytes& bad : {Bytes(version(2)), Bytes(version(2), 0, one), Bytes(version(2, 1), 1, one),
                             Bytes(version(4), 1, one), Bytes(version(2), -1, one), Bytes(version(3), 1, 0),
                             Bytes(version(3), 1, -1, one)}) {
        std::istringstream in(bad.text);
        EXPECT_FALSE(file.read(in));
        // The two materials are those of the last failed write above; a failed read must leave
        // them in place.
        EXPECT_EQ(file.materials.size(), 2u);
    }
}

TEST(XmlWriter, OnlyStoredObjectsCanBeReferredTo) {
    std::wostringstream text;
    AssetXmlWriter writer(text);
    // Nothing of "a" is in the text below, so the writer has to throw before it starts the
    // parameter.
    EXPECT_THROW(writer.writeAnyParameter("a", createBRDF(2), ""), int);
    // An entity already in the path is kept and a bare ampersand is escaped, so &amp;& comes out
    // as &amp;&amp;.
    writer.writeAnyParameter("b", createLight(4), "/x&amp;&", "Label");
    writer.writeFloatParameter("c", 0.00001f, "", true);
    EXPECT_EQ(wideToUtf8(text.str()),
              R"(<parameter type="plugin" name="b" handler="default" listType="none" label="Label">
  <value>/x&amp;&amp;/LightSpot</value>
</parameter>
<parameter type="float" name="c" handler="default" listType="none" isUserData="1" label="c">
  <value>1e-05</value>
</parameter>
)");
}

} // namespace
