/*
 * Turns the declaration of a plug-in parameter into two short texts: one names its type, the other
 * shows how to write its value. Both functions first deal with outputs and untyped parameters,
 * then take the texts of other types from one table, though an object is named after the interface
 * it requires. The count in the declaration decides last whether the text for a single value
 * becomes that of a list.
 */
#include "core/params/value_forms.h"

#include "core/params/typed_params.h"

#include <kelo/bsdf.h>
#include <kelo/geometry.h>
#include <kelo/light.h>
#include <kelo/material.h>
#include <kelo/setup.h>
#include <kelo/texture.h>
#include <kelo/volume.h>

namespace KUtils {

namespace {

using ParamDecl = KeloParameterListDesc::ParamDecl;

constexpr const char reference[] = R"({"plugin": "NAME"})";
constexpr const char matrix[] = "[9 numbers, column after column]";
constexpr const char placement[] = R"({"matrix": [9 numbers, column after column], "offset": [x, y, z]})";

struct ValueKind {
    const char *name, *form;
};
// The rows must stand in the order of the enum's values. A type added in the middle of the enum
// without its row here would shift the texts of the types after it, and the code would still
// compile.
constexpr ValueKind kinds[] = {
    // indexed by KeloParameterType; output types have a table of their own
    {"int", "a whole number"},
    {"float", "a number"},
    {"double", "a number"},
    {"bool", "true or false"},
    {"vector", "[x, y, z]"},
    {"color", "[red, green, blue]"},
    {"color and alpha", "[red, green, blue, alpha]"},
    {"matrix", matrix},
    {"transform", placement},
    {"text", R"("TEXT")"},
    {"plug-in", reference},
    {"texture", "[red, green, blue]"},
    {"list", "[...]"},
    {"float texture", "a number"},
    {"int texture", "a whole number"},
    {"vector texture", "[x, y, z]"},
    {"matrix texture", matrix},
    {"transform texture", placement},
};
constexpr const char* outputs[] = {"color", "float", "int", "vector", "matrix", "transform"};

const char* nameOf(InterfaceID required) {
    switch (required) {
    case MaterialInterface::ID:
        return "material";
    case BSDFInterface::ID:
        return "BRDF";
    case TextureInterface::ID: // also that of UVW generators
        return "texture or UVW generator";
    case BitmapInterface::ID:
        return "bitmap";
    case StaticGeomSourceInterface::ID:
        return "mesh";
    case VolumetricInterface::ID:
        return "volume";
    case LightInterface::ID:
        return "light";
    case RenderChannelInterface::ID:
        return "render channel";
    default:
        return "plug-in";
    }
}

} // namespace

std::string describeType(const ParamDecl& param) {
    // Output types count from paramtype_output_texture, which gives index 0, color. They have to
    // leave here, before their number is used as an index into kinds.
    if (isOutputType(param.type))
        return std::string("output: ") + outputs[param.type - paramtype_output_texture];
    const std::string name = param.type == paramtype_unspecified ? "any"
                             : param.type == paramtype_object    ? nameOf(param.required)
                                                                 : kinds[param.type].name;
    // A count of 0 or more makes a list, a negative one a single value: a float with count 0 gives
    // "list of float".
    return param.count >= 0 && param.type != paramtype_list ? "list of " + name : name;
}

std::string describeForm(const ParamDecl& param) {
    if (isOutputType(param.type)) return "nothing: it is an output";
    if (param.type == paramtype_unspecified) return "a number, a text or " + std::string(reference);
    std::string form = kinds[param.type].form;
    if (isTextureType(param.type)) form += " or " + std::string(reference);
    if (param.count < 0 || param.type == paramtype_list) return form;
    if (param.type == paramtype_vector) return "[x, y, z, x, y, z, ...]";
    // The first letter tells numbers from the rest: "a number" and "a whole number" end up in
    // words, while a color becomes [[red, green, blue], ...]. So the wording in kinds matters
    // here.
    return form.starts_with('a') ? "a list of numbers" : "[" + form + ", ...]";
}

} // namespace KUtils
