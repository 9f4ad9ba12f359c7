// Writes a scene as a klscene file.

#include "core/params/param_copy.h"
#include "core/scene/plugin_list.h"
#include "sdk/files/paths.h"
#include "sdk/files/replacement_file.h"
#include "sdk/text/format.h"

#include <kelo/scene.h>

#include <rapidjson/filewritestream.h>
#include <rapidjson/writer.h>

#include <charconv>
#include <cstdio>
#include <string>
#include <unordered_set>

namespace KUtils {

namespace {

using JsonWriter = rapidjson::Writer<rapidjson::FileWriteStream>;

// Writes the plug-ins as JSON straight into the stream. exported holds the plug-ins that get an
// entry in the file, so that a reference to another one can be written as null.
class SceneWriter {
public:
    SceneWriter(rapidjson::FileWriteStream& stream, const std::vector<Plugin*>& plugins)
        : stream(stream), json(stream), exported(plugins.begin(), plugins.end()) {}

    void write(const std::vector<Plugin*>& plugins) {
        json.StartObject();
        json.Key("kelo_scene");
        json.Int(1);
        json.Key("plugins");
        json.StartArray();
        for (Plugin* plugin : plugins) write(*plugin);
        json.EndArray();
        json.EndObject();
        stream.Put('\n');
        // The line break went to the stream past the JSON writer and would stay in its buffer
        // without this.
        stream.Flush();
    }

private:
    void write(Plugin& plugin) {
        json.StartObject();
        json.Key("type");
        json.String(plugin.getPluginTypeName());
        if (plugin.getName()) {
            json.Key("name");
            json.String(plugin.getName());
        }
        json.Key("id");
        json.Uint64(plugin.instanceID);
        // A plug-in without this interface is written without "params".
        if (auto* interface = queryInterface<KeloPluginInterface>(&plugin)) {
            json.Key("params");
            json.StartObject();
            // Parameters that the type does not declare, and outputs, are left out.
            for (int i = 0; KeloPluginParameter* param = interface->paramList.getParam(i); i++)
                if (const ParamDecl* decl = findDeclaration(&plugin, param->getName());
                    decl && !isOutputType(decl->type)) {
                    json.Key(decl->name);
                    write(*decl, *param);
                }
            json.EndObject();
        }
        json.EndObject();
        // A line break between two values is plain white space in JSON, so it may bypass the
        // writer. It puts the plug-ins on separate lines.
        stream.Put('\n');
    }

    // A parameter without keys becomes a bare value; one with keys at 0 and 5 becomes {"keys":
    // [[0, ...], [5, ...]]}.
    void write(const ParamDecl& decl, KeloPluginParameter& param) {
        std::vector<double> times = keyTimes(param);
        if (times.empty()) return writeValue(decl, param, 0);
        json.StartObject();
        json.Key("keys");
        json.StartArray();
        for (double time : times) {
            json.StartArray();
            number(time);
            writeValue(decl, param, time);
            json.EndArray();
        }
        json.EndArray();
        json.EndObject();
    }

    void writeValue(const ParamDecl& decl, KeloPluginParameter& param, double time) {
        // A count of 0 or more means a list, a negative one a single value. Texture lists are
        // handled first, because their elements may differ in type: numbers beside plug-ins, for
        // example.
        int count = param.getCount(time);
        if (count >= 0 && isTextureType(decl.type)) {
            json.StartArray();
            for (int i = 0; i < count; i++) writeElement(param, i, time, storedType(param, i, time));
            json.EndArray();
        } else if (isNestedList(param, time)) {
            writeNested(*copyNestedList(param, time));
        } else if (count >= 0) {
            writeList(param, time, count, decl.type);
        } else { // written in the declared type, which the reader expects
            // The empty function merely asks whether the declared type has a value type. If not,
            // or if a plug-in is declared, the type that is stored decides.
            bool fixed = decl.type != paramtype_object && withValueType(decl.type, []<class T>() {});
            writeElement(param, 0, time, fixed ? decl.type : storedType(param, 0, time));
        }
    }

