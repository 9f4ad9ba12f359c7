/*
 * Describes how each kind of light is stored and shown as XML, and manages the shared default sun.
 * createLight makes the object for a type number, and its record() then lists the fields in
 * archive order with the versions that hold them and their places in the asset. Suns differ from
 * the other lights: they carry a uuid, by which the writer knows which of them already have an
 * asset. One sun is shared by the whole program, and reading replaces its content in place.
 */
#include "assets/model/lights.h"

#include "assets/record/asset_xml_writer.h"

namespace OrlKeloCore {

// The transform is missing in version 1, a plain key in version 2 and an animated transform from 3
// on. It has no xml entry, so the asset does not show it.
Record MayaDirectLight::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(shadowColor).since(4).xml(2, "shadowColor"),
        field(shadowBias).xml(3, "shadowBias"),
        field(intensity).xml(5, "intensity"),
        field(storedFactor),
        field(causticSubdivs).xml(6, "causticSubdivs"),
        field(photonSubdivs).xml(7, "photonSubdivs"),
        field(storedCount),
        field(enabled).xml(9, "enabled"),
        field(shadows).since(2).xml(10, "shadows"),
        field(shadowSubdivs).since(2).xml(8, "shadowSubdivs"),
        field(shadowRadius).since(2).xml(4, "shadowRadius"),
        plainKey(transform).only(2),
        field(transform).since(3).uncompared(),
    };
    return {Versions(1, 4), std::move(fields)};
}

// Later fields stand between older ones, not just at the end. A version 1 record skips
// shadowColor, cutoffThreshold and units, goes on to enabled and stops there; version 3 has
// shadowColor right after color. Moving an entry therefore breaks files that exist.
Record OmniLight::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(shadowColor).since(3).xml(2, "shadowColor"),
        field(cutoffThreshold).since(3).xml(3, "cutoffThreshold"),
        field(shadowBias).xml(4, "shadowBias"),
        field(decay).xml(5, "decay"),
        field(intensity).xml(6, "intensity"),
        field(storedFactor),
        field(units).since(3).xml(8, "units"),
        field(photonSubdivs).xml(9, "photonSubdivs"),
        field(causticSubdivs).xml(10, "causticSubdivs"),
        field(storedCount),
        field(enabled).xml(12, "enabled"),
        field(shadows).since(2).xml(13, "shadows"),
        field(shadowSubdivs).since(2).xml(11, "shadowSubdivs"),
        field(shadowRadius).since(2).xml(7, "shadowRadius"),
        field(transform).since(2).xml(16, "transform"),
        field(affectDiffuse).since(4).xml(14, "affectDiffuse"),
        field(affectSpecular).since(4).xml(15, "affectSpecular"),
    };
    return {Versions(1, 4), std::move(fields)};
}

// Caustic subdivisions come before photon subdivisions here, the reverse of OmniLight and
// SpotLight. Both are ints, so swapping them would raise no error but exchange the values, such as
// the defaults 1000 and 500. This light stores its own subdivs and leaves the inherited
// shadowSubdivs and shadowRadius out of both record and asset.
Record RectangleLight::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(shadowColor).since(3).xml(2, "shadowColor"),
        field(cutoffThreshold).since(3).xml(3, "cutoffThreshold"),
        field(shadowBias).xml(4, "shadowBias"),
        field(intensity).xml(5, "intensity"),
        field(storedFactor),
        field(units).since(3).xml(8, "units"),
        field(subdivs).xml(11, "subdivs"),
        field(causticSubdivs).xml(10, "causticSubdivs"),
        field(photonSubdivs).xml(9, "photonSubdivs"),
        field(storedCount),
        field(doubleSided).xml(13, "doubleSided"),
        field(invisible).xml(14, "invisible"),
        field(lightPortal).xml(15, "lightPortal"),
        field(noDecay).xml(16, "noDecay"),
        field(enabled).xml(12, "enabled"),
        field(storeWithIrradianceMap).xml(17, "storeWithIrradianceMap"),
        field(ignoreLightNormals).xml(18, "ignoreLightNormals"),
        field(shadows).since(2).xml(19, "shadows"),
        field(transform).since(2).xml(23, "transform"),
        field(uSize).since(2).xml(6, "u_size"),
        field(vSize).since(2).xml(7, "v_size"),
        field(affectDiffuse).since(4).xml(20, "affectDiffuse"),
        field(affectSpecular).since(4).xml(21, "affectSpecular"),
        field(affectReflections).since(4).xml(22, "affectReflections"),
    };
    return {Versions(1, 4), std::move(fields)};
}

