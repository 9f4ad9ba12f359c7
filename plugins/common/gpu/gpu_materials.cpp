/*
 * Writes the parts that material and BRDF texts for the GPU engines share: nested materials,
 * layers, names, and colour, glossiness and bump inputs. The functions append to the text in
 * gpu.source, so the order of calls is the order of the lines. Whether a nested part or an input
 * had anything to say is judged by whether that text grew, not by a return value. What cannot be
 * expressed is reported through tell or tellOf.
 */
#include "plugins/common/gpu/gpu_materials.h"

#include "plugins/common/materials/bump.h"

#include <algorithm>

namespace KUtils {

// The writer gets the caller's output, variable and mode unchanged, so one function serves every
// kind of request. Its return value is passed on even if no text was added.
int askMaterial(GpuText& gpu, PluginBase* material) {
    auto* writer = queryInterface<RTMtlInterface>(material);
    if (!writer) {
        // Only a null material gets the black text, and only in a descriptor; one that exists but
        // has no writer is merely reported.
        if (!material && gpu.wantsDescriptor()) gpu.write("diffuse\ncolor 0.0 0.0 0.0\n");
        gpu.tellOf(material, "is plain grey");
        return 0;
    }
    const int length = gpu.source.getLength(),
              written = writer->writeSource(gpu.output.c_str(), gpu.variable.c_str(), gpu.mode.c_str(),
                                            gpu.source, gpu.data);
    if (gpu.source.getLength() == length) gpu.tellOf(material, "is plain grey");
    return written;
}

void describeChildren(GpuText& gpu, std::span<PluginBase* const> parts) {
    // The count has to use the same test as the loop below, or the number would not match the
    // children that follow.
    gpu.source.printf("Num_children: %d\n", int(std::ranges::count_if(parts, hasGpuText)));
    // A child that answers 0 still has been counted, so it gets an entry that says it has no
    // children of its own.
    for (PluginBase* part : parts)
        if (hasGpuText(part) && !askMaterial(gpu, part)) gpu.source.append("Num_children: 0\n");
}

void describeLayer(GpuText& gpu, PluginBase* part, const std::string& weight, bool oneSided) {
    // Leaves before the opening marker is written, so a part without a text leaves no empty layer
    // behind.
    if (!hasGpuText(part)) return gpu.tellOf(part, "is left out");
    gpu.source.append(("<coatlayer_begin>\n" + weight).c_str());
    askMaterial(gpu, part);
    // This has to come before the closing marker, so that the line belongs to this layer's BRDF.
    if (oneSided) takeBackSide(gpu, part);
    gpu.source.append("<coatlayer_end>\n");
}

void takeBackSide(GpuText& gpu, PluginBase* part) {
    constexpr PluginID brdfLight = 0x77836E15; // a light shines on both sides all the same
    KeloPlugin* plugin = getKeloPlugin(part);
    if (plugin && plugin->getPluginID() != brdfLight) gpu.write("double_sided 0\n");
}

void describeName(GpuText& gpu) {
    std::string name = getGpuComment(gpu.plugin);
    // The name is put between quotation marks below, and one inside it would end it early.
    std::erase(name, '"');
    gpu.source.printf("dbgmtlname \"%s\"\n", name.c_str());
}

bool tryColor(GpuText& gpu, const char* name) {
    const int length = gpu.source.getLength();
    gpu.describeColor(name);
    return gpu.source.getLength() > length;
}

bool tryFloat(GpuText& gpu, const char* name) {
    const int length = gpu.source.getLength();
    gpu.describeFloat(name);
    return gpu.source.getLength() > length;
}

bool tryTexture(GpuText& gpu, const char* name) {
    const int length = gpu.source.getLength();
    PluginBase* texture = gpu.get<PluginBase*>(name);
    // The colour interface is preferred; the float interface is the fallback for textures that
    // offer nothing else.
    PluginInterface* color = getColorTexture(texture);
    gpu.describeTexture(name, color ? color : queryInterface<TextureFloatInterface>(texture));
    return gpu.source.getLength() > length;
}

void describeValue(GpuText& gpu, const char* keyword, const Color& color) {
    gpu.write(std::string(keyword) + ' ' + toText(color) + '\n');
}

// The texture's multiplier is written as color_mult: "bitmap_mult" would multiply the alpha too.
bool tryColorOver(GpuText& gpu, const std::string& name, const Color& plain) {
    const std::string texture = name + "_tex";
    // Tried before anything else is written, so that on false the caller can still describe the
    // plain colour in its own way.
    if (!tryColor(gpu, texture.c_str())) return false;
    // The multiplier and the blend below have to act on the texture just described, so its last
    // step must have room for them.
    gpu.makeRoomForColor(texture.c_str());
    if (const float mult = gpu.get<float>((name + "_tex_mult").c_str()); mult != 1)
        gpu.source.printf("color_mult %f\n", mult);
    gpu.source.printf("bitmap_mult %f\nblendColor\n", 1.0);
    describeValue(gpu, "color_value", plain);
    return true;
}

void describeGlossiness(GpuText& gpu, const char* slot, const std::string& name) {
    gpu.source.printf("%s\n", slot);
    const float mult = gpu.get<float>((name + "_tex_mult").c_str());
    // The multiplier applies only to a texture that was written; the plain value below is written
    // in either case.
    if (tryFloat(gpu, (name + "_tex").c_str()) && mult != 1) {
        gpu.makeRoomForModifiers();
        gpu.source.printf("bitmap_mult %f\n", mult);
    }
    gpu.source.printf("float_value %f\n", gpu.get<float>(name.c_str()));
}

void describeBumpType(GpuText& gpu) {
    gpu.know({"normal_uvwgen"}); // devices take the map's own generator, which is mostly the same
    const int type = gpu.get<int>("map_type");
    // Types beyond the tangent-space normal map, other than the gradient, are reported as a loss
    // and get no keyword.
    if (type > normalInTangentSpace && type != bumpFromGradient) gpu.tell("takes its normals for heights");
    if (type == normalInTangentSpace) gpu.source.append("bumpIsNormalMap\n");
    if (type == bumpFromHeight) gpu.source.append("bumpMaya\n");
}

void describeBumpAmount(GpuText& gpu) {
    if (!gpu.get<TextureFloatInterface*>("bump_tex_mult_tex")) return;
    gpu.source.append("bump_amount\n");
    // The slot's name is already written, so a texture without a text needs the constant 1 to fill
    // it.
    gpu.describeFloat("bump_tex_mult_tex", "float 1.0\n");
}

} // namespace KUtils
