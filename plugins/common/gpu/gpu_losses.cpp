#include "plugins/common/gpu/gpu_losses.h"

#include "sdk/params/parameter.h"

#include <algorithm>
#include <cstring>

namespace KUtils {

namespace {

// Parameters with one of these in their name tune noise and speed, or belong to render channels: ignoring
// them changes no picture.
constexpr std::string_view withoutEffect[] = {
    "subdivs", "Subdivs",  "samples", "interpolation_", "imap_",     "irradiance",
    "photon",  "caustic",  "cutoff",  "cache",          "channels",  "_id",
    "nouvw",   "objectID", "quality", "adaptive",       "resolution"};

bool hasEffect(const std::string& name) {
    return std::ranges::none_of(withoutEffect,
                                [&](std::string_view part) { return name.find(part) != name.npos; });
}

bool isDefault(KeloPluginParameter& given, const KeloParameterListDesc::ParamDecl& declared, double time) {
    if (declared.count >= 0) return given.getCount(time) <= 0;
    KeloPluginParameter* def = declared.def;
    if (getKeloPlugin(given.getObject(0, time))) return false;
    if (!def) return declared.type == paramtype_object;
    const auto isSame = [&](auto get) { return (given.*get)(0, time) == (def->*get)(0, 0); };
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
    case paramtype_transform:
    case paramtype_texture_transform:
        return isSame(&KeloPluginParameter::getTransform);
    case paramtype_string: {
        const char *a = given.getString(0, time), *b = def->getString(0, 0);
        return std::strcmp(a ? a : "", b ? b : "") == 0;
    }
    default:
        return true;
    }
}

// For a parameter that switches others on and off, returns what the names of these begin with: "fog" for
// fog_on, use_fog and override_fog; for any other bool its whole name. Empty for a parameter that is no
// switch.
std::string_view getFamily(const KeloParameterListDesc::ParamDecl& declared) {
    const std::string_view name = declared.name;
    if (declared.type != paramtype_bool && declared.type != paramtype_int) return {};
    if (name.ends_with("_on")) return name.substr(0, name.size() - 3);
    for (const std::string_view start : {"override_", "use_"})
        if (name.starts_with(start)) return name.substr(start.size());
    return declared.type == paramtype_bool ? name : std::string_view();
}

// Whether there is no need to list the parameter: its switch is off or is listed itself, or it multiplies a
// texture that is not set.
bool isToldByAnother(KeloPlugin& plugin, const KeloParameterListDesc& table, const std::string& name,
                     const IsKnown& isKnown) {
    if (const std::string multiplied = name.substr(0, name.rfind("_mult"));
        multiplied != name && table.findParam(multiplied.c_str()) >= 0 &&
        !plugin.paramList.isSet(multiplied.c_str()))
        return true;
    for (int i = 0; i < table.getNumParams(); i++) {
        const auto& declared = table.getParamDecl(i);
        const std::string_view family = getFamily(declared);
        if (!family.empty() && name != declared.name && name.starts_with(family) &&
            (!isKnown(declared.name) ||
             !plugin.getParameter(declared.name)->getInt(0, plugin.paramList.getTime())))
            return true;
    }
    return false;
}

} // namespace

std::string findIgnoredParameters(KeloPlugin& plugin, const IsKnown& isKnown) {
    const KeloParameterListDesc& table = *static_cast<KeloPluginDesc*>(plugin.getDesc())->paramListDesc;
    const double time = plugin.paramList.getTime();
    std::string list;
    for (int i = 0; i < table.getNumParams(); i++) {
        const auto& declared = table.getParamDecl(i);
        const std::string name = declared.name;
        KeloPluginParameter* given =
            declared.type < paramtype_output_texture ? plugin.paramList.getParam(name.c_str()) : nullptr;
        if (!given || !hasEffect(name) || isKnown(name) || isDefault(*given, declared, time)) continue;
        if (!isToldByAnother(plugin, table, name, isKnown)) list += (list.empty() ? "ignores " : ", ") + name;
    }
    return list;
}

} // namespace KUtils
