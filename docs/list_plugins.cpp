// Prints, as Markdown, every plug-in type of the stage with the parameters that it declares.

#include "core/params/typed_params.h"
#include "core/params/value_forms.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/types/made.h"

#include <kelo/param_list.h>
#include <kelo/renderer.h>

#include <filesystem>
#include <iostream>
#include <map>
#include <set>
#include <sstream>

using namespace KUtils;

namespace {

using ParamDecl = KeloParameterListDesc::ParamDecl;

// Addresses, not values, tell the first number from the rest, so that repeated values keep their
// separators: {0, 0, 0} gives "0, 0, 0". The stream writes at most six significant digits and no
// trailing zeros, so 1.0f becomes "1".
std::string listOf(std::initializer_list<float> numbers) {
    std::ostringstream text;
    for (const float& number : numbers) text << (&number == numbers.begin() ? "" : ", ") << number;
    return text.str();
}

std::string listOf(const Vector& v) { return listOf({v.x, v.y, v.z}); }

std::string listOf(const Matrix& m) {
    return m == Matrix::identity() ? "identity"
                                   : listOf(m.f[0]) + "; " + listOf(m.f[1]) + "; " + listOf(m.f[2]);
}

// Reduces a texture type to the type of its constant first, so that such a parameter shows the
// value that it has without a texture. Gives "" where there is no default, where the count is 0 or
// more, and for types without a case.
std::string getDefault(const ParamDecl& param) {
    KeloPluginParameter* value = param.def;
    if (!value || param.count >= 0) return "";
    switch (isTextureType(param.type) ? constantType(param.type) : param.type) {
    case paramtype_bool:
        return value->getBool(0, 0) ? "true" : "false";
    case paramtype_int:
        return std::to_string(value->getInt(0, 0));
    case paramtype_float:
        return listOf({value->getFloat(0, 0)});
    case paramtype_double:
        // listOf takes floats, and a braced list refuses to narrow a double without the cast.
        return listOf({float(value->getDouble(0, 0))});
    case paramtype_vector:
        return listOf(value->getVector(0, 0));
    case paramtype_color: {
        const Color c = value->getColor(0, 0);
        return listOf({c.r, c.g, c.b});
    }
    case paramtype_acolor: {
        const auto [c, alpha] = value->getAColor(0, 0);
        return listOf({c.r, c.g, c.b, alpha});
    }
    case paramtype_matrix:
        return listOf(value->getMatrix(0, 0));
    case paramtype_transform: {
        const TraceTransform transform = value->getTransform(0, 0);
        const Vector offset(transform.offs);
        // A zero offset is left out: "identity" alone, but "identity at 1, 2, 3" with one.
        return listOf(transform.m) + (offset == Vector() ? "" : " at " + listOf(offset));
    }
    case paramtype_string:
        return value->getString(0, 0) ? value->getString(0, 0) : "";
    default:
        return "";
    }
}

// Makes text fit into one cell of a table. A bar would end the cell and a line break the row,
// while '<' and '*' could be read as markup: "a|b", a line break and "c" become "a\|b c". Null
// gives an empty cell.
std::string asCell(const char* text) {
    std::string cell;
    for (char c : std::string_view(text ? text : "")) {
        if (c == '|' || c == '<' || c == '*') cell += '\\';
        cell += c == '\n' || c == '\t' ? ' ' : c;
    }
    return cell;
}

// What a hint says under a key: key=(value), where the value may have brackets of its own.
std::string getHint(const ParamDecl& param, const std::string& key) {
    const std::string hint = param.hint ? param.hint : "";
    const size_t start = hint.find(key + "=(");
    if (start == hint.npos) return "";
    // Skips the key and "=(". In "minValue=(0)" the key has 8 characters, so the value starts at
    // 10, the loop stops at the bracket at 11, and "0" is returned.
    const size_t first = start + key.size() + 2;
    size_t end = first;
    // The depth starts at 1 for the bracket already passed, so inner pairs don't end the value:
    // "enum=(0:A (x);1:B)" gives "0:A (x);1:B". Without a closing bracket the value runs to the
    // end of the hint.
    for (int depth = 1; end < hint.size(); end++) {
        depth += (hint[end] == '(') - (hint[end] == ')');
        if (depth == 0) break;
    }
    return hint.substr(first, end - first);
}

// What the numbers mean: "0: Phong, 1: Blinn", "0 to 1", "radians".
std::string describeValues(const ParamDecl& param) {
    std::string text;
    // Joins the parts with "; ". An empty part adds no separator, so callers need not test for
    // one.
    const auto add = [&](const std::string& part) {
        text += part.empty() ? "" : (text.empty() ? "" : "; ") + part;
    };
    std::string choices;
    std::istringstream list(getHint(param, "enum"));
    // Skipping white space before each choice also ends the loop when nothing but blanks is left,
    // as after a last semicolon.
    for (std::string choice; std::getline(list >> std::ws, choice, ';');) {
        // Turns "0:Phong" into "0: Phong". A colon at the very end is fine too, since reading a
        // string at its size gives a null character.
        if (const size_t colon = choice.find(':'); colon != choice.npos && choice[colon + 1] != ' ')
            choice.insert(colon + 1, " ");
        choices += (choices.empty() ? "" : ", ") + choice;
    }
    add(choices);
    const std::string least = getHint(param, "minValue");
    std::string most = getHint(param, "maxValue");
    if (std::atof(getDefault(param).c_str()) > std::atof(most.c_str())) most.clear(); // a slider's end
    // Comes after the test against the default, so that a declared limit counts even where the
    // hint's maximum has just been dropped.
    if (param.most < INT_MAX) most = std::to_string(param.most);
    if (!least.empty() && !most.empty())
        add(least + " to " + most);
    else if (!least.empty() || !most.empty())
        add(most.empty() ? "at least " + least : "at most " + most);
    add(getHint(param, "units"));
    return text;
}

// One printer serves the whole run, because it must remember the ids of all earlier libraries to
// notice a type that appears again.
struct Printer : EnumPluginDescCallback {
    int process(PluginDesc* type) override {
        std::cout << "\n### " << type->getName() << "\n\n";
        // Inserts only if the id is new. Otherwise `first` is the older entry, which still names
        // the library that had the type first. The entries are strings of their own, so they
        // outlast the plug-in manager of each section.
        const auto [first, isNew] = libraries.try_emplace(type->getPluginID(), library);
        if (!isNew)
            std::cout << first->second
                      << " has this type too, with parameters of its own. A render uses that "
                      << "of the library which was loaded first.\n\n";
        const KeloParameterListDesc* params = static_cast<KeloPluginDesc*>(type)->paramListDesc;
        if (!params || params->getNumParams() == 0) {
            std::cout << "No parameters.\n";
            return 1;
        }
        std::cout << "| parameter | type | default | |\n| --- | --- | --- | --- |\n";
        for (int i = 0; i < params->getNumParams(); i++) {
            const ParamDecl& param = params->getParamDecl(i);
            const std::string values = asCell(describeValues(param).c_str());
            const std::string description = asCell(param.description);
            std::cout << "| `" << param.name << "` | " << describeType(param) << " | " << getDefault(param)
                      << " | " << description << (description.empty() || values.empty() ? "" : " ")
                      << (values.empty() ? "" : "(" + values + ")") << " |\n";
        }
        return 1;
    }

