/*
 * Ties a layer to an irradiance map that the renderer keeps under a number. registerWith stores
 * that number and the sequence data, get looks the map up by it, and createMap builds the map from
 * the layer's settings.
 */
#include "plugins/common/materials/interpolation_map.h"

#include <kelo/sequence.h>

namespace KUtils {

void RefIMap::registerWith(KeloRenderer* renderer) {
    sequence = renderer->getSequenceData();
    index = renderer->registerIrradianceMap(this);
}

IrradianceMap* RefIMap::get(const KeloContext& ctx) const {
    return index >= 0 ? ctx.renderer->getIrradianceMap(index) : nullptr;
}

IrradianceMap* RefIMap::createMap() {
    // The braces zero the record, so words that are not set below stay 0.
    IrradianceMapParams record{};
    auto setFloats = [&](std::initializer_list<int> words, float value) {
        for (int i : words) record.words[i].f = value;
    };
    setFloats({0}, params.colorThreshold);
    setFloats({1}, params.normalThreshold);
    setFloats({3}, 0.8f);
    setFloats({22, 23, 24, 26, 30, 34}, 1);
    record.words[5].i = params.samples;
    record.words[6].i = 15;
    record.words[7].i = 1;
    record.words[9].i = 2;
    record.words[12].i = 1;
    record.words[13].i = params.minRate;
    record.words[14].i = params.maxRate;
    IrradianceMap* map = newDefaultIrradianceMap();
    // Without a registration there is no sequence to ask, and one thread is assumed.
    map->init(sequence ? sequence->numThreads : 1, record, 1);
    return map;
}

} // namespace KUtils
