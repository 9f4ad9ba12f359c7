#include "plugins/common/scene_plugins.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/library.h>

#include <gmock/gmock.h>

#include <memory>

using namespace KUtils;

namespace {

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Allocation, FailsWithAText) {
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
    static PluginType<WithInterfaces<KeloPlugin>> type("Helper", 77, {});
    std::unique_ptr<DefaultPluginManager, decltype(&deleteDefaultPluginManager)> manager(
        newDefaultPluginManager(), deleteDefaultPluginManager);
    manager->registerPluginDesc(&type, nullptr);
    Plugin *first = createScenePlugin("Helper", manager.get()),
           *second = createScenePlugin("Helper", manager.get());
    ASSERT_TRUE(first && second);
    EXPECT_GT(first->instanceID, InstanceID(1) << 32);
    EXPECT_NE(first->instanceID, second->instanceID);
    EXPECT_EQ(manager->getPlugin(second->instanceID), second);
    EXPECT_TRUE(queryInterface<DontExportInterface>(first));
    EXPECT_FALSE(createScenePlugin("Nothing", manager.get()));
    EXPECT_FALSE(createScenePlugin("Helper", nullptr));
    manager->deleteAll();
}

} // namespace
