/*
 * Answers shading questions about a hit from the geometry instance that was hit. BaseShadeData
 * passes them on to the instance's material and BSDF, either of which may be null.
 * BaseShadeInstance takes points and vectors between world and object space at the time of the
 * ray, using the segment it was made for. Its position and normal queries go to object space in
 * that way and come back by the first sample's transform or the base transform.
 */
#include "geometry/mesh/base_shade.h"

namespace KUtils {

// Asked for a BSDF, it gives the instance's own object and not this one, although this class is a
// BSDFInterface itself. The result is null if the instance has none.
PluginInterface* BaseShadeData::newInterface(InterfaceID id) {
    return id == BSDFInterface::ID ? instance.bsdf : WithInterfaces::newInterface(id);
}

void BaseShadeData::shade(KeloContext& ctx) {
    instance.material ? instance.material->shade(ctx) : BSDFShadeable::shade(ctx);
}

bool BaseShadeData::blocksAllLight() { return instance.material && instance.material->blocksAllLight(); }

const char* BaseShadeData::getPluginName() {
    KeloPlugin* plugin = getKeloPlugin(instance.owner);
    return plugin ? plugin->getName() : nullptr;
}

BSDFSampler* BaseShadeData::newBSDF(KeloContext& ctx, int flags) {
    return instance.bsdf ? instance.bsdf->newBSDF(ctx, flags) : nullptr;
}
void BaseShadeData::deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) {
    if (instance.bsdf) instance.bsdf->deleteBSDF(ctx, sampler);
}

int BaseShadeData::getMaterialValue(KeloContext& ctx) {
    return instance.material ? instance.material->getMaterialID(ctx) : 0;
}

PluginInterface* BaseShadeInstance::newInterface(InterfaceID id) {
    if (id == GeomParticleDataInterface::ID) return instance.newInterface(id);
    // The class derives from this interface in any case, so this refusal is how a caller learns
    // that the instance has no particle data.
    if (id == KeloPerParticleDataInterface::ID && !instance.getParticleData()) return nullptr;
    return WithInterfaces::newInterface(id);
}

Vector BaseShadeInstance::getWorldPoint(KeloContext& ctx) { return Vector(ctx.hitPoint); }
Vector BaseShadeInstance::getObjectPoint(KeloContext& ctx) { return worldToObjectPoint(ctx, ctx.hitPoint); }

// Inverts the transform of that time. A mean of the samples' inverses would lead to another point of an
// object that turns.
static TraceTransform getWorldToObject(const BaseInstance& instance, Segment segment, double time) {
    // Only the moving case pays for an inversion; a still one reads the inverse stored for its
    // sample.
    return segment.moving ? invertOnSurface(instance.getTransformAt(segment, float(time)))
                          : instance.getWorldToObject(segment.index);
}

Vector BaseShadeInstance::worldToObjectVector(KeloContext& ctx, const Vector& v) {
    return getWorldToObject(instance, segment, ctx.time).m * v;
}
Vector BaseShadeInstance::worldToObjectPoint(KeloContext& ctx, const TracePoint& p) {
    return Vector(getWorldToObject(instance, segment, ctx.time) * p);
}
Vector BaseShadeInstance::objectToWorldVector(KeloContext& ctx, const Vector& v) {
    // Places the vector by the matrix of sample k and blends the results. With a linear blend this
    // equals placing it by the blended matrix, which does not hold for inverses.
    return instance.blend(segment, ctx.time, [&](int k) { return instance.transforms[size_t(k)].m * v; });
}
Vector BaseShadeInstance::objectToWorldPoint(KeloContext& ctx, const Vector& p) {
    return Vector(
        instance.blend(segment, ctx.time, [&](int k) { return instance.transforms[size_t(k)] * p; }));
}

Vector BaseShadeInstance::getWorldPosition(KeloContext& ctx, int firstSample) {
    // The hit is undone at the ray's time and placed anew, so a point fixed to the object gives
    // the same result whenever the ray meets it.
    return Vector((firstSample ? instance.transforms[0] : instance.baseTransform) * getObjectPoint(ctx));
}
Vector BaseShadeInstance::getWorldNormal(KeloContext& ctx, int firstSample) {
    const Matrix& placed = firstSample ? instance.transforms[0].m : instance.baseTransform.m;
    return normalize0(placed * worldToObjectVector(ctx, ctx.normal));
}
Vector BaseShadeInstance::getSmoothNormal(KeloContext& ctx, int firstSample) {
    const Vector n = placeNormal(worldToObjectVector(ctx, ctx.surfaceNormal), firstSample);
    return ctx.normalFlipped ? -n : n;
}
Vector BaseShadeInstance::getGeometricNormal(KeloContext& ctx, int firstSample) {
    const Vector n = placeNormal(worldToObjectVector(ctx, ctx.geomNormal), firstSample);
    return ctx.normalFlipped ? -n : n;
}

namespace {

// Item 0 stands for no particle.
template<class T> T itemOf(const ParticleChannels::Channel<T>& channel, int index) {
    // With a count of 5, indices 1 to 4 read an item; 0, negative indices and 5 give a default
    // value.
    return channel.items && index >= 1 && index < channel.count ? channel.items[index] : T();
}

} // namespace

Vector BaseShadeInstance::getParticleVector(KeloContext&, int channel) {
    const ParticleChannels* data = instance.getParticleData();
    return data && channel >= 0 && channel < 8 ? itemOf(data->vectors[channel], instance.getParticleIndex())
                                               : Vector();
}
float BaseShadeInstance::getParticleFloat(KeloContext&, int channel) {
    const ParticleChannels* data = instance.getParticleData();
    if (!data || channel < 0 || channel > 8 || channel == 3) return 0;
    // Channel 3 has no array and was answered with 0 above, so the later channels move down by
    // one: 2 reads floats[2], 4 reads floats[3] and 8 reads floats[7].
    return itemOf(data->floats[channel > 3 ? channel - 1 : channel], instance.getParticleIndex());
}

} // namespace KUtils
