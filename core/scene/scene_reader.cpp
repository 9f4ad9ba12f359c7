#include "core/scene/scene_reader.h"

#include "core/params/param_copy.h"
#include "core/scene/json_params.h"
#include "core/scene/json_scene.h"

#include <sdk/progress/progress_callback.h>

#include <unordered_map>

namespace KUtils {

namespace {

const char* nameOf(Plugin* plugin) { return plugin->getName() ? plugin->getName() : ""; }

class SceneReader : public SceneTextReceiver {
public:
    SceneReader(PluginManager& manager, ProgressCallback* progress, SceneContents& contents)
        : manager(manager), progress(progress), contents(contents) {}

    void plugin(JsonValue&& json) override;
    bool numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) override;
    void connect(); // once all instances are there

private:
    Plugin* create(const JsonValue& json, const char* type, const char* name);
    PluginDesc* findType(const char* name);
    void give(Plugin*, const ParamDecl&, const JsonValue&);
    void give(Plugin*, ParamPtr);
    PluginReference resolve(const JsonValue& json);
    template<class... Args> void warn(const char* format, Args... args) {
        if (progress) progress->WarningMsg(format, args...);
    }

    struct Waiting {
        Plugin* plugin;
        const ParamDecl* decl;
        JsonValue value;
    };

    PluginManager& manager;
    ProgressCallback* progress;
    SceneContents& contents;
    JsonParamReader reader{[this](const JsonValue& json) { return resolve(json); }};
    std::unordered_map<std::string, PluginDesc*> types;
    std::unordered_map<std::string, Plugin*> byName;
    std::unordered_map<double, Plugin*> byID; // the file's ids; the manager may have given others
    std::vector<ParamPtr> early;              // of the instance that is being read
    std::vector<Waiting> waiting;
};

PluginDesc* SceneReader::findType(const char* name) {
    auto [entry, isNew] = types.try_emplace(name, nullptr);
    if (isNew) {
        entry->second = manager.getPluginDesc(name);
        if (!entry->second) warn("Unknown plug-in type \"%s\"\n", name);
    }
    return entry->second;
}

Plugin* SceneReader::create(const JsonValue& json, const char* type, const char* name) {
    PluginDesc* desc = findType(type);
    if (!desc) return nullptr;
    const JsonValue* id = json.find("id");
    double wanted =
        id && id->kind == JsonValue::number && id->value >= 1 && id->value < 0x80000000 ? id->value : 0;
    Plugin* plugin = wanted ? manager.newPlugin(desc->getPluginID(), nullptr, InstanceID(wanted)) : nullptr;
    if (!plugin) plugin = manager.newPlugin(desc->getPluginID(), nullptr, 0);
    if (!plugin) {
        warn("\"%s\" of type \"%s\" could not be made\n", name, type);
        return nullptr;
    }
    contents.plugins.push_back(plugin);
    if (*name) {
        plugin->setName(name);
        byName.try_emplace(name, plugin);
    }
    if (id) byID.try_emplace(id->value, plugin);
    return plugin;
}

void SceneReader::plugin(JsonValue&& json) {
    std::vector<ParamPtr> lists = std::exchange(early, {});
    JsonValue *type = json.find("type"), *name = json.find("name"), *params = json.find("params");
    if (!type || type->kind != JsonValue::text) return warn("An instance without type is left out\n");
    Plugin* plugin = create(json, type->string.c_str(), name ? name->string.c_str() : "");
    if (!plugin || !params) return;
    for (ParamPtr& list : lists) give(plugin, std::move(list));
    for (size_t i = 0; i < params->keys.size(); i++) {
        const char* key = params->keys[i].c_str();
        const ParamDecl* decl = findDeclaration(plugin, key);
        if (!decl)
            warn("%s \"%s\" has no parameter \"%s\"\n", type->string.c_str(), nameOf(plugin), key);
        else if (JsonParamReader::standsAlone(params->items[i]))
            give(plugin, *decl, params->items[i]);
        else
            waiting.push_back({plugin, decl, std::move(params->items[i])});
    }
}

void SceneReader::connect() {
    for (const Waiting& w : waiting) give(w.plugin, *w.decl, w.value);
}

void SceneReader::give(Plugin* plugin, const ParamDecl& decl, const JsonValue& json) {
    if (ParamPtr param = reader.read(decl, json))
        give(plugin, std::move(param));
    else
        warn("Parameter \"%s\" of \"%s\" has a value that does not fit\n", decl.name, nameOf(plugin));
}

void SceneReader::give(Plugin* plugin, ParamPtr param) {
    queryInterface<KeloPluginInterface>(plugin)->setParameter(param.get());
    contents.params.emplace_back(plugin, std::move(param));
}

// Large lists become parameters at once where the type is told first, as it is by most writers.
bool SceneReader::numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) {
    const JsonValue* type = plugin.find("type");
    auto* desc = dynamic_cast<KeloPluginDesc*>(type ? findType(type->string.c_str()) : nullptr);
    int i = desc && desc->paramListDesc ? desc->paramListDesc->findParam(param.c_str()) : -1;
    ParamPtr made = i < 0 ? nullptr : reader.read(desc->paramListDesc->getParamDecl(i), list);
    if (!made) return false;
    early.push_back(std::move(made));
    return true;
}

PluginReference SceneReader::resolve(const JsonValue& json) {
    const JsonValue &target = *json.find("plugin"), *output = json.find("output");
    PluginReference reference;
    if (target.kind == JsonValue::text) {
        auto found = byName.find(target.string);
        if (found != byName.end())
            reference.plugin = found->second;
        else
            warn("There is no plug-in \"%s\"\n", target.string.c_str());
    } else if (target.kind == JsonValue::number) {
        auto found = byID.find(target.value);
        if (found != byID.end())
            reference.plugin = found->second;
        else
            warn("There is no plug-in %.0f\n", target.value);
    }
    if (reference.plugin && output && output->kind == JsonValue::text) {
        // the declaration's text lives as long as the plug-in
        const ParamDecl* decl = findDeclaration(reference.plugin, output->string.c_str());
        if (decl)
            reference.outputName = decl->name;
        else
            warn("\"%s\" has no output \"%s\"\n", nameOf(static_cast<Plugin*>(reference.plugin)),
                 output->string.c_str());
    }
    return reference;
}

} // namespace

ErrorCode readSceneFile(const char* path, PluginManager& manager, ProgressCallback* progress,
                        SceneContents& contents) {
    SceneReader reader(manager, progress, contents);
    ErrorCode error = readSceneText(path, reader);
    if (!error.error()) reader.connect();
    return error;
}

} // namespace KUtils
