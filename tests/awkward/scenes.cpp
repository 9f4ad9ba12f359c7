/*
 * Builds the scene texts in which a plug-in type is tried. A Subject first asks a temporary
 * instance of the type which roles it can play, then settles two maps: users, where plug-ins of
 * the fixed stage take the subject in, and connected, the inputs that the subject itself is given.
 * makeCases walks through the declared parameters and pairs the inputs among them with awkward
 * values, left-out connections and references that can lead back to the subject. makeScene turns
 * one case into JSON: the subject first, then the stage, with tried values going before connected
 * ones.
 */
#include "tests/awkward/scenes.h"

#include <kelo/bsdf.h>
#include <kelo/geometry.h>
#include <kelo/light.h>
#include <kelo/material.h>
#include <kelo/mesh.h>
#include <kelo/texture.h>
#include <kelo/volume.h>

using namespace KUtils;

namespace awkward {

namespace {

using Declaration = KeloParameterListDesc::ParamDecl;
using Values = std::vector<std::string>;

// refer("subject", "out") gives {"plugin":"subject","output":"out"}. Nothing is escaped, so names
// must hold no quotes.
std::string refer(const std::string& name, const char* output = nullptr) {
    return R"({"plugin":")" + name + (output ? R"(","output":")" + std::string(output) : "") + "\"}";
}

// repeat("0", 3) gives [0,0,0]. The opening bracket comes with the first element, so count must be
// at least 1.
std::string repeat(const std::string& value, int count) {
    std::string list;
    for (int i = 0; i < count; i++) list += (i ? "," : "[") + value;
    return list + "]";
}

std::string place(const std::string& matrix, const std::string& offset) {
    return R"({"matrix":)" + matrix + R"(,"offset":)" + offset + "}";
}

// Stands above the stage, which uses it while being initialised: objects of one source file are
// initialised in the order of their definitions.
const std::string identity = "[1,0,0,0,1,0,0,0,1]";

// --- the scene: a square in front of a wall, seen from the origin

// Inputs that mean the same in every type that has them.
const Params usualInputs = {
    {"vertices", "[-1,-1,0,1,-1,0,1,1,0,-1,1,0]"},
    {"faces", "[0,1,2,0,2,3]"},
    {"map_channels", R"([{"channel":1,"vertices":[0,0,0,1,0,0,1,1,0,0,1,0],"faces":[0,1,2,0,2,3]}])"},
};

struct Instance {
    std::string name, type;
    Params params;
};

// The names are keys: roles, findHelper and makeRings refer to plug-ins by them. Those that may
// use the subject need "square" in their names, because the constructor of Subject recognises them
// by that word.
const std::vector<Instance> stage = {
    {"output", "SettingsOutput", {{"img_width", "4"}, {"img_height", "4"}}},
    {"sampler", "SettingsImageSampler", {{"type", "0"}, {"fixed_subdivs", "1"}}},
    {"gi", "SettingsGI", {{"on", "1"}}},
    {"gi samples", "SettingsDMCGI", {{"subdivs", "1"}, {"depth", "1"}}},
    {"shutter", "SettingsMotionBlur", {{"on", "1"}}},
    {"view", "RenderView", {{"transform", place(identity, "[0,0,3]")}}},
    {"light", "LightOmni", {{"intensity", "5"}, {"transform", place(identity, "[1,1,2]")}}},
    {"bitmap", "BitmapBuffer", {{"file", '"' + std::string(imageName) + '"'}}},
    {"uvwgen", "UVWGenChannel", {{"uvw_channel", "1"}}},
    {"texture", "TexChecker", {{"uvwgen", refer("uvwgen")}}},
    {"volume", "VolumeMulti", {}},
    {"brdf", "BRDFDiffuse", {}},
    {"material", "MtlSingleBRDF", {{"brdf", refer("brdf")}}},
    {"mesh", "GeomStaticMesh", usualInputs},
    {"wall",
     "OrlithNode",
     {{"geometry", refer("mesh")},
      {"material", refer("material")},
      {"transform", place("[3,0,0,0,3,0,0,0,3]", "[0,0,-1]")}}},
    // Those that may use the subject; it never uses them.
    {"square bitmap", "TexBitmap", {{"bitmap", refer("bitmap")}, {"uvwgen", refer("uvwgen")}}},
    {"square brdf", "BRDFDiffuse", {{"color_tex", refer("square bitmap")}}},
    {"square material", "MtlSingleBRDF", {{"brdf", refer("square brdf")}}},
    {"square", "OrlithNode", {{"geometry", refer("mesh")}, {"material", refer("square material")}}},
};

// Of each kind of plug-in: the one that the subject can use, and where the subject goes when it is one.
const struct Role {
    // When user is set, parameter must be too, since it becomes a key in users. The helper is also
    // a word that findHelper looks for in parameter names.
    InterfaceID interface;
    const char *helper, *user, *parameter;
} roles[] = {
    {StaticGeomSourceInterface::ID, "mesh", "square", "geometry"},
    {MaterialInterface::ID, "material", "square", "material"},
    {VolumetricInterface::ID, "volume", "square", "volume"},
    {BSDFInterface::ID, "brdf", "square material", "brdf"},
    {BitmapInterface::ID, "bitmap", "square bitmap", "bitmap"},
    {UVWGenInterface::ID, "uvwgen", "square bitmap", "uvwgen"},
    {TextureInterface::ID, "texture", "square brdf", "color_tex"},
    {TextureFloatInterface::ID, "texture", "square brdf", "color_tex"},
    {TextureIntInterface::ID, "texture", "square brdf", "color_tex"},
    {MeshInfoInterface::ID, "mesh", nullptr, nullptr},
    {LightInterface::ID, "light", nullptr, nullptr},
    {GeomGenInterface::ID, "wall", nullptr, nullptr},
};

// Colour textures and UVW generators answer the same id.
bool plays(Plugin& plugin, const Role& role) {
    PluginInterface* found = queryInterface(&plugin, role.interface);
    if (!found || role.interface != TextureInterface::ID) return found;
    // With the shared id both roles would match, so the interface's own name decides: a generator
    // plays only the uvwgen role and a colour texture only the texture role.
    const bool isGenerator = found->getInterfaceName() == std::string_view("EXT_UVWGEN");
    return isGenerator == (role.helper == std::string_view("uvwgen"));
}

// A range test, so it depends on the output types standing together in the enumeration; isTexture
// depends on the same for its range.
bool isOutput(const Declaration& declared) {
    return declared.type >= paramtype_output_texture && declared.type <= paramtype_output_texture_transform;
}

bool isTexture(const Declaration& declared) {
    return declared.type == paramtype_texture ||
           (declared.type >= paramtype_texture_float && declared.type <= paramtype_texture_transform);
}

// By the interface that it asks for, or by its name.
const char* findHelper(const Declaration& declared) {
    // A texture parameter with a default keeps it; without one it gets the checker.
    if (isTexture(declared)) return declared.def ? nullptr : "texture";
    if (declared.type != paramtype_object) return nullptr;
    // The first match wins, so the order of roles counts. A declaration that requires no interface
    // goes by its name: "base_material" contains "material" and gets that plug-in.
    for (const Role& role : roles)
        if (declared.required ? role.interface == declared.required
                              : std::string_view(declared.name).find(role.helper) != std::string_view::npos)
            return role.helper;
    return nullptr;
}

// --- the values

const Values reals = {"0", "-1", "1e-38", "1e9", "3e38", "-3e38"};

// Gives JSON texts for one element, or none for kinds without plain values, such as objects. The
// first and last entries also serve as animation keys in makeValues.
Values makeSingleValues(KeloParameterType type) {
    Values values;
    const auto addTuples = [&](int count) {
        for (const std::string& real : reals) values.push_back(repeat(real, count));
    };
    switch (type) {
    case paramtype_bool:
        return {"0", "1", "-2147483648"};
    case paramtype_int:
    case paramtype_texture_int:
        // Small numbers reach the modes of a selector; the last two are the limits of 32 bits,
        // where adding 1 or negating overflows.
        return {"0", "1", "2", "3", "4", "5", "6", "7", "-1", "1000", "65536", "2147483647", "-2147483648"};
    case paramtype_float:
    case paramtype_double:
    case paramtype_texture_float:
        // 3e38 fits a float, whose limit is about 3.4e38, but twice that does not; 1e-38 lies
        // below the smallest normal float, about 1.18e-38.
        return reals;
    case paramtype_string:
        // Among them a folder, printf directives, the picture that enterWorkingFolder has written,
        // and a name longer than the 4096 bytes that Linux allows a path.
        return {"null",
                "\"\"",
                "\".\"",
                "\"%s%n${\"",
                '"' + std::string(imageName) + '"',
                "\"out.exr\"",
                '"' + std::string(5000, 'x') + '"'};
    case paramtype_vector:
    case paramtype_color:
    case paramtype_texture_vector:
        addTuples(3);
        break;
    case paramtype_acolor:
    case paramtype_texture:
        addTuples(4);
        break;
    case paramtype_matrix:
    case paramtype_texture_matrix:
        addTuples(9);
        break;
    case paramtype_transform:
    case paramtype_texture_transform:
        for (const std::string& real : reals) {
            values.push_back(place("[" + real + ",0,0,0," + real + ",0,0,0," + real + "]", "[0,0,0]"));
            values.push_back(place(identity, repeat(real, 3)));
        }
        // Three equal columns: singular although no element is 0.
        values.push_back(place(repeat("1", 9), "[0,0,0]"));
        break;
    default:
        break;
    }
    return values;
}

// A list under the name of its kind gets past the reader to any parameter, as all do that come from scripts.
const Values wrongKinds = {R"({"ints":[]})", R"({"texts":["a",null]})",
                           R"({"list":[1,{"ints":[5,2]},{"list":[]},{"floats":[0.5]}]})"};

// Empty, short and contradictory contents: indices beyond the vertices, five points in one place,
// a square whose sides of 6e38 overflow a float, and a face list that is no multiple of three.
const Values lists = {
    R"({"ints":[0]})",
    R"({"ints":[-1,-1,-1,-1,-1,-1]})",
    R"({"ints":[0,1,2147483647,0,-2147483648,3,1]})",
    R"({"floats":[0]})",
    R"({"floats":[3e38,-3e38,0,0,1e-38,-1,1]})",
    R"({"vectors":[0,0,0]})",
    R"({"vectors":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0]})",
    R"({"vectors":[3e38,3e38,0,-3e38,3e38,0,-3e38,-3e38,3e38,3e38,-3e38,0]})",
    R"({"colors":[3e38,-1,0]})",
    R"({"plugins":[null]})",
    R"({"plugins":)" + repeat(refer("texture"), 5) + "}",
    R"([{"channel":-1,"vertices":[0,0,0],"faces":[0,7,-1,0]}])",
    R"([{"id":-1,"material":null},{"id":2147483647,"material":{"plugin":"material"}}])",
};

Values makeValues(const Declaration& declared) {
    Values values = makeSingleValues(declared.type);
    const bool isList =
        declared.count == 0 || declared.type == paramtype_list || declared.type == paramtype_unspecified;
    if (isList) {
        for (std::string& value : values) value = repeat(value, 2);
        values.insert(values.end(), lists.begin(), lists.end());
    } else if (values.size() > 1) {
        // Two keys, from the last value to the first: for a real, -3e38 at time 0 and 0 at 0.5.
        // The size check matters, as objects have no plain values to take them from.
        values.push_back(R"({"keys":[[0,)" + values.back() + "],[0.5," + values.front() + "]]}");
    }
    if (declared.type == paramtype_object || isTexture(declared))
        for (const char* other : {"texture", "uvwgen", "material", "mesh", "light"})
            values.push_back(declared.count == 0 ? repeat(refer(other), 1) : refer(other));
    values.insert(values.end(), wrongKinds.begin(), wrongKinds.end());
    return values;
}

// The subject, each of its outputs, and the plug-ins that use it.
Values makeRings(const Declaration& declared, const KeloParameterListDesc& all) {
    // Other kinds cannot hold a reference. The subject closes a ring at once; the two square
    // plug-ins close a longer one where they use the subject.
    if (declared.type != paramtype_object && !isTexture(declared) && declared.count != 0) return {};
    Values values = {refer("subject"), refer("square material"), refer("square")};
    for (int i = 0; i < all.getNumParams(); i++)
        if (isOutput(all.getParamDecl(i))) values.push_back(refer("subject", all.getParamDecl(i).name));
    if (declared.count == 0)
        for (std::string& value : values) value = R"({"plugins":)" + repeat(value, 2) + "}";
    return values;
}

} // namespace

