/*
 * Turns the text of a scene file into plug-ins with parameters, in two steps, because a plug-in
 * may refer to one that stands later in the file. While readSceneText goes through the text,
 * SceneReader creates each plug-in and gives it the values that stand alone; values with
 * references wait. Once the text has been read without error, connect() resolves those by name or
 * by the file's id. Whatever is made goes into SceneContents at once, so the caller can undo it.
 * An unsuitable key, value or reference only causes a warning, and reading goes on.
 */
#include "core/scene/scene_reader.h"

#include "core/params/param_copy.h"
#include "core/params/value_forms.h"
#include "core/scene/json_params.h"
#include "core/scene/json_scene.h"
#include "core/scene/plugin_list.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/similar.h"

#include <cmath>
#include <unordered_map>
#include <unordered_set>

namespace KUtils {

namespace {

// A plug-in without a name is found by its line.
std::string identify(Plugin& plugin, int line) {
    return describe(plugin) + (plugin.getName() ? "" : " in line " + std::to_string(line));
}

class SceneReader : public SceneTextReceiver {
public:
    SceneReader(PluginManager& manager, ProgressCallback* progress, SceneContents& contents)
        : manager(manager), progress(progress), contents(contents) {}

    void plugin(JsonValue&& json, int line) override;
    void unknownKey(const std::string& key) override;
    bool numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) override;
    void connect(); // gives the parameters that had to wait for all plug-ins to exist

private:
    // Owns its JSON, because a waiting value outlives the plugin() call that it came from.
    struct Value {
        Plugin* plugin;
        const ParamDecl* decl;
        JsonValue json;
        int line; // of the plug-in
    };

    Plugin* create(const JsonValue& json, const char* type, const char* name);
    PluginDesc* findType(const std::string& name);
    void give(const Value&);
    void give(Plugin*, ParamPtr);
    PluginReference resolve(const JsonValue& json);
    PluginBase* findTarget(const JsonValue& name);
    void warn(const std::string& text) {
        // The text goes through "%s" because it quotes names from the file, and a percent sign in
        // them must not be taken for a format.
        if (progress) progress->WarningMsg("%s\n", text.c_str());
    }
    // Warns about the parameter that is being read.
    void warnHere(const std::string& text) {
        // Needs current, which give() sets before it reads a value.
        warn("Parameter \"" + std::string(current->decl->name) + "\" of " +
             identify(*current->plugin, current->line) + " " + text);
    }

