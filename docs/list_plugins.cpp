// Prints, as Markdown, every plug-in type of the stage with the parameters that it declares.

#include "core/params/typed_params.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/types/made.h"

#include <kelo/param_list.h>

#include <filesystem>
#include <iostream>
#include <set>
#include <sstream>

using namespace KUtils;

namespace {

using ParamDecl = KeloParameterListDesc::ParamDecl;

std::string getTypeName(const ParamDecl& param) {
    constexpr const char* inputs[] = {"int",
                                      "float",
                                      "double",
                                      "bool",
                                      "vector",
                                      "color",
                                      "color and alpha",
                                      "matrix",
                                      "transform",
                                      "text",
                                      "plug-in",
                                      "texture",
                                      "list",
                                      "float texture",
                                      "int texture",
                                      "vector texture",
                                      "matrix texture",
                                      "transform texture"};
    constexpr const char* outputs[] = {"color", "float", "int", "vector", "matrix", "transform"};
    if (isOutputType(param.type))
        return std::string("output: ") + outputs[param.type - paramtype_output_texture];
    const std::string name = param.type == paramtype_unspecified ? "any" : inputs[param.type];
    return param.count >= 0 && param.type != paramtype_list ? "list of " + name : name;
}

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
        return listOf(transform.m) + (offset == Vector() ? "" : " at " + listOf(offset));
    }
    case paramtype_string:
        return value->getString(0, 0) ? value->getString(0, 0) : "";
    default:
        return "";
    }
}

std::string asCell(const char* text) {
    std::string cell;
    for (char c : std::string_view(text ? text : "")) {
        if (c == '|' || c == '<' || c == '*') cell += '\\';
        cell += c == '\n' || c == '\t' ? ' ' : c;
    }
    return cell;
}

struct Printer : EnumPluginDescCallback {
    int process(PluginDesc* type) override {
        std::cout << "\n### " << type->getName() << "\n\n";
        const KeloParameterListDesc* params = static_cast<KeloPluginDesc*>(type)->paramListDesc;
        if (!params || params->getNumParams() == 0) {
            std::cout << "No parameters.\n";
            return 1;
        }
        std::cout << "| parameter | type | default | |\n| --- | --- | --- | --- |\n";
        for (int i = 0; i < params->getNumParams(); i++) {
            const ParamDecl& param = params->getParamDecl(i);
            std::cout << "| `" << param.name << "` | " << getTypeName(param) << " | " << getDefault(param)
                      << " | " << asCell(param.description) << " |\n";
        }
        return 1;
    }
};

} // namespace

int main() {
    std::set<std::filesystem::path> files;
    for (const auto& file : std::filesystem::directory_iterator(KELO_STAGE "/keloplugins"))
        if (file.path().extension() == ".so") files.insert(file);

    std::cout << "# The plug-in types\n\nWritten by `./list-plugins`.\n";
    Printer printer;
    for (const auto& file : files) {
        const Made<DefaultPluginManager, deleteDefaultPluginManager> plugins{newDefaultPluginManager()};
        PluginLibDesc* library = plugins->loadLibrary(file.c_str(), nullptr, nullptr);
        if (!library) {
            std::cerr << "cannot load " << file.string() << "\n";
            return 1;
        }
        std::cout << "\n## " << file.stem().string() << "\n\n" << asCell(library->getDescription()) << "\n";
        library->enumPluginDescs(&printer);
    }
}