// Values are JSON already and go in as they are. An empty one would leave a name without a value,
// so makeScene removes those first.
std::string toText(const Params& params) {
    std::string text;
    for (const auto& [name, value] : params) text += (text.empty() ? "\"" : ",\"") + name + "\":" + value;
    return "{" + text + "}";
}

Subject::Subject(PluginManager& manager, KeloPluginDesc& desc)
    : type(desc.getName()), declarations(desc.paramListDesc) {
    // Made only to be asked for its interfaces. If none can be made, no role is taken, but the
    // parameters are still gone through.
    Plugin* plugin = manager.newPlugin(desc.getPluginID(), nullptr, 0);
    for (const Role& role : roles)
        if (plugin && role.user && plays(*plugin, role)) users[role.user][role.parameter] = refer("subject");
    manager.deletePlugin(plugin);

    for (int i = 0; declarations && i < declarations->getNumParams(); i++) {
        const Declaration& declared = declarations->getParamDecl(i);
        // For a type without a role that has a user. Only its first output is connected, as users
        // is no longer empty after that.
        if (isOutput(declared) && users.empty())
            users["square brdf"]["color_tex"] = refer("subject", declared.name);
        if (const char* helper = findHelper(declared))
            connected[declared.name] =
                declared.count == 0 ? R"({"plugins":)" + repeat(refer(helper), 2) + "}" : refer(helper);
        else if (usualInputs.contains(declared.name))
            connected[declared.name] = usualInputs.at(declared.name);
    }
    if (type == "GeomMeshFile") connected["file"] = '"' + std::string(proxyName) + '"';
    // A type that is on the stage itself takes over the inputs it has there; insert keeps what is
    // connected already. The wall is skipped, or a node under test would get its enlarged
    // transform.
    for (const Instance& instance : stage)
        if (instance.type == type && instance.name != "wall")
            connected.insert(instance.params.begin(), instance.params.end());
    // Plug-ins that may use the subject must not be its usual inputs too: that could close a ring
    // in each case, and makeRings has cases of its own for this.
    std::erase_if(connected,
                  [](const auto& entry) { return entry.second.find("square") != std::string::npos; });
}

