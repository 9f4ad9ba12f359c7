/*
 * Describes how each texture is stored and exported. Every record() binds a list of fields to the
 * members of the object it is called on, with version limits and XML names attached, and returns
 * it with the versions it knows. The order of a list is the order of the stored values, so lines
 * cannot be moved freely. The sky adds steps of its own, because its sun may be missing,
 * unreadable or shared with the default sun. createTexture() turns a stored type number into the
 * object whose record is then read.
 */
#include "assets/model/textures.h"

#include "assets/record/asset_xml_writer.h"

namespace OrlKeloCore {

// Each companion is listed twice: first the types of uvwgen and bitmap, then their records in the
// same order, and tile last. Joining the two lines of a companion into one would change the stored
// layout.
Record BitmapTexture::record() {
    Fields fields = {
        field(uvwgen).typeOnly(),
        field(bitmap).typeOnly(),
        field(uvwgen).recordOnly().xml("uvwgen"),
        field(bitmap).recordOnly().xml("bitmap").under("buffer"),
        field(tile).xml("tile"),
    };
    return {Versions(1), std::move(fields)};
}

// A stored black_color of 65/255 is exported as its complement, 190/255. A version 1 record holds
// just the first four values; the multipliers and textures belong to version 2, where the four
// multipliers come before the four textures.
Record FresnelTexture::record() {
    Fields fields = {
        field(white_color).xml("white_color", As::complement),
        field(black_color).xml("black_color", As::complement),
        field(fresnel_ior).xml("fresnel_ior"),
        field(refract_ior).xml("refract_ior"),
        field(black_color_tex_mult).since(2).xml("black_color_tex_mult"),
        field(white_color_tex_mult).since(2).xml("white_color_tex_mult"),
        field(fresnel_ior_tex_mult).since(2).xml("fresnel_ior_tex_mult"),
        field(refract_ior_tex_mult).since(2).xml("refract_ior_tex_mult"),
        field(black_color_tex).since(2).xml("black_color_tex").under("reflection_tex"),
        field(white_color_tex).since(2).xml("white_color_tex").under("refraction_tex"),
        field(fresnel_ior_tex).since(2).xml("fresnel_ior_tex"),
        field(refract_ior_tex).since(2).xml("refract_ior_tex"),
    };
    return {Versions(1, 2), std::move(fields)};
}

Record UVWTexture::record() { return {Versions(1), {field(uvwgen).bare().xml("uvwgen")}}; }

Record NoiseTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"),
        field(color1_tex).xml("color1_tex"),
        field(color2_tex).xml("color2_tex"),
        field(color1).xml("color1"),
        field(color2).xml("color2"),
        field(persistence).xml("persistence"),
        field(amplitude_ratio).xml("amplitude_ratio"),
        field(frequency_ratio).xml("frequency_ratio"),
        field(frequency1).xml("frequency1"),
        field(amplitude1).xml("amplitude1"),
        field(size).xml("size"),
        field(mix_ratio).xml("mix_ratio"),
        field(bias).xml("bias"),
        field(color1_tex_mult).xml("color1_tex_mult"),
        field(color2_tex_mult).xml("color2_tex_mult"),
        field(octaves).xml("octaves"),
        field(noiseType).xml("noiseType"),
        field(inflection).xml("inflection"),
    };
    return {Versions(1), std::move(fields)};
}

Record AColorTexture::record() { return {Versions(1), {field(texture).xml("texture")}}; }

// The two multipliers have no XML name here, so they belong to the record alone. They come after
// the tile flags and are absent from version 1.
Record CheckerTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"),
        field(white_color).bare().xml("white_color"),
        field(black_color).bare().xml("black_color"),
        field(tile_u).xml("tile_u"),
        field(tile_v).xml("tile_v"),
        field(white_color_tex_mult).since(2),
        field(black_color_tex_mult).since(2),
    };
    return {Versions(1, 2), std::move(fields)};
}

