#pragma once

// Values that vary over a surface. Constant parameters answer these interfaces too, so that whoever reads a
// texture need not ask whether there is one. Called from all render threads at once.

#include "sdk/plugin/plugin.h"
#include "sdk/types/color.h"
#include "sdk/types/temporarily.h"
#include "sdk/types/vector.h"

namespace KUtils {

class KeloContext;

// Its id is that of UVWGenInterface too: tell them apart by getInterfaceName().
class TextureInterface : public Interface<0x77780002, "EXT_TEXTURE"> {
public:
    virtual AColor getTexColor(KeloContext&) = 0;
    // The caller presets 0 and 1; a minimum above the maximum means unknown.
    virtual void getTexColorBounds(AColor& min, AColor& max) = 0;
    virtual Vector getTexGradient(KeloContext&) { return {}; } // a bump vector of the texture's own making

    // Image files tell it, and what passes on their colours. Known once the texture's frame has begun.
    virtual AlphaKind getAlphaKind() { return AlphaKind::unknown; }

    // Far away, getTexColor gives the mean of an image's colours as if it had no alpha: that may be a mask
    // for something else. Whoever shows only what alpha lets through sets alphaCounts in the context, as the
    // next two functions do. Then colours count by their alpha, and hidden ones leave no rim.

    // What the texture adds to a colour that it is laid over.
    template<class Context> AColor getMultipliedColor(Context& ctx) {
        AColor c = getColorByAlpha(ctx);
        if (c.alpha < opaqueAlpha && getAlphaKind() == AlphaKind::straight)
            c.color *= std::max(c.alpha, 0.0f);
        return c;
    }
    // What a shape shows that is cut out by the texture's alpha.
    template<class Context> AColor getStraightColor(Context& ctx) {
        AColor c = getColorByAlpha(ctx);
        if (c.alpha > 0 && c.alpha < opaqueAlpha && getAlphaKind() == AlphaKind::multiplied)
            c.color /= c.alpha;
        return c;
    }

private:
    template<class Context> AColor getColorByAlpha(Context& ctx) {
        const Temporarily byAlpha(ctx.alphaCounts, true);
        return getTexColor(ctx);
    }
};

class TextureFloatInterface : public Interface<0x7782F8E5, "EXT_TEXTURE_FLOAT"> {
public:
    virtual float getTexFloat(KeloContext&) = 0;
    virtual void getTexFloatBounds(float& min, float& max) = 0;
    virtual Vector getTexGradient(KeloContext&) { return {}; }
};

class TextureVectorInterface : public Interface<0x7782F8E6, "EXT_TEXTURE_VECTOR"> {
public:
    virtual Vector getTexVector(KeloContext&) = 0;
    virtual void getTexVectorBounds(Vector& min, Vector& max) = 0;
    virtual Vector getTexGradient(KeloContext&) { return {}; }
};

class TextureMatrixInterface : public Interface<0x7782F8E7, "EXT_TEXTURE_MATRIX"> {
public:
    virtual Matrix getTexMatrix(KeloContext&) = 0;
};

class TextureTransformInterface : public Interface<0x7782F8E9, "EXT_TEXTURE_TRANSFORM"> {
public:
    virtual Transform getTexTransform(KeloContext&) = 0;
};

class TextureIntInterface : public Interface<0x7782F8EA, "EXT_TEXTURE_INT"> {
public:
    virtual int getTexInt(KeloContext&) = 0;
};

} // namespace KUtils
