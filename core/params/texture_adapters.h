#pragma once

// Lets a parameter of one texture kind take a texture of another kind: a colour counts as its mean, a number
// as a grey.

#include "core/params/shared_texture.h"
#include "core/params/typed_params.h"

#include <kelo/param_list.h>

#include <cstring>

namespace KUtils {

// The object as a texture of type T, or null. UVW generators answer the id of colour textures too, so there
// the interface's name decides.
template<class T> T* textureOf(PluginBase* object) {
    T* found = queryInterface<T>(object);
    if constexpr (std::is_same_v<T, TextureInterface>) {
        const char* name = found ? found->getInterfaceName() : nullptr;
        if (!name || std::strcmp(name, "EXT_TEXTURE") != 0) return nullptr;
    }
    if constexpr (requires { sizeof(SharedTexture<T>); })
        if (T* shared = found ? queryInterface<SharedTexture<T>>(object) : nullptr) return shared;
    return found;
}

class AnyTexture {
public:
    explicit AnyTexture(PluginBase* object)
        : color(textureOf<TextureInterface>(object)),
          number(textureOf<TextureFloatInterface>(object)),
          integer(textureOf<TextureIntInterface>(object)) {}

    explicit operator bool() const { return color || number || integer; }
    bool operator==(const AnyTexture&) const = default;
    PluginBase* getPlugin() const {
        return color ? color->getPlugin() : number ? number->getPlugin() : integer->getPlugin();
    }
    Vector gradient(KeloContext& context) const {
        return color ? color->getTexGradient(context) : number ? number->getTexGradient(context) : Vector();
    }

    float getFloat(KeloContext& context) const {
        return color    ? color->getTexColor(context).color.intensity()
               : number ? number->getTexFloat(context)
                        : float(integer->getTexInt(context));
    }
    void getFloatBounds(float& min, float& max) const {
        if (color) {
            AColor low(0, 0, 0, 0), high(1, 1, 1, 1);
            color->getTexColorBounds(low, high);
            min = low.color.intensity();
            max = high.color.intensity();
        } else if (number) {
            number->getTexFloatBounds(min, max);
        } else if (queryInterface<KeloSettableParamInterface>(integer->getPlugin())) { // a constant
            min = max = static_cast<KeloPluginParameter*>(integer->getPlugin())->getFloat(0, 0);
        } else {
            // min above max: the bounds are unknown
            min = 1;
            max = 0;
        }
    }

private:
    TextureInterface* color;
    TextureFloatInterface* number;
    TextureIntInterface* integer;
};

// Whether a texture parameter of that type can read the object.
inline bool servesAsTexture(PluginBase* object, KeloParameterType type) {
    switch (type) {
    case paramtype_texture_vector:
        return textureOf<TextureVectorInterface>(object);
    case paramtype_texture_matrix:
        return textureOf<TextureMatrixInterface>(object);
    case paramtype_texture_transform:
        return textureOf<TextureTransformInterface>(object);
    default:
        return bool(AnyTexture(object));
    }
}

// Whether a parameter takes the output that a reference names, or else the whole plug-in. Parameters for
// textures take it, also those that want the texture as a plug-in. UVW generators are wanted by the same id,
// but no output is one: the outputs that they have are vectors.
inline bool takesOutput(const KeloParameterListDesc::ParamDecl& decl, PluginBase* output) {
    return isTextureType(decl.type) || (decl.required == TextureInterface::ID && AnyTexture(output));
}

template<class T> class TextureAdapterBase : public T {
public:
    explicit TextureAdapterBase(const AnyTexture& source) : source(source) {}
    PluginBase* getPlugin() override { return source.getPlugin(); }

protected:
    AnyTexture source;
};

template<class T> class TextureAdapter;

template<> class TextureAdapter<TextureInterface> : public TextureAdapterBase<TextureInterface> {
public:
    using TextureAdapterBase::TextureAdapterBase;
    AColor getTexColor(KeloContext& context) override { return AColor(Color(source.getFloat(context))); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        float low = 0, high = 1;
        source.getFloatBounds(low, high);
        min = AColor(Color(low));
        max = AColor(Color(high));
    }
    Vector getTexGradient(KeloContext& context) override { return source.gradient(context); }
};

template<> class TextureAdapter<TextureFloatInterface> : public TextureAdapterBase<TextureFloatInterface> {
public:
    using TextureAdapterBase::TextureAdapterBase;
    float getTexFloat(KeloContext& context) override { return source.getFloat(context); }
    void getTexFloatBounds(float& min, float& max) override { source.getFloatBounds(min, max); }
    Vector getTexGradient(KeloContext& context) override { return source.gradient(context); }
};

template<> class TextureAdapter<TextureIntInterface> : public TextureAdapterBase<TextureIntInterface> {
public:
    using TextureAdapterBase::TextureAdapterBase;
    int getTexInt(KeloContext& context) override {
        const float value = source.getFloat(context), whole = std::round(value);
        constexpr float rounding = 1e-3f; // the mean of white pixels is almost 1
        return int(std::abs(value - whole) < rounding ? whole : value);
    }
};

} // namespace KUtils
