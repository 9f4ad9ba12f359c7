#pragma once

// Points spread evenly over a mesh instance, the same ones each time. Every face is an item, whose samples
// exist from generateSamples to freeItem.

#include "geometry/mesh/base_mesh_instance.h"

#include <memory>

namespace KUtils {

class NormalMeshGeometrySample : public GeometrySampleInterface {
public:
    virtual ~NormalMeshGeometrySample() = default;

    Vector getSampleNormal() override { return normal; }
    Vector getSampleGeomNormal() override { return geomNormal; }
    Vector getSamplePoint() override { return point; }
    Vector getSampleWeights() override { return weights; }
    int getSampleFace() override { return face; }
    Vector getSampleOrigin() override { return p0; }
    Vector getSampleEdge1() override { return e1; }
    Vector getSampleEdge2() override { return e2; }
    void freeGeometrySample() override { delete this; }

    Vector weights, point, normal, geomNormal, p0, e1, e2; // in the world
    int face = 0;
};

// Hands samples to the callback, from start on, until it has enough. Returns how many it was given.
template<class Sample>
int handOutSamples(std::vector<Sample>& samples, int start, GeometrySampleCallback& callback) {
    int given = 0;
    for (auto i = size_t(std::max(start, 0)); i < samples.size(); i++) {
        given++;
        if (!callback.process(&samples[i])) break;
    }
    return given;
}

// An instance that leaves its samples to a sampler, which its initGeometrySampler makes.
template<class Instance, class Sampler> class WithSampler : public Instance {
public:
    using Instance::Instance;

    void resetSampler() override { sampler = nullptr; }
    int getSamplerItemCount() override { return sampler ? sampler->getItemCount() : 0; }
    void generateSamples(int item, int) override {
        if (sampler) sampler->generateSamples(item);
    }
    void freeItem(int item) override {
        if (sampler) sampler->freeItem(item);
    }
    int enumerateSamples(int item, int start, GeometrySampleCallback* callback) override {
        return sampler ? sampler->enumerateSamples(item, start, callback) : 0;
    }
    int canSample() override { return 1; }

protected:
    std::unique_ptr<Sampler> sampler;
};

class NormalMeshUtils {
public:
    NormalMeshUtils(BaseMeshInstance&, float density); // samples per unit of area, on average

    int64_t getSampleCount() const { return firstSamples.back(); }
    int getItemCount() const { return int(items.size()); }
    void generateSamples(int item);
    void freeItem(int item);
    int enumerateSamples(int item, int start, GeometrySampleCallback*);

    static void fillSample(BaseMeshInstance&, int face, const float weights[3], NormalMeshGeometrySample&);

private:
    bool isItem(int item) const { return item >= 0 && size_t(item) < items.size(); }
    int getCount(int item) const { return int(firstSamples[size_t(item) + 1] - firstSamples[size_t(item)]); }

    BaseMeshInstance& instance;
    std::vector<int64_t> firstSamples; // the number of each face's first sample; at the end the total
    std::vector<std::vector<NormalMeshGeometrySample>> items;
};

} // namespace KUtils
