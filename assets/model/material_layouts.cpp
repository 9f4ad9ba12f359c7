/*
 * Writes a material as XML layout assets. The material types that combine others get a layout with
 * references to their children, each child being written before it; any other material is folded
 * into one layered layout, with the effects wrapped around it added as parameters. Urls are made
 * distinct before anything is written, so that an asset and the references to it agree.
 */
#include "assets/model/material_layouts.h"

#include "assets/model/material_trees.h"
#include "assets/record/asset_xml_writer.h"

#include <map>
#include <set>

namespace OrlKeloCore {

namespace {

// Every asset needs a url of its own, but names repeat: old records name all layers as their plug-ins, and
// nothing keeps the names inside a material apart. The first keeps its name, the others get numbers.
std::vector<std::wstring> distinctNames(std::vector<std::wstring> names) {
    // Holds all given names from the start, so a made-up name cannot take one that comes later in
    // the list. Case is ignored: A, a, A1 become A, a2, A1, because a1 is taken by the third.
    std::set<std::wstring, WideLessIgnoringCase> taken(names.begin(), names.end());
    std::map<std::wstring, int, WideLessIgnoringCase> lastNumbers;
    for (std::wstring& name : names) {
        const auto [last, isFirst] = lastNumbers.emplace(name, 0);
        if (isFirst) continue;
        const std::wstring stem = name;
        // When the name was seen before, last points to its existing entry, so the count goes on
        // from the last number tried for that name.
        do name = stem + std::to_wstring(++last->second);
        while (!taken.insert(name).second);
    }
    return names;
}

// Appends a group of fields. They keep their order and come after all that are there already.
void append(Fields& all, Fields group) {
    // With three fields there already, place 2 of the new group becomes 5. This relies on no group
    // using a place above its own number of fields.
    const int placesBefore = int(all.size());
    for (Field& field : group) field.place += placesBefore;
    all.insert(all.end(), group.begin(), group.end());
}

// Folds a chain of wrappers into one asset. The layered material found first gives the layers, any
// others just cause the warning, and without one nothing is written.
void writeFoldedAt(AssetXmlWriter& writer, const MaterialPtr& material, const std::wstring& url) {
    const auto all = collectNestedMaterials(material, MaterialLayeredBRDF::classId);
    if (all.empty()) return;
    if (all.size() > 1)
        writer.warnings.push_back(L"\"" + material->name +
                                  L"\" has an effect, such as a bump, around two materials: "
                                  "only the second or back one is shown");
    // The cast holds because the search was for this class id, and the list keeps the material
    // alive while the bare pointer is used.
    auto* layered = static_cast<MaterialLayeredBRDF*>(all.front().get());

    bool on = true;
    Fields effects;
    // Each effect adds its parameters only when its wrapper is present, so a material without a
    // bump has no bump_on at all. Of several wrappers of one type, the first found is used.
    if (const auto bump = firstNested<MaterialBump>(material))
        append(effects, {parameter("bump_on", on), parameter("bump_tex_mult", bump->bumpTexMult),
                         parameter("bump_tex", bump->bumpTexture)});
    if (const auto displaced = firstNested<MaterialDisplaced>(material)) {
        // Appended on its own so that the switch comes before the fields of the record, which
        // bring their own places.
        append(effects, {parameter("displace_on", on)});
        append(effects, displaced->record().fields);
    }
    if (const auto environment = firstNested<MaterialOverrideEnvironment>(material))
        append(effects, environment->record().fields);
    if (const auto exclusion = firstNested<MaterialObjectExclusion>(material))
        append(effects, {parameter("ignore_objects", exclusion->mode, As::flag),
                         parameter("short_circuit", exclusion->shortCircuit)});
    if (const auto alpha = firstNested<MaterialAlphaContribution>(material))
        append(effects, {parameter("alpha", alpha->alpha), parameter("alpha_tex_mult", alpha->alphaTexMult),
                         parameter("alpha_tex", alpha->alphaTexture)});

    // Layer names may repeat, and each layer needs a url of its own below this one.
    layered->writeLayout(writer, url, distinctNames(layered->layerNames()), effects);
}

// The url stays empty until writeCombiningLayout has settled the names of all children together.
struct Child {
    const char* parameter;
    MaterialPtr material;
    std::wstring url = {};
};

// Children go through writeFoldedAt, not through the choice of layout below, so a blend inside a
// blend is shown as a single layered material.
void writeCombiningLayout(AssetXmlWriter& writer, const BaseMaterial& material, const char* layout,
                          std::vector<Child> children, const Fields& parameters) {
    // References are resolved first because one may lead to nothing; the empty children must be
    // gone before urls are given out, as these are matched by index.
    for (Child& child : children) child.material = resolveMaterialReference(child.material);
    std::erase_if(children, [](const Child& child) { return !child.material; });

    const std::wstring url = material.urlBelow(L"");
    // The parent comes first and so keeps its url; a child with the same one gets a 1 at its end.
    // This is why child i has entry i + 1.
    std::vector<std::wstring> urls{url};
    for (const Child& child : children) urls.push_back(child.material->urlBelow(L""));
    urls = distinctNames(urls);
    for (size_t i = 0; i < children.size(); i++) {
        children[i].url = urls[i + 1];
        writeFoldedAt(writer, resolveMaterialReference(children[i].material), children[i].url);
    }

    // The assets that the parameters refer to, such as textures, are written before the asset that
    // names them.
    writeChildAssets(writer, parameters, url);
    writer.writeAsset(url, material.category(), layout, material.pluginType(), [&] {
        // An unusable child loses its parameter altogether, so the layout does not refer to an
        // asset that may not have been written.
        for (const Child& child : children)
            if (isUsableMaterial(child.material)) writer.writeReferenceParameter(child.parameter, child.url);
        writeParameters(writer, parameters, url);
    });
}

// Each texture has two names: the parameter, such as lineWidthTex, and the one its own asset goes
// under, here width_tex.
Fields toonParameters(MaterialToon& toon) {
    return {
        parameter("lineColorTex", toon.lineColorTex).under("color_tex"),
        parameter("distortTex", toon.distortTex).under("distort_tex"),
        parameter("opacityTex", toon.opacityTex).under("opacity_tex"),
        parameter("lineWidthTex", toon.lineWidthTex).under("width_tex"),
        parameter("lineColor", toon.lineColor),
        parameter("lineColorTexMult", toon.lineColorTexMult),
        parameter("distort", toon.distort),
        parameter("distortTexMult", toon.distortTexMult),
        parameter("opacity", toon.opacity),
        parameter("opacityTexMult", toon.opacityTexMult),
        parameter("lineWidth", toon.lineWidth),
        parameter("lineWidthTexMult", toon.lineWidthTexMult),
        parameter("zThreshold", toon.zThreshold),
        parameter("traceBias", toon.traceBias),
        parameter("normalThreshold", toon.normalThreshold),
        parameter("silhouetteMult", toon.silhouetteMult),
        parameter("doSecondary", toon.doSecondary),
        parameter("divideByDist", toon.divideByDist),
        parameter("doSilhouetteMult", toon.doSilhouetteMult),
    };
}

} // namespace

// A reference that leads to no material writes nothing.
void writeDefklmatLayout(AssetXmlWriter& writer, const MaterialPtr& given) {
    if (const MaterialPtr material = resolveMaterialReference(given))
        writeFoldedAt(writer, material, material->urlBelow(L""));
}

void writeMaterialLayoutAssets(AssetXmlWriter& writer, const MaterialPtr& material) {
    writer.beginAssets();
    // The type is tested on the material as given, before any reference is resolved, so a
    // reference to a blend takes the last branch and is folded. A null material fails each cast,
    // ends there too and leaves the group of assets empty.
    if (auto* blend = dynamic_cast<MaterialAngleBlend*>(material.get()))
        writeCombiningLayout(
            writer, *blend, "AngleBlendMatLayout", {{"mtl_one", blend->mtlOne}, {"mtl_two", blend->mtlTwo}},
            {parameter("start_angle", blend->startAngle), parameter("stop_angle", blend->stopAngle)});
    else if (auto* sheet = dynamic_cast<Material2Sided*>(material.get()))
        writeCombiningLayout(
            writer, *sheet, "TwoSidedMatLayout", {{"front", sheet->front}, {"back", sheet->back}},
            {parameter("translucency", sheet->translucency), parameter("force_1sided", sheet->force1Sided)});
    else if (auto* pair = dynamic_cast<MaterialSkp2Sided*>(material.get()))
        writeCombiningLayout(writer, *pair, "SkpTwoSidedMatLayout",
                             {{"front", pair->front}, {"back", pair->back}},
                             {parameter("force_1sided", pair->force1Sided)});
    else if (auto* toon = dynamic_cast<MaterialToon*>(material.get()))
        writeCombiningLayout(writer, *toon, "ToonMatLayout", {{"base_mtl", toon->baseMaterial}},
                             toonParameters(*toon));
    else
        writeDefklmatLayout(writer, material);
    writer.endAssets();
}

} // namespace OrlKeloCore
