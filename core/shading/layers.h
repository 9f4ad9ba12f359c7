#pragma once

// Results that are shaded one after the other and then put together, each with a receiver of its own for the
// render channels.

#include "imageio/region/fragments.h"

#include <kelo/context.h>

namespace KUtils {

// Transparent; with a receiver when the context has one.
inline ShadeResult newResult(const KeloContext& ctx) {
    ShadeResult result;
    result.setTransparent();
    FragmentManager* manager =
        ctx.result.fragment && ctx.fragmentList ? ctx.fragmentList->getManager() : nullptr;
    if (manager && (result.fragment = manager->newFragment())) {
        result.fragmentManager = manager;
        result.fragment->reset(presetTransparent);
    }
    return result;
}

// Things that a ray meets one behind the other. The first one writes the context's receiver itself.
class Layers {
public:
    explicit Layers(KeloContext& ctx) : total(ctx.result), ctx(ctx) { total.setTransparent(); }

    void begin() {
        if (!empty) ctx.result = newResult(ctx);
        ctx.result.setTransparent();
    }
    void end() {
        if (!std::exchange(empty, false)) {
            total.composite(ctx.result);
            ctx.result.clear();
            ctx.result.fragment = total.fragment;
        } else {
            total = ctx.result;
        }
    }

    ShadeResult total;

private:
    KeloContext& ctx;
    bool empty = true;
};

} // namespace KUtils
