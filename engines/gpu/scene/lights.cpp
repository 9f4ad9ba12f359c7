/*
 * Packs the scene's lights into arrays for devices and reports as losses what devices can't show.
 * For each light packLights appends a block of LightTraits and then the record that the light
 * itself makes, and the light's offset points at the record. Lights that are off or make no record
 * get no number, so a light's number can differ from its place in the scene's list. The numbers
 * index the offsets and the selection table, and the node tables hold them to lead from a surface
 * back to its light. LightNodes finds the nodes that are a light's surface, and tieToNodes writes
 * them into the copied record.
 */
#include "engines/gpu/scene/lights.h"

#include "engines/gpu/scene/descriptor_lines.h"
#include "engines/gpu/source/compose.h"
#include "plugins/common/gpu/gpu_losses.h"
#include "plugins/common/textures/inputs.h"
#include "sdk/params/parameter.h"
#include "sdk/sampling/environment_layouts.h"

#include <kelo/light.h>
#include <kelo/light_manager.h>
#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <bit>
#include <set>

namespace KUtils::gpu {

namespace {

bool hasOwnChance(int type) {
    constexpr int sampledRecord = 4;
    return type == directRecord || type == sampledRecord || type == domeRecord;
}

// Reads a light's parameters at the frame's time. Several kinds of lights have them by the same names.
struct LightParameters {
    bool has(const char* name) const { return table.findParam(name) >= 0; }
    float get(const char* name, float otherwise = 0) const {
        KeloPluginParameter* parameter = has(name) ? plugin.paramList.getParam(name) : nullptr;
        // A declared parameter that is missing from the list gives the default of its declaration.
        // `otherwise` is left for names that the plugin does not declare, or declares without a
        // default.
        if (has(name) && !parameter) parameter = table.getParamDecl(table.findParam(name)).def;
        return parameter ? parameter->getFloat(0, frame.t) : otherwise;
    }
    TraceTransform getPlacement() const {
        TraceTransform placement = plugin.getParameter("transform")->getTransform(0, frame.t);
        // Because the offset is taken out here, the toBeam that tellOfBeam derives expects points
        // relative to the scene offset.
        placement.offs -= frame.getSceneOffset();
        return placement;
    }

    // Devices have one number for all surfaces: of a texture the middle.
    Range<float> getAmbientShade() const {
        // A light without this parameter counts as fully shaded, which makeTraits turns into an
        // ambient part of 0.
        if (!has("ambient_shade")) return {1, 1};
        const FloatInput shade{0, plugin.paramList.getBound<TextureFloatInterface*>("ambient_shade")};
        return shade.boundsAt(frame.t);
    }

