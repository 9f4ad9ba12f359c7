// The log of changes to a scene, in the form that engines and render servers read.

#include "core/params/param_bytes.h"
#include "core/params/param_copy.h"
#include "core/renderer_state.h"

#include <kelo/change_list.h>

#include <atomic>
#include <climits>
#include <cstring>
#include <deque>
#include <mutex>

namespace KUtils {

namespace {

using enum ChangeRecord::Kind;
// Shares the byte of the kind: 0x83 is kind 3 with the local mark, and takeRecord separates the
// two.
constexpr uint8_t localBit = 0x80;

// A change as engines and render servers read it; little-endian and packed, the payload follows.
struct [[gnu::packed]] RecordHeader {
    uint32_t reserved0 = 0;
    uint8_t kind = 0; // ChangeRecord::Kind, perhaps with localBit
    uint64_t type = 0;
    uint64_t instance = 0;
    uint32_t payloadSize = 0;
    uint64_t reserved25 = 0;
};
// 4 + 1 + 8 + 8 + 4 + 8 bytes. Padding between the fields would shift them for whoever reads the
// bytes.
static_assert(sizeof(RecordHeader) == 33);

// Begins an answer of copySceneChangesToBuffer: how many records follow, and the index at which
// the next call should go on.
struct ListHeader {
    int32_t records, dataIndex;
};

} // namespace

// The records and their three counters, guarded by mutex. The counters keep the order dropped <=
// visible <= committed <= size(), on which the subtractions and the clamp below rely.
struct CommandQueue::Log {
    std::mutex mutex;
    std::deque<std::string> records;
    size_t dropped = 0, committed = 0, visible = 0; // each counts records from the log's very first on
    std::atomic<bool> replayed = false;

    size_t size() const { return dropped + records.size(); }
    // Valid for dropped <= index < size(). The caller holds the mutex.
    const std::string& at(size_t index) const { return records[index - dropped]; }

