/*
 * Reads user attributes from text and keeps the placements of an instance through the motion
 * interval. The constructor stores what the node gives; compile then fills one transform, inverse
 * and normal matrix for each motion sample, and clear empties them again. getWorldToObject
 * therefore needs a compiled instance and a valid sample number.
 */
#include "geometry/mesh/base_instance.h"

#include <kelo/engine.h>

#include <string_view>

namespace KUtils {

UserAttributes::UserAttributes(std::string_view text) {
    while (!text.empty()) {
        const std::string_view pair = text.substr(0, text.find(';'));
        const size_t equals = pair.find('=');
        // Stops at an empty part, an empty key or a second equals sign, and keeps the pairs before
        // it: "a=1;b=2;c" gives a and b.
        if (equals == pair.npos || equals == 0 || pair.find('=', equals + 1) != pair.npos) break;
        // emplace leaves an existing key alone, which is why the first value counts.
        attributes.emplace(pair.substr(0, equals), pair.substr(equals + 1));
        // The last pair has no semicolon behind it, so the step is cut to what is left.
        text.remove_prefix(std::min(text.size(), pair.size() + 1));
    }
}

const char* UserAttributes::find(const char* name) const {
    if (!name) return nullptr;
    const auto found = attributes.find(name);
    return found == attributes.end() ? nullptr : found->second.c_str();
}

bool isRenderingOnGPU(PluginBase* renderer) {
    constexpr int gpuEngine = 2;
    auto* engine = queryInterface<RTRendererInterface>(renderer);
    return engine && engine->getEngineKind() == gpuEngine;
}

BaseInstance::BaseInstance(PluginBase* owner, MaterialInterface* material, BSDFInterface* bsdf, int renderID,
                           VolumetricInterface* volumetric, Table<LightInterface*>* lights,
                           const TraceTransform& baseTransform, int objectID, const char* attributes,
                           int visibility)
    : owner(owner),
      material(material),
      bsdf(bsdf),
      renderID(renderID),
      volumetric(volumetric),
      lights(lights),
      baseTransform(baseTransform),
      baseNormalMatrix(normalTransformMatrix(baseTransform.m)),
      objectID(objectID),
      primaryVisibility(visibility) {
    auto* source = queryInterface<PrimaryVisibilityInterface>(owner);
    // The owner can only hide the instance: a visibility of 0 from the caller stays 0 whatever the
    // owner says.
    if (source && !source->getPrimaryVisibility()) primaryVisibility = 0;
    if (attributes) userAttributes = UserAttributes(attributes);
}

void BaseInstance::compile(KeloRenderer*, const TraceTransform* placements, const double* when, int count) {
    times.assign(when, when + count);
    transforms.assign(placements, placements + count);
    inverseTransforms.clear();
    normalMatrices.clear();
    // The first sample decides for the whole motion, so the normals do not flip between samples. A
    // scale of (-1, 1, 1) has determinant -1 and counts as mirrored.
    mirrored = count > 0 && determinant(transforms[0].m) < 0;
    for (const TraceTransform& placement : transforms) {
        inverseTransforms.push_back(inverse(placement));
        normalMatrices.push_back(normalTransformMatrix(placement.m) * (mirrored ? -1.0f : 1.0f));
    }
    // Comes last, so the instance that is passed on already has its transforms.
    volume = volumetric ? volumetric->getVolume(this) : nullptr;
}

void BaseInstance::clear(KeloRenderer*) {
    times.clear();
    transforms.clear();
    inverseTransforms.clear();
    normalMatrices.clear();
    particleData = nullptr;
    particleIndex = -1;
    // The volume is released before its pointer is dropped.
    if (volumetric && volume) volumetric->releaseVolume(this, volume);
    volume = nullptr;
}

TraceTransform BaseInstance::getWorldToObject(int sample) const {
    const TraceTransform& placement = transforms[size_t(sample)];
    // For a flattened placement the inverse that compile stored is passed over, and one is worked
    // out anew at each call.
    return isFlattened(placement.m) ? invertOnSurface(placement) : inverseTransforms[size_t(sample)];
}

void BaseInstance::setInstanceInfo(MaterialInterface* newMaterial, BSDFInterface* newBSDF, int newRenderID,
                                   VolumetricInterface* newVolumetric, Table<LightInterface*>* newLights,
                                   int newObjectID) {
    material = newMaterial;
    bsdf = newBSDF;
    renderID = newRenderID;
    volumetric = newVolumetric;
    volume = newVolumetric;
    lights = newLights;
    objectID = newObjectID;
}

} // namespace KUtils
