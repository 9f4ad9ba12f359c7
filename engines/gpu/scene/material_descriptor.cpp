/*
 * Turns the text by which a material describes itself into records for devices: one record for
 * each layer, and one list of texture steps that all layers share. describeMaterial gets the text,
 * parseDescriptor splits it into layers where the material has a hierarchy, and a LayerParser
 * reads each layer line by line over the defaults of makeRecord. The meaning of a line depends on
 * those before it: a keyword such as diffuse, reflection_ior or fog chooses a target, and the
 * colors, numbers and texture settings that follow go there until the next target. Lines with
 * unknown keywords are passed over.
 */
#include "engines/gpu/scene/material_descriptor.h"

#include "engines/gpu/scene/descriptor_lines.h"

#include <optional>

namespace KUtils::gpu {

namespace {

// A constant grey with alpha 1 and the identity as its transform. The values are given by
// position, so they must keep the order of TextureSlot's fields.
TextureSlot makeSlot(float grey) {
    return {{grey, grey, grey, 1}, ownColor, 1, {1, 0, 0, 0, 1, 0, 0, 0, 1}, 0, 0, 0, 1, 1, 0, -1};
}

// The record before its descriptor is read. As on the processor, both sides of a material are alike unless
// the descriptor says otherwise.
MaterialRecord makeRecord() {
    MaterialRecord record{};
    std::ranges::fill(record.slots, makeSlot(0));
    for (int slot : {opacitySlot, bumpAmountSlot, reflectionGlossinessSlot, hilightGlossinessSlot,
                     refractionGlossinessSlot, metalGlossinessSlot, metalFlakesGlossinessSlot})
        record.slots[slot] = makeSlot(1);
    // No weight yet: -1 stays distinct from a weight of 0 that the descriptor sets.
    record.slots[weightSlot] = makeSlot(-1);
    // Bumps and normals are not colors, so they begin as linear. Their multiplier is 0 until a
    // color_mult line sets it.
    for (int slot : {bumpSlot, metalFlakesNormalsSlot}) {
        record.slots[slot].color[3] = record.slots[slot].colorMult = 0;
        record.slots[slot].colorSpace = 0;
    }
    record.reflectionIor = record.refractionIor = 1.6f;
    record.flags = mtlDoubleSided | mtlLocksGlossiness | mtlClampsColors | mtlVisibleToCamera |
                   mtlVisibleToReflections | mtlVisibleToRefractions | mtlVisibleToGI | mtlVisibleToShadows |
                   mtlFixesDarkEdges;
    record.brdfType = record.glossyAsDiffuse = 1;
    // -1 marks a depth that the descriptor does not mention; a line without a number gives 0
    // instead.
    record.reflectionDepth = record.refractionDepth = -1;
    return record;
}

// The extinction of black fog. It is finite, as a way without length lets all light pass.
constexpr float blackFog = 1e30f;

struct Keyword {
    std::string_view name;
    int meaning;
    int extra = 0;
};
// Null for a name that is not in the table, by which the parser knows to try the next meaning of a
// line.
template<size_t n> const Keyword* find(const Keyword (&table)[n], std::string_view name) {
    const Keyword* found = std::ranges::find(table, name, &Keyword::name);
    return found == std::end(table) ? nullptr : found;
}

// `meaning` is the slot, `extra` a flag that the keyword also sets.
constexpr Keyword slotKeywords[] = {
    {"diffuse", diffuseSlot},
    {"reflection", reflectionSlot},
    {"refraction", refractionSlot},
    {"emission", emissionSlot},
    {"opacity", opacitySlot},
    {"weight_map", weightSlot},
    {"transparency", transparencySlot},
    {"bump_amount", bumpAmountSlot},
    {"reflection_glossiness", reflectionGlossinessSlot},
    {"hilight_glossiness", hilightGlossinessSlot},
    {"refraction_glossiness", refractionGlossinessSlot},
    {"bump", bumpSlot},
    {"metal_reflection", metalReflectionSlot, mtlHasMetal},
    {"metal_flakes", metalFlakesSlot, mtlHasMetal},
    {"metal_glossiness", metalGlossinessSlot, mtlHasMetal},
    {"metal_flakes_glossiness", metalFlakesGlossinessSlot, mtlHasMetal},
    {"metal_flakes_normals", metalFlakesNormalsSlot, mtlHasMetal},
    {"refraction_exitcolor", exitColorSlot, mtlHasExitColor},
};
// `meaning` is the flag, `extra` its value where the line has none.
constexpr Keyword switchKeywords[] = {
    {"affect_shadows", mtlAffectsShadows, 0},
    {"double_sided", mtlDoubleSided, 1},
    {"reflection_fresnel", mtlFresnel, 0},
    {"lock_glossiness", mtlLocksGlossiness, 1},
    {"reflect_on_backside", mtlReflectsOnBack, 0},
    {"clamp_colors", mtlClampsColors, 1},
    {"visible_to_camera", mtlVisibleToCamera, 1},
    {"visible_to_reflections", mtlVisibleToReflections, 1},
    {"visible_to_refractions", mtlVisibleToRefractions, 1},
    {"visible_to_gi", mtlVisibleToGI, 1},
    {"visible_to_shadows", mtlVisibleToShadows, 1},
    {"fix_dark_edges", mtlFixesDarkEdges, 1},
    {"emission_no_gi", mtlEmissionNoGI, 0},
    {"refraction_facets", mtlHasFacets, 1},
    {"emission_on_back", mtlShinesOnBack, 1},
    {"hilight_within_depth", mtlLimitsHilight, 1},
};
// `meaning` is an index into the slot's transform. uvw_transform fills the same array, so in one
// slot the two can overwrite each other.
constexpr Keyword blendKeywords[] = {
    {"blend_globaltype", blendKind}, {"texacolorop_mode", blendKind}, {"layer_mode", blendKind},
    {"blend_dir", blendDirection},   {"blend_type", blendType},       {"blend_fresnel_ior", blendFresnelIor},
    {"blend_near_dist", blendNear},  {"blend_far_dist", blendFar},    {"blend_refract_ior", blendRefractIor},
};

// Reads one layer and is used once, as parse uses up the lines. The steps belong to the caller and
// grow from layer to layer, so the indices in `next` count through the whole material.
class LayerParser {
public:
    // The text is only viewed, so it has to outlive the parser.
    LayerParser(std::string_view text, std::vector<TextureSlot>& steps) : lines(text), steps(steps) {}

