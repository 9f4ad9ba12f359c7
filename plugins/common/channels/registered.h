#pragma once

// What a plug-in adds to a render for the sake of a channel. The core forgets all of it when the render ends.
// If the plug-in is deleted before that, these classes take it out.

#include <kelo/material.h>
#include <kelo/sequence.h>

namespace KUtils {

// A place in the list of a render's channels.
class RegisteredChannel {
public:
    RegisteredChannel() = default;
    RegisteredChannel(const RegisteredChannel&) = delete;
    ~RegisteredChannel() {
        if (list && index < list->channels.count() && list->channels[index] == callback)
            list->channels[index] = nullptr;
    }

    void append(SequenceDataOutputChannels& to, RegionChannelCallback& what) {
        list = &to;
        callback = &what;
        index = to.channels.count();
        to.channels.append(&what);
    }
    void share(int other) { // other: the index that another plug-in's channel has, or -1
        list = nullptr;
        index = other;
    }
    void renderEnd() { list = nullptr; }
    int getIndex() const { return index; }

private:
    SequenceDataOutputChannels* list = nullptr;
    RegionChannelCallback* callback = nullptr;
    int index = -1;
};

// Looks at every hit once it is shaded and earlier observers have seen it.
class HitObserver : public KeloIntersectionShader {
public:
    ~HitObserver() override { stopObserving(); }

    void shade(KeloContext& ctx) final {
        previous ? previous->shade(ctx) : KeloIntersectionShader::shade(ctx);
        if (ctx.result.fragment) observe(ctx, *ctx.result.fragment);
    }
    bool keepsResults() final { return previous && previous->keepsResults(); }

protected:
    virtual void observe(KeloContext&, Fragment&) = 0;

    void startObserving(KeloSequenceData& of) {
        if (std::exchange(sequence, &of) == &of || of.intersectionShader == this) return;
        previous = std::exchange(of.intersectionShader, this);
    }
    void stopObserving() {
        if (sequence && sequence->intersectionShader == this) sequence->intersectionShader = previous;
        sequence = nullptr;
    }

private:
    KeloSequenceData* sequence = nullptr;
    KeloIntersectionShader* previous = nullptr;
};

} // namespace KUtils
