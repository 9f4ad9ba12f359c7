#pragma once

// Repairs what no plug-in could render, once for all of them: rings of references, chains deeper than the
// stack, textures and counts that would never end, and numbers that are not finite. Each repair is reported
// once. The scene's own parameters do not change: others stand in for the faulty ones until the render is
// over.

#include "core/render/plugin_order.h"

#include <set>
#include <string>
#include <unordered_set>

class PluginManager;

namespace KUtils {

class KeloSequenceData;
class ProgressCallback;

class SceneRepairs {
public:
    explicit SceneRepairs(PluginManager& manager) : manager(manager) {}

    void apply(const KeloSequenceData&); // to the scene as it is now, which may have been edited
    void undo();                         // also before the scene is edited

private:
    struct StandIn {
        InstanceID plugin;
        std::string name;
        KeloPluginParameter* original;
        ParamPtr parameter;
    };

    void removeStandIns();
    void repairValue(Plugin&, KeloPluginParameter&);
    void checkKind(const ReferenceGraph&, size_t from, const ReferenceGraph::Link&);
    void cutRings(ReferenceGraph&);
    void guardOutputs(const ReferenceGraph&, const ReferenceGraph::Group&);
    void limitDepth(const ReferenceGraph&, const std::vector<ReferenceGraph::Group>&);
    void shareTextures(const ReferenceGraph&, const std::vector<ReferenceGraph::Group>&, int numThreads);
    void cut(const ReferenceGraph&, size_t from, const ReferenceGraph::Link&);
    void replace(Plugin&, KeloPluginParameter& original, ParamPtr);
    void warn(Plugin&, KeloPluginParameter&, const std::string& text);

    PluginManager& manager;
    ProgressCallback* progress = nullptr;
    std::vector<StandIn> standIns;
    std::vector<ParamPtr> retired; // former stand-ins: plug-ins may read them up to their next frame
    // Animated ones without faults. They may have a key for each frame, and are checked once.
    std::unordered_set<KeloPluginParameter*> knownGood;
    std::set<std::string> told;
};

} // namespace KUtils
