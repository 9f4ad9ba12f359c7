/*
 * Writes libraries as plain text and plug-in instances as XML. The manager hands each plug-in to a
 * callback, which opens an element and has a ParameterWriter enumerate the parameters. That writer
 * looks at type and count, chooses between a single value, a list and nested lists, and leaves the
 * elements of the values to a ValueWriter. They all write to the same stream as they go, so the
 * order of the calls is the order of the document.
 */
#include "host/plugin_dump.h"

#include "sdk/plugin/plugin_manager.h"

#include <kelo/plugin.h>

#include <ostream>
#include <string>

using namespace KUtils;

namespace {

// Null counts as empty text. The source is read character by character and the result is never
// read again, so the ampersand of an entity just written is not escaped a second time.
std::string escape(const char* text, bool quotes = true) {
    std::string escaped;
    for (const char* c = text ? text : ""; *c; c++) {
        if (*c == '&')
            escaped += "&amp;";
        else if (*c == '<')
            escaped += "&lt;";
        else if (*c == '>')
            escaped += "&gt;";
        else if (*c == '"' && quotes)
            escaped += "&quot;";
        else
            escaped += *c;
    }
    return escaped;
}

// The number of the type is the index, so the names must keep the order of KeloParameterType. A
// negative number or one past the table gets the fallback text.
const char* typeName(KeloParameterType type) {
    static const char* const names[] = {
        "paramtype_int",
        "paramtype_float",
        "paramtype_double",
        "paramtype_bool",
        "paramtype_vector",
        "paramtype_color",
        "paramtype_acolor",
        "paramtype_matrix",
        "paramtype_transform",
        "paramtype_string",
        "paramtype_object",
        "paramtype_texture",
        "paramtype_list",
        "paramtype_texture_float",
        "paramtype_texture_int",
        "paramtype_texture_vector",
        "paramtype_texture_matrix",
        "paramtype_texture_transform",
    };
    return type >= 0 && size_t(type) < std::size(names)
               ? names[type]
               : "unknown (or an output one that we do not look for...)";
}

// One element of the document for each value; structured ones hold one for each part.
class ValueWriter {
public:
    explicit ValueWriter(std::ostream& out) : out(out) {}

    // The constraint keeps pointers and structured types out, so that they go to the overloads
    // below.
    template<class T>
    requires std::is_arithmetic_v<T>
    void write(const char* name, T value) {
        out << '<' << name << "> " << value << " </" << name << '>' << std::endl;
    }
    // Quotes mean nothing special between tags, so they stay as they are here; in attributes they
    // are escaped.
    void write(const char* name, const char* value) {
        out << '<' << name << "> " << escape(value, false) << " </" << name << '>' << std::endl;
    }
    void write(const char* name, const Vector& v) { writeParts(name, {{"x", v.x}, {"y", v.y}, {"z", v.z}}); }
    void write(const char* name, const TracePoint& v) {
        writeParts(name, {{"x", v.x}, {"y", v.y}, {"z", v.z}});
    }
    void write(const char* name, const Color& c) { writeParts(name, {{"r", c.r}, {"g", c.g}, {"b", c.b}}); }
    void write(const char* name, const AColor& c) {
        writeParts(name, {{"r", c.color.r}, {"g", c.color.g}, {"b", c.color.b}, {"a", c.alpha}});
    }
    void write(const char* name, const Matrix& m) {
        inside(name, [&] { writeColumns(m); });
    }
    // The offset has the same element name as the columns before it, so a reader knows it only by
    // its place at the end.
    void write(const char* name, const TraceTransform& t) {
        inside(name, [&] {
            writeColumns(t.m);
            write("vector", t.offs);
        });
    }

private:
    // The value is a double so that one list can take components of single and double precision
    // without narrowing in the braces.
    struct Part {
        const char* name;
        double value;
    };

    // Opens the element, lets the content write its children and closes it. Calls nest: a
    // transform holds vectors, and each of these comes through here again for its x, y and z.
    template<class Content> void inside(const char* name, const Content& content) {
        out << '<' << name << "> " << std::endl;
        content();
        out << "</" << name << '>' << std::endl;
    }
    void writeParts(const char* name, std::initializer_list<Part> parts) {
        inside(name, [&] {
            for (const Part& part : parts) write(part.name, part.value);
        });
    }
    void writeColumns(const Matrix& m) {
        for (const Vector& column : m.f) write("vector", column);
    }

    std::ostream& out;
};

// Keeps nothing between two parameters but the stream, so one writer can serve many plug-ins in
// turn.
class ParameterWriter : public EnumParamsCallback {
public:
    explicit ParameterWriter(std::ostream& out) : out(out), values(out) {}

    // The result is 1 for null as well, so the enumeration cannot tell a skipped parameter from a
    // written one.
    int process(KeloPluginParameter* parameter) override {
        if (!parameter) return 1;
        const KeloParameterType type = parameter->getType(0, 0);
        out << "<Param name=\"" << escape(parameter->getName()) << "\" type=\"" << typeName(type) << "\">"
            << std::endl;
        writeValues(*parameter, type);
        out << "</Param>" << std::endl;
        return 1;
    }

private:
    void writeValues(KeloPluginParameter& parameter, KeloParameterType type) {
        if (type == paramtype_list) return writeNested(parameter);
        // Types beyond this one are not read at all; their Param element stays empty.
        if (type > paramtype_texture_transform) return;
        const int count = parameter.getCount(0);
        // A count of zero or less is taken as a plain parameter and gives one value element. A
        // count of 3 gives one value element with three entry elements inside.
        if (count <= 0) return writeElement(parameter, type, "value", 0);
        writeList(parameter, type, count);
    }

