// Keeps lights from shining on some objects, and some objects from shading a light.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/geometry.h>
#include <kelo/light.h>
#include <kelo/light_manager.h>
#include <kelo/renderer.h>

#include <algorithm>
#include <map>
#include <set>

namespace KUtils {

// Turns two scene parameters, each a list of lights with their objects, into two lookups by render
// ID: the lights that remain for an object, and the pairs of light and object without a shadow.
// update rebuilds both from scratch, at the start of a frame and whenever it is called again, and
// offers this plug-in to the renderer as its light linker if there is something to answer.
// getLights and castsShadow then only read. frameEnd withdraws the plug-in and empties the
// lookups.
class SettingsLightLinker : public WithInterfaces<KeloPlugin, LightLinkerInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.addList("ignored_lights", paramtype_list,
                      "List containing lists of plugins. Every sub list contains a light plugin (always the "
                      "first element) and some node plugins the light is not illuminating.");
        table.addList("ignored_shadow_lights", paramtype_list,
                      "List containing list of plugins. Every sub list contains a light plugin (always the "
                      "first element) and some node plugins, which do not cast shadows from this light");
    }

    Table<LightInterface*>* getLights(int objectKey) override {
        // Null means that no light is ignored for this object; an empty table means that all are.
        // The pointer leads into litBy, so it holds only until the next update or frameEnd.
        const auto found = litBy.find(objectKey);
        return found == litBy.end() ? nullptr : &found->second;
    }
    int castsShadow(int objectKey, LightInterface* light) override {
        return !shadowless.contains({light, objectKey});
    }

    void frameBegin(KeloRenderer* renderer) override {
        WithInterfaces::frameBegin(renderer);
        update(renderer);
    }
    void update(KeloRenderer* renderer) override {
        // Cleared before the early return below, so that a missing frame or light list leaves no
        // links from an earlier call.
        litBy.clear();
        shadowless.clear();
        const KeloFrameData* frame = renderer->getFrameData();
        auto* scene = queryInterface<LightListInterface>(renderer->getSequenceData()->lightManager);
        if (!frame || !scene) return;

        // Collected from all lists first, because an object may stand in several. If one list
        // keeps light A from object 7 and another keeps light B from it, only C may remain of A, B
        // and C.
        std::map<int, std::set<LightInterface*>> ignored;
        forLinks("ignored_lights", frame->t,
                 [&](LightInterface* light, int key) { ignored[key].insert(light); });
        for (const auto& [key, lights] : ignored) {
            // Makes the entry even if no light is appended. Without it, an object that ignores all
            // lights would get null from getLights.
            Table<LightInterface*>& lit = litBy[key];
            for (LightInterface* light : *scene->getLightList())
                if (light && !lights.contains(light)) lit.append(light);
        }
        forLinks("ignored_shadow_lights", frame->t, [&](LightInterface* light, int key) {
            shadowless.insert({light, key});
        });

        const bool needed = !litBy.empty() || !shadowless.empty();
        if (needed && !queryInterface<LightLinkerInterface>(renderer))
            installed.add<LightLinkerInterface>(*renderer, *this);
    }
    void frameEnd(KeloRenderer*) override {
        // Comes before the clearing, so that the renderer is not offered tables that have just
        // been emptied.
        installed.remove();
        litBy.clear();
        shadowless.clear();
    }

private:
    // Calls action(light, object) for every pair that a parameter names. Each of its lists is a light,
    // followed by the objects that it doesn't shine on, or that cast no shadow in its light.
    template<class Action> void forLinks(const char* name, double time, const Action& action) {
        KeloPluginParameter* lists = paramList.getParam(name);
        for (int i = 0, count = lists ? lists->getCount(time) : 0; i < count; i++) {
            if (lists->getType(i, time) != paramtype_list) continue;
            // While the list is open, getCount and getObject refer to its entries, so each pass
            // must reach closeList. That is why a missing light only keeps the inner loop from
            // running.
            const ListHandle list = lists->openList(i);
            auto* light = queryInterface<LightInterface>(lists->getObject(0, time));
            for (int j = 1; light && j < lists->getCount(time); j++) {
                PluginBase* object = lists->getObject(j, time);
                auto* geometry = queryInterface<GeomGenInterface>(object);
                if (!geometry || !getKeloPlugin(object)) continue;
                KeloContext anyPoint;
                action(light, geometry->getRenderID(anyPoint));
            }
            lists->closeList(list);
        }
    }

    std::map<int, Table<LightInterface*>> litBy; // the lights that shine on an object, by its render ID
    std::set<std::pair<LightInterface*, int>> shadowless;
    InstalledInterface installed;
};

KeloPluginDesc& settingsLightLinker() {
    static PluginType<SettingsLightLinker> type("SettingsLightLinker", 2011072200, {KeloPluginInterface::ID});
    return type;
}

} // namespace KUtils