    std::string library = "The renderer itself"; // whose types are being printed
    std::map<PluginID, std::string> libraries;   // which have had a type with this id first
};

void printForms() {
    std::cout << "\n## How a scene file writes their values\n\n| type | written as |\n| --- | --- |\n";
    // Walks the enumeration by number, so the types between these two must be consecutive.
    for (int type = paramtype_int; type <= paramtype_texture_transform; type++) {
        ParamDecl param{};
        param.type = KeloParameterType(type);
        param.count = -1;
        std::cout << "| " << describeType(param) << " | " << asCell(describeForm(param).c_str()) << " |\n";
    }
    std::cout << "\nMaterials, BRDFs, lights and the like are plug-ins too. Lists of one may lack their "
                 "brackets; lists of vectors may be flat. With `{\"plugin\": \"NAME\", \"output\": "
                 "\"OUTPUT\"}` a texture takes one of several outputs. What moves has "
                 "`{\"keys\": [[TIME, VALUE], ...]}`.\n\n"
                 "Scenes may hold values that are \"stored only\", but these change no picture. "
                 "`docs/limits.md` names some more of that kind.\n";
}

} // namespace

int main() {
    // The set sorts the paths, since a directory is listed in no fixed order. The order also
    // decides which library the printer names as the first with a type.
    std::set<std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(KELO_STAGE "/keloplugins"))
        if (file.path().extension() == ".so") files.insert(file);

    std::cout << "# The plug-in types\n\nWritten by `./list-plugins`.\n";
    printForms();
    Printer printer;
    {
        std::cout << "\n## In the renderer itself\n";
        const Made<DefaultPluginManager, deleteDefaultPluginManager> plugins{newDefaultPluginManager()};
        // Declared after the manager whose pointer it gets, so that it is destroyed before it.
        KeloRTPluginRenderer renderer;
        renderer.init(plugins.get());
        plugins->enumPluginDescs(&printer);
    }
    for (const auto& file : files) {
        const Made<DefaultPluginManager, deleteDefaultPluginManager> plugins{newDefaultPluginManager()};
        PluginLibDesc* library = plugins->loadLibrary(file.c_str(), nullptr, nullptr);
        if (!library) {
            std::cerr << "cannot load " << file.string() << "\n";
            return 1;
        }
        // Must be set before the types are enumerated, as process() files new ids under this name.
        printer.library = file.stem().string();
        std::cout << "\n## " << printer.library << "\n\n" << asCell(library->getDescription()) << "\n";
        library->enumPluginDescs(&printer);
    }
}