    void writeList(KeloPluginParameter& parameter, KeloParameterType type, int count) {
        // For other types this stays empty, so the test in the loop fails and the entries go
        // through writeElement. With a count of 5 and 3 integers here, entries 0 to 2 come from
        // this list, 3 and 4 from writeElement.
        const IntList ints = type == paramtype_int ? parameter.getIntList(0) : IntList();
        out << "<value>" << std::endl;
        for (int i = 0; i < count; i++)
            if (i < ints.count())
                values.write("entry", ints[i]); // getInt would give a mapping channel's number
            else
                writeElement(parameter, type, "entry", i);
        out << "</value>" << std::endl;
    }

    // A list of lists; each is opened, written and closed again.
    void writeNested(KeloPluginParameter& parameter) {
        const int count = parameter.getCount(0);
        out << "<list type=\"" << typeName(paramtype_list) << "\">" << std::endl;
        for (int i = 0; i < count; i++) {
            // Must be read before openList, after which the queries are about the opened list. It
            // is needed again below if element i turns out to be no list.
            const KeloParameterType type = parameter.getType(i, 0);
            // The list stays open while its content is written, so a nested call opens its own
            // lists inside this one. Each handle is closed before the next element is looked at.
            ListHandle handle = parameter.openList(i);
            // A negative count means that element i is a single value. Zero still means a list,
            // which is written as an empty one.
            const int inside = parameter.getCount(0);
            const KeloParameterType insideType = parameter.getType(-1, 0);
            if (inside >= 0)
                insideType == paramtype_list ? writeNested(parameter)
                                             : writeList(parameter, insideType, inside);
            parameter.closeList(handle);
            // Has to wait for closeList, since index i counts in the outer list.
            if (inside < 0) writeElement(parameter, type, "value", i);
        }
        out << "</list>" << std::endl;
    }

    void writeElement(KeloPluginParameter& p, KeloParameterType type, const char* name, int i) {
        switch (type) {
        case paramtype_int:
            return values.write(name, p.getInt(i, 0));
        case paramtype_float:
            return values.write(name, p.getFloat(i, 0));
        case paramtype_double:
            return values.write(name, p.getDouble(i, 0));
        case paramtype_bool:
            return values.write(name, p.getBool(i, 0));
        case paramtype_vector:
            return values.write(name, p.getVector(i, 0));
        case paramtype_color:
            return values.write(name, p.getColor(i, 0));
        case paramtype_acolor:
            return values.write(name, p.getAColor(i, 0));
        case paramtype_matrix:
            return values.write(name, p.getMatrix(i, 0));
        case paramtype_transform:
            return values.write(name, p.getTransform(i, 0));
        case paramtype_string:
            return values.write(name, p.getString(i, 0));
        default:
            // What is left, such as objects and textures, refers to another plug-in. Only its
            // instance ID is written and its parameters are not followed, so plug-ins that refer
            // to each other cause no endless recursion. Where getKeloPlugin gives null, no element
            // is written.
            if (KeloPlugin* plugin = getKeloPlugin(p.getObject(i, 0))) values.write(name, plugin->instanceID);
        }
    }

    std::ostream& out;
    ValueWriter values;
};

} // namespace

// Gives a lone Param element, without the XML declaration and the Scene element that writePlugins
// puts around its output.
void writeParameter(KeloPluginParameter& parameter, std::ostream& out) {
    ParameterWriter(out).process(&parameter);
}

void writePlugins(PluginManager& manager, std::ostream& out) {
    struct Callback : EnumPluginCallback {
        explicit Callback(std::ostream& out) : out(out), parameters(out) {}
        int process(Plugin* plugin) override {
            KeloPlugin* found = getKeloPlugin(plugin);
            // Instances that are no KeloPlugin have no parameter list to read and leave no trace
            // in the document.
            if (!found) return 1;
            out << "<Plugin type=\"" << escape(plugin->getPluginTypeName()) << "\" instanceid=\""
                << plugin->instanceID << "\">" << std::endl;
            // Writes to the same stream, so the Param elements land between the opening and the
            // closing tag of this plug-in.
            found->paramList.enumParams(&parameters);
            out << "</Plugin>" << std::endl;
            return 1;
        }
        std::ostream& out;
        ParameterWriter parameters;
    } callback(out);
    out << "<?xml version=\"1.0\"?>" << std::endl << "<Scene>" << std::endl;
    manager.enumPlugins(&callback);
    out << "</Scene>" << std::endl;
}

void writeLibraries(PluginManager& manager, std::ostream& out) {
    struct Descriptors : EnumPluginDescCallback {
        explicit Descriptors(std::ostream& out) : out(out) {}
        int process(PluginDesc* type) override {
            if (type)
                out << "Found plugin: " << (type->getName() ? type->getName() : "<no name>") << std::endl;
            return 1;
        }
        std::ostream& out;
    };
    struct Libraries : EnumLibraryCallback {
        explicit Libraries(std::ostream& out) : out(out), descriptors(out) {}
        int process(PluginLibDesc* library) override {
            if (!library) return 1;
            out << "Found library: " << (library->getName() ? library->getName() : "<no name>");
            if (const char* description = library->getDescription()) out << "\tDescription: " << description;
            out << "\nEnumerating library plugin(s)..." << std::endl;
            // Called from within the outer enumeration, so the types of a library stand between
            // its own two messages, before the next library begins.
            library->enumPluginDescs(&descriptors);
            out << "\nEnumeration complete\n" << std::endl;
            return 1;
        }
        std::ostream& out;
        Descriptors descriptors;
    } callback(out);
    manager.enumLibraries(&callback);
}
