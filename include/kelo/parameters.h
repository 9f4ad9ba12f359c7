#pragma once

// A plug-in's parameters as one table. A row has the name, the member, the default, and perhaps a description
// and a hint for user interfaces; a base's rows come first:
//
//     void describe(Parameters& table) {
//         MappedTexture::describe(table);
//         table.add("stripe_color", stripe, AColor(1, 1, 1, 1), "The color of the stripes");
//         table.add("mask", mask);                              // no default: null until connected
//         table.add("uvwgen", uvwgen, UVWGenInterface::ID);     // a plug-in, and what it should answer
//         table.add("positions", positions);                    // a std::vector is a list
//         table.addUnbound<float>("gloss", 1);                  // read through paramList, or by nobody
//         table.addOutput("out_alpha", alpha, "The resulting alpha");
//     }
//
// The member's type is the parameter's. PluginType goes through the table once to declare it, and once for
// each new instance to bind the members: they then hold the defaults, and from every frameBegin on the
// scene's values.

#include "kelo/plugin.h"

#include <optional>
#include <vector>

namespace KUtils {

// What belongs to a user interface: the shown name, choices, when the control is enabled.
struct ParamHint {
    const char* text = nullptr;
};
constexpr ParamHint operator""_hint(const char* text, size_t) { return {text}; }

inline constexpr std::nullopt_t noDefault = std::nullopt;

// The default of an int member. A bool makes the parameter a switch. most is the largest value that a render
// uses, which lies far beyond what a picture needs.
struct IntDefault {
    IntDefault(int value, int most = INT_MAX) : value(value), most(most) {}
    template<std::same_as<bool> Bool> IntDefault(Bool value) : value(value), isSwitch(true) {}
    int value, most = INT_MAX;
    bool isSwitch = false;
};
inline constexpr int mostSubdivs = 10000; // their square fits an int
inline constexpr int mostMotionSamples = 1000;

struct TransformDefault {
    TransformDefault(const Transform& value, bool inWorld = false) : value(value), inWorld(inWorld) {}
    Transform value;
    bool inWorld;
};
// The default of a transform that places something in the world: its member holds it minus the scene's
// offset.
inline TransformDefault inWorld(const Transform& value = Transform::identity()) { return {value, true}; }

// For each type of member: what its default is given as, and the parameter's type.
template<class Member> struct ParamKind;
template<class Value, KeloParameterType Type, int Count = -1> struct ParamKindOf {
    using Default = Value;
    static constexpr KeloParameterType type = Type;
    static constexpr int count = Count;
};
// clang-format off
template<> struct ParamKind<bool>                       : ParamKindOf<bool,             paramtype_bool> {};
template<> struct ParamKind<int>                        : ParamKindOf<IntDefault,       paramtype_int> {};
template<> struct ParamKind<float>                      : ParamKindOf<float,            paramtype_float> {};
template<> struct ParamKind<double>                     : ParamKindOf<double,           paramtype_double> {};
template<> struct ParamKind<Color>                      : ParamKindOf<Color,            paramtype_color> {};
template<> struct ParamKind<AColor>                     : ParamKindOf<AColor,           paramtype_acolor> {};
template<> struct ParamKind<Vector>                     : ParamKindOf<Vector,           paramtype_vector> {};
template<> struct ParamKind<Matrix>                     : ParamKindOf<Matrix,           paramtype_matrix> {};
template<> struct ParamKind<TraceTransform>             : ParamKindOf<TransformDefault, paramtype_transform> {};
template<> struct ParamKind<CharString>                 : ParamKindOf<const char*,      paramtype_string> {};
template<> struct ParamKind<PluginBase*>                : ParamKindOf<InterfaceID,      paramtype_object> {};
template<> struct ParamKind<KeloPluginList>             : ParamKindOf<InterfaceID,      paramtype_object, 0> {};
template<> struct ParamKind<TextureInterface*>          : ParamKindOf<AColor,           paramtype_texture> {};
template<> struct ParamKind<TextureFloatInterface*>     : ParamKindOf<float,            paramtype_texture_float> {};
template<> struct ParamKind<TextureIntInterface*>       : ParamKindOf<int,              paramtype_texture_int> {};
template<> struct ParamKind<TextureVectorInterface*>    : ParamKindOf<Vector,           paramtype_texture_vector> {};
template<> struct ParamKind<TextureMatrixInterface*>    : ParamKindOf<Matrix,           paramtype_texture_matrix> {};
template<> struct ParamKind<TextureTransformInterface*> : ParamKindOf<TransformDefault, paramtype_texture_transform> {};
// clang-format on

// A list is empty until the scene gives it; its default stands in for entries without a texture.
template<class Element> struct ParamKind<std::vector<Element>> : ParamKind<Element> {
    static constexpr int count = 0;
};

template<class Member> using ParamDefault = std::optional<typename ParamKind<Member>::Default>;

class KELO_API Parameters {
public:
    Parameters(KeloPluginInterface& owner, KeloParameterListDesc& type)
        : owner(owner), type(&type) {}                                // declares
    explicit Parameters(KeloPluginInterface& owner) : owner(owner) {} // binds

    template<class Member>
    void add(const char* name, Member& member, const ParamDefault<Member>& def = noDefault,
             const char* description = nullptr, ParamHint hint = {}) {
        addUnbound<Member>(name, def, description, hint);
        if (!type) owner.paramList.setParamCache(name, &member);
    }
    template<class Member>
    void add(const char* name, Member& member, const ParamDefault<Member>& def, ParamHint hint) {
        add(name, member, def, nullptr, hint);
    }

    template<class Member>
    void addUnbound(const char* name, const ParamDefault<Member>& def = noDefault,
                    const char* description = nullptr, ParamHint hint = {}) {
        if (!type) return;
        const Row row{name, ParamKind<Member>::type, ParamKind<Member>::count, description, hint.text};
        if (def)
            declare(row, *def);
        else
            declare(row);
    }
    // Declares a list without a member, which the plug-in reads through paramList: a large one that is not to
    // be copied, or a list of lists (paramtype_list).
    void addList(const char* name, KeloParameterType element, const char* description = nullptr,
                 ParamHint hint = {});

    void addOutput(const char* name, TextureInterface&, const char* description = nullptr, ParamHint = {});
    void addOutput(const char* name, TextureFloatInterface&, const char* description = nullptr,
                   ParamHint = {});
    void addOutput(const char* name, TextureIntInterface&, const char* description = nullptr, ParamHint = {});
    void addOutput(const char* name, TextureVectorInterface&, const char* description = nullptr,
                   ParamHint = {});
    void addOutput(const char* name, TextureTransformInterface&, const char* description = nullptr,
                   ParamHint = {});

protected:
    KeloPluginInterface& owner;

private:
    struct Row {
        const char* name;
        KeloParameterType type;
        int count;
        const char *description, *hint;
    };
    void declare(const Row&);
    void declare(const Row&, bool);
    void declare(const Row&, IntDefault);
    void declare(const Row&, int);
    void declare(const Row&, float);
    void declare(const Row&, double);
    void declare(const Row&, const Color&);
    void declare(const Row&, const AColor&);
    void declare(const Row&, const Vector&);
    void declare(const Row&, const Matrix&);
    void declare(const Row&, const TransformDefault&);
    void declare(const Row&, const char*);
    void declare(const Row&, InterfaceID required);

    KeloParameterListDesc* type = nullptr;
};

} // namespace KUtils
