/*
 * Keeps what materials and surfaces set for their rays during a render, apart for each render
 * thread, and fills in the default settings. The start of a render sizes both stores by the
 * renderer's thread count; later calls pick their slot by the context's thread index, so they need
 * no lock. SequenceData hands each hook on to both stores.
 */
#include "host/sequence_data.h"

#include <kelo/context.h>

using namespace KUtils;

// --- environments

EnvironmentOverrides::Stack* EnvironmentOverrides::getStack(KeloContext& ctx) {
    // The cast turns a negative index into a huge number, so one comparison refuses both -1 and an
    // index past the end.
    return size_t(ctx.threadIndex) < stacks.size() ? &stacks[size_t(ctx.threadIndex)] : nullptr;
}

void EnvironmentOverrides::renderBegin(KeloRenderer* renderer) {
    stacks.assign(size_t(renderer->getNumThreads()), {});
    // Up to 32 nested environments then need no allocation while rays are traced.
    for (Stack& stack : stacks) stack.reserve(32);
}

void EnvironmentOverrides::frameEnd(KeloRenderer*) {
    // Drops what was pushed and not popped in this frame, but keeps the reserved memory for the
    // next.
    for (Stack& stack : stacks) stack.clear();
}

void EnvironmentOverrides::pushEnvironment(KeloContext& ctx, EnvironmentOverrideInterface* environment) {
    if (Stack* stack = getStack(ctx)) stack->push_back(environment);
}

void EnvironmentOverrides::popEnvironment(KeloContext& ctx) {
    Stack* stack = getStack(ctx);
    if (stack && !stack->empty()) stack->pop_back();
}

EnvironmentOverrideInterface* EnvironmentOverrides::getEnvironment(KeloContext& ctx) {
    Stack* stack = getStack(ctx);
    return stack && !stack->empty() ? stack->back() : nullptr;
}

// --- exclusions

void ObjectExclusions::renderBegin(KeloRenderer* renderer) {
    tables.assign(size_t(renderer->getNumThreads()), Table<Entry>(30));
    // A bare pointer into the vector's storage: it must be set anew after each assign, and nulled
    // once the tables are gone.
    exclusionTables = tables.data();
}

void ObjectExclusions::renderEnd(KeloRenderer*) {
    tables.clear();
    exclusionTables = nullptr;
}

void ObjectExclusions::frameBegin(KeloRenderer* renderer) {
    // Also serves a frame that comes without a render's begin. Otherwise the tables keep their
    // size and just lose their keys.
    if (tables.empty()) return ObjectExclusions::renderBegin(renderer);
    for (Table<Entry>& table : tables)
        for (Entry& entry : table) entry.key = 0;
}

void ObjectExclusions::setExclusion(KeloContext& ctx, ObjectExclusionInterface* handler) {
    if (size_t(ctx.threadIndex) >= tables.size() || ctx.slotIndex < 0) return;
    Table<Entry>& table = tables[size_t(ctx.threadIndex)];
    // Fills the gap up to the slot with empty entries: with 3 entries and slot 5, it appends 3, 4
    // and 5.
    for (int i = table.count(); i <= ctx.slotIndex; i++) table.append() = {};
    table[ctx.slotIndex] = {ctx.serial, handler};
}

void ObjectExclusions::releaseExclusion(KeloContext& ctx) {
    if (size_t(ctx.threadIndex) >= tables.size()) return;
    Table<Entry>& table = tables[size_t(ctx.threadIndex)];
    if (ctx.slotIndex >= 0 && ctx.slotIndex < table.count()) table[ctx.slotIndex].key = 0;
}

// --- sequence data

PluginInterface* SequenceData::newInterface(InterfaceID id) {
    // The list of bases names only OrlSequenceDataEnvironment, so this interface, which is reached
    // through it, is answered here.
    if (id == SequenceDataBgMap::ID) return static_cast<OrlSequenceDataEnvironment*>(this);
    return WithInterfaces::newInterface(id);
}

void SequenceData::setDefaults() {
    // The base's defaults come first, since some are replaced below.
    KeloSequenceData::setDefaults();
    imageSampler.type = 2;
    imageSampler.subdivision_threshold = 0.1f;
    dmcSampler.adaptive_threshold = 0.01f;
    dmcSampler.path_sampler_type = 2;
    SequenceDataBgMap::setDefaults();
    channels.freeMem();
    SequenceDataOutputOptions::setDefaults();
    SequenceDataUnitsInfo::setDefaults();
    SequenceDataLightCacheRetraceOptions::enabled = 0;
    threshold = 1;
    transferAssets = 0;
    useCachedAssets = 1;
    useLocalhost = 1;
    params = {};
}

void SequenceData::renderBegin(KeloRenderer* renderer) {
    EnvironmentOverrides::renderBegin(renderer);
    ObjectExclusions::renderBegin(renderer);
}
void SequenceData::renderEnd(KeloRenderer* renderer) {
    EnvironmentOverrides::renderEnd(renderer);
    ObjectExclusions::renderEnd(renderer);
}
void SequenceData::frameBegin(KeloRenderer* renderer) {
    EnvironmentOverrides::frameBegin(renderer);
    ObjectExclusions::frameBegin(renderer);
}
void SequenceData::frameEnd(KeloRenderer* renderer) {
    EnvironmentOverrides::frameEnd(renderer);
    ObjectExclusions::frameEnd(renderer);
}
