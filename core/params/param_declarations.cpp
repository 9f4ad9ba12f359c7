// The parameters that a plug-in type declares, with their defaults.

#include "core/params/names.h"
#include "sdk/params/def_params.h"

#include <kelo/param_list.h>

#include <map>

namespace KUtils {

// The position in list is the index of a parameter everywhere, also that of its slot in each
// instance. The defaults are held by pointer, so ParamDecl::def stays valid while the vectors
// grow; a reference to an entry of list does not. The keys of byName only view the characters of
// the caller, so names must outlive the table.
struct KeloParameterListDesc::Declarations {
    std::vector<ParamDecl> list;
    std::vector<std::unique_ptr<KeloPluginParameter>> defaults;
    std::map<std::string_view, int, LessIgnoringCase> byName;

    ParamDecl& add(const char* name, KeloParameterType type, int count, const char* desc, const char* hint) {
        // Must come before the entry is appended, as only until then list.size() is its index. A
        // name that is there already, in whatever case, keeps its first index.
        byName.emplace(name, int(list.size()));
        return list.emplace_back(ParamDecl{name, type, count, 0, 0, desc, hint, nullptr});
    }

    template<class Param, class T>
    ParamDecl& add(const char* name, KeloParameterType type, const T& def, int count, const char* desc,
                   const char* hint) {
        ParamDecl& decl = add(name, type, count, desc, hint);
        // The reference is still good here, since only defaults has grown since add returned it.
        decl.def = defaults.emplace_back(new Param(name, def, false)).get();
        return decl;
    }
};

KeloParameterListDesc::KeloParameterListDesc() : declarations(new Declarations) {}
KeloParameterListDesc::~KeloParameterListDesc() = default;

// All operations that declare a parameter, each with the class that holds its default, and its type.
// clang-format off
#define REST int count, const char* desc, const char* hint
// The class of the default can differ from the declared type: a texture declared with a colour has
// a DefAColorParam as its default, which serves as the texture when the scene gives none.
#define WITH_DEFAULT(operation, T, Param, type) \
    void KeloParameterListDesc::operation(const char* name, T def, REST) { \
        declarations->add<Param>(name, type, def, count, desc, hint); \
    }
// def stays null, so a texture field bound to such a parameter becomes null when the scene gives
// nothing.
#define WITHOUT_DEFAULT(operation, type) \
    void KeloParameterListDesc::operation(const char* name, REST) { declarations->add(name, type, count, desc, hint); }
// A nonzero flag makes Binding::read subtract the scene offset from a field that is bound as a
// TraceTransform.
#define PLACEMENT(operation, type) \
    void KeloParameterListDesc::operation(const char* name, int flag, const Transform& def, REST) { \
        declarations->add<DefTransformParam>(name, type, TraceTransform(def), count, desc, hint).flag = flag; \
    }
// Outputs have no default, and their count of -1 marks a single value.
#define OUTPUT(operation, type) \
    void KeloParameterListDesc::operation(const char* name, const char* desc, const char* hint) { \
        declarations->add(name, type, -1, desc, hint); \
    }

WITH_DEFAULT(addParamBool,         bool,          DefBoolParam,   paramtype_bool)
WITH_DEFAULT(addParamInt,          int,           DefIntParam,    paramtype_int)
WITH_DEFAULT(addParamFloat,        float,         DefFloatParam,  paramtype_float)
WITH_DEFAULT(addParamDouble,       double,        DefDoubleParam, paramtype_double)
WITH_DEFAULT(addParamString,       const char*,   DefStringParam, paramtype_string)
WITH_DEFAULT(addParamColor,        const Color&,  DefColorParam,  paramtype_color)
WITH_DEFAULT(addParamAColor,       const AColor&, DefAColorParam, paramtype_acolor)
WITH_DEFAULT(addParamVector,       const Vector&, DefVectorParam, paramtype_vector)
WITH_DEFAULT(addParamMatrix,       const Matrix&, DefMatrixParam, paramtype_matrix)
WITH_DEFAULT(addParamTexture,      const AColor&, DefAColorParam, paramtype_texture)
WITH_DEFAULT(addParamTextureFloat, float,         DefFloatParam,  paramtype_texture_float)
WITH_DEFAULT(addParamTextureInt,   int,           DefIntParam,    paramtype_texture_int)
WITH_DEFAULT(addParamTextureVector, const Vector&, DefVectorParam, paramtype_texture_vector)
WITH_DEFAULT(addParamTextureMatrix, const Matrix&, DefMatrixParam, paramtype_texture_matrix)

PLACEMENT(addParamTransform,        paramtype_transform)
PLACEMENT(addParamTextureTransform, paramtype_texture_transform)

WITHOUT_DEFAULT(addParamTexture,          paramtype_texture)
WITHOUT_DEFAULT(addParamTextureFloat,     paramtype_texture_float)
WITHOUT_DEFAULT(addParamTextureInt,       paramtype_texture_int)
WITHOUT_DEFAULT(addParamTextureVector,    paramtype_texture_vector)
WITHOUT_DEFAULT(addParamTextureTransform, paramtype_texture_transform)

OUTPUT(addOutputParamTexture,          paramtype_output_texture)
OUTPUT(addOutputParamTextureFloat,     paramtype_output_texture_float)
OUTPUT(addOutputParamTextureInt,       paramtype_output_texture_int)
OUTPUT(addOutputParamTextureVector,    paramtype_output_texture_vector)
OUTPUT(addOutputParamTextureTransform, paramtype_output_texture_transform)
// clang-format on

void KeloParameterListDesc::addParam(const char* name, KeloParameterType type, int count, const char* desc,
                                     const char* hint) {
    // The type is known only at run time here, so no default can be given.
    declarations->add(name, type, count, desc, hint);
}

void KeloParameterListDesc::addParamPlugin(const char* name, InterfaceID required, int count,
                                           const char* desc, const char* hint) {
    declarations->add(name, paramtype_object, count, desc, hint).required = required;
}

void KeloParameterListDesc::limitParam(const char* name, int most) {
    // The parameter must have been declared before; an unknown name is ignored silently.
    if (const int i = findParam(name); i >= 0) declarations->list[size_t(i)].most = most;
}

int KeloParameterListDesc::registerParameters(PluginHost*, PluginDesc*) {
    return 1;
} // nothing to register: hosts read the declarations themselves

// An instance makes its slots from this number once, in its constructor, so the table must be
// complete before instances are made that look up names in it.
int KeloParameterListDesc::getNumParams() const { return int(declarations->list.size()); }

const KeloParameterListDesc::ParamDecl& KeloParameterListDesc::getParamDecl(int i) const {
    // The index is not checked: it must be from 0 to getNumParams() - 1. An OutputParam keeps this
    // reference, which is one more reason not to declare anything later.
    return declarations->list[size_t(i)];
}

int KeloParameterListDesc::findParam(const char* name) const {
    // A string_view must not be made from a null pointer.
    if (!name) return -1;
    auto found = declarations->byName.find(std::string_view(name));
    return found == declarations->byName.end() ? -1 : found->second;
}

} // namespace KUtils
