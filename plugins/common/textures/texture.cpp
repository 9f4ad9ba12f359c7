/*
 * Gives textures and generators what they read from a shading context: the hit in the world, in
 * its object's space and at rest, the footprint of a pixel, and a texture's value laid over a
 * plain one. Context points count from the scene's offset, which getWorldPoint adds. The other
 * functions sort plug-ins: isConstant and isRealTexture tell values from patterns, and that has to
 * be settled before readParameter, which casts without asking.
 */
#include "plugins/common/textures/texture.h"

#include "sdk/params/parameter.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

#include <cstring>
#include <utility>

namespace KUtils {

Vector getSpan(const Vector& a, const Vector& b) {
    Vector size;
    // The 0 keeps the origin in the box: 2 and 3 give 3, not 1, and -1 and 2 give 3 as well.
    for (int i = 0; i < 3; i++) size[i] = std::max({0.0f, a[i], b[i]}) - std::min({0.0f, a[i], b[i]});
    return size;
}

Vector getMappedFootprint(const KeloContext& ctx, const Matrix& toUVW) {
    return getSpan(toUVW * ctx.dPdx, toUVW * ctx.dPdy);
}

TracePoint getWorldPoint(const KeloContext& ctx, const TracePoint& point) {
    return point + ctx.renderer->getFrameData()->getSceneOffset();
}

Vector getObjectPoint(KeloContext& ctx, const TracePoint& point) {
    auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
    return object ? object->worldToObjectPoint(ctx, point) : Vector(getWorldPoint(ctx, point));
}

Matrix getObjectSteps(KeloContext& ctx) {
    // Each unit axis is replaced by its image in the object's space, so the images become the
    // columns of the matrix. Without an object the identity stays.
    Matrix steps = Matrix::identity();
    if (auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance))
        for (Vector& axis : steps.f) axis = object->worldToObjectVector(ctx, axis);
    return steps;
}

static Vector askForRestPoint(KeloContext& ctx) {
    if (auto* reference = queryInterface<ReferencedSurface>(ctx.shadeInstance))
        return reference->getReferencePoint(ctx);
    auto* instance = queryInterface<DefaultKeloShadeInstance>(ctx.shadeInstance);
    const TracePoint point = instance ? TracePoint(instance->getWorldPosition(ctx, 1)) : ctx.refPoint;
    return Vector(getWorldPoint(ctx, point));
}

// Asks with the hit itself as hitPoint: planes, proxies and subdivided meshes answer for that, and bump
// mapping moves it.
Vector getRestPoint(KeloContext& ctx) {
    const Temporarily atHit(ctx.hitPoint, ctx.refPoint);
    return askForRestPoint(ctx);
}

UVWGenInterface* getUVWGen(PluginBase* object) {
    PluginInterface* found = queryInterface(object, UVWGenInterface::ID);
    const char* name = found ? found->getInterfaceName() : nullptr;
    return name && !std::strcmp(name, "EXT_UVWGEN") ? static_cast<UVWGenInterface*>(found) : nullptr;
}

// While a texture is read, rays that it may send count by its share of the result.
Color evalTextureOverColor(KeloContext& ctx, TextureInterface* texture, const Color& plain, float mult) {
    if (!texture || mult < 1e-12f) return plain;
    const Temporarily share(ctx.pathWeight, ctx.pathWeight * mult);
    const AColor over = texture->getMultipliedColor(ctx);
    // The texture's colour is already multiplied by its alpha and is not multiplied by it again.
    // With a mult of 0.5 and an alpha of 0.8, 0.6 of the plain colour remains; an alpha above 1
    // hides no more than 1 would.
    return over.color * mult + plain * (1 - mult * std::clamp(over.alpha, 0.0f, 1.0f));
}

float evalTextureFloatOverValue(KeloContext& ctx, TextureFloatInterface* texture, float plain, float mult,
                                float amount) {
    // An amount of 0 skips the texture, but a mult of 0 does not: the result then still moves
    // towards 0.
    if (!texture || amount < 1e-12f) return plain;
    const Temporarily share(ctx.pathWeight, ctx.pathWeight * amount);
    const float over = texture->getTexFloat(ctx);
    return (1 - amount) * plain + amount * (over * mult);
}

// Not the opposite of isConstant: a plug-in that has MyInterpolatingInterface but not
// KeloSettableParamInterface gets false from both.
bool isRealTexture(PluginInterface* texture) {
    return !isConstant(texture) && !queryInterface<MyInterpolatingInterface>(texture->getPlugin());
}

bool isConstant(PluginInterface* texture) {
    return !texture || queryInterface<KeloSettableParamInterface>(texture->getPlugin());
}

static KeloPluginParameter& getParameter(PluginInterface& texture) {
    // The cast is unchecked, so a parameter must stand behind the texture. Null counts as
    // constant, too, and has to be sorted out before a reference is made of it.
    return static_cast<KeloPluginParameter&>(*texture.getPlugin());
}
static bool isColor(KeloPluginParameter& parameter, double time) {
    const KeloParameterType type = parameter.getType(0, time);
    return type == paramtype_color || type == paramtype_acolor;
}

AColor readParameter(TextureInterface& texture, double time) {
    KeloPluginParameter& parameter = getParameter(texture);
    return isColor(parameter, time) ? parameter.getAColor(0, time)
                                    : AColor(Color(parameter.getFloat(0, time)));
}

float readParameter(TextureFloatInterface& texture, double time) {
    KeloPluginParameter& parameter = getParameter(texture);
    return isColor(parameter, time) ? parameter.getColor(0, time).intensity() : parameter.getFloat(0, time);
}

bool isOutputOf(KeloParameterList& params, const char* parameter, const char* output, const char* other) {
    KeloPluginParameter *reader = params.getParam(parameter), *source = params.getParam(other);
    const char* read = nullptr;
    PluginBase* texture = reader ? reader->getObject(0, params.getTime(), &read) : nullptr;
    return texture && read && source && strcasecmp(read, output) == 0 &&
           source->getObject(0, params.getTime()) == texture;
}

} // namespace KUtils
