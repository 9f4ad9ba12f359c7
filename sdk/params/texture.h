#pragma once

// Values that vary over a surface. Constant parameters answer these interfaces too, so that whoever reads a
// texture need not ask whether there is one. Called from all render threads at once.

#include "sdk/plugin/plugin.h"
#include "sdk/types/color.h"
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
