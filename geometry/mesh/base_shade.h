/*
 * Two adapters let the renderer ask a geometry instance about a hit. BaseShadeData covers what is
 * the same all over the instance, such as material, IDs and lights, while BaseShadeInstance covers
 * what depends on the place and time of the hit. Both hold only a reference to the instance, which
 * must therefore outlive them, and they look its fields up at each call.
 */
#pragma once

// How a geometry instance answers for a hit on it. The objects only read their instance: any render thread
// may ask at any time.

#include "geometry/mesh/base_instance.h"

#include <kelo/material.h>

namespace KUtils {

class BaseShadeData
    : public BSDFShadeable,
      public WithInterfaces<KeloShadeData, BSDFInterface, DefaultKeloShadeData, LightListInterface> {
public:
    explicit BaseShadeData(BaseInstance& instance) : instance(instance) {}

    PluginInterface* newInterface(InterfaceID) override;

    void shade(KeloContext&) override;
    const char* getPluginName() override;
    // May be null; the other methods here test for that before they use the material.
    const MaterialInterface* getMaterial() override { return instance.material; }
    bool blocksAllLight() override;
    // Without a material the answer is null: the instance's own BSDF does not step in here, as it
    // does in newBSDF.
    BSDFInterface* getPathBSDF() override {
        return instance.material ? instance.material->getPathBSDF() : nullptr;
    }

    BSDFSampler* newBSDF(KeloContext&, int flags) override;
    void deleteBSDF(KeloContext&, BSDFSampler*) override;

    int getRenderID() override { return instance.renderID; }
    int getMaterialValue(KeloContext&) override;
    int getPrimaryVisibility() override { return instance.primaryVisibility; }
    int getObjectID(KeloContext&) override { return instance.objectID; }
    const char* findUserAttribute(const char* name) override { return instance.findUserAttribute(name); }

    Table<LightInterface*>* getLightList() override { return instance.lights; }

protected:
    // Nothing is copied from it, so a change of its material or BSDF shows at the next call.
    BaseInstance& instance;
};

// Answers for one segment of an instance's motion, or for its first sample alone where it stands still.
class BaseShadeInstance
    : public WithInterfaces<KeloShadeInstance, ObjectShadeInstance, DefaultKeloShadeInstance,
                            KeloPerParticleDataInterface, GeometrySamplerInterface> {
public:
    BaseShadeInstance(BaseInstance& instance, Segment segment) : instance(instance), segment(segment) {}

    PluginInterface* newInterface(InterfaceID) override;

    Vector getObjectPoint(KeloContext&) override;
    Vector worldToObjectVector(KeloContext&, const Vector&) override;
    Vector worldToObjectPoint(KeloContext&, const TracePoint&) override;
    Vector objectToWorldVector(KeloContext&, const Vector&) override;
    Vector objectToWorldPoint(KeloContext&, const Vector&) override;
    // Gives a default Vector even on a moving segment; the motion itself enters through the
    // transforms.
    Vector getVelocity(KeloContext&) override { return {}; }
    Vector getWorldPoint(KeloContext&) override;

    Vector getWorldPosition(KeloContext&, int firstSample) override;
    Vector getWorldNormal(KeloContext&, int firstSample) override;
    Vector getSmoothNormal(KeloContext&, int firstSample) override;
    Vector getGeometricNormal(KeloContext&, int firstSample) override;

    // Velocity is vector channel 1, so it is a default Vector where the instance has no particle
    // data or the particle index is 0.
    Vector getParticleVelocity(KeloContext& ctx) override { return getParticleVector(ctx, 1); }
    Vector getParticleVector(KeloContext&, int channel) override;
    float getParticleFloat(KeloContext&, int channel) override;

    // The sampler calls from here on go straight to the instance. Objects made for different
    // segments of one instance therefore share one sampler and its state.
    int64_t initGeometrySampler(float density) override { return instance.initGeometrySampler(density); }
    void resetSampler() override { instance.resetSampler(); }
    int getSamplerItemCount() override { return instance.getSamplerItemCount(); }
    void generateSamples(int item, int thread) override { instance.generateSamples(item, thread); }
    void freeItem(int item) override { instance.freeItem(item); }
    int enumerateSamples(int item, int start, GeometrySampleCallback* callback) override {
        return instance.enumerateSamples(item, start, callback);
    }
    int canSample() override { return instance.canSample(); }
    GeometrySampleInterface* newGeometrySample() override { return instance.newGeometrySample(); }
    void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface* out) override {
        instance.sampleGeometry(face, thread, weights, out);
    }

protected:
    // Takes a normal from the object's space to the world, by the first sample's transform or by the base
    // transform. The result has unit length.
    Vector placeNormal(const Vector& normal, int firstSample) const {
        // Normals need the normal matrix to stay upright under uneven scaling. If x is doubled,
        // the tangent (1, -1, 0) becomes (2, -1, 0); the normal (1, 1, 0) has to become (0.5, 1,
        // 0), whose product with it is 0, and not (2, 1, 0).
        return normalize0((firstSample ? instance.normalMatrices[0] : instance.baseNormalMatrix) * normal);
    }

    BaseInstance& instance;
    // Fixed for the object's life: a hit on another segment needs an object of its own.
    const Segment segment;
};

} // namespace KUtils
