#pragma once

// What a plug-in tells the GPU engines stands in a file beside it, in one function that answers every
// request:
//
//     int writeInvertForGpu(GpuText&);
//     class TexInvert : public WithGpuText<KeloTexture, writeInvertForGpu> { ... };
//
// The function knows the plug-in by its table: inputs and values are asked for by the parameter's name.
//
// A request has one of these modes:
//
//     MaterialDescriptor   what the material or texture is, in the language below
//     HierarchyDescriptor  the layers of a material: "Num_children: 2", and then the same of each child
//     OCL                  code that computes the value, for kernels that are made for one material
//     ParamList            the names of a texture's inputs, one a line; its numbers go to data.addFloat
//
// A descriptor has lines of a keyword and its values. One that names an input of the material (diffuse,
// reflection, opacity, bump, reflection_glossiness, ...) is followed by the lines that describe the input. In
// the simplest case that is a constant:
//
//     diffuse
//     color 1.0 0.5 0.0
//     opacity
//     float 0.5
//
// In general it is a program that works on a stack of colours. Each step puts a colour on the stack; if it is
// one of the TextureOperations, it takes its inputs from there first. "subtex" begins the next step:
//
//     diffuse
//     bitmap 3             the scene's image 3, whose number comes from data.addBitmapFile
//     map_channel 1        where it lies; also uvw_transform, and crop and wrap for u, v and w
//     subtex
//     color 1.0 0.0 0.0
//     subtex
//     bitmap -980          multiplyColor: the product of both
//
// Modifiers change the colour of their step, in this order whatever that of their lines: color_mult;
// color_space or gamma; invert_color, with invert_alpha the alpha too; alpha_from_intensity; bitmap_mult.
// With blendColor the result covers the colour of the step's own line "color" as far as it is opaque.
//
// Beside its inputs a material has switches, such as "double_sided 0", and numbers, such as "brdf_type 1".
// Its layers are descriptors of their own between the lines <coatlayer_begin> and <coatlayer_end>, in which
// weight_map is an input that says how much of the layer shows. All keywords stand in the tables of
// engines/gpu/scene/material_descriptor.cpp, which reads the language.

#include "plugins/common/gpu/gpu_names.h"
#include "plugins/common/gpu/operation_codes.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/bsdf.h>
#include <kelo/gpu_source.h>
#include <kelo/plugin.h>

#include <initializer_list>
#include <set>
#include <utility>

namespace KUtils {

// One request of a GPU engine to a plug-in, and the text that answers it.
class GpuText {
public:
    GpuText(KeloPlugin&, const char* output, const char* variable, const char* mode, ShaderSource&, OCLData&);

    bool wantsDescriptor() const { return mode == "MaterialDescriptor"; }
    bool wantsCode() const { return mode == "OCL" && !variable.empty(); }
    bool wantsParamList() const { return mode == "ParamList"; }

    // The member that the table binds to the name; T is its type.
    template<class T> const T& get(const char* name) const {
        asked.insert(name);
        return plugin.paramList.getBound<T>(name);
    }

    // Of the frame: what moves is described as it is then.
    double getTime() const { return plugin.paramList.getTime(); }

    // Puts values in the place of names such as $color; $variable, $id and $name are the request's own.
    using Values = std::initializer_list<std::pair<std::string_view, std::string>>;
    void write(std::string text, Values = {});

    // Hands the request, or another in the same mode, to a texture or generator; 0 where it has no text.
    int ask(PluginBase* other, const std::string& output, const std::string& variable = "");

    // Describes where a mapped texture lies: as its uvw generator tells, or without one as the first mapping
    // channel does.
    void describeMapping();
    // Of a mapped texture: knows the parameters for its place on the map where placement_type turns them off.
    void knowUnusedPlacement();

    // The descriptor of a colour or float input: a texture's own, or a line with the constant that the scene
    // has set. Where the scene has set nothing, or a texture has no descriptor, the text `otherwise` stands
    // in. Answers what a texture answered, and 0 for all else.
    int describeColor(const char* name, const char* otherwise = "");
    int describeFloat(const char* name, const char* otherwise = "");
    // As describeColor, with colours that are not multiplied by their alpha.
    int describeStraightColor(const char* name, const char* otherwise = "");
    // Of a colour or float texture to which the parameter `name` refers.
    int describeTexture(const char* name, PluginInterface* texture, const char* otherwise = "");

    // A step of a descriptor has one place for each modifier and applies them in a fixed order. These begin a
    // new step where the last one is taken. Call makeRoomForModifiers before you modify an input that has
    // just been described, makeRoomForColor before you lay it over a colour: it also multiplies the input's
    // colours by their alpha where they aren't yet.
    void makeRoomForModifiers();
    void makeRoomForColor(const char* input);

    // These list what devices show otherwise than the processor. tellWhatIsIgnored finds the parameters that
    // the scene sets and the text has not asked for; know excepts those that the text covers without asking
    // for them by name.
    void tellWhatIsIgnored();
    void know(std::initializer_list<const char*> names) { asked.insert(names.begin(), names.end()); }
    void tell(const std::string& how) { data.addLoss(plugin, how); }
    void tellOf(PluginBase* part, const std::string& how);

    // Code in braces that gives a float4 or float variable the input's value, or with "bumpVector" its bump.
    // Writes nothing and answers false where the input is empty or has no code.
    bool writeColor(const char* name, const std::string& variable, const char* output = "color");
    bool writeFloat(const char* name, const std::string& variable);

    KeloPlugin& plugin;
    const std::string output, variable, mode; // output: for materials the name of a function
    ShaderSource& source;
    OCLData& data;

private:
    mutable std::set<std::string> asked; // names of parameters
    bool lastStepHasAny(std::initializer_list<std::string_view> keywords) const;
    bool writeTexture(PluginInterface* texture, const char* output, const std::string& variable,
                      const char* value);
};

// "%f", or as many digits as it takes to read the same number.
std::string toText(float);
std::string toText(const Color&, const char* between = " ");

// The interface by which a plug-in answers GPU engines: one for materials and BRDFs, one for all others.
template<class Base>
using GpuInterfaceOf =
    std::conditional_t<std::is_base_of_v<BSDFInterface, Base>, RTMtlInterface, RTTexInterface>;
template<class Base>
using WithGpuInterface = std::conditional_t<std::is_base_of_v<GpuInterfaceOf<Base>, Base>, Base,
                                            WithInterfaces<Base, GpuInterfaceOf<Base>>>;

template<class Base, int write(GpuText&)> class WithGpuText : public WithGpuInterface<Base> {
public:
    explicit WithGpuText(KeloPluginDesc* desc) : WithGpuInterface<Base>(desc) {}

    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        GpuText text(*this, output, variable, mode, source, data);
        const int written = write(text);
        text.tellWhatIsIgnored();
        return written;
    }
};

} // namespace KUtils
