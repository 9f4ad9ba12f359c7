// Mapping by the object's space for the GPU engines.

#include "plugins/common/textures/uvwgen_base.h"

using namespace KUtils;

namespace {

// Twelve consecutive floats of the node fill the matrix in order: 0 to 8 make the three columns, 9
// to 11 the offset. The w of the hit point in object space is set to zero before uvgentm is
// applied.
constexpr char mapPlace[] = R"(Matrix43 tm;
tm.col1 = (float4)( node->worldToObjectTransform[0], node->worldToObjectTransform[1], node->worldToObjectTransform[2], 0.0f );
tm.col2 = (float4)( node->worldToObjectTransform[3], node->worldToObjectTransform[4], node->worldToObjectTransform[5], 0.0f );
tm.col3 = (float4)( node->worldToObjectTransform[6], node->worldToObjectTransform[7], node->worldToObjectTransform[8], 0.0f );
tm.offset = (float4)( node->worldToObjectTransform[9], node->worldToObjectTransform[10], node->worldToObjectTransform[11], 0.0f );
float4 temp1 = matPostMultVec43( &tm, rayState->rayHitPoint );
temp1.w=0.0f;
$place = matPostMultVec43( &uvgentm, temp1 );
)";
// The offset is zeroed, so the matrix handed on turns and scales but does not shift.
constexpr char copyMatrix[] = R"($matrix.col1 = uvgentm.col1;
$matrix.col2 = uvgentm.col2;
$matrix.col3 = uvgentm.col3;
$matrix.offset = (float4)(0.f,0.f,0.f,0.f);
)";

} // namespace

int writeObjectMappingForGpu(GpuText& gpu) {
    // A request for the descriptor ends here with 1, before any shader code is written.
    if (gpu.wantsDescriptor()) {
        constexpr int objectSpace = -3;
        gpu.source.printf("map_channel %i\nwrap 0,0,0\ncrop 0,0,0\n", objectSpace);
        describeUVWTransform(gpu);
        return 1;
    }
    const auto [place, matrix] = getMappingVariables(gpu);
    if (place.empty()) return 0;
    // Both snippets read the matrix by this name, so it has to be declared ahead of them.
    declarePlacement(gpu, "uvgentm");
    gpu.write(mapPlace, {{"$place", place}});
    if (!matrix.empty()) gpu.write(copyMatrix, {{"$matrix", matrix}});
    // Added after uvgentm has been applied, so the offset itself is not transformed.
    if (const char* offset = gpu.source.getScopeParamIdent("uvwOffset"))
        gpu.source.printf("%s += %s;\n", place.c_str(), offset);
    return 1;
}