    // Names the type of the elements, as in {"ints": [...]}, where the declaration doesn't tell it. A list
    // that is declared as ints may hold vectors: these are written as three indexes each.
    void writeList(KeloPluginParameter& param, double time, int count, KeloParameterType declared) {
        // The first element gives the type for the whole list.
        KeloParameterType type = storedType(param, 0, time);
        const char* kind = type == paramtype_int      ? "ints"
                           : type == paramtype_float  ? "floats"
                           : type == paramtype_vector ? "vectors"
                           : type == paramtype_color  ? "colors"
                           : type == paramtype_string ? "texts"
                           : type == paramtype_object ? "plugins"
                                                      : nullptr;
        // Floats in a list declared as ints become {"floats": [...]}, while ints in a list
        // declared as bools stay a bare array.
        bool asDeclared = type == declared || (declared == paramtype_bool && type == paramtype_int) ||
                          (declared == paramtype_int && type == paramtype_vector);
        if (asDeclared) kind = nullptr;
        if (kind) {
            json.StartObject();
            json.Key(kind);
        }
        json.StartArray();
        withValueType(type, [&]<class T>() {
            // Numbers, vectors and colors are copied in one go and written without inner brackets:
            // two vectors make six numbers in a row. Other types are written one element at a
            // time.
            constexpr bool flat =
                std::is_arithmetic_v<T> || std::is_same_v<T, Vector> || std::is_same_v<T, Color>;
            if constexpr (flat) {
                std::vector<T> values;
                values.resize(size_t(count));
                copyElements(param, time, values.data(), count);
                for (const T& value : values) numbers(value);
            } else {
                for (int i = 0; i < count; i++) value(valueOf<T>(param, i, time));
            }
        });
        json.EndArray();
        if (kind) json.EndObject();
    }

    // Writes map channels and material ids as objects with named fields, and other nested lists as
    // {"list": [...]}, calling itself for lists inside them.
    void writeNested(NestedListParam& list) {
        NestedKind kind = kindOf(list);
        if (kind == NestedKind::other) {
            json.StartObject();
            json.Key("list");
        }
        json.StartArray();
        for (size_t i = 0; i < list.size(); i++) {
            KeloPluginParameter& element = list[i];
            if (kind != NestedKind::other) {
                // The cast relies on kindOf: for these two kinds the elements are lists
                // themselves, with the number first.
                auto& entry = static_cast<NestedListParam&>(element);
                json.StartObject();
                json.Key(kind == NestedKind::mapChannels ? "channel" : "id");
                json.Int(entry[0].getInt(0, 0));
                if (kind == NestedKind::mapChannels) {
                    json.Key("vertices");
                    // The declared type is passed so that vertices stored as vectors come out as a
                    // bare array, without the name of their type.
                    writeList(entry[1], 0, entry[1].getCount(0), paramtype_vector);
                    json.Key("faces");
                    writeList(entry[2], 0, entry[2].getCount(0), paramtype_int);
                } else {
                    json.Key("material");
                    writeElement(entry[1], 0, 0, paramtype_object);
                }
                json.EndObject();
            } else if (auto* inner = dynamic_cast<NestedListParam*>(&element)) {
                writeNested(*inner);
            } else if (element.getCount(0) >= 0) {
                // No declaration covers an inner list. paramtype_list matches none of the element
                // types, so the type is named, as in {"ints": [1, 2]}.
                writeList(element, 0, element.getCount(0), paramtype_list);
            } else {
                writeElement(element, 0, 0, storedType(element, 0, 0));
            }
        }
        json.EndArray();
        if (kind == NestedKind::other) json.EndObject();
    }

    // A type for which there is no value type is written as null, so the array or key around it
    // stays complete.
    void writeElement(KeloPluginParameter& param, int i, double time, KeloParameterType type) {
        if (!withValueType(type, [&]<class T>() { value(valueOf<T>(param, i, time)); })) json.Null();
    }