// The barn doors arrive with version 3, but not together: the four sizes follow cutoffThreshold,
// while the switch for them follows enabled.
Record SpotLight::record() {
    Fields fields = {
        field(color).xml(1, "color"),
        field(shadowColor).since(3).xml(2, "shadowColor"),
        field(cutoffThreshold).since(3).xml(3, "cutoffThreshold"),
        field(barnDoorLeft).since(3).xml(4, "barnDoorLeft"),
        field(barnDoorRight).since(3).xml(5, "barnDoorRight"),
        field(barnDoorTop).since(3).xml(6, "barnDoorTop"),
        field(barnDoorBottom).since(3).xml(7, "barnDoorBottom"),
        field(shadowBias).xml(8, "shadowBias"),
        field(decay).xml(9, "decay"),
        field(intensity).xml(10, "intensity"),
        field(storedFactor),
        field(units).since(3).xml(14, "units"),
        field(photonSubdivs).xml(15, "photonSubdivs"),
        field(causticSubdivs).xml(16, "causticSubdivs"),
        field(storedCount),
        field(enabled).xml(18, "enabled"),
        field(barnDoor).since(3).xml(19, "barnDoor"),
        field(shadows).since(2).xml(20, "shadows"),
        field(shadowSubdivs).since(2).xml(17, "shadowSubdivs"),
        field(shadowRadius).since(2).xml(11, "shadowRadius"),
        field(transform).since(2).xml(23, "transform"),
        field(coneAngle).since(2).xml(12, "coneAngle"),
        field(penumbraAngle).since(2).xml(13, "penumbraAngle"),
        field(affectDiffuse).since(4).xml(21, "affectDiffuse"),
        field(affectSpecular).since(4).xml(22, "affectSpecular"),
    };
    return {Versions(1, 4), std::move(fields)};
}

// legacyMode is the same for each spot light and no field of the record, so it appears in the
// asset but not in the archive.
void SpotLight::writeLastParameters(AssetXmlWriter& writer) {
    writer.writeBoolParameter("legacyMode", true, "Legacy Mode", true);
}

// The transform changes both form and position: up to version 3 it is a plain key at the very
// start, from version 4 on an animated transform at the very end. The uuid and name have no xml
// entry, so they stay out of the asset's parameters.
Record SunLight::record() {
    Fields fields = {
        plainKey(transform).until(3),
        field(upVector).xml(1, "up_vector"),
        field(shadowBias).xml(2, "shadowBias"),
        field(turbidity).xml(3, "turbidity"),
        field(waterVapour).xml(4, "water_vapour"),
        field(intensityMultiplier).xml(5, "intensity_multiplier"),
        field(sizeMultiplier).xml(6, "size_multiplier"),
        field(photonRadius).xml(7, "photon_radius"),
        field(photonEmitDistance).xml(8, "photon_emit_distance"),
        field(ozone).xml(9, "ozone"),
        field(photonSubdivs).xml(10, "photonSubdivs"),
        field(causticSubdivs).xml(11, "causticSubdivs"),
        field(shadowSubdivs).xml(12, "shadow_subdivs"),
        field(shadows).xml(14, "shadows"),
        field(uuid).since(2).uncompared(),
        field(name).since(2).uncompared(),
        field(enabled).since(3).xml(13, "enabled"),
        field(invisible).since(3).xml(15, "invisible"),
        field(transform).since(4).xml(16, "transform"),
    };
    return {Versions(1, 4), std::move(fields)};
}

