// The placement of textures for the GPU engines.

#include "plugins/common/textures/uvwgen_base.h"

namespace KUtils {

// The one transform that devices know. They apply it before they crop and mirror, so tex_transform, which
// comes last, is joined to it only where they do neither.
static TraceTransform getPlacement(const GpuText& gpu) {
    const TraceTransform& initial = gpu.get<TraceTransform>("uvw_transform");
    if (!gpu.plugin.paramList.isSet("tex_transform")) return initial;
    // Plain tiling does not count here: with wrap_u at 1 and nothing cropped or mirrored,
    // tex_transform is still joined.
    for (const std::string axis : {"u", "v", "w"})
        if (gpu.get<int>(("crop_" + axis).c_str()) || gpu.get<int>(("wrap_" + axis).c_str()) == wrapMirror)
            return initial;
    // The right factor acts first, so uvw_transform comes before tex_transform.
    return gpu.get<TraceTransform>("tex_transform") * initial;
}

void describeUVWTransform(GpuText& gpu, const Transform& transform) {
    const auto& [m, offs] = transform;
    std::string line = "uvw_transform ";
    for (const Vector& v : {m.f[0], m.f[1], m.f[2], offs})
        for (int i = 0; i < 3; i++) line += toText(v[i]) + ',';
    // Each number brought a comma with it; the last one becomes the end of the line.
    line.back() = '\n';
    gpu.write(line);
}
void describeUVWTransform(GpuText& gpu) { describeUVWTransform(gpu, getPlacement(gpu).toTransform()); }

void describePlacement(GpuText& gpu) {
    describeUVWTransform(gpu);
    gpu.source.printf("wrap %d,%d,%d\n", gpu.get<int>("wrap_u"), gpu.get<int>("wrap_v"),
                      gpu.get<int>("wrap_w"));
    gpu.source.printf("crop %d,%d,%d\n", gpu.get<int>("crop_u"), gpu.get<int>("crop_v"),
                      gpu.get<int>("crop_w"));
}

void addPlacementNumbers(GpuText& gpu) {
    const auto& [m, offs] = gpu.get<TraceTransform>("uvw_transform");
    // The order matters, as these numbers are added without names: wrapping, cropping, then the
    // three columns and at last the offset, 18 numbers in all.
    for (const char* name : {"wrap_u", "wrap_v", "wrap_w", "crop_u", "crop_v", "crop_w"})
        gpu.data.addFloat(float(gpu.get<int>(name)));
    for (int i = 0; i < 3; i++) {
        const std::string name = gpu.plugin.getPluginTypeName() + ("_col" + std::to_string(i + 1));
        gpu.data.addFloatArray(name.c_str(), &m.f[i].x, 3);
    }
    for (int i = 0; i < 3; i++) gpu.data.addFloat(float(offs[i]));
}

void declarePlacement(GpuText& gpu, const char* name) {
    const auto [m, offs] = getPlacement(gpu);
    // Each column and the offset fill a vector of four, whose last number stays 0.
    gpu.source.printf("Matrix43 %s;\n", name);
    for (int i = 0; i < 3; i++)
        gpu.source.printf("%s.col%d   = (float4)( %f, %f, %f, 0.0f );\n", name, i + 1, m.f[i].x, m.f[i].y,
                          m.f[i].z);
    gpu.source.printf("%s.offset = (float4)( %f, %f, %f, 0.0f );\n", name, offs.x, offs.y, offs.z);
}

MappingVariables getMappingVariables(const GpuText& gpu) {
    if (gpu.output == "hitUVW") return {gpu.variable, ""};
    const size_t comma = gpu.variable.find(',');
    // Both names are needed. Without a comma, find returns the largest size_t, which passes this
    // test, as does a comma at the end; for empty text, size() - 1 wraps around to the same
    // largest value. "a,b" gives a place of "a" and a matrix of "b".
    if (gpu.output != "hitAndMatrixUVW" || comma >= gpu.variable.size() - 1) return {};
    return {gpu.variable.substr(0, comma), gpu.variable.substr(comma + 1)};
}

} // namespace KUtils
