// Mapping channels for the GPU engines.

#include "plugins/common/textures/uvwgen_base.h"

using namespace KUtils;

namespace {

// The three corners of the hit face on the map of the channel.
constexpr char readCorners[] = R"(int mapChannelIndex = $channel;
int channelOffset = mesh->mapChannelOffset[$channel]; // offset in ints
int inmeshFaceID = (int)rayState->rayMiscParams3.w;
int uvwIndexOffset = uvwIndicesPtrs[$channel];
int uvwIndex1 = uvwIndices[ uvwIndexOffset + channelOffset + inmeshFaceID*3 + 0 ];
int uvwIndex2 = uvwIndices[ uvwIndexOffset + channelOffset + inmeshFaceID*3 + 1 ];
int uvwIndex3 = uvwIndices[ uvwIndexOffset + channelOffset + inmeshFaceID*3 + 2 ];
int uvwVertexOffset = uvwVerticesPtrs[$channel];
float4 UV0 = (float4)( uvwVertices[uvwIndex1*3+uvwVertexOffset+0], uvwVertices[uvwIndex1*3+uvwVertexOffset+1], uvwVertices[uvwIndex1*3+uvwVertexOffset+2], 0.0f );
float4 UV1 = (float4)( uvwVertices[uvwIndex2*3+uvwVertexOffset+0], uvwVertices[uvwIndex2*3+uvwVertexOffset+1], uvwVertices[uvwIndex2*3+uvwVertexOffset+2], 0.0f );
float4 UV2 = (float4)( uvwVertices[uvwIndex3*3+uvwVertexOffset+0], uvwVertices[uvwIndex3*3+uvwVertexOffset+1], uvwVertices[uvwIndex3*3+uvwVertexOffset+2], 0.0f );
)";
// Both edges start at UV0, so this has to come after readCorners, and in the same scope.
constexpr char readEdges[] = R"(float4 texedge1 = UV1 - UV0;
float4 texedge2 = UV2 - UV0;
)";
// bary_u belongs to the third corner and bary_v to the second; the first takes the rest, so the
// weights add up to 1.
constexpr char readPlace[] =
    R"(float4 tempUV_local = UV0*(1.0f-rayState->rayHit_bary_u - rayState->rayHit_bary_v) + UV1*rayState->rayHit_bary_v + UV2*rayState->rayHit_bary_u;
)";
// Needs tempUV_local from readPlace and the `ttm` that declarePlacement writes.
constexpr char mapPlace[] = R"($place = matPostMultVec43( &ttm, tempUV_local );
)";
// Takes two columns from the edges on the map but the third from rayHitNormal, whereas mapMatrix
// keeps all three computed columns.
constexpr char mapPlaceMatrix[] = R"(Matrix33 uvwmat;
computeUVWMatrixM( &uvwmat, rayState->rayHitEdge1, rayState->rayHitEdge2, rayState->rayHitGeomNormal, texedge1, texedge2 );
Matrix43 tempTransform;tempTransform.col1   = (uvwmat.col1);tempTransform.col2   = (uvwmat.col2);tempTransform.col3   = rayState->rayHitNormal;tempTransform.offset = (float4)( 0.f,0.f,0.f,0.f );matMultMat43( &tempTransform, &ttm, &$matrix );
)";
// Fills tempUVWMat, which the text before it must have declared.
constexpr char readMatrix[] =
    R"(computeUVWMatrixM( &tempUVWMat, rayState->rayHitEdge1, rayState->rayHitEdge2, rayState->rayHitGeomNormal, texedge1, texedge2 );
)";
constexpr char mapMatrix[] = R"(Matrix43 tempTransform;tempTransform.col1   = (tempUVWMat.col1);
tempTransform.col2   = (tempUVWMat.col2);
tempTransform.col3   = (tempUVWMat.col3);
tempTransform.offset = (float4)( 0.f,0.f,0.f,0.f );
matMultMat43( &tempTransform, &ttm_local, &$variable );
)";

// Puts the texts together for the requested output. Their order matters, as each uses variables
// that earlier ones declare. Gives 0, with nothing written, for an output it does not know.
int writeCode(GpuText& gpu, int channel) {
    const MappingVariables names = getMappingVariables(gpu);
    auto write = [&](auto... texts) {
        for (const char* text : {texts...})
            gpu.write(
                text,
                {{"$channel", std::to_string(channel)}, {"$place", names.place}, {"$matrix", names.matrix}});
    };
    if (gpu.output == "hitUVW") {
        write(readCorners, readPlace);
        declarePlacement(gpu, "ttm");
        write(mapPlace);
    } else if (!names.place.empty()) {
        write("{\n", readCorners, readEdges, readPlace);
        // The offset is added before the placement, so uvw_transform acts on it too.
        if (gpu.source.getScopeParamIdent("uvwOffset")) write("tempUV_local += UVWOffset;\n");
        declarePlacement(gpu, "ttm");
        write(mapPlace, mapPlaceMatrix, "}\n");
    } else if (gpu.output == "uvwMat") {
        write("{ // UVWGenChannel - get uvwMat\nMatrix33 tempUVWMat;\n", readCorners, readEdges, readMatrix);
        declarePlacement(gpu, "ttm_local");
        write(mapMatrix, "}\n");
    } else if (gpu.output == "uvwTransform") {
        // The transform is the placement alone, so no corners are read here.
        write("{\n");
        declarePlacement(gpu, "ttm_local");
        write("$variable = ttm_local;\n}\n");
    } else {
        return 0;
    }
    return 1;
}

} // namespace

// Answers three kinds of request: the list of numbers, the descriptor and the code. The result is
// 1 if the request was met and 0 if not.
int writeChannelForGpu(GpuText& gpu) {
    constexpr int channelsOnDevice = 5;
    const int channel = gpu.get<int>("uvw_channel");
    if (gpu.wantsParamList()) {
        // The channel goes before the placement numbers, so readers of the list must expect it
        // first.
        gpu.data.addFloat(float(channel));
        addPlacementNumbers(gpu);
        return 1;
    }
    if (gpu.wantsDescriptor()) {
        describePlacement(gpu);
        // Channel 5, for example, is reported here and still goes into the descriptor, but gets no
        // code below.
        if (channel < 0 || channel >= channelsOnDevice) gpu.tell("has only the mapping channels 0 to 4");
        gpu.source.printf("map_channel %i\n", channel);
        return 1;
    }
    // The range is tested first, so writeCode runs only for channels 0 to 4.
    return gpu.wantsCode() && channel >= 0 && channel < channelsOnDevice && writeCode(gpu, channel);
}