    void add(ChangeRecord::Kind kind, Plugin* plugin = nullptr, const std::string& payload = {}) {
        if (payload.size() > INT_MAX - sizeof(RecordHeader) - sizeof(ListHeader))
            return; // copySceneChangesToBuffer counts bytes as int and could not pass it on
        // The record is built before the mutex is taken, so other threads wait just for the push.
        // Without a plug-in the instance stays 0, and the type is filled in for createPlugin
        // alone.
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
    // The payload is the name with its closing zero, then the value. takeRecord splits it at that
    // first zero.
    std::string payload(param->getName(), std::strlen(param->getName()) + 1);
    appendParam(payload, *param);
    log->add(changeParam, plugin, payload);
}

void CommandQueue::logRecompileGeometry() {
    if (logging) log->add(recompileGeometry);
}

void CommandQueue::logNewPlugin(Plugin* plugin) {
    if (!logging || !plugin) return;
    // A plug-in without a name is logged with an empty one, as takeRecord rejects a createPlugin
    // record that holds no zero byte.
    const char* name = plugin->getName() ? plugin->getName() : "";
    log->add(createPlugin, plugin, std::string(name, std::strlen(name) + 1));
}

void CommandQueue::logDeletePlugin(Plugin* plugin) {
    if (logging && plugin) log->add(deletePlugin, plugin);
}

void CommandQueue::logChosenView(Plugin* view) {
    if (logging) log->add(chooseView, view);
}

int CommandQueue::countPending() {
    std::lock_guard lock(log->mutex);
    return int(log->size() - log->committed);
}

void CommandQueue::commit() {
    // An empty set leaves no endOfSet behind. countPending and add take the mutex themselves, so
    // it must not be held here until both have returned.
    if (countPending() == 0) return;
    log->add(endOfSet);
    std::lock_guard lock(log->mutex);
    log->committed = log->size();
}

// Shows the committed records to readers and returns how many are new. Three changes and a commit
// make four records, with endOfSet: the first call returns 4, the next 0.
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

// Without a buffer it measures: it returns the bytes needed and puts the end of the range into
// index. A second call with a buffer and that index copies the same range.
int CommandQueue::copySceneChangesToBuffer(void* buffer, int dataIndex, int* index) {
    std::lock_guard lock(log->mutex);
    // A negative index counts as 0, and one that points to dropped records moves up to the first
    // that is left.
    size_t first = std::clamp<size_t>(size_t(std::max(dataIndex, 0)), log->dropped, log->visible),
           last = first;
    // The end from the measuring call is kept, because records that became visible in between
    // would overrun the buffer.
    size_t end = buffer && index ? std::min(size_t(std::max(*index, 0)), log->visible) : log->visible;
    size_t bytes = sizeof(ListHeader);
    // what does not fit into one answer comes with the next
    while (last < end && bytes + log->at(last).size() <= INT_MAX) bytes += log->at(last++).size();
    if (buffer) {
        // From dataIndex 2 with 5 visible records the header says 3 records and index 5.
        ListHeader header{int32_t(last - first), int32_t(last)};
        char* to = static_cast<char*>(buffer);
        std::memcpy(to, &header, sizeof header);
        to += sizeof header;
        for (size_t i = first; i < last; i++) to = std::ranges::copy(log->at(i), to).out;
    }
    if (index) *index = int(last);
    return int(bytes);
}

void CommandQueue::setReplayed(bool replayed) { log->replayed = replayed; }
bool CommandQueue::isReplayed() const { return log->replayed; }

// Frees the records before dataIndex, but none that is not yet visible. With dataIndex 5 and 3
// visible records, three go. Indexes of the others stay the same, since dropped grows along.
void CommandQueue::dropApplied(int dataIndex) {
    std::lock_guard lock(log->mutex);
    for (; log->dropped < std::min(size_t(std::max(dataIndex, 0)), log->visible); log->dropped++)
        log->records.pop_front();
}

void CommandQueue::clear() {
    std::lock_guard lock(log->mutex);
    log->records.clear();
    // Counting starts at 0 again, so an index from before this call no longer names the same
    // record.
    log->dropped = log->committed = log->visible = 0;
}

// --- reading

template<class T> static bool take(std::string_view& bytes, T& out) {
    if (bytes.size() < sizeof out) return false;
    // Copied bytewise, because values in packed records may lie at unaligned addresses.
    std::memcpy(&out, bytes.data(), sizeof out);
    bytes.remove_prefix(sizeof out);
    return true;
}

// Keeps a view of the bytes, which must outlive the list and the records read from it.
ChangeList::ChangeList(const void* bytes, size_t size) : rest(static_cast<const char*>(bytes), size) {
    if (ListHeader header; take(rest, header)) {
        left = header.records;
        dataIndex = header.dataIndex;
    }
}

// Takes the first record from the bytes. Returns false, and leaves the bytes as they were, when they begin
// with no whole record.
static bool takeRecord(std::string_view& from, ChangeRecord& out) {
    // Works on a copy of the view, which is written back to from when the record proves whole.
    std::string_view bytes = from;
    RecordHeader header;
    if (!take(bytes, header) || header.payloadSize > bytes.size()) return false;
    out = {ChangeRecord::Kind(header.kind & ~localBit), bool(header.kind & localBit), header.type,
           header.instance};
    out.value = bytes.substr(0, header.payloadSize);
    // These kinds begin with a name. For "step", a zero and a value, name points to "step" and
    // value begins at byte 5. Without a zero the record counts as broken.
    if (out.kind == createPlugin || out.kind == changeParam || out.kind == readFile) {
        const size_t nameEnd = out.value.find('\0');
        if (nameEnd == out.value.npos) return false;
        out.name = out.value.data();
        out.value.remove_prefix(nameEnd + 1);
    }
    from = bytes.substr(header.payloadSize);
    return true;
}

bool ChangeList::next(ChangeRecord& out) {
    // Stops at a broken record even if the header promised more, as the start of the next one
    // cannot be found.
    if (left <= 0 || !takeRecord(rest, out)) return false;
    left--;
    return true;
}

// Collects the texts of string parameters from the records still in the log, committed or not, and
// holds the mutex meanwhile.
std::vector<std::string> CommandQueue::getTexts(PluginManager& manager) {
    std::vector<std::string> texts;
    std::lock_guard lock(log->mutex);
    for (std::string_view bytes : log->records) {
        ChangeRecord record;
        uint32_t type;
        if (!takeRecord(bytes, record) || record.kind != changeParam || !take(record.value, type) ||
            type != paramtype_string)
            continue;
        const ParamPtr param =
            readParam(record.name, paramtype_string, record.value.data(), int(record.value.size()), manager);
        if (!param) continue;
        std::vector<double> times = keyTimes(*param);
        // A parameter without keys is read once, at time 0.
        if (times.empty()) times = {0};
        for (double time : times)
            for (int i = 0; i < std::abs(param->getCount(time)); i++)
                if (const char* text = param->getString(i, time)) texts.push_back(text);
    }
    return texts;
}

bool ChangeRecord::setParameter(KeloScene& scene) const {
    // Reads from a copy of the view, so the same record can be applied again.
    std::string_view bytes = value;
    uint32_t valueType;
    return take(bytes, valueType) &&
           scene.indirectParamValueChange(instance, name, bytes.data(), KeloParameterType(valueType),
                                          int(bytes.size()));
}

void ChangeRecord::setCamera(KeloRenderer& renderer) const {
    renderer.getState()->cameraPlugin = getKeloPlugin(renderer.getPluginManager()->getPlugin(instance));
}

// Reads the first eight bytes of the value as two words; a shorter value gives nothing.
std::optional<std::pair<uint32_t, uint32_t>> ChangeRecord::getWords() const {
    std::string_view bytes = value;
    uint32_t words[2];
    if (!take(bytes, words)) return {};
    return std::pair(words[0], words[1]);
}

} // namespace KUtils
