/*
 * Loads the small library from its shared object and follows its types into the core: they are
 * listed, looked up by name, created by name and by number, and asked for their interfaces. The
 * library must be loaded before its types can be found in the manager, and the instances are
 * deleted while the manager is still alive.
 */
#include "core/scene/tests/test_plugins.h"

#include <kelo/setup.h>

#include <gtest/gtest.h>

#include <cmath>

using namespace testplugins;

TEST(PluginLibrary, GivesItsTypesToTheCore) {
    Manager manager(newDefaultPluginManager());
    PluginLibDesc* library = manager->loadLibrary(TEST_PLUGINS "small_library.so", nullptr, nullptr);
    ASSERT_TRUE(library);
    EXPECT_STREQ(library->getName(), "Small");
    struct : EnumPluginDescCallback {
        int process(PluginDesc* desc) override {
            names += desc->getName();
            // Nonzero goes on to the next type; zero would end the listing after Quality.
            return 1;
        }
        std::string names;
    } list;
    EXPECT_EQ(library->enumPluginDescs(&list), 2);
    EXPECT_EQ(list.names, "QualityGrey");
    // Without a callback the types are just counted.
    EXPECT_EQ(library->enumPluginDescs(nullptr), 2);

    PluginDesc* grey = manager->getPluginDesc("Grey");
    EXPECT_TRUE(grey->supportsInterface(TextureFloatInterface::ID));
    EXPECT_FALSE(grey->supportsInterface(TextureInterface::ID));
    // the core's classes are the same ones in every library
    auto* declarations = dynamic_cast<KeloPluginDesc*>(grey);
    ASSERT_TRUE(declarations);
    // The name is found although its case differs, and 0 is the index of the first parameter.
    EXPECT_EQ(declarations->paramListDesc->findParam("Value"), 0);

    Plugin* plugin = manager->newPlugin("Grey", nullptr, 0);
    float low = 0, high = 0;
    // Both bounds start at 0, so 0.5 can only come from the declared default, by way of the
    // parameter cache.
    queryInterface<TextureFloatInterface>(plugin)->getTexFloatBounds(low, high);
    EXPECT_EQ(high, 0.5f);
    EXPECT_STREQ(plugin->getPluginTypeName(), "Grey");
    Plugin* settings = manager->newPlugin(902, nullptr, 0);
    EXPECT_TRUE(queryInterface<RenderSettingsInterface>(settings));
    EXPECT_TRUE(dynamic_cast<KeloRenderSettings*>(settings));
    manager->deleteAll();
}
