#pragma once

// The records that host and kernels share, and the arguments by which buffers of them reach the kernels.

#include "plugins/common/gpu/light_records.h"
#include "plugins/common/gpu/operation_codes.h"

#include <cstddef>
#include <memory>
#include <span>
#include <vector>

namespace KUtils::gpu {

#include "engines/gpu/device/lightcache.cl"
#include "engines/gpu/device/mega_kernel_params.cl"

static_assert(sizeof(TreeNode) == 8 && sizeof(MotionTreeNode) == 20 && sizeof(BoxNode) == 32);
static_assert(sizeof(StaticTriangle) == 48 && sizeof(MovingTriangle) == 104);
static_assert(sizeof(NodeRecord) == 324 && sizeof(MeshRecord) == 52);
static_assert(sizeof(DynamicMesh) == 100 && sizeof(DynamicInstance) == 352);
static_assert(sizeof(TextureSlot) == 100 && sizeof(BitmapEntry) == 16);
static_assert(sizeof(MaterialRecord) == 2876 && offsetof(MaterialRecord, subMaterials) == 4 * 463);
static_assert(sizeof(LightCacheSample) == 64 && sizeof(LightCacheNode) == 48);
static_assert(sizeof(CameraBlock) == 396 && offsetof(CameraBlock, focusMode) == 4 * 84);
static_assert(sizeof(RenderBlock) == 268 && offsetof(RenderBlock, frameRandom) == 4 * 62);

enum class Argument {
#define KELO_BUFFER(type, name) name,
#define KELO_COUNT(name) name,
    KELO_SCENE_ARGUMENTS(KELO_BUFFER, KELO_COUNT)
#undef KELO_BUFFER
#undef KELO_COUNT
};
constexpr bool isCountArgument[] = {
#define KELO_BUFFER(type, name) false,
#define KELO_COUNT(name) true,
    KELO_SCENE_ARGUMENTS(KELO_BUFFER, KELO_COUNT)
#undef KELO_BUFFER
#undef KELO_COUNT
};
constexpr size_t sceneArguments = std::size(isCountArgument);
static_assert(sceneArguments == 68);

// New contents of one argument, to be sent to all devices. For a count they are one int.
struct Upload {
    template<class T> Upload(Argument argument, std::vector<T> values) : argument(argument) {
        const auto kept = std::make_shared<const std::vector<T>>(std::move(values));
        bytes = std::as_bytes(std::span(*kept));
        owner = kept;
    }
    Upload(Argument argument, int count) : Upload(argument, std::vector{count}) {}

    Argument argument;
    std::span<const std::byte> bytes;
    std::shared_ptr<const void> owner;
};
using Uploads = std::vector<Upload>;

} // namespace KUtils::gpu