    MaterialRecord parse() {
        // The first reader that accepts a line ends the search. After an ior or fog line slot is
        // null, so a float or color there can't reach a slot; the same holds for slot lines before
        // the first target.
        while (lines.next())
            if (!chooseTarget() && !readMaterialValue() && slot && !readColor()) readSlotValue();
        // A layer that names no slot up to emissionSlot, such as an empty one, becomes a plain
        // grey instead of black.
        if (!namesLayer) record.slots[diffuseSlot] = makeSlot(0.5f);
        return record;
    }

private:
    bool is(std::string_view keyword) const { return lines.keyword == keyword; }

    bool chooseTarget() {
        const Keyword* chosen = find(slotKeywords, lines.keyword);
        if (!chosen && !is("reflection_ior") && !is("refraction_ior") && !is("fog")) return false;
        // After a choice exactly one of slot, ior and readsFog is set, which also ends the former
        // target.
        slot = chosen ? &record.slots[chosen->meaning] : nullptr;
        ior = is("reflection_ior")   ? &record.reflectionIor
              : is("refraction_ior") ? &record.refractionIor
                                     : nullptr;
        readsFog = is("fog");
        record.flags |= chosen ? chosen->extra : readsFog ? mtlHasFog : 0;
        // This compares slot numbers, so the order of the slots decides which of them count as
        // naming the layer.
        namesLayer |= chosen && chosen->meaning <= emissionSlot;
        return true;
    }

