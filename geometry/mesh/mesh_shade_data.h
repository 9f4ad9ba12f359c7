#pragma once

// Gives the uvws of a bare mesh, when one of its points is shaded outside an instance.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/mesh.h>

class MeshShadeData : public WithInterfaces<KUtils::KeloShadeData, KUtils::MappedSurface> {
public:
    // next: a plug-in that is asked before this object. It may be null.
    MeshShadeData(const KUtils::Matrix& objectToWorld, MeshInfo& mesh, PluginBase* next)
        : worldToObject(inverse0(objectToWorld)), mesh(mesh), next(next) {}

    PluginInterface* newInterface(InterfaceID id) override {
        PluginInterface* answer = next ? next->newInterface(id) : nullptr;
        return answer ? answer : WithInterfaces::newInterface(id);
    }

    KUtils::Transform getUVWTransform(KUtils::KeloContext& ctx, int channel) override {
        return mesh.getUVWTransform(ctx, channel, worldToObject);
    }
    KUtils::Vector getUVW(KUtils::KeloContext& ctx, int channel) override {
        return mesh.getUVW(ctx, channel);
    }
    double getLastVertexWeight(KUtils::KeloContext& ctx, int channel) override {
        return mesh.getLastMapVertexWeight(ctx, channel);
    }

private:
    KUtils::Matrix worldToObject;
    MeshInfo& mesh;
    PluginBase* next;
};
