#pragma once

// A scene that is edited in the middle of a frame, while no thread renders. What the edits touch, and all
// that refers to it, goes through its hooks again; the render then goes on as if it had begun with this
// scene.

#include "kelo/renderer.h"

#include <functional>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace KUtils {

class KELO_API LiveScene {
public:
    // To be made when the frame has begun. kept: the plug-ins that do the rendering; they are never ended.
    LiveScene(KeloRenderer&, const std::vector<Plugin*>& kept);

    // What has been edited. Before apply, parameters have got their new values already, and new plug-ins are
    // there.
    struct Edits {
        std::set<InstanceID> changed;
        std::set<InstanceID> repainted; // have another material
        std::set<InstanceID> deleted;
        bool geometry = false; // is to be compiled again in any case
        bool devices = false;  // GPU devices render, which keep lights among the triangles
    };
    enum Geometry { noGeometry, infiniteGeometry, allGeometry };
    struct Outcome {
        Geometry geometry = noGeometry; // that was compiled
        bool lights = false;            // were gathered anew
        std::vector<Plugin*> begun;
    };
    Outcome apply(KeloScene&, const Edits&, const std::function<void(Plugin&)>& beforeDeletion);

    // Ends all plug-ins. The scene may then be changed in any way, and cannot be rendered up to the next
    // apply.
    void endAll();
    std::vector<Plugin*> getPlugins() const; // but those that are kept

private:
    using Plugins = std::unordered_set<Plugin*>;
    struct Plan;

    Plugins find(const std::set<InstanceID>&) const;
    Plugins withDependents(Plugins) const;
    Plan makePlan(const Edits&, const Plugins& deleted, const Plugins& changed) const;
    void end(const Plan&);
    void begin(Plan&);
    void rememberReferences();

    KeloRenderer& renderer;
    PluginManager& manager;
    Plugins kept;
    bool isEnded = false;
    // For each plug-in, those that refer to it, as they have read their parameters. The host may have changed
    // the parameters since.
    std::unordered_multimap<InstanceID, InstanceID> referrers;
};

} // namespace KUtils