    // Takes the lines that concern the whole layer. A float is accepted only after an ior line and
    // a color only after fog; otherwise the result is false and the line goes on to the slot. A
    // fog color turns into its negative logarithm: 1 gives 0, 0.5 gives about 0.69, and 0 would be
    // infinite but is cut to blackFog. fog_mult scales what is already there, so it must come
    // after the color, which would overwrite the product.
    bool readMaterialValue() {
        // For example, double_sided without a number sets the flag, and double_sided 0 clears it.
        if (const Keyword* flag = find(switchKeywords, lines.keyword))
            record.flags =
                lines.number(flag->extra) ? record.flags | flag->meaning : record.flags & ~flag->meaning;
        else if (is("two_sided"))
            record.layerKind = twoSidedLayer;
        else if (is("treat_glossy_as_diffuse"))
            record.glossyAsDiffuse = lines.number(0);
        else if (is("brdf_type"))
            record.brdfType = lines.number(1);
        else if (is("reflection_maxdepth"))
            record.reflectionDepth = lines.number(0);
        else if (is("refraction_maxdepth"))
            record.refractionDepth = lines.number(0);
        else if (is("bumpIsNormalMap") || is("bumpMaya"))
            record.slots[bumpSlot].flags |= is("bumpMaya") ? slotIsMayaBump : slotIsNormalMap;
        else if (is("gi_transparency_cutoff"))
            record.solidBelow = lines.number(0.0f);
        else if (is("float") && ior)
            *ior = lines.number(0.0f);
        else if (is("color") && readsFog)
            for (float& extinction : record.fogExtinction)
                extinction = std::min(blackFog, -std::log(lines.number(0.0f)));
        else if (is("fog_mult"))
            for (const float mult = lines.number(1.0f); float& extinction : record.fogExtinction)
                extinction *= mult;
        else
            return false;
        return true;
    }

    // color_value and float_value count only where neither color nor float has set the slot.
    bool readColor() {
        const bool isExplicit = is("color") || is("float");
        if (!isExplicit && !is("color_value") && !is("float_value")) return false;
        // The line still counts as read, or readSlotValue would be asked about it, too.
        if (!isExplicit && slot->flags & slotHasValue) return true;
        // One number fills red, green and blue and leaves alpha as it is, while a color without a
        // fourth number sets alpha to 1.
        if (lines.keyword.starts_with("float"))
            std::fill_n(slot->color, 3, lines.number(0.0f));
        else
            for (int i = 0; i < 4; i++) slot->color[i] = lines.number(i < 3 ? 0.0f : 1.0f);
        if (isExplicit) slot->flags |= slotHasValue;
        return true;
    }

    // Each of the three axes has two bits, so crop fills bits 0 to 5 and wrap bits 6 to 11. "wrap
    // 1 0 1" sets bits 6 and 10. The old bits are cleared first, as the new ones are merged by or;
    // a missing number counts as 1.
    void readAddressing(int shift) {
        slot->addressing &= ~(0x3F << shift);
        for (int axis = 0; axis < 3; axis++) slot->addressing |= (lines.number(1) & 3) << (shift + 2 * axis);
    }

    void readSlotValue() {
        if (const Keyword* blend = find(blendKeywords, lines.keyword))
            slot->transform[blend->meaning] = lines.number(0.0f);
        if (is("blend_explicit_dir")) lines.read(std::span(slot->transform).subspan(blendExplicitDir, 3));
        if (is("bitmap")) slot->bitmap = lines.number(0);
        if (is("bitmap_mult")) slot->bitmapMult = lines.number(1.0f);
        if (is("map_channel")) slot->mapChannel = lines.number(0);
        if (is("gamma")) {
            slot->gamma = lines.number(0.0f);
            // A color_space line further down still replaces this.
            slot->colorSpace = gammaSpace; // the slot of a bump begins as linear
        }
        if (is("color_space")) slot->colorSpace = lines.number(0);
        if (is("color_mult")) slot->colorMult = lines.number(1.0f);
        if (is("crop")) readAddressing(0);
        if (is("wrap")) readAddressing(6);
        if (is("uvw_transform")) lines.read(slot->transform);
        if (is("blendColor")) slot->flags |= slotBlendsColor;
        if (is("compatibility_with") && lines.number(0)) slot->flags |= slotOfSecondHost;
        // Toggled rather than set, so that two inversions cancel each other.
        if (is("invert_color")) slot->flags ^= slotInvertsColor;
        if (is("invert_alpha")) slot->flags ^= slotInvertsAlpha;
        // The product puts a number from 0 to 3 into the flag's bit and the one above it.
        if (is("alpha_from_intensity")) slot->flags |= (lines.number(1) & 3) * slotAlphaIsIntensity;
        if (is("subtex")) {
            // The link has to be written first: slot may itself point into steps, and emplace_back
            // can move them. Later lines then go to the new step. With steps empty, two subtex
            // lines after diffuse link the slot to step 0 and step 0 to step 1.
            slot->next = int(steps.size());
            slot = &steps.emplace_back(makeSlot(0));
        }
    }

