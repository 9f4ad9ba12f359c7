#pragma once

// What the texts of materials and BRDFs for the GPU engines have in common.

#include "plugins/common/gpu/gpu_text.h"

#include <span>

namespace KUtils {

inline bool wantsHierarchy(const GpuText& gpu) { return gpu.mode == "HierarchyDescriptor"; }
inline bool hasGpuText(PluginBase* material) { return queryInterface<RTMtlInterface>(material); }

// Hands the request as it is to another material or BRDF; 0 where that has no text. A null one is black, as
// it is on the processor.
int askMaterial(GpuText&, PluginBase*);

// Answers a request for a material's hierarchy: with those of its parts that have a text.
void describeChildren(GpuText&, std::span<PluginBase* const>);
// A part of a material as one layer of its descriptor; weight: the lines that say how much of the layer
// shows.
void describeLayer(GpuText&, PluginBase*, const std::string& weight = "", bool oneSided = false);
// For materials that are not double_sided: adds to the text of a BRDF, which must have just been written,
// that its back gets no light.
void takeBackSide(GpuText&, PluginBase* brdf);
void describeName(GpuText&);

// These describe an input. False: it has no text, and nothing was written.
bool tryColor(GpuText&, const char* name);
bool tryFloat(GpuText&, const char* name);
bool tryTexture(GpuText&, const char* name); // of a parameter that wants a plug-in

// "keyword r g b"
void describeValue(GpuText&, const char* keyword, const Color&);
// The texture name + "_tex", times its "_tex_mult", over the plain colour as far as its alpha covers that.
// False: nothing was written.
bool tryColorOver(GpuText&, const std::string& name, const Color& plain);
// The glossiness of a layer, from the parameter `name` and its "_tex".
void describeGlossiness(GpuText&, const char* slot, const std::string& name);
void describeBumpType(GpuText&);
void describeBumpAmount(GpuText&);

} // namespace KUtils
