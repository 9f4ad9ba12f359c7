#pragma once

// What textures and uvw generators are made of, and how others ask for them.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/plugin.h>
#include <kelo/texture.h>

namespace KUtils {

class KeloTexture : public WithInterfaces<KeloPlugin, TextureInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

class KeloTextureFloat : public WithInterfaces<KeloPlugin, TextureFloatInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

class KeloUVWGen : public WithInterfaces<KeloPlugin, UVWGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

// The size of a pixel in uvw space: the box around the origin and both steps to the next pixel.
Vector getMappedFootprint(const KeloContext&, const Matrix& toUVW);

// Textures answer the same id as generators; null for them.
UVWGenInterface* getUVWGen(PluginBase*);

// Whether something varies: constants answer as textures too, but a parameter stands behind them.
bool isRealTexture(PluginInterface*);

} // namespace KUtils