    DescriptorLines lines;
    std::vector<TextureSlot>& steps;
    MaterialRecord record = makeRecord();
    // Points into record or, after a subtex line, at the newest of the steps.
    TextureSlot* slot = nullptr;
    float* ior = nullptr;
    bool readsFog = false, namesLayer = false;
};

// Links are indices into the result of splitLayers, with -1 for none.
struct CoatLayer {
    std::string text; // without that of its children
    int lastChild = -1, nextSibling = -1;
};

// Splits a descriptor into its nested layers. Text after the last end tag is ignored.
std::vector<CoatLayer> splitLayers(std::string_view text) {
    constexpr std::string_view begin = "<coatlayer_begin>", end = "<coatlayer_end>";
    std::vector<CoatLayer> layers(1);
    // `open` is a stack of the layers around the current place, from the outermost, layer 0, to
    // the innermost. Reading stops when layer 0 is closed or no end tag is left.
    for (std::vector<size_t> open{0}; !open.empty() && text.find(end) != text.npos;) {
        // A missing begin tag gives npos, the greatest value, so the end tag that the loop has
        // made sure of wins.
        const size_t at = std::min(text.find(begin), text.find(end));
        // This reference holds just until emplace_back below, which may move the layers; for the
        // same reason the stack holds indices.
        CoatLayer& top = layers[open.back()];
        top.text += text.substr(0, at);
        const bool begins = text.substr(at).starts_with(begin);
        text.remove_prefix(at + (begins ? begin : end).size());
        if (!begins) {
            open.pop_back();
            continue;
        }
        // size() is the index that the new layer is about to get, so the links must be set before
        // it is added. A first child always directly follows its parent, and nextSibling leads
        // from there to the others.
        if (top.lastChild >= 0) layers[size_t(top.lastChild)].nextSibling = int(layers.size());
        top.lastChild = int(layers.size());
        open.push_back(layers.size());
        layers.emplace_back();
    }
    return layers;
}

} // namespace

MaterialDescription parseDescriptor(std::string_view text, bool isLayered) {
    MaterialDescription description;
    // The records are added in the order of the split layers, so nextSibling is also a valid index
    // into description.layers. Without a hierarchy the whole text is one layer.
    for (const CoatLayer& layer :
         isLayered ? splitLayers(text) : std::vector<CoatLayer>{{std::string(text)}}) {
        MaterialRecord& record =
            description.layers.emplace_back(LayerParser(layer.text, description.steps).parse());
        if (isLayered) record.nextLayer = layer.nextSibling;
        // Children decide the kind: without them even a two_sided layer becomes single, and with
        // them a layer is coated unless two_sided was read.
        if (layer.lastChild < 0)
            record.layerKind = singleLayer;
        else if (record.layerKind == singleLayer)
            record.layerKind = coatedLayer;
    }
    return description;
}

MaterialDescription describeMaterial(RTMtlInterface& material, OCLData& data) {
    ShaderSource hierarchy, descriptor;
    // The text of the hierarchy is not used; whether the material writes one tells if the
    // descriptor is to be split at layer tags.
    const bool isLayered = material.writeSource("hierarchy", "", "HierarchyDescriptor", hierarchy, data);
    material.writeSource("color", "", "MaterialDescriptor", descriptor, data);
    // A material that writes no text still gets one layer, the grey default.
    return parseDescriptor(descriptor.getText() ? descriptor.getText() : "", isLayered);
}

} // namespace KUtils::gpu
