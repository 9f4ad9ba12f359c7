#include "plugins/common/gpu/gpu_losses.h"

#include "sdk/params/parameter.h"

#include <algorithm>
#include <cstring>

namespace KUtils {

namespace {

// Parts of names. Such parameters tune noise and speed, or belong to render channels.
constexpr std::string_view withoutEffect[] = {"subdivs",  "Subdivs",    "samples",  "interpolation_",
                                              "imap_",    "irradiance", "photon",   "caustic",
                                              "cutoff",   "cache",      "channels", "_id",
                                              "objectID", "quality",    "adaptive", "resolution"};

bool hasEffect(const std::string& name) {
    return std::ranges::none_of(withoutEffect,
                                [&](std::string_view part) { return name.find(part) != name.npos; });
}

bool isDefault(KeloPluginParameter& given, const KeloParameterListDesc::ParamDecl& declared) {
    if (declared.count >= 0) return given.getCount(0) <= 0;
    KeloPluginParameter* def = declared.def;
    if (getKeloPlugin(given.getObject(0, 0))) return false;
    if (!def) return declared.type == paramtype_object;
    const auto isSame = [&](auto get) { return (given.*get)(0, 0) == (def->*get)(0, 0); };
    switch (declared.type) {
    case paramtype_int:
    case paramtype_bool:
    case paramtype_texture_int:
        return isSame(&KeloPluginParameter::getInt);
    case paramtype_float:
    case paramtype_double:
    case paramtype_texture_float:
        return isSame(&KeloPluginParameter::getFloat);
    case paramtype_color:
        return isSame(&KeloPluginParameter::getColor);
    case paramtype_acolor:
    case paramtype_texture:
        return isSame(&KeloPluginParameter::getAColor);
    case paramtype_vector:
    case paramtype_texture_vector:
        return isSame(&KeloPluginParameter::getVector);
    case paramtype_string: {
        const char *a = given.getString(0, 0), *b = def->getString(0, 0);
        return std::strcmp(a ? a : "", b ? b : "") == 0;
    }
    default:
        return true;
    }
}

// A family of parameters has a switch, such as fog, fog_on or override_fog for fog_color. None but the switch
// counts while that is off, or is told itself.
bool isToldBySwitch(KeloPlugin& plugin, const KeloParameterListDesc& table, const std::string& name,
                    const IsKnown& isKnown) {
    for (int i = 0; i < table.getNumParams(); i++) {
        const auto& declared = table.getParamDecl(i);
        std::string_view family = declared.name;
        if (declared.type != paramtype_bool || family == name) continue;
        if (family.ends_with("_on"))
            family.remove_suffix(3);
        else if (family.starts_with("override_"))
            family.remove_prefix(9);
        else if (family.starts_with("use_"))
            family.remove_prefix(4);
        if (name.starts_with(family) &&
            (!isKnown(declared.name) || !plugin.getParameter(declared.name)->getInt(0, 0)))
            return true;
    }
    return false;
}

} // namespace

std::string findIgnoredParameters(KeloPlugin& plugin, const IsKnown& isKnown) {
    const KeloParameterListDesc& table = *static_cast<KeloPluginDesc*>(plugin.getDesc())->paramListDesc;
    std::string list;
    for (int i = 0; i < table.getNumParams(); i++) {
        const auto& declared = table.getParamDecl(i);
        const std::string name = declared.name;
        KeloPluginParameter* given =
            declared.type < paramtype_output_texture ? plugin.paramList.getParam(name.c_str()) : nullptr;
        if (!given || !hasEffect(name) || isKnown(name) || isDefault(*given, declared)) continue;
        if (!isToldBySwitch(plugin, table, name, isKnown)) list += (list.empty() ? "ignores " : ", ") + name;
    }
    return list;
}

} // namespace KUtils
