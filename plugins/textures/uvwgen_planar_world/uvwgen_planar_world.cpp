// Places a texture in the space of the world. On objects that move or bend, the texture sticks to the
// surface: it is read at the place where the point was at rest.

#include "plugins/common/textures/uvwgen_base.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class UVWGenPlanarWorld : public UVWGenBase {
public:
    using UVWGenBase::UVWGenBase;

    void describe(Parameters& table) { UVWGenBase::describe(table); }

private:
    Transform getLocalUVWTransform(KeloContext& ctx, bool& valid) override {
        valid = true;
        return {Matrix::identity(), getRestPoint(ctx)};
    }
};

KeloPluginDesc& uvwGenPlanarWorld() {
    static PluginType<UVWGenPlanarWorld> type("UVWGenPlanarWorld", 2004110501, {UVWGenInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("UVWGenPlanarWorld", "Planar world UVWGen plugin for Kelo", uvwGenPlanarWorld)
