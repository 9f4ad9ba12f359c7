// Geometry plug-ins in the course of a frame.

#include "sdk/plugin/plugin_manager.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

// A triangle at the height of its id.
struct Sheet : KeloGeomGen {
    using KeloGeomGen::KeloGeomGen;
    PluginBase* getPlugin() override { return this; }
    void compileGeometry(KeloRenderer* renderer) override {
        // The height keeps the sheets apart, so a ray down z meets each on its own: id 1 lies at z
        // = 1, id 2 at z = 2.
        float z = float(instanceID), v[9] = {0, 0, z, 1, 0, z, 0, 1, z};
        renderer->getSequenceData()->rayServer->addStaticTriangle(nullptr, int(instanceID), v);
        compiled++;
    }
    void clearGeometry(KeloRenderer*) override {
        cleared++;
        // The count goes up before the throw, so a failing call is still counted.
        if (fails) throw "cannot clear";
    }
    int getRenderID(KeloContext&) override { return 1; }
    int compiled = 0, cleared = 0;
    bool fails = false;
};

// One that can be compiled again alone.
struct LoneSheet final : Sheet, InfiniteGeomGenInterface {
    using Sheet::Sheet;
    PluginBase* getPlugin() override { return this; }
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == InfiniteGeomGenInterface::ID) return static_cast<InfiniteGeomGenInterface*>(this);
        return Sheet::newInterface(id);
    }
    void compileGeometry(KeloRenderer* renderer) override {
        RayServerInterface2* server = renderer->getSequenceData()->rayServer;
        // The mode is on only around the call of Sheet, so this triangle joins the dynamic set and
        // whatever is added afterwards does not.
        server->setDynamicSetMode(1);
        Sheet::compileGeometry(renderer);
        server->setDynamicSetMode(0);
    }
};

struct Count : IntersectCallback {
    // True for a hit asks for the next one, so the query runs through all sheets and its result is
    // their number.
    bool onHit(RayQuery&, GenericPrimitive* hit, int) override { return hit != nullptr; }
};

TEST(CompileGeometry, FillsAndEmptiesTheRayServer) {
    static PluginType<Sheet> sheetType("Sheet", 1, {});
    static PluginType<LoneSheet> loneType("LoneSheet", 2, {});
    DefaultPluginManager* plugins = newDefaultPluginManager();
    DefaultRayServer* server = newDefaultRayServer();
    {
        for (PluginDesc* type : {static_cast<PluginDesc*>(&sheetType), static_cast<PluginDesc*>(&loneType)})
            plugins->registerPluginDesc(type, nullptr);
        auto* sheet = static_cast<Sheet*>(plugins->newPlugin(1, nullptr, 1));
        auto* lone = static_cast<LoneSheet*>(plugins->newPlugin(2, nullptr, 2));
        KeloSequenceData sequence;
        sequence.rayServer = server;
        KeloPluginRenderer renderer;
        renderer.init(plugins);
        renderer.reopenSequenceData(&sequence);
        auto hits = [&] {
            double from[3] = {0.2, 0.2, 9};
            float along[3] = {0, 0, -1};
            RayQuery ray;
            // Starts at z = 9, above both sheets; x + y = 0.4 is below 1, hence inside both
            // triangles.
            ray.set(from, along, 0, 1e18, 0);
            Count count;
            return server->intersect(ray, 0, &count, 0);
        };

        renderer.compileGeometry();
        renderer.rayserverStart();
        EXPECT_EQ(hits(), 2);

        // The argument 1 confines both calls to the lone sheet: the hits go from 2 to 1 and back,
        // and the plain sheet stays at one compilation.
        renderer.clearGeometry(1);
        EXPECT_EQ(hits(), 1);
        renderer.compileGeometry(1);
        EXPECT_EQ(hits(), 2);
        EXPECT_EQ(sheet->compiled, 1);
        EXPECT_EQ(lone->compiled, 2);

        sheet->fails = true; // the others are cleared all the same
        renderer.clearGeometry();
        EXPECT_EQ(hits(), 0);
        EXPECT_EQ(sheet->cleared, 1);
        // One clearing came from the call with 1, the other from this round, which goes on after
        // the throw of the plain sheet.
        EXPECT_EQ(lone->cleared, 2);
        renderer.releaseSequenceData();
    }
    // Renderer and sequence have ended with the block, before the plug-ins and the server that
    // they point to go.
    plugins->deleteAll();
    deleteDefaultPluginManager(plugins);
    deleteDefaultRayServer(server);
}

} // namespace