    KeloPlugin& plugin;
    const KeloFrameData& frame;
    const KeloParameterListDesc& table = *static_cast<KeloPluginDesc*>(plugin.getDesc())->paramListDesc;
};

void tellOfDecay(const LightParameters& light, LightTraits& traits) {
    // noDecay wins over the other two. Of these decay_type goes first, and a light that declares
    // neither gets 2.
    traits.decay = light.get("noDecay") ? 0 : light.get(light.has("decay_type") ? "decay_type" : "decay", 2);
    traits.decayStart = light.get("decay_start");
    // Attenuation that is off is told by its distances: near shrinks to the span from 0 to 0, and
    // far moves out to `unlimited`.
    const bool isNear = light.get("near_attenuation") != 0, isFar = light.get("far_attenuation") != 0;
    traits.nearStart = isNear ? light.get("near_attenuation_start") : 0;
    traits.nearEnd = isNear ? light.get("near_attenuation_end") : 0;
    traits.farStart = isFar ? light.get("far_attenuation_start") : unlimited;
    traits.farEnd = isFar ? light.get("far_attenuation_end") : unlimited;
}

// Tells the kinds of beams apart by the parameters a light has: coneAngle makes a cone, fallsize
// together with overshoot a beam with a hot spot. Any other light keeps the zeroed beam from
// makeTraits.
void tellOfBeam(const LightParameters& light, int recordType, LightTraits& traits) {
    if (light.has("coneAngle")) {
        // coneAngle spans the whole cone, whereas beamSize holds angles from its axis.
        const float angle = light.get("coneAngle") / 2;
        // A positive penumbra lies outside the cone and a negative one inside, so min and max put
        // the smaller angle first. With a coneAngle of 0.8, a penumbra of 0.1 gives 0.4 and 0.5,
        // and one of -0.1 gives 0.3 and 0.4. The limit keeps the sum at -angle or above.
        const float penumbra = std::max(light.get("penumbraAngle"), -2 * angle);
        traits.beam = light.get("falloffType") != 0 ? smoothCone : linearCone;
        traits.beamSize[0] = std::min(angle, angle + penumbra);
        traits.beamSize[1] = std::max(angle, angle + penumbra);
    }
    if (!light.has("fallsize") || !light.has("overshoot")) return;
    const bool isRectangular = light.get("shape_type") != 0;
    // overshoot goes before the shape, yet the sizes below are still written for an open beam.
    traits.beam = light.get("overshoot") != 0 ? openBeam : isRectangular ? rectangularBeam : roundBeam;
    const float size = light.get("fallsize"), aspect = isRectangular ? light.get("rect_aspect", 1) : 1;
    // The fallsize of a spot is an angle, and the tangent of its half is the extent at distance 1.
    // The root shares the aspect between both sides, so that their product stays the same: a
    // tangent of 0.5 and an aspect of 4 give 1 and 0.25. For other lights fallsize is the width
    // itself, and the aspect changes just the second side.
    const float width = recordType == spotRecord ? std::tan(size / 2) * std::sqrt(aspect) : size;
    traits.beamSize[0] = width;
    traits.beamSize[1] = width / aspect;
    // A fraction of fallsize; for a spot this is a ratio of angles, not of their tangents.
    traits.hotSpot = light.get("hotspot") / size;
    const TraceTransform placement = light.getPlacement();
    // The inverse below scales the light's third axis to length 1, so the true length has to be
    // kept apart.
    traits.reach = placement.m.f[2].length();
    const Transform toBeam = inverse(placement).toTransform();
    // The first nine floats take the three vectors of the matrix, the next three the offset.
    for (int i = 0; i < 3; i++) std::copy_n(&toBeam.m.f[i].x, 3, traits.toBeam + 3 * i);
    std::copy_n(&toBeam.offs.x, 3, traits.toBeam + 9);
}

LightTraits makeTraits(const LightParameters& light, int recordType) {
    LightTraits traits{};
    traits.followsLevel = light.get("use_global_light_level");
    traits.castsShadows = light.get("shadows", 1);
    // A switch that is off turns the product into 0. A light that lacks the switch or the
    // contribution counts the missing one as 1.
    traits.diffuse = light.get("affectDiffuse", 1) * light.get("diffuse_contribution", 1);
    traits.specular = light.get("affectSpecular", 1) * light.get("specular_contribution", 1);
    if (recordType <= spotRecord && !light.has("shadowShape")) {
        constexpr float degree = 0.017453293f;
        const float radius = light.get("shadowRadius");
        // With shadowRadiusMode set the radius is an angle in degrees, and its tangent is kept: 45
        // gives 1. Otherwise the radius is kept as it is.
        traits.softness = light.get("shadowRadiusMode") != 0 ? std::tan(radius * degree) : radius;
    }
    const Range<float> shade = light.getAmbientShade();
    // A texture between 0.2 and 0.6 has the middle 0.4 and gives 0.6.
    traits.ambient = 1 - (shade.min + shade.max) / 2;
    tellOfDecay(light, traits);
    tellOfBeam(light, recordType, traits);
    return traits;
}

// Devices know the image of a dome only where it is a file that lies around the scene as it is.
DomeImage describeDomeImage(const LightParameters& light, OCLBitmapTable& bitmaps) {
    // A number of -1 means that devices get no image, and each early return below hands out this
    // state.
    DomeImage image{.number = -1, .layout = unknownLayout, .axes = {}, .flips = {}};
    auto* input = light.plugin.paramList.getBound<TextureInterface*>("dome_tex");
    KeloPlugin* texture = light.get("use_dome_tex") && input ? getKeloPlugin(input->getPlugin()) : nullptr;
    if (!texture || !texture->getParameter("bitmap") || !texture->getParameter("uvwgen")) return image;
    KeloPlugin* generator = getKeloPlugin(texture->getParameter("uvwgen")->getObject(0, light.frame.t));
    if (!generator) return image;
    ShaderSource text;
    bool isPlain = true;
    for (const auto& [part, output] : {std::pair(texture, "color"), {generator, "parameters"}}) {
        // Each part has data of its own, so that its losses can be judged by the part that was
        // asked. The bitmap table is shared, which keeps the image's number valid for all lights.
        OCLData data(&bitmaps);
        if (auto* described = queryInterface<RTTexInterface>(part))
            described->writeSource(output, "", "MaterialDescriptor", text, data);
        // Asked by the texture, the generator tells that surfaces ignore its flips. The sky has them.
        isPlain &= std::ranges::none_of(data.getLosses(), [&](const OCLData::Loss& loss) {
            return loss.how.starts_with("ignores") &&
                   (part == generator || loss.type != generator->getPluginTypeName());
        });
    }
    // Both parts have written into the same text, so one pass finds the bitmap of the texture and
    // the mapping of its generator.
    for (DescriptorLines lines(text.getText() ? text.getText() : ""); lines.next();) {
        // A nested texture or inverted colors would make the sky differ from the file, so either
        // rules the image out.
        isPlain &= lines.keyword != "subtex" && lines.keyword != "invert_color";
        if (lines.keyword == "bitmap") image.number = lines.number(-1.0f);
        if (lines.keyword == "env_mapping") image.layout = lines.number(-1.0f);
        if (lines.keyword == "env_hvflips") lines.read(image.flips);
        if (lines.keyword == "env_tex_transform")
            for (auto& axis : image.axes) lines.read(std::span(axis, 3));
    }
    const int layout = int(image.layout);
    // The number alone tells whether the image counts: layout, axes and flips keep what was read
    // even where it becomes -1.
    if (!isPlain || layout == unknownLayout || layout == layoutScreen) image.number = -1;
    return image;
}

// Which light each static, or each moving, node is the surface of; -1: none.
struct LightNodes {
    LightNodes(std::unique_ptr<ScenePackage> package, size_t nodeCount)
        // The plain node that packNodes adds needs an entry, too.
        : package(std::move(package)), lights(nodeCount + 1, -1) {}

