/*
 * Loads a light map and copies its samples and its tree into flat arrays, in which children are
 * indices instead of pointers. Both copies keep the order of the light map, so the index that
 * Places finds for an address in the map also holds in the copy. Flags of a node tell for each
 * side whether its index counts in the samples or in the nodes.
 */
#include "engines/gpu/scene/light_cache.h"

#include <bit>
#include <cstdio>
#include <unordered_map>

namespace KUtils::gpu {

namespace {

// Tells the index of an element in a sequence by the element's address.
class Places {
public:
    template<class T> explicit Places(const Sequence<T>& sequence) {
        for (int i = 0; i < sequence.count(); i++) places.emplace(&sequence[i], i);
    }
    int operator()(const void* element) const {
        const auto found = places.find(element);
        return found == places.end() ? noChild : found->second;
    }

private:
    std::unordered_map<const void*, int> places;
};

LightCacheSample flatten(const LightMapSample& sample) {
    const auto f = std::bit_cast<std::array<float, std::size(LightMapSample{}.words)>>(sample);
    // This word holds the bits of an integer, so it is converted by value; f[21] would take those
    // bits for a float.
    const auto f21 = float(int32_t(sample.words[21]));
    return {{f[0], f[1], f[2]},    1,   {f[22], f[23], f[24]}, 0,
            {f[18], f[19], f[20]}, f21, {f[3], f[4], f[5]},    0};
}

LightCacheNode flatten(const KDNode& node, const Places& samples, const Places& nodes) {
    const int left = (node.flags & leftIsSample ? samples : nodes)(node.left);
    const int right = (node.flags & rightIsSample ? samples : nodes)(node.right);
    const float* f = node.f0to5;
    return {int(node.flags), left, right, node.f7, {f[0], f[1], f[2]}, node.f10, {f[3], f[4], f[5]}, 1};
}

} // namespace

bool GPULightCache::load(const char* path) {
    if (!path) return false;
    // A null path keeps the former contents, while a load that fails after this line leaves both
    // arrays empty.
    free();
    lightMap = std::make_unique<LightMap>();
    if (lightMap->loadLightMap(path) != 0) return false;

    for (int i = 0; i < lightMap->samples.count(); i++) samples.push_back(flatten(lightMap->samples[i]));
    const Places samplePlaces(lightMap->samples), nodePlaces(lightMap->nodes);
    for (int i = 0; i < lightMap->nodes.count(); i++) {
        const LightCacheNode& node =
            nodes.emplace_back(flatten(lightMap->nodes[i], samplePlaces, nodePlaces));
        // The node stays even so: without it the indices of all later nodes would be wrong.
        if (node.left == noChild || node.right == noChild)
            std::printf("node[%d] l=%d r=%d", i, node.left, node.right);
    }
    return true;
}

void GPULightCache::free() { *this = {}; }

} // namespace KUtils::gpu