    template<class T> void value(const T& v) {
        if constexpr (std::is_arithmetic_v<T>) return number(v);
        json.StartArray();
        numbers(v);
        json.EndArray();
    }
    void value(const CharString& text) { text ? json.String(text.c_str()) : json.Null(); }
    void value(const TraceTransform& t) {
        json.StartObject();
        json.Key("matrix");
        // The matrix goes through numbers, which reads its value as a row of floats. The parts of
        // the offset go to number one by one, in their own type.
        value(t.m);
        json.Key("offset");
        json.StartArray();
        number(t.offs.x);
        number(t.offs.y);
        number(t.offs.z);
        json.EndArray();
        json.EndObject();
    }
    void value(const PluginReference& reference) {
        KeloPlugin* plugin = getKeloPlugin(reference.plugin);
        // Covers both no plug-in and one that is kept out of the file; the id of the latter would
        // lead nowhere for a reader.
        if (!exported.contains(plugin)) {
            json.Null();
            return;
        }
        json.StartObject();
        json.Key("plugin");
        json.Uint64(plugin->instanceID);
        if (reference.outputName && *reference.outputName) {
            json.Key("output");
            json.String(reference.outputName);
        }
        json.EndObject();
    }

    // The numbers of a value, one after the other.
    template<class T> void numbers(const T& v) {
        // The cast requires that T consists of numbersIn<T> floats and nothing else.
        if constexpr (std::is_arithmetic_v<T>)
            number(v);
        else
            for (int i = 0; i < numbersIn<T>; i++) number(reinterpret_cast<const float*>(&v)[i]);
    }
    void number(int v) { json.Int(v); }
    template<std::floating_point T> void number(T v) {
        // JSON has no infinity and no NaN.
        if (!std::isfinite(v)) {
            debugPrintf("[Scene export] A number that is none is written as null.\n");
            json.Null();
            return;
        }
        char text[32];
        // 9 significant digits bring back the same float and 17 the same double; 0.1f becomes
        // 0.100000001. to_chars ignores the locale, so the decimal sign is a point. The longest
        // result has 24 characters and fits into text.
        char* end =
            std::to_chars(text, std::end(text), v, std::chars_format::general, sizeof(T) == 4 ? 9 : 17).ptr;
        json.RawValue(text, size_t(end - text), rapidjson::kNumberType);
    }

    rapidjson::FileWriteStream& stream;
    JsonWriter json;
    std::unordered_set<Plugin*> exported;
};

// Returns 1 from exportPlugins when the file is complete and in place, otherwise 0. The arguments
// for frames and times are not used.
class Exporter final : public KeloPluginsExporterBase {
public:
    Exporter(PluginManager* manager, const char* path) : manager(manager), path(path ? path : "") {}

    int exportPlugins(int, double, double, double, int) override {
        if (!manager || path.empty()) return 0;
        std::vector<Plugin*> plugins = allPlugins(*manager);
        // Taken out before SceneWriter gets the list, so references to these plug-ins become null
        // too.
        std::erase_if(plugins, [](Plugin* plugin) { return queryInterface<DontExportInterface>(plugin); });

        // The scene is written to another path first, so a failure on the way leaves a file that
        // is already at path as it was.
        ReplacementFile place;
        if (place.create(path.c_str())) return 0;
        FileHandle file(fopenUtf8(place.path(), "wb"));
        if (!file) return 0;
        // Declared before the stream, which writes through this memory and must not outlive it.
        std::vector<char> buffer(1 << 16);
        rapidjson::FileWriteStream stream(file.get(), buffer.data(), buffer.size());
        SceneWriter(stream, plugins).write(plugins);
        // The JSON stream does not report failed writes, so the error mark of the file is read
        // before it is closed.
        const bool written = !std::ferror(file.get());
        // Closing comes first, since it writes out the last bytes and may fail itself. replace
        // runs just when closing and writing have succeeded.
        return std::fclose(file.release()) == 0 && written && place.replace() == 0;
    }

private:
    PluginManager* manager;
    std::string path;
};

} // namespace

// The caller owns the exporter and gives it back to deleteKeloPluginsExporter. The manager is
// borrowed and must live until the export is done.
KeloPluginsExporterBase* KeloPluginsExporterBase::newKeloPluginsExporter(SceneInfoWithPlugMan& info,
                                                                         const char* path, int) {
    return new Exporter(info.manager, path);
}

void KeloPluginsExporterBase::deleteKeloPluginsExporter(KeloPluginsExporterBase* exporter) {
    delete exporter;
}

} // namespace KUtils
