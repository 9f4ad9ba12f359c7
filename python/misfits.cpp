// Tells scripts of parameters that their plug-ins cannot use. These would otherwise change nothing, or count
// as 0.

#include "python/bindings.h"

using namespace KUtils;

// Values convert within one of these kinds only. Null: a list may hold anything.
static const char* kindOf(KeloParameterType type) {
    // fits() tells the kinds apart by the address of these texts, so types of one kind have to
    // share one return statement.
    switch (type) {
    case paramtype_int:
    case paramtype_float:
    case paramtype_double:
    case paramtype_bool:
        return "a number";
    case paramtype_color:
    case paramtype_acolor:
        return "a colour";
    case paramtype_vector:
        return "a vector";
    case paramtype_matrix:
    case paramtype_transform:
        return "a transform";
    case paramtype_string:
        return "a text";
    case paramtype_list:
    case paramtype_unspecified:
        return nullptr;
    default:
        return "a plug-in or a constant";
    }
}

static bool fits(KeloParameterType declared, KeloParameterType given) {
    const char *wanted = kindOf(declared), *kind = kindOf(given);
    if (!wanted || !kind || wanted == kind) return true;
    // Where a plug-in is wanted, a number or a colour passes too, but a text does not. The reverse
    // is a misfit: a plug-in given for a number gets the warning.
    return wanted == kindOf(paramtype_object) && given != paramtype_string;
}

bool warnOfMisfit(KeloPlugin* plugin, KeloPluginParameter& parameter) {
    const auto warn = [](const char* format, auto... arguments) {
        // Python reports a failure here when the script's filters turn warnings into exceptions.
        // True therefore means that the call may go on.
        return PyErr_WarnFormat(PyExc_RuntimeWarning, 1, format, arguments...) == 0;
    };
    const char* name = parameter.getName();
    if (!plugin) return warn("there is no plug-in to take the parameter \"%s\"", name);
    const char* type = plugin->getPluginTypeName();
    const KeloParameterListDesc* table = plugin->getDesc()->paramListDesc;
    // A plug-in without a table of parameters is treated like one whose table lacks the name.
    const int index = table ? table->findParam(name) : -1;
    if (index < 0) return warn("%s has no parameter \"%s\"", type, name);
    const KeloParameterType declared = table->getParamDecl(index).type, given = parameter.getType(0, 0);
    // kindOf() cannot give null for the message, because fits() accepts whatever has no kind.
    return fits(declared, given) ||
           warn("%s takes %s as \"%s\", not %s", type, kindOf(declared), name, kindOf(given));
}