    // Returns the nodes that show this light, in the order of the package, and marks them with the
    // light's number. The package lists a light once for each instance, so there can be several
    // nodes; a light without a surface gives an empty list.
    std::vector<int> claim(RTLightInterface* light, int number) {
        std::vector<int> nodes;
        for (size_t i = 0; i < package->lights.size(); i++)
            if (package->lights[i] == light) {
                nodes.push_back(package->lightInstances[i]);
                lights[size_t(nodes.back())] = number;
            }
        return nodes;
    }

    std::unique_ptr<ScenePackage> package;
    std::vector<int> lights;
};

// Writes into a light's record which nodes are its surface. Word 1 tells where their room begins; the index
// of the light's image stands at a fixed distance behind them.
void tieToNodes(std::span<float> record, const std::vector<int>& nodes, bool hasBitmap, int bitmap) {
    auto write = [&](size_t offset, int value) {
        // A record whose word 1 is negative has no room for nodes and stays unchanged, as does one
        // whose room would end too early. The check runs on floating-point numbers, before the
        // cast: a negative float has no valid size_t.
        if (record.size() > 1 && record[1] >= 0 && double(record[1]) + double(offset) < double(record.size()))
            record[size_t(record[1]) + offset] = float(value);
    };
    // With word 1 at 20 and the nodes 7 and 9, words 21 and 22 take the nodes and word 27 takes
    // the image. Word 20 itself is left alone.
    for (size_t i = 0; i < nodes.size(); i++) write(1 + i, nodes[i]);
    if (hasBitmap && !nodes.empty()) write(5 + nodes.size(), bitmap);
}

// Whether devices heed a light's parameter: its record or its LightTraits hold it.
bool isKnown(const std::string& parameter) {
    // getGpuForm reports parameters by this list, so a name that is missing here is told as
    // ignored even if the traits hold it.
    static const std::set<std::string> known{
        "enabled", "transform", "color", "intensity", "units", "shadows", "shadowBias", "affectDiffuse",
        "affectSpecular", "affectReflections", "diffuse_contribution", "specular_contribution",
        "use_global_light_level", "nsamples", "invisible", "noDecay", "doubleSided", "lightPortal",
        // Parameters of beams and points
        "ambient_shade", "decay", "decay_type", "decay_start", "near_attenuation", "near_attenuation_start",
        "near_attenuation_end", "far_attenuation", "far_attenuation_start", "far_attenuation_end", "fallsize",
        "hotspot", "shape_type", "rect_aspect", "overshoot", "coneAngle", "penumbraAngle", "falloffType",
        "shadowRadius", "shadowRadiusMode", "areaSpeculars", "storeWithIrradianceMap", "diffuseMult",
        "bumped_below_surface_check",
        // Parts of useDecayRegions, which stands for them all
        "startDistance1", "endDistance1", "startDistance2", "endDistance2", "startDistance3", "endDistance3",
        // Parameters of surfaces and skies
        "u_size", "v_size", "radius", "sphere_segments", "rect_tex", "use_rect_tex", "dome_tex",
        "use_dome_tex", "dome_spherical", "dome_targetRadius", "dome_emitRadius"};
    return known.contains(parameter);
}

// Null for a light that is off: spots and directional lights would give a record all the same.
RTLightInterface* getGpuForm(LightInterface* light, KeloRenderer& renderer, Losses& losses) {
    KeloPlugin* plugin = light ? getKeloPlugin(light->getPlugin()) : nullptr;
    KeloPluginParameter* enabled = plugin ? plugin->getParameter("enabled") : nullptr;
    // A light that has no enabled parameter counts as on.
    if (!plugin || (enabled && !enabled->getBool(0, renderer.getFrameData()->t))) return nullptr;
    auto* form = queryInterface<RTLightInterface>(plugin);
    // On devices only diffuse rays find the sky behind a portal.
    if (light->isPortal() && !renderer.getSequenceData()->gi.on)
        losses.tell(plugin, "lets no light in without indirect light");
    losses.tell(plugin, form ? findIgnoredParameters(*plugin, isKnown) : "does not shine");
    // Equal bounds mean that one number loses nothing; otherwise makeTraits keeps just their
    // middle.
    const Range<float> shade = LightParameters{*plugin, *renderer.getFrameData()}.getAmbientShade();
    if (shade.min != shade.max) losses.tell(plugin, "has one ambient_shade for all surfaces");
    return form;
}

// Lights without a form for devices stay in the list as null. Thus a place in it is also the place
// in the light manager's list, which packLights logs as the index. Without a list of lights the
// result is empty.
std::vector<RTLightInterface*> findLights(KeloRenderer& renderer, Losses& losses) {
    std::vector<RTLightInterface*> found;
    if (auto* all = queryInterface<LightListInterface>(renderer.getSequenceData()->lightManager))
        for (LightInterface* light : *all->getLightList())
            found.push_back(getGpuForm(light, renderer, losses));
    return found;
}

} // namespace

std::vector<float> makeSelectionTable(const std::vector<int>& types) {
    // `others > 0` adds one share for all other lights together, or none if there are none. A dome
    // and two lights without a share of their own make a share of 1 / 2, which the two split into
    // 0.25 each; in this order the table is 0.5, 0.75, 1.
    const auto own = double(std::ranges::count_if(types, hasOwnChance)), others = double(types.size()) - own;
    const double share = 1 / (own + (others > 0));
    std::vector<float> table;
    double sum = 0;
    for (int type : types) table.push_back(float(sum += hasOwnChance(type) ? share : share / others));
    // Rounding can leave the last sum a little below 1, and a draw above it would find no light.
    if (!table.empty()) table.back() = 1;
    return table;
}

PackedLights packLights(KeloRenderer& renderer, RTRayserver& server, OCLBitmapTable& bitmaps, const Log& log,
                        Losses& losses) {
    const std::vector<RTLightInterface*> lights = findLights(renderer, losses);
    LightNodes still(server.getStaticScenePackage(ScenePackage::lightsOnly), server.staticInstances.size());
    LightNodes moving(server.getMovingScenePackage(ScenePackage::lightsOnly), server.movingInstances.size());
    log.info("Number of lights: %i", int(lights.size()));
    log.info("Number of area lights: %i", int(still.package->lights.size()));
    log.info("Number of moving area lights: %i", int(moving.package->lights.size()));

    OCLData data(&bitmaps);
    std::vector<int> types, offsets, domes, images;
    std::vector<float> floats;
    for (int i = 0; RTLightInterface * light : lights) {
        // `index` counts every light of the list and serves the log; `number` counts those with a
        // record and is what devices see.
        const int index = i++, number = int(types.size());
        RTLightData* record = light ? light->newRTLightData(&data) : nullptr;
        if (!record) continue;
        types.push_back(record->type);
        const LightParameters parameters{*getKeloPlugin(light->getPlugin()), *renderer.getFrameData()};
        LightTraits traits = makeTraits(parameters, record->type);
        if (record->type == domeRecord) traits.image = describeDomeImage(parameters, bitmaps);
        if (record->type == domeRecord && traits.image.number >= 0)
            images.push_back(int(traits.image.number));
        // The cast needs LightTraits to be trivially copyable and to fill whole floats.
        const auto words = std::bit_cast<std::array<float, sizeof(LightTraits) / sizeof(float)>>(traits);
        floats.insert(floats.end(), words.begin(), words.end());
        // Taken between the two inserts, the offset points at the record, and the traits end right
        // before it.
        offsets.push_back(int(floats.size()));
        floats.insert(floats.end(), record->data, record->data + size_t(record->byteSize) / sizeof(float));
        // The record is gone after this, so the code below asks types.back() and works on the copy
        // in floats.
        light->deleteRTLightData(record);
        // These are places in the light data, not numbers of lights.
        if (types.back() == domeRecord) domes.push_back(offsets.back());

        // The span holds until floats grows for the next light, so the nodes must be written
        // within this round.
        const std::span copy = std::span(floats).subspan(size_t(offsets.back()));
        const int bitmap = light->getRTBitmapIndex(&data);
        for (int node : still.claim(light, number)) {
            tieToNodes(copy, {node}, types.back() != sphereRecord, bitmap);
            log.info("Area light found at PTLindex = %d\n", index);
        }
        // All moving nodes are written in one call, so they stand side by side and the image's
        // index follows behind the last of them.
        const std::vector<int> samples = moving.claim(light, number);
        tieToNodes(copy, samples, types.back() != domeRecord, bitmap);
        for (size_t k = 0; k < samples.size(); k++)
            log.info("MOVING Area light sample found for light at index = %d\n", index);
    }
    // Counted here, as the braces below move domes away before they reach the count.
    const int domeCount = int(domes.size());
    // describeDomeImage works with data of its own, so its images were gathered apart and are
    // joined with those of the records here.
    std::ranges::copy(getBitmapsOf(data), std::back_inserter(images));
    return {{{Argument::lightOffsets, std::move(offsets)},
             {Argument::lightData, std::move(floats)},
             {Argument::nodeLights, std::move(still.lights)},
             {Argument::movingNodeLights, std::move(moving.lights)},
             {Argument::domeOffsets, std::move(domes)},
             {Argument::lightSelection, makeSelectionTable(types)}},
            int(types.size()),
            domeCount,
            std::move(images)};
}

} // namespace KUtils::gpu
