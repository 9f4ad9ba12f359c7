#include "engines/gpu/scene/lights.h"

#include "engines/gpu/source/compose.h"
#include "sdk/params/parameter.h"

#include <kelo/light.h>
#include <kelo/light_manager.h>
#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils::gpu {

namespace {

enum LightType { directLight = 1, sampledLight = 4, sphereLight = 6, domeLight = 65 };

bool hasOwnChance(int type) { return type == directLight || type == sampledLight || type == domeLight; }

// The nodes of one kind that are lights.
struct LightNodes {
    LightNodes(std::unique_ptr<ScenePackage> package, size_t nodeCount)
        : package(std::move(package)), lights(nodeCount + 1, -1) {} // and the plain node

    std::vector<int> claim(RTLightInterface* light, int number) {
        std::vector<int> nodes;
        for (size_t i = 0; i < package->lights.size(); i++)
            if (package->lights[i] == light) {
                nodes.push_back(package->lightInstances[i]);
                lights[size_t(nodes.back())] = number;
            }
        return nodes;
    }

    std::unique_ptr<ScenePackage> package;
    std::vector<int> lights;
};

// Word 1 of the record tells where its nodes go; its image follows them at a distance.
void tieToNodes(std::span<float> record, const std::vector<int>& nodes, bool hasBitmap, int bitmap) {
    auto write = [&](size_t offset, int value) {
        if (record.size() > 1 && record[1] >= 0 && double(record[1]) + double(offset) < double(record.size()))
            record[size_t(record[1]) + offset] = float(value);
    };
    for (size_t i = 0; i < nodes.size(); i++) write(1 + i, nodes[i]);
    if (hasBitmap && !nodes.empty()) write(5 + nodes.size(), bitmap);
}

// Spots and directional lights have a record even while they are off.
RTLightInterface* getGpuForm(LightInterface* light, double time) {
    KeloPlugin* plugin = light ? getKeloPlugin(light->getPlugin()) : nullptr;
    KeloPluginParameter* enabled = plugin ? plugin->getParameter("enabled") : nullptr;
    return enabled && !enabled->getBool(0, time) ? nullptr : queryInterface<RTLightInterface>(plugin);
}

std::vector<RTLightInterface*> findLights(KeloRenderer& renderer) {
    std::vector<RTLightInterface*> found;
    if (auto* all = queryInterface<LightListInterface>(renderer.getSequenceData()->lightManager))
        for (LightInterface* light : *all->getLightList())
            found.push_back(getGpuForm(light, renderer.getFrameData()->t));
    return found;
}

} // namespace

std::vector<float> makeSelectionTable(const std::vector<int>& types) {
    const auto own = double(std::ranges::count_if(types, hasOwnChance)), others = double(types.size()) - own;
    const double share = 1 / (own + (others > 0));
    std::vector<float> table;
    double sum = 0;
    for (int type : types) table.push_back(float(sum += hasOwnChance(type) ? share : share / others));
    if (!table.empty()) table.back() = 1;
    return table;
}

PackedLights packLights(KeloRenderer& renderer, RTRayserver& server, OCLBitmapTable& bitmaps,
                        const Log& log) {
    const std::vector<RTLightInterface*> lights = findLights(renderer);
    LightNodes still(server.getStaticScenePackage(ScenePackage::lightsOnly), server.staticInstances.size());
    LightNodes moving(server.getMovingScenePackage(ScenePackage::lightsOnly), server.movingInstances.size());
    log.info("Number of lights: %i", int(lights.size()));
    log.info("Number of area lights: %i", int(still.package->lights.size()));
    log.info("Number of moving area lights: %i", int(moving.package->lights.size()));

    OCLData data(&bitmaps);
    std::vector<int> types, offsets, domes;
    std::vector<float> floats;
    for (int i = 0; RTLightInterface * light : lights) {
        const int index = i++, number = int(types.size());
        RTLightData* record = light ? light->newRTLightData(&data) : nullptr;
        if (!record) continue;
        types.push_back(record->type);
        offsets.push_back(int(floats.size()));
        floats.insert(floats.end(), record->data, record->data + size_t(record->byteSize) / sizeof(float));
        light->deleteRTLightData(record);
        if (types.back() == domeLight) domes.push_back(offsets.back());

        const std::span copy = std::span(floats).subspan(size_t(offsets.back()));
        const int bitmap = light->getRTBitmapIndex(&data);
        for (int node : still.claim(light, number)) {
            tieToNodes(copy, {node}, types.back() != sphereLight, bitmap);
            log.info("Area light found at PTLindex = %d\n", index);
        }
        const std::vector<int> samples = moving.claim(light, number);
        tieToNodes(copy, samples, types.back() != domeLight, bitmap);
        for (size_t k = 0; k < samples.size(); k++)
            log.info("MOVING Area light sample found for light at index = %d\n", index);
    }
    const int domeCount = int(domes.size());
    return {{{Argument::lightOffsets, std::move(offsets)},
             {Argument::lightData, std::move(floats)},
             {Argument::nodeLights, std::move(still.lights)},
             {Argument::movingNodeLights, std::move(moving.lights)},
             {Argument::domeOffsets, std::move(domes)},
             {Argument::lightSelection, makeSelectionTable(types)}},
            int(types.size()),
            domeCount,
            getBitmapsOf(data)};
}

} // namespace KUtils::gpu
