/*
 * Gathers three colours, reflection, refraction and the alpha of the reflection, while a base
 * material is shaded, and lets other channel values drop. Writes by alias add to a colour, and
 * whole fragments are added with a weight, so layers sum up until a reset. The manager lends
 * further fragments from a pool, clears them as it lends them, and takes them back when they are
 * deleted.
 */
#pragma once

// Of all that a base material tells the render channels, a matte keeps its reflection and its refraction.

#include "plugins/common/sampler_pool.h"

#include <kelo/fragment.h>

namespace KUtils {

class MatteFragment final : public Fragment {
public:
    int getTag() override { return tag; }
    void setTag(int value) override { tag = value; }

    // The cast is unchecked: `other` must be a MatteFragment too. MatteFragmentManager keeps this
    // rule by handing out no other kind.
    void add(Fragment* other, const Color& weight, int) override {
        const auto& values = *static_cast<MatteFragment*>(other);
        reflection += values.reflection * weight;
        refraction += values.refraction * weight;
        reflectionAlpha += values.reflectionAlpha * weight;
    }
    void scale(const Color& weight, int) override {
        for (Color* value : {&reflection, &refraction, &reflectionAlpha}) *value *= weight;
    }
    void reset(int) override { reflection = refraction = reflectionAlpha = Color(); }

    // For an alias other than the three, this returns 0 and leaves `out` untouched.
    int getValue(int alias, void* out) override {
        const Color* value = find(alias);
        if (value) *static_cast<Color*>(out) = *value;
        return value != nullptr;
    }
    // Values are added, not replaced, so several layers may each report their reflection. Unknown
    // aliases are ignored.
    void setValue(int alias, const void* more) override {
        if (Color* value = find(alias)) *value += *static_cast<const Color*>(more);
    }
    void* getValuePtr(int alias) override { return find(alias); }

    // A MatteFragment has no channels by index, and never comes into a pixel.
    void copyChannelValue(int, void*) override {}
    void setChannelValue(int, const void*) override {}
    void* getChannelValuePtr(int) override { return nullptr; }
    void setColor(const Color&) override {}
    void mapColor(KeloColorMapper*, int, double, double) override {}
    void getSampleValue(float out[4]) override { std::fill_n(out, 4, 0.0f); }

    Color reflection, refraction, reflectionAlpha;

private:
    Color* find(int alias) {
        return alias == channelReflection        ? &reflection
               : alias == channelRefraction      ? &refraction
               : alias == channelReflectionAlpha ? &reflectionAlpha
                                                 : nullptr;
    }

    int tag = 0;
};

// Hands out the MatteFragments of one render thread while one point is shaded.
class MatteFragmentManager final : public FragmentManager {
public:
    explicit MatteFragmentManager(SamplerPool<MatteFragment>& pool) : pool(pool) {}

    // A pooled fragment may still hold the colours of its last use, hence the reset. If the pool
    // has none to give, null is passed on.
    Fragment* newFragment() override {
        MatteFragment* fragment = pool.take();
        if (fragment) fragment->reset(presetZero);
        return fragment;
    }
    void deleteFragment(Fragment* fragment) override { pool.giveBack(static_cast<MatteFragment*>(fragment)); }

private:
    SamplerPool<MatteFragment>& pool;
};

} // namespace KUtils
