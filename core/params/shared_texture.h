#pragma once

// SharedTexture stands in for a texture that thousands of paths lead to, such as the last one of a chain in
// which each texture uses the next one twice. It has the texture work out each value once for a shading
// point.

#include "plugins/common/textures/shade_cache.h"
#include "sdk/params/texture.h"

#include <mutex>
#include <optional>

namespace KUtils {

template<class T, class Value> class SharedTextureBase : public T {
public:
    static constexpr InterfaceID ID = T::ID | InterfaceID(1) << 40;
    explicit SharedTextureBase(T& texture) : texture(texture) {}
    InterfaceID getInterfaceID() override { return ID; }
    PluginBase* getPlugin() override { return texture.getPlugin(); }
    void release() override { delete this; }

    void begin(int numThreads) { // before each frame
        values.begin(numThreads);
        gradients.begin(numThreads);
        bounds.reset();
    }
    Vector getTexGradient(KeloContext& ctx) override {
        return recall(gradients, ctx, [&] { return texture.getTexGradient(ctx); });
    }

protected:
    template<class V> using Cache = ShadeCache<V, RayFlags(rayNoResultCache | rayRawTexture)>;

    template<class V, class Ask> static V recall(Cache<V>& cache, KeloContext& ctx, const Ask& ask) {
        if (const V* known = cache.find(ctx)) return *known;
        const V value = ask();
        cache.store(ctx, value);
        return value;
    }
    // ask(min, max) may leave min and max as the caller has set them: the texture then knows no better ones.
    template<class Ask> void recallBounds(Value& min, Value& max, const Ask& ask) {
        std::unique_lock lock(mutex);
        if (!bounds) {
            lock.unlock(); // in a ring of references the texture asks for its own bounds again
            ask(min, max);
            lock.lock();
            bounds = {min, max};
        }
        min = bounds->first;
        max = bounds->second;
    }

    T& texture;
    Cache<Value> values;

private:
    Cache<Vector> gradients;
    std::mutex mutex;
    std::optional<std::pair<Value, Value>> bounds;
};

template<class T> class SharedTexture;

template<> class SharedTexture<TextureInterface> final : public SharedTextureBase<TextureInterface, AColor> {
public:
    using SharedTextureBase::SharedTextureBase;
    AColor getTexColor(KeloContext& ctx) override {
        return recall(values, ctx, [&] { return texture.getTexColor(ctx); });
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        recallBounds(min, max, [&](AColor& a, AColor& b) { texture.getTexColorBounds(a, b); });
    }
    AlphaKind getAlphaKind() override { return texture.getAlphaKind(); }
};

template<>
class SharedTexture<TextureFloatInterface> final : public SharedTextureBase<TextureFloatInterface, float> {
public:
    using SharedTextureBase::SharedTextureBase;
    float getTexFloat(KeloContext& ctx) override {
        return recall(values, ctx, [&] { return texture.getTexFloat(ctx); });
    }
    void getTexFloatBounds(float& min, float& max) override {
        recallBounds(min, max, [&](float& a, float& b) { texture.getTexFloatBounds(a, b); });
    }
};

template<>
class SharedTexture<TextureVectorInterface> final : public SharedTextureBase<TextureVectorInterface, Vector> {
public:
    using SharedTextureBase::SharedTextureBase;
    Vector getTexVector(KeloContext& ctx) override {
        return recall(values, ctx, [&] { return texture.getTexVector(ctx); });
    }
    void getTexVectorBounds(Vector& min, Vector& max) override {
        recallBounds(min, max, [&](Vector& a, Vector& b) { texture.getTexVectorBounds(a, b); });
    }
};

} // namespace KUtils
