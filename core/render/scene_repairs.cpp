#include "core/render/scene_repairs.h"

#include "core/params/guarded_outputs.h"
#include "core/params/param_without.h"
#include "core/params/texture_adapters.h"
#include "core/params/value_forms.h"
#include "core/render/guard.h"
#include "core/scene/plugin_list.h"

#include <kelo/sequence.h>
#include <kelo/texture.h>

#include <algorithm>
#include <climits>
#include <strings.h>

namespace KUtils {

namespace {

// The most plug-ins that may call one another while a point is shaded: more would fill the stack.
constexpr size_t longestChain = 1000;

template<class T> bool isFinite(const T& value) {
    if constexpr (std::is_same_v<T, TraceTransform>) {
        return isFinite(value.m) && isFinite(Vector(value.offs));
    } else if constexpr (std::is_arithmetic_v<T>) {
        return std::isfinite(float(value));
    } else if constexpr (std::is_same_v<T, CharString> || std::is_same_v<T, PluginReference>) {
        return true;
    } else {
        const auto* numbers = reinterpret_cast<const float*>(&value);
        return std::all_of(numbers, numbers + numbersIn<T>, [](float x) { return std::isfinite(x); });
    }
}

// Whether shading a point follows this reference. Nodes and lights are only named, as in a list of exclusions
// or as the projector of a texture, and of a reference mesh only the vertices are read. Rings of such
// references are intended, and do no harm.
bool isCalled(const ReferenceGraph& graph, const ReferenceGraph::Link& link) {
    return !queryInterface<TopLevelPluginInterface>(graph.plugins[link.target]) &&
           strcasecmp(link.parameter->getName(), "reference_mesh") != 0;
}

// Whether the reference reads one output of its target.
bool isThroughOutput(const ReferenceGraph& graph, size_t from, const ReferenceGraph::Link& link) {
    auto* target = queryInterface<KeloPluginInterface>(graph.plugins[link.target]);
    if (!link.output || !target || !target->paramList.getOutput(link.output)) return false;
    const ParamDecl* declared = findDeclaration(graph.plugins[from], link.parameter->getName());
    return declared && takesOutput(*declared, target->paramList.getParam(link.output));
}

// Whether an object can be used where this interface is required. Any texture also serves as one of colours.
bool servesAs(PluginBase* object, InterfaceID required) {
    return !required || queryInterface(object, required) ||
           (required == TextureInterface::ID && AnyTexture(object));
}

// Has a texture work out its value once for each point, however many plug-ins ask for it. A texture that has
// got a SharedTexture keeps it.
template<class T> void shareAs(PluginBase& object, bool wanted, int numThreads) {
    auto* shared = queryInterface<SharedTexture<T>>(&object);
    if (T* texture = wanted && !shared ? textureOf<T>(&object) : nullptr)
        object.addInterface(shared = new SharedTexture<T>(*texture), true);
    if (shared) shared->begin(numThreads);
}
void share(PluginBase* object, bool wanted, int numThreads) {
    if (!object) return;
    shareAs<TextureInterface>(*object, wanted, numThreads);
    shareAs<TextureFloatInterface>(*object, wanted, numThreads);
    shareAs<TextureVectorInterface>(*object, wanted, numThreads);
}

} // namespace

void SceneRepairs::apply(const KeloSequenceData& sequence) {
    removeStandIns();
    progress = sequence.progress;
    const std::vector<Plugin*> plugins = allPlugins(manager);
    for (Plugin* plugin : plugins) {
        leaveIfCancelled(progress);
        for (KeloPluginParameter* parameter : givenParameters(*plugin)) repairValue(*plugin, *parameter);
    }

    ReferenceGraph graph(plugins);
    leaveIfCancelled(progress);
    for (size_t from = 0; from < graph.links.size(); from++)
        for (const ReferenceGraph::Link& link : graph.links[from]) checkKind(graph, from, link);
    for (auto& links : graph.links)
        std::erase_if(links, [&](const auto& link) { return !isCalled(graph, link); });
    cutRings(graph);
    const std::vector<ReferenceGraph::Group> groups = graph.findGroups();
    for (const ReferenceGraph::Group& group : groups) guardOutputs(graph, group);
    limitDepth(graph, groups);
    shareTextures(graph, groups, sequence.numThreads);
}

void SceneRepairs::undo() {
    removeStandIns();
    knownGood.clear();
}

void SceneRepairs::removeStandIns() {
    for (; !standIns.empty(); standIns.pop_back()) {
        StandIn& standIn = standIns.back();
        auto* plugin = queryInterface<KeloPluginInterface>(manager.getPlugin(standIn.plugin));
        if (plugin && plugin->paramList.getParam(standIn.name.c_str()) == standIn.parameter.get())
            plugin->setParameter(standIn.original);
        retired.push_back(std::move(standIn.parameter));
    }
}

// --- values

void SceneRepairs::repairValue(Plugin& plugin, KeloPluginParameter& parameter) {
    if (knownGood.contains(&parameter)) return;
    const ParamDecl* declared = findDeclaration(&plugin, parameter.getName());
    if (!declared || declared->count == 0) return;
    const int most = declared->most;
    auto* usual = queryInterface<KeloCloneableParamInterface>(declared->def);

    std::vector<double> times = keyTimes(parameter);
    times.push_back(0);
    for (double time : times) {
        bool finite = true;
        withValueType(parameter.getType(0, time),
                      [&]<class T>() { finite = isFinite(valueOf<T>(parameter, 0, time)); });
        if (!finite && usual) {
            warn(plugin, parameter, "is no finite number: the default is used");
            return replace(plugin, parameter, ParamPtr(usual->clone()));
        }
        if (const int count = most < INT_MAX ? parameter.getInt(0, time) : 0; count > most || count < -most) {
            const int allowed = std::clamp(count, 0, most);
            warn(plugin, parameter, "is out of range: " + std::to_string(allowed) + " is used");
            return replace(plugin, parameter, newSingle(declared->name, allowed));
        }
    }
    if (times.size() > 1) knownGood.insert(&parameter);
}

// --- references

// Warns of a reference to a plug-in of the wrong kind. The parameter leaves it out by itself, and takes its
// default.
void SceneRepairs::checkKind(const ReferenceGraph& graph, size_t from, const ReferenceGraph::Link& link) {
    Plugin &plugin = *graph.plugins[from], &target = *graph.plugins[link.target];
    const ParamDecl* declared = findDeclaration(&plugin, link.parameter->getName());
    if (!declared) return;
    PluginBase* source = &target;
    const bool wantsTexture = isTextureType(declared->type);
    if (isThroughOutput(graph, from, link)) source = getKeloPlugin(&target)->paramList.getParam(link.output);
    if (wantsTexture ? servesAsTexture(source, declared->type) : servesAs(source, declared->required)) return;
    std::string what = describe(target);
    if (source != &target)
        what = "\"" + std::string(link.output) + "\" of " + what + " (" +
               describeType(*findDeclaration(&target, link.output)) + ")";
    ParamDecl single = *declared;
    single.count = -1;
    const bool isPicture = wantsTexture && queryInterface<BitmapInterface>(&target);
    warn(plugin, *link.parameter,
         "refers to " + what + ", which is no " + describeType(single) +
             (isPicture ? ": a TexBitmap shows it" : ""));
}

// Cuts rings of references. findGroups puts each plug-in after all that it refers to, so a link to a plug-in
// that comes later closes a ring.
void SceneRepairs::cutRings(ReferenceGraph& graph) {
    ReferenceGraph direct = graph;
    for (size_t from = 0; from < direct.links.size(); from++)
        std::erase_if(direct.links[from],
                      [&](const auto& link) { return isThroughOutput(graph, from, link); });

    std::vector<bool> placed(graph.plugins.size());
    for (const ReferenceGraph::Group& group : direct.findGroups())
        for (size_t from : group) {
            std::erase_if(graph.links[from], [&](const auto& link) {
                if (placed[link.target] || isThroughOutput(graph, from, link)) return false;
                warn(*graph.plugins[from], *link.parameter,
                     std::string("closes a ring of references: ") + describe(*graph.plugins[link.target]) +
                         " is left out");
                cut(graph, from, link);
                return true;
            });
            placed[from] = true;
        }
}

// Rings through outputs are not cut: a texture may hand a value through an output to a curve, and take the
// curve's answer. Whether an output asks for itself again shows only when it is read, so a guard looks out
// for it then.
void SceneRepairs::guardOutputs(const ReferenceGraph& graph, const ReferenceGraph::Group& group) {
    const std::unordered_set<size_t> members(group.begin(), group.end());
    for (size_t from : group)
        for (const ReferenceGraph::Link& link : graph.links[from])
            if (link.output && members.contains(link.target))
                if (auto* target = queryInterface<KeloPluginInterface>(graph.plugins[link.target]))
                    guardOutput(target->paramList.getParam(link.output));
}

// Ends a render whose references go deeper than the stack. Hooks that still run would overflow it, so the
// deepest references are cut.
void SceneRepairs::limitDepth(const ReferenceGraph& graph, const std::vector<ReferenceGraph::Group>& groups) {
    std::vector<size_t> depths(graph.plugins.size());
    bool first = true;
    for (const ReferenceGraph::Group& group : groups) {
        size_t depth = group.size();
        for (size_t from : group)
            for (const ReferenceGraph::Link& link : graph.links[from])
                depth = std::max(depth, group.size() + depths[link.target]);
        const bool tooDeep = depth > longestChain;
        for (size_t from : group) depths[from] = tooDeep ? 1 : depth;
        if (!tooDeep) continue;
        for (size_t from : group)
            for (const ReferenceGraph::Link& link : graph.links[from]) cut(graph, from, link);
        const std::string text =
            "Begins a chain of more than " + std::to_string(longestChain) + " references";
        if (std::exchange(first, false) && told.insert(text).second)
            reportFailure(progress, describe(*graph.plugins[group.back()]).c_str(), text.c_str());
    }
}

// Shares textures to which very many ways lead. In a chain where each texture names the next one twice, each
// link doubles the ways, and each way would evaluate the last texture once more.
void SceneRepairs::shareTextures(const ReferenceGraph& graph,
                                 const std::vector<ReferenceGraph::Group>& groups, int numThreads) {
    constexpr size_t mostWays = 1000;
    std::vector<size_t> ways(graph.plugins.size(), 1);
    std::vector<bool> crowded(graph.plugins.size());
    for (const ReferenceGraph::Group& group : groups)
        for (size_t from : group) {
            for (const ReferenceGraph::Link& link : graph.links[from]) {
                ways[from] += ways[link.target];
                auto* target = queryInterface<KeloPluginInterface>(graph.plugins[link.target]);
                if (target && link.output)
                    share(target->paramList.getParam(link.output), crowded[link.target], numThreads);
            }
            crowded[from] = ways[from] > mostWays;
            if (crowded[from]) ways[from] = 1;
            share(graph.plugins[from], crowded[from], numThreads);
        }
}

void SceneRepairs::cut(const ReferenceGraph& graph, size_t from, const ReferenceGraph::Link& link) {
    Plugin& plugin = *graph.plugins[from];
    KeloPluginParameter* now = getKeloPlugin(&plugin)->paramList.getParam(link.parameter->getName());
    if (now == link.parameter) {
        replace(plugin, *now, std::make_unique<ParamWithout>(*now));
        now = standIns.back().parameter.get();
    }
    static_cast<ParamWithout*>(now)->leaveOut(graph.plugins[link.target]);
    getKeloPlugin(&plugin)->setParameter(now); // some plug-ins read a list when they get it
}

void SceneRepairs::replace(Plugin& plugin, KeloPluginParameter& original, ParamPtr parameter) {
    getKeloPlugin(&plugin)->setParameter(parameter.get());
    standIns.push_back({plugin.instanceID, original.getName(), &original, std::move(parameter)});
}

void SceneRepairs::warn(Plugin& plugin, KeloPluginParameter& parameter, const std::string& text) {
    const std::string line =
        std::string("Parameter \"") + parameter.getName() + "\" of " + describe(plugin) + " " + text;
    if (progress && told.insert(line).second) progress->WarningMsg("%s\n", line.c_str());
}

} // namespace KUtils
