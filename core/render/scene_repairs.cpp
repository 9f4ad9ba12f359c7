#include "core/render/scene_repairs.h"

#include "core/params/guarded_outputs.h"
#include "core/params/param_without.h"
#include "core/render/guard.h"
#include "core/scene/plugin_list.h"

#include <algorithm>
#include <climits>
#include <strings.h>
#include <unordered_set>

namespace KUtils {

namespace {

// Plug-ins that call one another while one point is shaded.
constexpr size_t longestChain = 1000;

// Counts are named alike in all plug-ins. The limits lie far beyond what a picture needs, and the square of
// each fits an int.
constexpr struct {
    std::string_view ending;
    int most;
} countLimits[] = {
    {"subdivs", 10000},     {"nsamples", 1000},    {"frame_samples", 1000},
    {"geom_samples", 1000}, {"frame_padding", 32}, {"tex_resolution", 4096},
};

int findLimit(std::string_view name) {
    for (const auto& [ending, most] : countLimits)
        if (name.size() >= ending.size() &&
            strncasecmp(name.data() + name.size() - ending.size(), ending.data(), ending.size()) == 0)
            return most;
    return INT_MAX;
}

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

const char* nameOf(Plugin& plugin) {
    return plugin.getName() ? plugin.getName() : plugin.getPluginTypeName();
}

// Nodes and lights are only named by others, as in a list of exclusions or as the projector of a texture, and
// of a reference mesh only the vertices are read. Rings through them are meant, and no call goes round.
bool isCalled(const ReferenceGraph& graph, const ReferenceGraph::Link& link) {
    return !queryInterface<TopLevelPluginInterface>(graph.plugins[link.target]) &&
           strcasecmp(link.parameter->getName(), "reference_mesh") != 0;
}

// Parameters that want a plug-in take the whole one, whatever output is named.
bool isThroughOutput(const ReferenceGraph& graph, size_t from, const ReferenceGraph::Link& link) {
    auto* target = queryInterface<KeloPluginInterface>(graph.plugins[link.target]);
    if (!link.output || !target || !target->paramList.getOutput(link.output)) return false;
    const ParamDecl* declared = findDeclaration(graph.plugins[from], link.parameter->getName());
    return declared && isTextureType(declared->type);
}

} // namespace

void SceneRepairs::apply(ProgressCallback* callback) {
    undo();
    progress = callback;
    const std::vector<Plugin*> plugins = allPlugins(manager);
    for (Plugin* plugin : plugins)
        for (KeloPluginParameter* parameter : givenParameters(*plugin)) repairValue(*plugin, *parameter);

    ReferenceGraph graph(plugins);
    for (auto& links : graph.links)
        std::erase_if(links, [&](const auto& link) { return !isCalled(graph, link); });
    cutRings(graph);
    const std::vector<ReferenceGraph::Group> groups = graph.findGroups();
    for (const ReferenceGraph::Group& group : groups) guardOutputs(graph, group);
    limitDepth(graph, groups);
}

void SceneRepairs::undo() {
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
    const ParamDecl* declared = findDeclaration(&plugin, parameter.getName());
    if (!declared || declared->count == 0) return;
    const int most = declared->type == paramtype_int ? findLimit(declared->name) : INT_MAX;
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
}

// --- references

// With all plug-ins in their order, a ring is closed by a link that does not lead back.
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
                     std::string("closes a ring of references: \"") + nameOf(*graph.plugins[link.target]) +
                         "\" is left out");
                cut(graph, from, link);
                return true;
            });
            placed[from] = true;
        }
}

// A texture may hand a value through an output to a curve and take the curve's answer. Whether an output in a
// ring asks for itself again shows only when it is read.
void SceneRepairs::guardOutputs(const ReferenceGraph& graph, const ReferenceGraph::Group& group) {
    const std::unordered_set<size_t> members(group.begin(), group.end());
    for (size_t from : group)
        for (const ReferenceGraph::Link& link : graph.links[from])
            if (link.output && members.contains(link.target))
                if (auto* target = queryInterface<KeloPluginInterface>(graph.plugins[link.target]))
                    guardOutput(target->paramList.getParam(link.output));
}

// The render ends, but the hooks that are on their way must find nothing to fall into.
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
            reportFailure(progress, nameOf(*graph.plugins[group.back()]), text.c_str());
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
        std::string("Parameter \"") + parameter.getName() + "\" of \"" + nameOf(plugin) + "\" " + text;
    if (progress && told.insert(line).second) progress->WarningMsg("%s\n", line.c_str());
}

} // namespace KUtils
