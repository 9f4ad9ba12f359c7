#pragma once

// Lights as the modeller's dialogs edit them. Members called stored... are kept, but mean nothing here.

#include "assets/record/families.h"

#include <array>

namespace OrlKeloCore {

// Fields that most kinds of light have. Each kind stores those that it uses.
struct ColoredLight : BaseLight {
    Color color = Color::white(), shadowColor;
    float shadowBias = 0, shadowRadius = 0, cutoffThreshold = 0.005f, storedFactor = 1;
    int units = 0, photonSubdivs = 500, causticSubdivs = 1000, shadowSubdivs = 8, storedCount = 3;
    bool enabled = true, shadows = true, affectDiffuse = true, affectSpecular = true;
};

struct MayaDirectLight : Member<MayaDirectLight, ColoredLight, 0, "MayaLightDirect"> {
    Record record() override;

    AnimatedTransform transform;
    float intensity = 1;
};

struct OmniLight : Member<OmniLight, ColoredLight, 2, "LightOmni"> {
    Record record() override;

    Transform transform = Transform::identity();
    float intensity = 30, decay = 0;
};

struct RectangleLight : Member<RectangleLight, ColoredLight, 3, "LightRectangle"> {
    Record record() override;

    Transform transform = Transform::identity();
    float intensity = 30, uSize = 1, vSize = 1;
    int subdivs = 8;
    bool storeWithIrradianceMap = false, doubleSided = false, invisible = false, lightPortal = false;
    bool noDecay = false, ignoreLightNormals = true, affectReflections = true;
};

struct SpotLight : Member<SpotLight, ColoredLight, 4, "LightSpot"> {
    Record record() override;

    Transform transform = Transform::identity();
    float intensity = 50, decay = 0, coneAngle = 1, penumbraAngle = 0;
    bool barnDoor = false;
    float barnDoorLeft = 20, barnDoorRight = 20, barnDoorTop = 20, barnDoorBottom = 20;

private:
    void writeLastParameters(AssetXmlWriter&) override;
};

// The sun and the air that it shines through. A sky keeps a set of its own.
struct SunSettings {
    AnimatedTransform transform;
    Vector upVector{0, 0, 1};
    float shadowBias = 0, turbidity = 3, waterVapour = 2, intensityMultiplier = 1, sizeMultiplier = 1;
    float photonRadius = 50, photonEmitDistance = 150, ozone = 0.35f;
    int photonSubdivs = 500, causticSubdivs = 1000, shadowSubdivs = 8;
    bool shadows = true;
};

struct SunLight : Member<SunLight, BaseLight, 5, "SunLight">, SunSettings {
    SunLight() = default;
    SunLight(std::wstring name, std::wstring uuid) : uuid(std::move(uuid)), name(std::move(name)) {}

    Record record() override;
    LightPtr clone() override; // with a uuid of its own

    // A document holds each sun's asset once, at the top; writer.writtenSunLights has its url for those that
    // refer to it.
    void writeXML(AssetXmlWriter&, const std::wstring& parentUrl) override;
    std::wstring urlBelow(const std::wstring& url) const override { return url; }

    bool enabled = true, invisible = false;
    std::wstring uuid = createUuidString(), name;
};

struct IESLight : Member<IESLight, ColoredLight, 6, "LightIES"> {
    IESLight() { photonSubdivs = 8; }
    Record record() override;

    Transform transform = Transform::identity();
    Color filterColor = Color::white();
    float intensity = 1;
    bool softShadows = false;
    std::wstring iesFile;
};

// A sphere light has no asset: its record is only kept.
struct SphereLight : Member<SphereLight, BaseLight, 7> {
    Record record() override;
    void writeXML(AssetXmlWriter&, const std::wstring&) override {}

    Transform transform = Transform::identity();
    std::array<Color, 2> storedColors{Color::white(), Color()};
    std::array<float, 4> storedFloats{0, 0.005f, 1, 1};
    std::array<int, 4> storedInts{500, 1000, 0, 8};
    std::array<bool, 5> storedFlags{true, true, false, false, false};
    std::array<bool, 3> laterFlags{true, true, true};
};

// The sun that every new sky refers to. Reading a scene or a sky replaces its content.
const std::shared_ptr<SunLight>& defaultSunLight();
bool readDefaultSunLight(QuickArchive&); // a record that is refused changes nothing

// Puts the default sun back as it was, so that one conversion does not show in the next.
class DefaultSunKeeper {
public:
    DefaultSunKeeper() = default;
    DefaultSunKeeper(const DefaultSunKeeper&) = delete;
    ~DefaultSunKeeper() { *defaultSunLight() = std::move(before); }

private:
    SunLight before = *defaultSunLight();
};

} // namespace OrlKeloCore