    PluginManager& manager;
    ProgressCallback* progress;
    SceneContents& contents;
    // The callback holds this, so a SceneReader must not be copied or moved.
    JsonParamReader reader{[this](const JsonValue& json) { return resolve(json); }};
    std::unordered_map<std::string, PluginDesc*> types;
    // Holds the first plug-in of each name; later ones with that name are only noted in
    // repeatedNames.
    std::unordered_map<std::string, Plugin*> byName;
    std::unordered_set<std::string> repeatedNames;
    std::unordered_map<double, Plugin*> byID; // the file's ids; the manager may have given others
    std::vector<ParamPtr> early;              // number lists of the plug-in that is being read
    std::vector<Value> waiting;
    // Points to the value passed to give(), so it means something only during that call.
    const Value* current = nullptr;
    int count = 0;
};

// Whether the value has fractions that a parameter of whole numbers will cut off.
bool losesFraction(const ParamDecl& decl, const JsonValue& json) {
    // 2.5 differs from its floor 2 and counts as a fraction, while 3.0 does not.
    const auto isFraction = [](double value) { return value != std::floor(value); };
    return (decl.type == paramtype_int || decl.type == paramtype_texture_int) &&
           (isFraction(json.value) || std::ranges::any_of(json.list, isFraction));
}

std::vector<std::string_view> namesOf(const KeloParameterListDesc& params) {
    std::vector<std::string_view> names;
    for (int i = 0; i < params.getNumParams(); i++) names.push_back(params.getParamDecl(i).name);
    return names;
}

PluginDesc* SceneReader::findType(const std::string& name) {
    // The null entry stays for a type that is unknown or rejected, so its error is reported once,
    // however many plug-ins ask for it.
    auto [entry, isNew] = types.try_emplace(name, nullptr);
    if (!isNew) return entry->second;
    PluginDesc* found = manager.getPluginDesc(name.c_str());
    // Looks the type up again by its id, to see which type the manager would really create.
    PluginDesc* made = found ? manager.getPluginDesc(found->getPluginID()) : nullptr;
    if (made && name != made->getName()) { // the manager creates by id, and would make the other type
        if (progress)
            progress->ErrorMsg("The plug-in type \"%s\" has the id of \"%s\" and needs one of its own\n",
                               name.c_str(), made->getName());
        return nullptr;
    }
    entry->second = made;
    if (!made && progress) {
        struct : EnumPluginDescCallback {
            int process(PluginDesc* desc) override {
                names.push_back(desc->getName());
                return 1;
            }
            std::vector<std::string_view> names;
        } known;
        manager.enumPluginDescs(&known);
        progress->ErrorMsg("There is no plug-in type \"%s\"%s\n", name.c_str(),
                           suggestName(name, known.names).c_str());
    }
    return entry->second;
}

Plugin* SceneReader::create(const JsonValue& json, const char* type, const char* name) {
    PluginDesc* desc = findType(type);
    if (!desc) return nullptr;
    const JsonValue* id = json.find("id");
    // Only ids from 1 to 2147483647 are asked for. Others, such as -3, become 0 and leave the
    // choice to the manager.
    double wanted =
        id && id->kind == JsonValue::number && id->value >= 1 && id->value < 0x80000000 ? id->value : 0;
    Plugin* plugin = wanted ? manager.newPlugin(desc->getPluginID(), nullptr, InstanceID(wanted)) : nullptr;
    // If no plug-in could be made with the wanted id, a second try does without it. References
    // still work, as byID goes by the number in the file.
    if (!plugin) plugin = manager.newPlugin(desc->getPluginID(), nullptr, 0);
    if (!plugin) {
        warn(std::string(type) + " \"" + name + "\" could not be made");
        return nullptr;
    }
    // Recorded before anything else is done with it, so that the caller can delete it if a later
    // step throws.
    contents.plugins.push_back(plugin);
    if (*name) {
        plugin->setName(name);
        // A repeated name is no problem in itself: the warning waits until a reference uses that
        // name.
        if (!byName.try_emplace(name, plugin).second) repeatedNames.insert(name);
    }
    if (id) byID.try_emplace(id->value, plugin);
    return plugin;
}

void SceneReader::unknownKey(const std::string& key) {
    warn("\"" + key + "\" means nothing in a scene file" + suggestName(key, {"plugins", "kelo_scene"}));
}

void SceneReader::plugin(JsonValue&& json, int line) {
    count++;
    // Taken before any early return, so that the lists of a plug-in that is left out are freed and
    // do not end up with the next one.
    std::vector<ParamPtr> lists = std::exchange(early, {});
    JsonValue *type = json.find("type"), *name = json.find("name"), *params = json.find("params");
    const std::string which = "Plug-in " + std::to_string(count) +
                              (name && !name->string.empty() ? " \"" + name->string + "\"" : "") +
                              " in line " + std::to_string(line);
    const std::vector<std::string_view> known = {"type", "name", "id", "params"};
    for (const std::string& key : json.keys)
        if (std::ranges::find(known, key) == known.end()) {
            // If no known key is similar, the key is probably a parameter written one level too
            // high, and the message says where parameters belong.
            const std::string meant = suggestName(key, known);
            warn(which + " has \"" + key + "\", which means nothing" +
                 (meant.empty() ? ": its parameters belong into \"params\"" : meant));
        }
    if (!type || type->kind != JsonValue::text) return warn(which + " has no \"type\" and is left out");
    Plugin* plugin = create(json, type->string.c_str(), name ? name->string.c_str() : "");
    if (!plugin || !params) return;
    // An object has as many keys as items. An array such as ["a", "b"] has two items but no keys,
    // so it is reported here and the loop below finds nothing to read.
    if (!params->list.empty() || params->items.size() != params->keys.size())
        warn(identify(*plugin, line) + R"( has "params" that do not fit: write {"NAME": VALUE, ...})");
    for (ParamPtr& list : lists) give(plugin, std::move(list));
    for (size_t i = 0; i < params->keys.size(); i++) {
        const std::string& key = params->keys[i];
        const ParamDecl* decl = findDeclaration(plugin, key.c_str());
        if (!decl) {
            // Only a KeloPluginDesc has declarations to suggest names from; for other descriptors
            // the warning goes without a suggestion.
            const auto* desc = dynamic_cast<KeloPluginDesc*>(plugin->getPluginDesc());
            warn(identify(*plugin, line) + " has no parameter \"" + key + "\"" +
                 (desc && desc->paramListDesc ? suggestName(key, namesOf(*desc->paramListDesc)) : ""));
            continue;
        }
        Value value{plugin, decl, std::move(params->items[i]), line};
        // A value that needs no other plug-in is given right away and its JSON is freed. The rest
        // moves into waiting until connect().
        if (JsonParamReader::standsAlone(value.json))
            give(value);
        else
            waiting.push_back(std::move(value));
    }
}

void SceneReader::connect() {
    // try_emplace never replaces an entry, so this file's names win over those of plug-ins already
    // in the manager, which only fill the gaps.
    for (Plugin* plugin : allPlugins(manager)) // those of files that were read before, too
        if (plugin->getName() && *plugin->getName()) byName.try_emplace(plugin->getName(), plugin);
    for (const Value& value : waiting) give(value);
}

// Reads one value and hands it over. If it does not fit, the plug-in goes without this parameter
// and the warning shows the form that is expected.
void SceneReader::give(const Value& value) {
    // Has to come before reader.read(), which can call resolve(), whose warnings name the current
    // parameter.
    current = &value;
    const ParamDecl& decl = *value.decl;
    if (ParamPtr param = reader.read(decl, value.json)) {
        if (losesFraction(decl, value.json)) warnHere("takes whole numbers: fractions are cut off");
        return give(value.plugin, std::move(param));
    }
    const bool needsWords = decl.type == paramtype_list && decl.description;
    // For a value with key frames, the hint shows the frame of times around the form of a single
    // value.
    const char* keys = value.json.find("keys") ? R"({"keys": [[TIME, VALUE], ...]}, and each VALUE as )" : "";
    warnHere("has a value that does not fit: write " + (keys + describeForm(decl)) +
             (needsWords ? std::string(". ") + decl.description : ""));
}

void SceneReader::give(Plugin* plugin, ParamPtr param) {
    // The plug-in gets a plain pointer, while contents owns the parameter and has to outlast that
    // use or pass the ownership on.
    queryInterface<KeloPluginInterface>(plugin)->setParameter(param.get());
    contents.params.emplace_back(plugin, std::move(param));
}

// Makes a parameter of a list of numbers at once, so that large lists are not kept twice. This needs "type"
// to stand before "params", as most writers have it.
bool SceneReader::numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) {
    // Returning false leaves the list to the usual way through plugin() and give(), which can warn
    // about it; true means that the parameter waits in early for its plug-in.
    const JsonValue* type = plugin.find("type");
    auto* desc = dynamic_cast<KeloPluginDesc*>(type ? findType(type->string) : nullptr);
    int i = desc && desc->paramListDesc ? desc->paramListDesc->findParam(param.c_str()) : -1;
    if (i < 0) return false;
    const ParamDecl& decl = desc->paramListDesc->getParamDecl(i);
    // A list such as [1, 2.5] for whole numbers is declined here, as the plug-in does not exist
    // yet and the warning has to name it.
    ParamPtr made = losesFraction(decl, list) ? nullptr : reader.read(decl, list);
    if (!made) return false;
    early.push_back(std::move(made));
    return true;
}

