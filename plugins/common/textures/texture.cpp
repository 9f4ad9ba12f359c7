#include "plugins/common/textures/texture.h"

#include "sdk/params/parameter.h"

#include <cstring>

namespace KUtils {

Vector getMappedFootprint(const KeloContext& ctx, const Matrix& toUVW) {
    const Vector x = toUVW * ctx.dPdx, y = toUVW * ctx.dPdy;
    Vector size;
    for (int i = 0; i < 3; i++) size[i] = std::max({0.0f, x[i], y[i]}) - std::min({0.0f, x[i], y[i]});
    return size;
}

UVWGenInterface* getUVWGen(PluginBase* object) {
    PluginInterface* found = queryInterface(object, UVWGenInterface::ID);
    const char* name = found ? found->getInterfaceName() : nullptr;
    return name && !std::strcmp(name, "EXT_UVWGEN") ? static_cast<UVWGenInterface*>(found) : nullptr;
}

bool isRealTexture(PluginInterface* texture) {
    PluginBase* owner = texture ? texture->getPlugin() : nullptr;
    return texture && !queryInterface<KeloSettableParamInterface>(owner) &&
           !queryInterface<MyInterpolatingInterface>(owner);
}

} // namespace KUtils
