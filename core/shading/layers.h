#pragma once

// Puts together the results of surfaces and volumes that lie one behind the other on a ray. Each result has a
// fragment of its own, which receives its render channels.

#include "imageio/region/fragments.h"

#include <kelo/context.h>

namespace KUtils {

// An empty, transparent result, with a fragment if the context's result has one.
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

// Puts results together front to back: begin(), shade one surface or volume into ctx.result, end(), and so
// on. The first one writes straight into the fragment that the context came with.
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
