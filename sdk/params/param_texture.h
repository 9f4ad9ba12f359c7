/*
 * Implements the texture interfaces on top of a parameter's ordinary getters, with one
 * specialization for each kind of value. A texture call asks Self for the ray's time, reads
 * element 0 at that time and returns it in the texture's type. Self must derive from
 * ParamTexture<Self, T>, or the downcast is invalid.
 */
#pragma once

// Lets a parameter answer as a texture of its own value, so that a constant fits wherever a texture is
// expected. Self::timeOf(context) is the time at which a ray reads it.

#include "sdk/params/texture.h"
#include "sdk/types/vector.h"

#include <concepts>

namespace KUtils {

// Left undefined, so a type without a specialization below does not compile as a texture.
template<class Self, class T> class ParamTexture;

template<class Self> class ParamTexture<Self, int> : public TextureIntInterface {
public:
    int getTexInt(KeloContext& context) override {
        // Naming Self in the call bypasses virtual dispatch: an override of getInt in a class
        // derived from Self is not used.
        return static_cast<Self*>(this)->Self::getInt(0, Self::timeOf(context));
    }
};

// Float and double share this one; a double is narrowed by getFloat.
template<class Self, std::floating_point T> class ParamTexture<Self, T> : public TextureFloatInterface {
public:
    float getTexFloat(KeloContext& context) override {
        return static_cast<Self*>(this)->Self::getFloat(0, Self::timeOf(context));
    }
    void getTexFloatBounds(float& min, float& max) override {
        // Reads at time 0 only, which is exact for a constant. A Self whose value changes with
        // time needs bounds of its own.
        min = max = static_cast<Self*>(this)->Self::getFloat(0, 0);
    }
};

template<class Self, class T>
requires(std::same_as<T, Color> || std::same_as<T, AColor>) class ParamTexture<Self, T>
    : public TextureInterface {
public:
    AColor getTexColor(KeloContext& context) override {
        // getAColor also serves a Color, which gets alpha 1.
        return static_cast<Self*>(this)->Self::getAColor(0, Self::timeOf(context));
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        min = max = static_cast<Self*>(this)->Self::getAColor(0, 0);
    }
};

template<class Self> class ParamTexture<Self, Vector> : public TextureVectorInterface {
public:
    Vector getTexVector(KeloContext& context) override {
        return static_cast<Self*>(this)->Self::getVector(0, Self::timeOf(context));
    }
    void getTexVectorBounds(Vector& min, Vector& max) override {
        min = max = static_cast<Self*>(this)->Self::getVector(0, 0);
    }
};

template<class Self> class ParamTexture<Self, Matrix> : public TextureMatrixInterface {
public:
    Matrix getTexMatrix(KeloContext& context) override {
        return static_cast<Self*>(this)->Self::getMatrix(0, Self::timeOf(context));
    }
};

template<class Self> class ParamTexture<Self, TraceTransform> : public TextureTransformInterface {
public:
    Transform getTexTransform(KeloContext& context) override {
        return static_cast<Self*>(this)->Self::getTransform(0, Self::timeOf(context)).toTransform();
    }
};

} // namespace KUtils
