#include "param_bytes.h"

#include <kelo/scene.h>

#include <atomic>
#include <climits>
#include <cstring>
#include <deque>
#include <mutex>

namespace KUtils {

namespace {

enum Kind : uint8_t {
    deletePlugin = 0,
    createPlugin = 2,
    changeParam = 3,
    recompileGeometry = 4,
    endOfSet = 8
};

// A change as engines and render servers read it; little-endian and packed, the payload follows.
struct [[gnu::packed]] RecordHeader {
    uint32_t reserved0 = 0;
    uint8_t kind = 0; // bit 7 would say: made on the render's own scene and needs no re-initialisation
    uint64_t type = 0;
    uint64_t instance = 0;
    uint32_t payloadSize = 0;
    uint64_t reserved25 = 0;
};
static_assert(sizeof(RecordHeader) == 33);

struct ListHeader {
    int32_t records, dataIndex;
};

} // namespace

struct CommandQueue::Log {
    std::mutex mutex;
    std::deque<std::string> records;
    size_t committed = 0, visible = 0; // the first so many records are
    std::atomic<bool> replayed = false;

    void add(Kind kind, Plugin* plugin = nullptr, const std::string& payload = {}) {
        if (payload.size() > INT_MAX - sizeof(RecordHeader) - sizeof(ListHeader))
            return; // no reader could take it
        RecordHeader header;
        header.kind = kind;
        if (plugin) header.instance = plugin->instanceID;
        if (plugin && kind == createPlugin) header.type = plugin->getPluginID();
        header.payloadSize = uint32_t(payload.size());
        std::string record(reinterpret_cast<const char*>(&header), sizeof header);
        record += payload;
        std::lock_guard lock(mutex);
        records.push_back(std::move(record));
    }
};

CommandQueue::CommandQueue() : log(new Log) {}
CommandQueue::~CommandQueue() = default;

void CommandQueue::logParamChange(Plugin* plugin, KeloPluginParameter* param) {
    if (!logging || !plugin || !param || !param->getName()) return;
    std::string payload(param->getName(), std::strlen(param->getName()) + 1);
    appendParam(payload, *param);
    log->add(changeParam, plugin, payload);
}

void CommandQueue::logRecompileGeometry() {
    if (logging) log->add(recompileGeometry);
}

void CommandQueue::logNewPlugin(Plugin* plugin) {
    if (!logging || !plugin) return;
    const char* name = plugin->getName() ? plugin->getName() : "";
    log->add(createPlugin, plugin, std::string(name, std::strlen(name) + 1));
}

void CommandQueue::logDeletePlugin(Plugin* plugin) {
    if (logging && plugin) log->add(deletePlugin, plugin);
}

int CommandQueue::countPending() {
    std::lock_guard lock(log->mutex);
    return int(log->records.size() - log->committed);
}

void CommandQueue::commit() {
    if (countPending() == 0) return;
    log->add(endOfSet);
    std::lock_guard lock(log->mutex);
    log->committed = log->records.size();
}

int CommandQueue::flushCommit() {
    std::lock_guard lock(log->mutex);
    size_t news = log->committed - log->visible;
    log->visible = log->committed;
    return int(news);
}

int CommandQueue::getNumSceneChanges() {
    std::lock_guard lock(log->mutex);
    return int(log->visible);
}

int CommandQueue::copySceneChangesToBuffer(void* buffer, int dataIndex, int* index) {
    std::lock_guard lock(log->mutex);
    size_t first = std::clamp<size_t>(size_t(std::max(dataIndex, 0)), 0, log->visible), last = first;
    size_t end = buffer && index ? std::min(size_t(std::max(*index, 0)), log->visible) : log->visible;
    size_t bytes = sizeof(ListHeader);
    // what does not fit into one answer comes with the next
    while (last < end && bytes + log->records[last].size() <= INT_MAX) bytes += log->records[last++].size();
    if (buffer) {
        ListHeader header{int32_t(last - first), int32_t(last)};
        char* to = static_cast<char*>(buffer);
        std::memcpy(to, &header, sizeof header);
        to += sizeof header;
        for (size_t i = first; i < last; i++)
            to = std::copy(log->records[i].begin(), log->records[i].end(), to);
    }
    if (index) *index = int(last);
    return int(bytes);
}

void CommandQueue::setReplayed(bool replayed) { log->replayed = replayed; }
bool CommandQueue::isReplayed() const { return log->replayed; }

void CommandQueue::clear() {
    std::lock_guard lock(log->mutex);
    log->records.clear();
    log->committed = log->visible = 0;
}

} // namespace KUtils