// The version 2 multipliers stand in the middle: a version 1 record goes from fill_color straight
// to u_width. Moving them to the end would make version 2 records read widths as multipliers.
Record GridTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"),
        field(line_color).bare().xml("line_color"),
        field(fill_color).bare().xml("fill_color"),
        field(line_color_tex_mult).since(2),
        field(fill_color_tex_mult).since(2),
        field(u_width).xml("u_width"),
        field(v_width).xml("v_width"),
    };
    return {Versions(1, 2), std::move(fields)};
}

// The single tile flag gets the XML name of the first direction here; writeLastParameters() adds
// the second.
Record ClothTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"), field(gap_color).xml("gap_color"), field(u_color).xml("u_color"),
        field(v_color).xml("v_color"),      field(u_width).xml("u_width"),     field(v_width).xml("v_width"),
        field(tile).since(2).xml("tile_u"),
    };
    return {Versions(1, 2), std::move(fields)};
}

// The plug-in has a flag for each direction but the record holds one, so a tile of false gives
// false for both tile_u and tile_v.
void ClothTexture::writeLastParameters(AssetXmlWriter& writer) { writer.writeBoolParameter("tile_v", tile); }

Record BulgeTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"),
        field(u_width).xml("u_width"),
        field(v_width).xml("v_width"),
    };
    return {Versions(1), std::move(fields)};
}

Record InvertTexture::record() {
    Fields fields = {
        field(texture).bare().xml("texture").under("base_texture"),
        field(invert_alpha).xml("invert_alpha"),
    };
    return {Versions(1), std::move(fields)};
}

// Each multiplier is stored next to its texture and tied to it by onlyWith(), so the two lines of
// a pair have to stay together and in this order.
Record BlendTexture::record() {
    Fields fields = {
        field(color_a).xml("color_a"),           field(color_a_tex_mult).since(2).onlyWith(color_a),
        field(color_b).xml("color_b"),           field(color_b_tex_mult).since(2).onlyWith(color_b),
        field(blend_amount).xml("blend_amount"),
    };
    return {Versions(1, 2), std::move(fields)};
}

Record RampTexture::record() {
    Fields fields = {
        field(uvwgen).bare().xml("uvwgen"),
        field(colors).bare().xml("colors"),
        field(positions).xml("positions"),
        field(u_wave).xml("u_wave"),
        field(v_wave).xml("v_wave"),
        field(type).xml("type"),
        field(interpolation).xml("interpolation"),
    };
    return {Versions(1), std::move(fields)};
}

// Version 1 is nothing but the sun. Version 2 brings the settings, with the transform right after
// the sun; version 3 has it after the uuid instead and adds the default sun at the end. The last
// two steps must keep their order: the default sun has to be read before sunIsDefault() can point
// the sky at it.
Record SkyTexture::record() {
    Fields fields = {
        oldSunRecord().only(1),
        sunRecord().since(2),
        plainKey(transform).only(2),
        field(upVector).since(2),
        field(shadowBias).since(2),
        field(turbidity).since(2),
        field(waterVapour).since(2),
        field(intensityMultiplier).since(2),
        field(sizeMultiplier).since(2),
        field(photonRadius).since(2),
        field(photonEmitDistance).since(2),
        field(ozone).since(2),
        field(photonSubdivs).since(2),
        field(causticSubdivs).since(2),
        field(shadowSubdivs).since(2),
        field(shadows).since(2),
        field(sky_flag).since(2),
        field(uuid).since(2).anyCase(),
        field(transform).since(3),
        step(readDefaultSunLight, nested(*defaultSunLight()).write).since(3),
        sunIsDefault().since(3),
    };
    return {Versions(1, 3), std::move(fields)};
}