// Each value twice: as the type comes, and with all its switches on, which is where much of its code is.
std::vector<Case> Subject::makeCases() const {
    const int count = declarations ? declarations->getNumParams() : 0;
    Params switchedOn;
    for (int i = 0; i < count; i++)
        if (const Declaration& declared = declarations->getParamDecl(i);
            declared.type == paramtype_bool && declared.def && !declared.def->getBool(0, 0))
            switchedOn[declared.name] = "1";

    std::vector<Case> cases;
    // The tried value wins over the switches, since insert leaves existing entries alone. The
    // second case is added only if it differs, and is not essential, so takeSample may drop it.
    const auto add = [&](Params params, bool isEssential) {
        cases.push_back({params, isEssential});
        params.insert(switchedOn.begin(), switchedOn.end());
        if (params != cases.back().params) cases.push_back({params, false});
    };
    // Must stay first: renderCases repeats case 0 with aborts at different moments.
    add({}, true);
    Params unconnected;
    // An empty entry is not the same as none: it keeps makeScene from putting the usual connection
    // back.
    for (const auto& [name, value] : connected) unconnected[name] = "";
    add(unconnected, true);
    for (int i = 0; i < count; i++) {
        const Declaration& declared = declarations->getParamDecl(i);
        if (isOutput(declared)) continue;
        if (connected.contains(declared.name)) add({{declared.name, ""}}, false);
        for (const std::string& value : makeValues(declared)) add({{declared.name, value}}, false);
        for (const std::string& value : makeRings(declared, *declarations))
            add({{declared.name, value}}, false);
    }
    return cases;
}

// An empty value leaves the parameter out. Settings of the subject's type give way to it.
std::string Subject::makeScene(const Case& tried) const {
    std::string text = R"({"kelo_scene":1,"plugins":[)";
    const auto write = [&](const std::string& name, const std::string& typeName, Params params,
                           const Params& usual) {
        // Merge first, then erase: the other way round, a parameter left out on purpose would
        // return from usual.
        params.insert(usual.begin(), usual.end());
        std::erase_if(params, [](const auto& entry) { return entry.second.empty(); });
        text += R"({"type":")" + typeName + R"(","name":")" + name + R"(","params":)" + toText(params) + "}";
    };
    write("subject", type, tried.params, connected);
    for (const Instance& instance : stage) {
        if (instance.type == type && (type.starts_with("Settings") || type == "RenderView")) continue;
        text += ",\n";
        // Connections to the subject replace those of the stage: for a BRDF, "square material"
        // takes the subject instead of "square brdf".
        write(instance.name, instance.type,
              users.contains(instance.name) ? users.at(instance.name) : Params(), instance.params);
    }
    return text + "]}\n";
}

} // namespace awkward
