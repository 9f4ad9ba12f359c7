// Turns the rows of a plug-in's table into declarations.

#include <kelo/parameters.h>

namespace KUtils {

// clang-format off
#define REST row.count, row.description, row.hint
void Parameters::declare(const Row& row)                       { type->addParam(row.name, row.type, REST); }
void Parameters::declare(const Row& row, bool def)             { type->addParamBool(row.name, def, REST); }
void Parameters::declare(const Row& row, int def)              { type->addParamTextureInt(row.name, def, REST); }
void Parameters::declare(const Row& row, double def)           { type->addParamDouble(row.name, def, REST); }
void Parameters::declare(const Row& row, const Color& def)     { type->addParamColor(row.name, def, REST); }
void Parameters::declare(const Row& row, const char* def)      { type->addParamString(row.name, def, REST); }
void Parameters::declare(const Row& row, InterfaceID required) { type->addParamPlugin(row.name, required, REST); }

#define VALUE_OR_TEXTURE(T, valueType, addValue, addTexture, ...) \
    void Parameters::declare(const Row& row, T def) { \
        if (row.type == valueType) type->addValue(row.name, __VA_ARGS__, REST); \
        else type->addTexture(row.name, __VA_ARGS__, REST); \
    }
VALUE_OR_TEXTURE(float,         paramtype_float,  addParamFloat,  addParamTextureFloat,  def)
VALUE_OR_TEXTURE(const AColor&, paramtype_acolor, addParamAColor, addParamTexture,       def)
VALUE_OR_TEXTURE(const Vector&, paramtype_vector, addParamVector, addParamTextureVector, def)
VALUE_OR_TEXTURE(const Matrix&, paramtype_matrix, addParamMatrix, addParamTextureMatrix, def)
VALUE_OR_TEXTURE(const TransformDefault&, paramtype_transform, addParamTransform, addParamTextureTransform,
                 def.inWorld, def.value)

#define OUTPUT(Texture, operation) \
    void Parameters::addOutput(const char* name, Texture& output, const char* description, ParamHint hint) { \
        if (type) type->operation(name, description, hint.text); \
        else owner.paramList.setOutputParamCache(name, &output); \
    }
OUTPUT(TextureInterface,          addOutputParamTexture)
OUTPUT(TextureFloatInterface,     addOutputParamTextureFloat)
OUTPUT(TextureIntInterface,       addOutputParamTextureInt)
OUTPUT(TextureVectorInterface,    addOutputParamTextureVector)
OUTPUT(TextureTransformInterface, addOutputParamTextureTransform)
// clang-format on

void Parameters::declare(const Row& row, IntDefault def) {
    if (def.isSwitch)
        type->addParamBool(row.name, def.value, REST);
    else
        type->addParamInt(row.name, def.value, REST);
    type->limitParam(row.name, def.most);
}

void Parameters::addList(const char* name, KeloParameterType element, const char* description,
                         ParamHint hint) {
    if (type) declare({name, element, 0, description, hint.text});
}

} // namespace KUtils
