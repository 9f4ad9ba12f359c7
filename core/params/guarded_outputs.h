/*
 * Wraps a texture output so that a read which comes back to the same wrapper on the same thread
 * ends there. The texture methods of the specialisations go through ask, which searches the reads
 * in progress, enters itself among them and then calls the wrapped output. If guarded outputs A
 * and B read each other, the second read of A finds the first still in progress and returns a
 * default value, with which B and then A finish.
 */
#pragma once

// Texture outputs that lie in a ring of references. A GuardedOutput that is asked for its value while it is
// working that value out answers zero, so that the ring ends.

#include "sdk/params/parameter.h"
#include "sdk/params/texture.h"

namespace KUtils {

// Makes an output of a parameter list hand out its texture as a GuardedOutput from now on.
void guardOutput(KeloPluginParameter* output);

template<class T> class GuardedOutputBase : public T {
public:
    explicit GuardedOutputBase(T& output) : output(output) {}
    PluginBase* getPlugin() override { return output.getPlugin(); }

protected:
    // Params and Args are deduced separately, because a reference parameter of read and the
    // variable passed for it would give one pack conflicting types.
    template<class Result, class... Params, class... Args>
    Result ask(Result (T::*read)(Params...), Args&... args) {
        // Only the object is compared, not the method: a gradient that asks its own wrapper for a
        // colour gets the default as well. For the bounds methods Result is void, so a nested call
        // leaves min and max as they were.
        for (const Call* call = innermost; call; call = call->outer)
            if (call->output == this) return Result();
        const Call call(this);
        return (output.*read)(args...);
    }

private:
    struct Call;
    // One chain per thread and per T, so two threads that read the same output at once are not
    // taken for a ring.
    static inline thread_local const Call* innermost = nullptr;
    struct Call {
        // Calls are local variables of ask and end in reverse order, so putting outer back
        // restores the chain, even when the read throws.
        explicit Call(const void* output) : output(output), outer(innermost) { innermost = this; }
        ~Call() { innermost = outer; }
        const void* output;
        const Call* outer;
    };

    // Not owned, so it has to outlive this wrapper.
    T& output;
};

// Has no general definition, so using it with a texture type that is not specialised below does
// not compile.
template<class T> struct GuardedOutput;

template<> struct GuardedOutput<TextureInterface> : GuardedOutputBase<TextureInterface> {
    using GuardedOutputBase::GuardedOutputBase;
    AColor getTexColor(KeloContext& ctx) override { return ask(&TextureInterface::getTexColor, ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        ask(&TextureInterface::getTexColorBounds, min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override { return ask(&TextureInterface::getTexGradient, ctx); }
    AlphaKind getAlphaKind() override { return ask(&TextureInterface::getAlphaKind); }
};

template<> struct GuardedOutput<TextureFloatInterface> : GuardedOutputBase<TextureFloatInterface> {
    using GuardedOutputBase::GuardedOutputBase;
    float getTexFloat(KeloContext& ctx) override { return ask(&TextureFloatInterface::getTexFloat, ctx); }
    void getTexFloatBounds(float& min, float& max) override {
        ask(&TextureFloatInterface::getTexFloatBounds, min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override {
        return ask(&TextureFloatInterface::getTexGradient, ctx);
    }
};

template<> struct GuardedOutput<TextureVectorInterface> : GuardedOutputBase<TextureVectorInterface> {
    using GuardedOutputBase::GuardedOutputBase;
    Vector getTexVector(KeloContext& ctx) override { return ask(&TextureVectorInterface::getTexVector, ctx); }
    void getTexVectorBounds(Vector& min, Vector& max) override {
        ask(&TextureVectorInterface::getTexVectorBounds, min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override {
        return ask(&TextureVectorInterface::getTexGradient, ctx);
    }
};

template<> struct GuardedOutput<TextureIntInterface> : GuardedOutputBase<TextureIntInterface> {
    using GuardedOutputBase::GuardedOutputBase;
    int getTexInt(KeloContext& ctx) override { return ask(&TextureIntInterface::getTexInt, ctx); }
};

template<> struct GuardedOutput<TextureTransformInterface> : GuardedOutputBase<TextureTransformInterface> {
    using GuardedOutputBase::GuardedOutputBase;
    Transform getTexTransform(KeloContext& ctx) override {
        return ask(&TextureTransformInterface::getTexTransform, ctx);
    }
};

} // namespace KUtils
