#pragma once

// What every geometry instance keeps of its node: what the surface looks like, and where it is in the course
// of the motion interval.

#include "geometry/mesh/flattened.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/geometry.h>

#include <map>
#include <string>
#include <vector>

namespace KUtils {

// The part of the motion from one sample, at index, to the next; or the first sample alone where nothing
// moves.
struct Segment {
    int index = 0;
    bool moving = false;
};

inline void setVector(float out[3], const Vector& v) { std::copy_n(&v.x, 3, out); }

// A face where it stands in the scene: a corner and the edges from it.
struct WorldTriangle {
    Vector p0, e1, e2;

    static WorldTriangle place(const TraceTransform& tm, const Vector& a, const Vector& b, const Vector& c) {
        return {Vector(tm * a), tm.m * (b - a), tm.m * (c - a)};
    }
    void describe(IntersectionData& hit) const {
        setVector(hit.p0, p0);
        setVector(hit.e1, e1);
        setVector(hit.e2, e2);
    }
};

// Whether a GPU engine renders. Such engines know only plain meshes.
bool isRenderingOnGPU(PluginBase* renderer);

class UserAttributes {
public:
    // text: "key=value;key=value". Reading ends at the first part that is no such pair. Of two values for a
    // key the first one counts.
    explicit UserAttributes(std::string_view text = {});
    const char* find(const char* name) const; // null: none
    void addMissing(UserAttributes others) { attributes.merge(others.attributes); }
    auto operator<=>(const UserAttributes&) const = default;

private:
    std::map<std::string, std::string, std::less<>> attributes;
};

class BaseInstance : public WithInterfaces<KeloStaticGeometry, GeomParticleDataInterface> {
public:
    // The arguments behind the owner are those of StaticGeomSourceInterface::createInstance.
    BaseInstance(PluginBase* owner, MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                 Table<LightInterface*>* lights, const TraceTransform& baseTransform, int objectID,
                 const char* userAttributes, int primaryVisibility);

    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    void setInstanceInfo(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                         Table<LightInterface*>* lights, int objectID) override;

    void setParticleData(const ParticleChannels* data, int index) override {
        particleData = data;
        particleIndex = index;
    }
    const ParticleChannels* getParticleData() override { return particleData; }
    int getParticleIndex() override { return particleIndex; }

    const char* findUserAttribute(const char* name) const { return userAttributes.find(name); }
    const UserAttributes& getUserAttributes() const { return userAttributes; }
    int getSampleCount() const { return int(times.size()); } // 0 while it is not compiled
    float getSampleFraction(int sample) const { return float(sample) / float(getSampleCount() - 1); }

    // The number of the segment for a time, which counts from 0 to 1 over the motion interval.
    int getSegment(double time) const {
        const int segments = getSampleCount() - 1;
        return std::clamp(int(time * segments), 0, std::max(segments - 1, 0));
    }
    // Interpolates get(sample) to a time within the segment.
    template<class Get> auto blend(Segment segment, double time, const Get& get) const {
        auto value = get(segment.index);
        if (!segment.moving) return value;
        auto next = get(segment.index + 1);
        const float t = float(time * (getSampleCount() - 1) - segment.index);
        value *= 1 - t;
        next *= t;
        return value += next;
    }
    // Object to world at a time within the segment. What is the same at both of its ends is exactly so in
    // between.
    TraceTransform getTransformAt(Segment segment, float time) const {
        const TraceTransform& from = transforms[size_t(segment.index)];
        if (!segment.moving) return from;
        const TraceTransform& to = transforms[size_t(segment.index) + 1];
        const float t = time * float(getSampleCount() - 1) - float(segment.index);
        return {from.m + (to.m - from.m) * t, from.offs + (to.offs - from.offs) * t};
    }
    // invertOnSurface at a motion sample.
    TraceTransform getWorldToObject(int sample) const;

    // Given by the node. All pointers may be null.
    PluginBase* owner;
    MaterialInterface* material;
    BSDFInterface* bsdf;
    int renderID;
    VolumetricInterface* volumetric;
    KeloVolume* volume = nullptr; // inside the object, from compile to clear
    Table<LightInterface*>* lights;
    TraceTransform baseTransform;
    Matrix baseNormalMatrix;
    int objectID;
    int primaryVisibility;

    // One entry for each motion sample, from compile to clear.
    std::vector<double> times;
    std::vector<TraceTransform> transforms, inverseTransforms; // object to world and back
    std::vector<Matrix> normalMatrices; // object to world; they point outward in mirrored instances too
    bool mirrored = false;

private:
    UserAttributes userAttributes;
    const ParticleChannels* particleData = nullptr;
    int particleIndex = -1;
};

} // namespace KUtils
