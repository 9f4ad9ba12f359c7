#pragma once

// What the texts of materials and BRDFs for the GPU engines have in common.

#include "plugins/common/gpu/gpu_text.h"

#include <span>

namespace KUtils {

inline bool wantsHierarchy(const GpuText& gpu) { return gpu.mode == "HierarchyDescriptor"; }
inline bool hasGpuText(PluginBase* material) { return queryInterface<RTMtlInterface>(material); }

// Hands the request as it is to another material or BRDF; 0 where that has no text.
int askMaterial(GpuText&, PluginBase*);

// The hierarchy below a material: those of its parts that have a text.
void describeChildren(GpuText&, std::span<PluginBase* const>);
// One of them in a descriptor; weight: the lines that say how much of it shows.
void describeLayer(GpuText&, PluginBase*, const std::string& weight = "", bool oneSided = false);
// Behind the text of a BRDF, for a material with one side.
void takeBackSide(GpuText&, PluginBase* brdf);
void describeName(GpuText&);

// An input that is no more than a texture; false: it has written nothing.
bool tryColor(GpuText&, const char* name);
bool tryFloat(GpuText&, const char* name);
bool tryTexture(GpuText&, PluginBase* texture);

// "keyword r g b"
void describeValue(GpuText&, const char* keyword, const Color&);
// The texture of the parameter's "_tex", times its "_tex_mult", over the plain colour as far as it covers it;
// false: it has written nothing.
bool tryColorOver(GpuText&, const std::string& name, const Color& plain);
// The glossiness of a layer, from the parameter and its "_tex".
void describeGlossiness(GpuText&, const char* slot, const std::string& name);
void describeBumpType(GpuText&);
void describeBumpAmount(GpuText&);

} // namespace KUtils