// Text is looked up as a name and a number as an id from the file. The result is always a Plugin,
// which the cast in resolve() relies on.
PluginBase* SceneReader::findTarget(const JsonValue& name) {
    if (name.kind == JsonValue::text) {
        const auto found = byName.find(name.string);
        if (found == byName.end()) {
            warnHere("refers to \"" + name.string + "\", which is not in the scene");
            return nullptr;
        }
        // erase() returns 1 only the first time, which both tests for a repeated name and silences
        // later warnings about it.
        if (repeatedNames.erase(name.string)) // warns once for each name
            warnHere("refers to \"" + name.string +
                     "\": several plug-ins have that name, the first one counts");
        return found->second;
    }
    const auto found = name.kind == JsonValue::number ? byID.find(name.value) : byID.end();
    if (found != byID.end()) return found->second;
    // A null is a deliberate reference to nothing and gets no warning.
    if (name.kind != JsonValue::null) warnHere("refers to a plug-in that is not in the scene");
    return nullptr;
}

PluginReference SceneReader::resolve(const JsonValue& json) {
    const JsonValue* output = json.find("output");
    for (const std::string& key : json.keys)
        if (key != "plugin" && key != "output")
            warnHere("has \"" + key + "\" in a reference, which means nothing" +
                     suggestName(key, {"output"}));
    PluginReference reference;
    // The result of find() is not checked, so the reader may call resolve() only for JSON with a
    // "plugin" key.
    reference.plugin = findTarget(*json.find("plugin"));
    if (reference.plugin && output && output->kind == JsonValue::text) {
        // the declaration's text lives as long as the plug-in
        const ParamDecl* decl = findDeclaration(reference.plugin, output->string.c_str());
        // With an unknown output the reference still points to the plug-in, just without an output
        // name.
        if (decl)
            reference.outputName = decl->name;
        else
            warnHere("asks " + describe(*static_cast<Plugin*>(reference.plugin)) + " for an output \"" +
                     output->string + "\", which it does not have");
    }
    return reference;
}

} // namespace

ErrorCode readSceneFile(const char* path, PluginManager& manager, ProgressCallback* progress,
                        SceneContents& contents) {
    SceneReader reader(manager, progress, contents);
    ErrorCode error = readSceneText(path, reader);
    // After an error the waiting values are dropped unread, since the caller is about to delete
    // the plug-ins. Exceptions pass through to the caller as well.
    if (!error.error()) reader.connect();
    return error;
}

} // namespace KUtils
