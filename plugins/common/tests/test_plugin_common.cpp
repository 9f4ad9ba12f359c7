/*
 * Tests what plug-ins share: the text thrown when memory runs out, helper plug-ins made outside a
 * scene, and the pool that lends samplers to render threads. The pool test counts living objects
 * through their constructors and destructors, so it sees both surplus and leaked ones.
 */
#include "plugins/common/sampler_pool.h"
#include "plugins/common/scene_plugins.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/library.h>

#include <gmock/gmock.h>

#include <memory>
#include <thread>

using namespace KUtils;

namespace {

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Allocation, FailsWithAText) {
    // volatile keeps the compiler from working out the size and dropping the allocation. The text
    // reports 2^32 - 1 bytes, not the 2^50 asked for.
    volatile size_t tooMuch = size_t(1) << 50;
    for (const bool array : {false, true}) {
        try {
            ::operator delete(array ? ::operator new[](tooMuch) : ::operator new(tooMuch));
            FAIL();
        } catch (const char* text) {
            EXPECT_THAT(text,
                        testing::MatchesRegex("Memory allocation failure; 4294967295 bytes requested; [0-9]+ "
                                              "bytes already in heap; [0-9]+ bytes free heap space\\."));
        }
    }
}
#endif

TEST(ScenePlugins, StandApartFromTheScenes) {
    // Static, so the type outlives the manager that refers to it.
    static PluginType<WithInterfaces<KeloPlugin>> type("Helper", 77, {});
    std::unique_ptr<DefaultPluginManager, decltype(&deleteDefaultPluginManager)> manager(
        newDefaultPluginManager(), deleteDefaultPluginManager);
    manager->registerPluginDesc(&type, nullptr);
    Plugin *first = createScenePlugin("Helper", manager.get()),
           *second = createScenePlugin("Helper", manager.get());
    ASSERT_TRUE(first && second);
    // Helpers take their numbers from above 2^32, which keeps them apart from numbers that fit in
    // 32 bits.
    EXPECT_GT(first->instanceID, InstanceID(1) << 32);
    EXPECT_NE(first->instanceID, second->instanceID);
    EXPECT_EQ(manager->getPlugin(second->instanceID), second);
    EXPECT_TRUE(queryInterface<DontExportInterface>(first));
    EXPECT_FALSE(createScenePlugin("Nothing", manager.get()));
    EXPECT_FALSE(createScenePlugin("Helper", nullptr));
    manager->deleteAll();
}

TEST(SamplerPool, MakesAsManyAsTheThreadsHoldAtATime) {
    // Static because the member functions of a local struct can't use the automatic variables
    // around it.
    static std::atomic<int> existing = 0;
    struct Counted {
        Counted() { existing++; }
        ~Counted() { existing--; }
        int owner = -1;
    };
    std::vector<SamplerPool<Counted>> materials(1000);
    EXPECT_EQ(materials[0].take(), nullptr) << "no render has begun";
    // The second round shows that a pool can begin again after its end.
    for (int render = 0; render < 2; render++) {
        for (auto& material : materials) material.begin();
        EXPECT_EQ(existing, 0) << "nobody has asked";
        std::atomic<int> mixedUp = 0;
        const auto shade = [&](int thread) {
            for (auto& material : materials) {
                Counted *surface = material.take(), *behind = material.take();
                // The threads are 0, 10, 20, 30 and 50, so the marks thread and thread + 1 are
                // never those of another thread. A sampler lent twice at a time would show a
                // foreign mark after the yield.
                surface->owner = thread;
                behind->owner = thread + 1;
                std::this_thread::yield();
                mixedUp += surface->owner != thread || behind->owner != thread + 1;
                material.giveBack(behind);
                material.giveBack(surface);
            }
        };
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++) threads.emplace_back(shade, 10 * i);
        for (std::thread& thread : threads) thread.join();
        shade(50);
        EXPECT_EQ(mixedUp, 0);
        // Two samplers for each of five threads, the main one included, however many of the 1000
        // materials they visit. The count must hold even if one thread ends before the next
        // starts.
        EXPECT_EQ(existing, 2 * 5);
        for (auto& material : materials) material.end();
        EXPECT_EQ(existing, 0);
    }
}

} // namespace
