// How the threads of a progressive engine get their work and give back what they made of it, wherever the
// engine's task is.

#include "core/network/remote_work.h"
#include "core/renderer_state.h"

#include <kelo/engine.h>

namespace KUtils {

void* KeloRenderer::registerDRTask(DRTask* task) {
    state->engineTask = task;
    return task;
}

int KeloRenderer::getRenderData(const DRRequest* request, void* task, int dataIndex, int, int frame,
                                void** bundle, int* size, int) {
    if (task) return static_cast<DRTask*>(task)->getRenderData(request, dataIndex, 0, frame, bundle, size);
    return state->remoteWork ? state->remoteWork->getRenderData(dataIndex, frame, bundle, size)
                             : noMoreBundles;
}

int KeloRenderer::sendResult(uint64_t* out, void* task, int samples, int, int frame, const void* block,
                             int size) {
    if (out) *out = 0;
    if (task) return static_cast<DRTask*>(task)->receiveResult(0, samples, 0, frame, block, size);
    return state->remoteWork ? state->remoteWork->sendResult(samples, frame, block, size) : 1;
}

} // namespace KUtils
