// The contexts of one render thread, which are used again and again.

#include <kelo/context.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace KUtils {

// In cache lines of its own: the pools are made one after the other, and their threads write them at every
// ray.
struct alignas(128) KeloThreadData::Pool {
    [[gnu::noinline]] void grow() {
        contexts.push_back(std::make_unique<KeloContext2>());
        free.reserve(std::max<size_t>(16, contexts.capacity())); // a list that fills whole cache lines
        free.push_back(contexts.back().get());
    }
    std::vector<std::unique_ptr<KeloContext2>> contexts;
    std::vector<KeloContext*> free;
};

KeloThreadData::KeloThreadData(KeloRenderer* renderer, int threadIndex)
    : renderer(renderer), threadIndex(threadIndex), pool(new Pool) {}

KeloThreadData::~KeloThreadData() { delete pool; }

KeloContext* KeloThreadData::newContext() {
    if (pool->free.empty()) pool->grow();
    KeloContext* context = pool->free.back();
    pool->free.pop_back();
    context->init(this);
    return context;
}

void KeloThreadData::releaseContext(KeloContext* context) { pool->free.push_back(context); }

} // namespace KUtils
