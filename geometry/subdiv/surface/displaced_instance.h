#pragma once

// What the plug-ins that smooth or displace another plug-in's mesh have in common, and their instances.

#include "geometry/mesh/mesh_sampler.h"
#include "geometry/subdiv/surface/surface.h"

#include <kelo/parameters.h>

#include <map>

namespace KUtils {

// The arguments of createInstance.
struct NodeInfo {
    MaterialInterface* material;
    BSDFInterface* bsdf;
    int renderID;
    VolumetricInterface* volumetric;
    Table<LightInterface*>* lights;
    const TraceTransform& baseTransform;
    int objectID;
    const char* userAttributes;
    int primaryVisibility;
};

// A plug-in that smooths or displaces the mesh of another one. Under a GPU engine it hands out that plug-in's
// own instances: the mesh is rendered as it is.
class DisplacingGeomSource : public KeloStaticGeomSource {
public:
    using KeloStaticGeomSource::KeloStaticGeomSource;

    PluginInterface* newInterface(InterfaceID) override;
    PluginBase* getPlugin() override { return this; }
    void renderBegin(KeloRenderer*) override;

    KeloStaticGeometry* createInstance(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                                       Table<LightInterface*>* lights, const TraceTransform& baseTransform,
                                       int objectID, const char* userAttributes,
                                       int primaryVisibility) override;
    void deleteInstance(KeloStaticGeometry*) override;
    void forceStaticInsertion() override { keepStaticFlag = true; }

    virtual DisplacementParams getDisplacementParams(KeloRenderer*); // for the present frame
    Insertion getInsertion() const;
    PluginBase* getMeshPlugin() { return getConnected("mesh"); }

protected:
    // Rows that the tables of GeomDisplacedMesh and GeomStaticSmoothedMesh have in common.
    void describeSource(Parameters&);
    void describeGlobals(Parameters&);
    void describeQuality(Parameters&);
    void describeRims(Parameters&);
    void describeImageWidth(Parameters&);
    void describeBounds(Parameters&);

    PluginBase* getConnected(const char* parameter);

    DisplacementParams params;

private:
    virtual KeloStaticGeometry* newInstance(const NodeInfo&) = 0;

    bool keepStaticFlag = false, gpuRenders = false;
    // Instances that the mesh's plug-in has made, each with that plug-in.
    std::map<KeloStaticGeometry*, StaticGeomSourceInterface*> borrowed;
};

class DisplacedMeshGeometrySample final : public NormalMeshGeometrySample {
public:
    explicit DisplacedMeshGeometrySample(const IntersectionData& = {});

    // The ray server's triangle on which the sample lies, and its id. They are known only with
    // Insertion::indexed.
    GenericPrimitive* getSamplePrimitive() override { return primitive; }
    uint32_t getSampleExtra() override { return id; }

private:
    GenericPrimitive* primitive;
    uint32_t id;
};

// An instance has one surface when it stands still, else one for each segment of its motion.
class BaseDisplacedMeshInstance : public BaseMeshInstance {
public:
    BaseDisplacedMeshInstance(DisplacingGeomSource&, const NodeInfo&);

    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    KeloShadeData* getShadeData(KeloContext&) override;
    KeloShadeInstance* getShadeInstance(KeloContext&) override;
    int invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) override;

    // Returns 0: how many samples there are is known only item by item.
    int64_t initGeometrySampler(float density) override;
    void resetSampler() override;
    int getSamplerItemCount() override { return int(samples.size()); }
    void generateSamples(int item, int thread) override;
    void freeItem(int item) override;
    int enumerateSamples(int item, int start, GeometrySampleCallback*) override;
    GeometrySampleInterface* newGeometrySample() override { return new DisplacedMeshGeometrySample; }
    void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface*) override;
    int canSample() override { return 1; }

protected:
    // The first part of compile, before the surfaces are made.
    void prepare(KeloRenderer*, const TraceTransform* transforms, const double* times, int count);
    std::vector<SurfaceSource> getSegments(); // none without a mesh
    // Warns when the mesh lacks the mapping channel, and takes another one or turns displacement off. false:
    // there is no mesh.
    bool checkMesh(bool needsMapping);
    const char* getName() const;

    DisplacingGeomSource& plugin;
    KeloRenderer* renderer = nullptr;
    DisplacementParams params;
    std::vector<std::unique_ptr<Surface>> surfaces;

private:
    virtual void makeSurfaces() = 0;
    Surface* getStillSurface() const;
    void measureRange();

    float density = 0;
    std::vector<std::vector<DisplacedMeshGeometrySample>> samples; // by item
};

} // namespace KUtils