// The sun is stored as one byte, whether there is one, and its record without a type number.
bool SkyTexture::readSun(QuickArchive& archive) {
    // A zero byte leaves sun as it was and counts as success.
    if (!archive.take<uint8_t>()) return true;
    // The record is read into a new light because sun may point at the default sun, which others
    // can hold too. The new light is in place before it is read, so it stays there even when
    // reading fails.
    sun = std::make_shared<SunLight>();
    return sun->deserialize(archive);
}

// The sun is the last thing in a sky's old record, so a sun that cannot be read leaves the sky with a plain
// one.
Field SkyTexture::oldSunRecord() {
    // The result of readSun() is dropped, so a failure does not fail the sky. By then sun already
    // points at the new light.
    return step([this](QuickArchive& archive) {
        readSun(archive);
        return true;
    });
}

Field SkyTexture::sunRecord() {
    // Asks sunLight() and not sun: a light of another class counts as no sun and is stored as a
    // zero byte with nothing behind it.
    const auto write = [this](QuickArchive& archive) {
        archive.writeByte(sunLight() != nullptr);
        return !sunLight() || sun->serialize(archive);
    };
    return field(sun).storedBy([this](QuickArchive& archive) { return readSun(archive); }, write);
}

// One byte tells whether the sky's sun is the default one. The uuids are compared and not the
// pointers, since readSun() makes a separate object even for a record of the default sun.
Field SkyTexture::sunIsDefault() {
    const auto read = [this](QuickArchive& archive) {
        // Replaces the light that sunRecord() has just read, so that the sky shares the default
        // sun again. The default sun is asked for when the byte is read, not when the step is
        // built, because the step before may have replaced it.
        if (archive.take<uint8_t>()) sun = defaultSunLight();
        return true;
    };
    const auto write = [this](QuickArchive& archive) {
        archive.writeByte(sunLight() && equalIgnoringCase(sunLight()->uuid, defaultSunLight()->uuid));
        return true;
    };
    return step(read, write);
}

// The cast relies on Member::clone() giving back a SkyTexture. The copy holds its own uuid before
// anyone else sees it.
TexturePtr SkyTexture::clone() {
    const auto other = std::static_pointer_cast<SkyTexture>(Member::clone());
    other->uuid = createUuidString();
    return other;
}

// The sun goes first because writeLastParameters() looks up its address among the sun lights
// already written.
void SkyTexture::writeXML(AssetXmlWriter& writer, const std::wstring& parentUrl) {
    if (sun) sun->writeXML(writer, L"");
    Member::writeXML(writer, parentUrl);
}

// Needs an entry in writtenSunLights under the sun's uuid whenever there is a SunLight. Without
// one, the parameter gets the fixed address.
void SkyTexture::writeLastParameters(AssetXmlWriter& writer) {
    writer.writeAnyParameter("sun", sun,
                             sunLight() ? writer.writtenSunLights.at(sunLight()->uuid) : L"/SunLight");
}

// Each class carries its number in its Member base, such as 0 for BitmapTexture and 12 for
// SkyTexture. A new texture has to be listed here too, or its number has no class to match.
TexturePtr createTexture(int typeId) {
    return createOneOf<BaseTexture, BitmapTexture, FresnelTexture, UVWTexture, NoiseTexture, CheckerTexture,
                       AColorTexture, GridTexture, ClothTexture, BulgeTexture, InvertTexture, BlendTexture,
                       RampTexture, SkyTexture>(typeId);
}

// An empty path gives null, which callers have to expect. Whether the file exists is not checked.
TexturePtr createBitmapTextureForFile(const std::wstring& path) {
    if (path.empty()) return nullptr;
    const auto buffer = std::make_shared<BitmapBuffer>();
    buffer->file = path;
    const auto texture = std::make_shared<BitmapTexture>();
    // A new BitmapTexture has neither generator nor bitmap, so both are set here; the generator
    // keeps its defaults, such as channel 1.
    texture->uvwgen = std::make_shared<GenChannelUVW>();
    texture->bitmap = buffer;
    return texture;
}

} // namespace OrlKeloCore