LightPtr SunLight::clone() {
    auto other = std::make_shared<SunLight>(*this);
    // writeXML tells suns apart by uuid. With the same one, the copy would count as written
    // already and its own settings would not reach the document.
    other->uuid = createUuidString();
    return other;
}

// The parent's url is ignored, since suns stand at the top. The number comes from how many suns
// were written before: the first gets /SunLight, the second /SunLight1, the third /SunLight2.
void SunLight::writeXML(AssetXmlWriter& writer, const std::wstring&) {
    const size_t earlier = writer.writtenSunLights.size();
    const std::wstring url = L"/SunLight" + (earlier > 0 ? std::to_wstring(earlier) : L"");
    // emplace does nothing when the uuid is known, so the sun keeps its first url and gets no
    // second asset.
    if (writer.writtenSunLights.emplace(uuid, url).second) writeAssetAt(writer, url);
}

// The intensity was added in version 3 and so ends the record, though it is seventh in the asset.
// The path of the IES file is left out of comparisons but still written as a parameter.
Record IESLight::record() {
    Fields fields = {
        field(transform).xml(1, "transform"),
        field(color).xml(2, "color"),
        field(shadowColor).xml(3, "shadowColor"),
        field(filterColor).xml(4, "filter_color"),
        field(shadowBias).xml(5, "shadowBias"),
        field(cutoffThreshold).xml(6, "cutoffThreshold"),
        field(photonSubdivs).xml(8, "photonSubdivs"),
        field(causticSubdivs).xml(9, "causticSubdivs"),
        field(shadowSubdivs).xml(10, "shadow_subdivs"),
        field(enabled).xml(11, "enabled"),
        field(shadows).xml(12, "shadows"),
        field(softShadows).xml(13, "soft_shadows"),
        field(iesFile).uncompared().xml(16, "ies_file"),
        field(affectDiffuse).since(2).xml(14, "affectDiffuse"),
        field(affectSpecular).since(2).xml(15, "affectSpecular"),
        field(intensity).since(3).xml(7, "intensity"),
    };
    return {Versions(1, 3), std::move(fields)};
}

// The array sizes and their order are the file format: one transform, 2 colors, 4 floats, 4 ints
// and 5 flags make 16 fields in version 1, and 3 more flags make 19 in version 2. The loops take
// references so that reading fills the arrays and not copies.
Record SphereLight::record() {
    Fields fields = {field(transform)};
    for (Color& value : storedColors) fields.push_back(field(value));
    for (float& value : storedFloats) fields.push_back(field(value));
    for (int& value : storedInts) fields.push_back(field(value));
    for (bool& value : storedFlags) fields.push_back(field(value));
    for (bool& value : laterFlags) fields.push_back(field(value).since(2));
    return {Versions(1, 2), std::move(fields)};
}

// The type numbers come from the light types themselves: 0 and 2 to 7. No type in this list has
// number 1.
LightPtr createLight(int typeId) {
    return createOneOf<BaseLight, MayaDirectLight, OmniLight, RectangleLight, SpotLight, SunLight, IESLight,
                       SphereLight>(typeId);
}

// Made at the first call, with a fixed uuid. Callers get the shared pointer itself, so they all
// see one object.
const std::shared_ptr<SunLight>& defaultSunLight() {
    static const auto sun = std::make_shared<SunLight>(L"Default", L"{D3BE9766-E4AA-418b-81A9-23414A2BA98D}");
    return sun;
}

bool readDefaultSunLight(QuickArchive& archive) {
    // The content is assigned and the pointer kept, so skies that already refer to the default sun
    // see the new settings. The uuid is replaced along with the rest.
    SunLight stored;
    if (!stored.deserialize(archive)) return false;
    *defaultSunLight() = stored;
    return true;
}

} // namespace OrlKeloCore
