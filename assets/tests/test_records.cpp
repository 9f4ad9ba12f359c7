// What holds for every stored class.

#include "assets/model/brdfs.h"
#include "assets/model/materials.h"
#include "assets/model/scene_materials.h"
#include "assets/options/physical_camera.h"
#include "assets/tests/samples.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>

using namespace OrlKeloCore;

namespace {

// googletest makes a new fixture for each test, so keeper lives for just one test and the shared
// list of scene materials is emptied before each body runs. Without this, the outcome of a test
// could depend on those that ran before it.
class Records : public testing::Test {
    void SetUp() override { SceneMaterials::getInstance()->clear(); }
    DefaultSunKeeper keeper;
};

// Names a sample for failure messages. The version is taken from the third byte of the record,
// which other tests below rely on too.
std::string nameOf(const Sample& sample, const Bytes& bytes) {
    return wideToUtf8(sample.create()->category()) + " " + std::to_string(sample.type) + ", version " +
           std::to_string(bytes.text[2]);
}

// Returns the object even if reading failed: the expectation only records the failure, so the
// caller goes on and its own comparisons fail as well.
std::shared_ptr<StoredAsset> read(const Sample& sample, const Bytes& bytes) {
    const auto object = sample.create();
    EXPECT_TRUE(readsWhole(*object, bytes));
    return object;
}

// Gives the text of the last asset in the document, or an empty text for an object that puts none
// there.
std::string parametersOf(StoredAsset& object) {
    const Document document(object);
    return document.urls.empty() ? "" : document.lastAsset();
}

// Compares the two texts word by word at the same positions and returns the words of the first
// that differ. For "a=1 b=2 c=3" against "a=1 b=5 c=3" this is "b=2". It stops at the end of the
// shorter text, so surplus words go unnoticed, and a parameter missing in the middle would make
// those after it differ.
std::string differences(const std::string& parameters, const std::string& usual) {
    std::istringstream ours(parameters), theirs(usual);
    std::string different;
    for (std::string a, b; ours >> a && theirs >> b;)
        if (a != b) different += (different.empty() ? "" : " ") + a;
    return different;
}

// Calls the check with two objects as members of their family.
template<class Check>
void inFamily(const std::shared_ptr<StoredAsset>& a, const std::shared_ptr<StoredAsset>& b,
              const Check& check) {
    // The check is a generic lambda, so it has to be called with pointers of the family's own
    // type, which isEqual and clone work on. The first object selects the family; the second is
    // cast to it and arrives as null if it belongs elsewhere. An object of none of the families
    // below passes without any check.
    const auto tryAs = [&]<class Family>(std::shared_ptr<Family> first) {
        if (first) check(first, std::dynamic_pointer_cast<Family>(b));
    };
    tryAs(std::dynamic_pointer_cast<BaseBitmap>(a));
    tryAs(std::dynamic_pointer_cast<BaseUVW>(a));
    tryAs(std::dynamic_pointer_cast<BaseTexture>(a));
    tryAs(std::dynamic_pointer_cast<Base_BRDF>(a));
    tryAs(std::dynamic_pointer_cast<BaseMaterial>(a));
    tryAs(std::dynamic_pointer_cast<BaseLight>(a));
    tryAs(std::dynamic_pointer_cast<BaseCamera>(a));
}

// Covers each sample in three ways: the type number, the bytes after a round trip and the
// parameters in a document. The tests below build on the first two, since they start from an
// object read in the same way.
TEST_F(Records, TheNewestVersionIsWrittenAsItWasRead) {
    for (const Sample& sample : samples()) {
        SCOPED_TRACE(nameOf(sample, sample.newest));
        const auto object = read(sample, sample.newest);
        EXPECT_EQ(object->typeId(), sample.type);
        EXPECT_EQ(storedForm(*object), sample.newest.text);
        EXPECT_EQ(parametersOf(*object), sample.parameters);
    }
}

TEST_F(Records, EveryOlderVersionIsRead) {
    for (const Sample& sample : samples()) {
        // Versions count from 1, so a class whose newest version is 4 needs three older samples.
        // Raising the version of a class without adding a sample of the one before fails here.
        EXPECT_EQ(int(sample.older.size()), sample.newest.text[2] - 1) << nameOf(sample, sample.newest);
        for (const OldVersion& old : sample.older) {
            SCOPED_TRACE(nameOf(sample, old.bytes));
            const auto object = read(sample, old.bytes);
            // An old record is checked in one of two ways. If becomes is set, the object has to be
            // stored as exactly these bytes; otherwise only the parameters that differ from those
            // of the newest sample are compared.
            if (old.becomes)
                EXPECT_EQ(storedForm(*object), old.becomes->text);
            else
                EXPECT_EQ(differences(parametersOf(*object), sample.parameters), old.differences);
        }
    }
}

TEST_F(Records, OtherVersionsAndCutRecordsAreRefused) {
    for (const Sample& sample : samples()) {
        SCOPED_TRACE(nameOf(sample, sample.newest));
        const uint32_t newest = sample.newest.text[2];
        // Only the first four bytes are exchanged and the rest stays a good record of the newest
        // version, so nothing but the version can be the reason to refuse it.
        for (uint32_t word : {version(0), version(newest + 1), version(newest + 64), version(newest, 1)}) {
            Bytes other = sample.newest;
            std::memcpy(other.text.data(), &word, sizeof word);
            EXPECT_TRUE(refuses(*sample.create(), other)) << word;
        }
        // A new object reads each shortened record, so a refusal can't come from the state that an
        // earlier one left behind. The last round reads an empty record.
        for (Bytes cut = sample.newest; !cut.text.empty();) {
            cut.text.pop_back();
            EXPECT_TRUE(refuses(*sample.create(), cut)) << cut.text.size();
        }
    }
}

// Those that no older version shows.
TEST_F(Records, Defaults) {
    // The parts that several records share. The literals need their types: an int 1 and a float 1
    // have different bytes, so writing 1 for 1.f changes the expectation.
    const Bytes name(version(2), "DefaultMaterial", ""), zero(0.f), one(1.f), none(false);
    const Bytes white = one.times(3), black = zero.times(3);
    const Bytes unmoved(version(1), black, white, black, black);
    const Bytes fresnel(version(2), white, Bytes(65 / 255.f).times(3), 1.55f, 1.55f, one.times(4),
                        none.times(4));
    const auto keyed = [](float value) { return Bytes(version(1), 1, 8, true, 0.0, value); };
    const std::pair<std::shared_ptr<StoredAsset>, Bytes> cases[] = {
        {createBitmap(0), Bytes(version(1), 1, 0.15f, 1.f, "")},
        {createUVW(4), Bytes(version(2), shiftedBy(0), shiftedBy(0), 0, 0, 1, unmoved, unmoved)},
        {createTexture(4), Bytes(version(2), 0, version(1), shiftedBy(0), unmoved, 5, version(1), white, one,
                                 5, version(1), black, one, true, true, one, one)},
        {createBRDF(8), Bytes(version(6), one.times(8), 0.01f, 8, 0, 5, one.times(4), none.times(3), true, 1,
                              fresnel, zero, zero, version(4), "BRDFReflection", true, false, false)},
        {createMaterial(5), Bytes(version(3), none.times(3), black, one, none, none, black, one, name)},
        {createMaterial(8),
         Bytes(version(1), name, none.times(5), zero.times(12), one.times(4), none.times(4))},
        {createMaterial(11), Bytes(version(1), name, none, none, one, one)},
        {createMaterial(12), Bytes(version(1), name, none, none, 75.f, 150.f)},
        {createMaterial(14), Bytes(version(2), none, 1.5f, one, none, one, one, none, zero, one, none, black,
                                   one, none, 0.95f, 0.02f, 0.7f, one, true, false, name, false, 1.5f)},
        {std::make_shared<PhysicalCamera>(),
         Bytes(version(2), 0, 36.f, keyed(40), one, zero, 8.f, zero, 30.f, 180.f, zero, zero, 200.f, 0,
               keyed(200), 0, 200.f, zero, 1, white, 1, 0, 5, black, 0, 0, 6)}};
    // The objects come straight from their constructors and have read nothing, so the stored bytes
    // are their defaults. A changed default shows here and also changes what new objects write.
    for (const auto& [object, stored] : cases)
        EXPECT_EQ(storedForm(*object), stored.text) << wideToUtf8(object->pluginType());
}

// A factory answers an unknown number with null instead of an object of some other class. A record
// that names such a number for a child is refused as a whole.
TEST_F(Records, NumbersWithoutAClassMakeNothing) {
    for (int type : {-1, 0, 3, 33}) EXPECT_FALSE(createBRDF(type));
    for (int type : {-1, 1, 8}) EXPECT_FALSE(createLight(type));
    EXPECT_FALSE(createMaterial(15) || createTexture(13) || createUVW(2) || createBitmap(1));
    // No texture has the number 99. The twenty zero words after it are there so that the record
    // doesn't simply end too early.
    EXPECT_TRUE(refuses(*createTexture(10), Bytes(version(2), true, 99, Bytes(0).times(20))));
    EXPECT_TRUE(refuses(*createMaterial(6),
                        Bytes(version(1), version(1), 5, 4, version(1), version(1), "", version(1), "")));
}

// These objects are new and lack a child that their record can't do without. Writing has to notice
// this before the first byte: with a version already in the archive, whatever is written next
// would stand behind half a record.
TEST_F(Records, NothingIsWrittenWithoutANeededChild) {
    const std::shared_ptr<StoredAsset> incomplete[] = {createTexture(0), createTexture(6), createMaterial(0),
                                                       createMaterial(3), createMaterial(6)};
    for (const auto& object : incomplete) {
        QuickArchive archive;
        EXPECT_FALSE(object->serialize(archive));
        EXPECT_EQ(archive.bytesLeft(), 0u);
    }
}

TEST_F(Records, ClonesAreEqualAndDefaultsAreNot) {
    for (const Sample& sample : samples()) {
        SCOPED_TRACE(nameOf(sample, sample.newest));
        const auto object = read(sample, sample.newest);
        // Objects of these two classes aren't equal even to their own clone, so both comparisons
        // with a clone below expect the opposite for them.
        const bool isAlone =
            dynamic_cast<SkyTexture*>(object.get()) || dynamic_cast<MaterialInstance*>(object.get());
        inFamily(object, sample.create(), [&](auto stored, auto fresh) {
            const auto clone = stored->clone();
            EXPECT_EQ(stored->isEqual(clone), !isAlone);
            // A sample has to differ from a new object in both directions, which also means that a
            // sample may not consist of defaults alone. Comparing with null gives false and
            // doesn't fail.
            EXPECT_FALSE(stored->isEqual(fresh) || fresh->isEqual(stored) || stored->isEqual(nullptr));
            // Resetting a filled clone has to lead back to the state of a new object.
            // MaterialSingleBRDF is the exception: its child survives the reset, so it still
            // differs.
            clone->reset();
            const bool keepsItsChild = dynamic_cast<MaterialSingleBRDF*>(object.get());
            EXPECT_EQ(fresh->isEqual(clone), !isAlone && !keepsItsChild);
        });
    }
}

TEST_F(Records, WhatComparisonsOverlook) {
    // Changes one thing in a new object and compares it with another new one. The parameter is a
    // function pointer so that the class can be deduced from it; a lambda isn't converted during
    // deduction, which is why each call puts a plus in front of it.
    const auto equalAfter = []<class Class>(void (*change)(Class&)) {
        const auto changed = std::make_shared<Class>();
        change(*changed);
        return Class().isEqual(changed);
    };
    // The same change counts for one light and not for the other: the transform is overlooked in a
    // MayaDirectLight but compared in a SunLight.
    EXPECT_TRUE(equalAfter(+[](MayaDirectLight& light) { light.transform.setKey({}, 1); }));
    EXPECT_FALSE(equalAfter(+[](SunLight& light) { light.transform.setKey({}, 1); }));
    EXPECT_TRUE(equalAfter(+[](SunLight& light) { light.name = L"other"; }));
    EXPECT_TRUE(equalAfter(+[](IESLight& light) { light.iesFile = L"other"; }));
    EXPECT_TRUE(equalAfter(+[](Glass_BRDF& layer) { layer.name = L"other"; }));
    EXPECT_FALSE(equalAfter(+[](Glass_BRDF& layer) { layer.storedInt++; }));
    // This differs only because a new Mirror_BRDF already has a texture here, which the change
    // takes away.
    EXPECT_FALSE(equalAfter(+[](Mirror_BRDF& layer) { layer.transparency_tex = nullptr; }));
    EXPECT_FALSE(equalAfter(+[](BlendTexture& texture) { texture.color_a_tex_mult = 2; }));
    EXPECT_TRUE(equalAfter(+[](MaterialBump& bump) { bump.name = L"other"; }));
    EXPECT_FALSE(equalAfter(+[](MaterialLinked& link) { link.idData.setNumber(1); }));
    EXPECT_FALSE(createBRDF(4)->isEqual(createBRDF(8)));
    // File names are compared without regard to case.
    EXPECT_TRUE(createBitmapTextureForFile(L"a.png")->isEqual(createBitmapTextureForFile(L"A.PNG")));
    EXPECT_FALSE(createBitmapTextureForFile(L"a.png")->isEqual(createBitmapTextureForFile(L"b.png")));
}

TEST_F(Records, WhatClonesShareAndHowTheyAreNamed) {
    const auto sheet = std::make_shared<Material2Sided>();
    const auto toon = std::make_shared<MaterialToon>();
    sheet->name = L"Sheet 2";
    sheet->uuid = L"id";
    // One texture hangs in two places, so the copy can show that the two classes treat it
    // differently.
    sheet->translucencyTex = toon->distortTex = createTexture(4);
    sheet->front = toon;
    toon->name = L"Toon1";
    toon->baseMaterial = createMaterial(1);
    toon->baseMaterial->name = L"Base1";

    // Keeping names reaches the sheet and its front but not the base material below the toon,
    // which loses its number both times. Otherwise digits at the end are cut off and a space
    // becomes an underscore: "Sheet 2" turns into "Sheet_" and "Toon1" into "Toon". The uuid is
    // emptied in both cases.
    for (bool keepsNames : {false, true}) {
        const auto copy =
            std::static_pointer_cast<Material2Sided>(keepsNames ? sheet->cloneKeepingName() : sheet->clone());
        const auto& front = static_cast<MaterialToon&>(*copy->front);
        EXPECT_EQ(copy->name, keepsNames ? L"Sheet 2" : L"Sheet_");
        EXPECT_EQ(copy->uuid, L"");
        // The sheet's copy points to the same texture, so a change made through one is seen in the
        // other. The toon's copy gets a texture of its own.
        EXPECT_EQ(copy->translucencyTex, sheet->translucencyTex);
        EXPECT_NE(front.distortTex, toon->distortTex);
        EXPECT_EQ(front.name, keepsNames ? L"Toon1" : L"Toon");
        EXPECT_EQ(front.baseMaterial->name, L"Base");
    }
}

TEST_F(Records, ASkyCarriesTheDefaultSun) {
    SkyTexture sky, second;
    // The sun is stored with a turbidity of 7 and then set to 2, so the value tells whether a read
    // has reached the shared sun.
    defaultSunLight()->turbidity = 7;
    Bytes stored;
    stored.text = storedForm(sky);
    defaultSunLight()->turbidity = 2;

    Bytes cut = stored;
    // The record ends ten bytes early. The refused read must not leave the default sun half
    // changed, so its name and turbidity are checked afterwards.
    cut.text.resize(cut.text.size() - 10);
    EXPECT_TRUE(refuses(second, cut));
    EXPECT_EQ(defaultSunLight()->name, L"Default");
    EXPECT_EQ(defaultSunLight()->turbidity, 2);

    // A full read doesn't make a new sun: the sky points to the default one, whose values are
    // overwritten for everyone who uses it.
    ASSERT_TRUE(readsWhole(second, stored));
    EXPECT_EQ(second.sun, defaultSunLight());
    EXPECT_EQ(defaultSunLight()->turbidity, 7);
    EXPECT_TRUE(refuses(second, Bytes(version(2), true, version(9), Bytes(0).times(100))));
}

TEST_F(Records, ADocumentHoldsEachSunOnce) {
    FresnelTexture skies;
    skies.black_color_tex = createTexture(12);
    // A cloned sky gets its own sun, while skies from createTexture share the default one. The
    // document thus holds six assets: the Fresnel texture, three skies and two suns, the second of
    // them named "/SunLight1".
    skies.white_color_tex = skies.black_color_tex->clone();
    skies.fresnel_ior_tex = createTexture(12);
    const Document document(skies);
    EXPECT_EQ(document.urls.size(), 6u);
    EXPECT_EQ(document.parameters.at("/TexFresnel/reflection_tex/TexSky"), "sun=/SunLight");
    EXPECT_EQ(document.parameters.at("/TexFresnel/refraction_tex/TexSky"), "sun=/SunLight1");
    EXPECT_EQ(document.parameters.at("/TexFresnel/fresnel_ior_tex/TexSky"), "sun=/SunLight");
}

} // namespace
