// Places a texture by the mapping that the surface itself carries: one of its numbered channels.

#include "plugins/common/gpu_names.h"
#include "plugins/common/textures/uvwgen_base.h"

#include <kelo/geometry.h>
#include <kelo/gpusource.h>
#include <kelo/library.h>
#include <kelo/shadedata.h>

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
constexpr char readEdges[] = R"(float4 texedge1 = UV1 - UV0;
float4 texedge2 = UV2 - UV0;
)";
constexpr char readPlace[] =
    R"(float4 tempUV_local = UV0*(1.0f-rayState->rayHit_bary_u - rayState->rayHit_bary_v) + UV1*rayState->rayHit_bary_v + UV2*rayState->rayHit_bary_u;
)";
constexpr char mapPlace[] = R"($variable = matPostMultVec43( &ttm, tempUV_local );
)";
constexpr char mapPlaceMatrix[] = R"(Matrix33 uvwmat;
computeUVWMatrixM( &uvwmat, rayState->rayHitEdge1, rayState->rayHitEdge2, rayState->rayHitGeomNormal, texedge1, texedge2 );
Matrix43 tempTransform;tempTransform.col1   = (uvwmat.col1);tempTransform.col2   = (uvwmat.col2);tempTransform.col3   = rayState->rayHitNormal;tempTransform.offset = (float4)( 0.f,0.f,0.f,0.f );matMultMat43( &tempTransform, &ttm, &$matrix );
)";
constexpr char readMatrix[] =
    R"(computeUVWMatrixM( &tempUVWMat, rayState->rayHitEdge1, rayState->rayHitEdge2, rayState->rayHitGeomNormal, texedge1, texedge2 );
)";
constexpr char mapMatrix[] = R"(Matrix43 tempTransform;tempTransform.col1   = (tempUVWMat.col1);
tempTransform.col2   = (tempUVWMat.col2);
tempTransform.col3   = (tempUVWMat.col3);
tempTransform.offset = (float4)( 0.f,0.f,0.f,0.f );
matMultMat43( &tempTransform, &ttm_local, &$variable );
)";

class UVWGenChannel : public WithInterfaces<UVWGenBase, RTTexInterface> {
public:
    explicit UVWGenChannel(KeloPluginDesc* desc) : WithInterfaces(desc) {
        paramList.setParamCache("uvw_channel", &channel);
        paramList.setParamCache("uvwgen", &uvwgen);
        paramList.setParamCache("use_double_sided_mode", &channelPerSide);
    }

    void frameBegin(KeloRenderer* renderer) override {
        UVWGenBase::frameBegin(renderer);
        input = getUVWGen(uvwgen);
    }

    int queryMapChannel(const float uvw[3], InvertMappingInterface* query, IntersectionData* found,
                        float radius) override {
        return query && found ? query->invertMapping(uvw, channel, *found, radius) : 0;
    }

    int writeSource(const char* what, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        if (std::string_view(mode) == "ParamList") {
            addNumbers(data);
        } else if (std::string_view(mode) == "MaterialDescriptor") {
            const auto& [m, offs] = uvwTransform;
            source.append("uvw_transform ");
            for (const Vector& v : m.f) source.printf("%f,%f,%f,", v.x, v.y, v.z);
            source.printf("%f,%f,%f\n", offs.x, offs.y, offs.z);
            source.printf("wrap %d,%d,%d\ncrop %d,%d,%d\nmap_channel %i\n", wrap[0], wrap[1], wrap[2],
                          crop[0], crop[1], crop[2], channel);
        } else {
            return variable && writeCode(what, variable, source);
        }
        return 1;
    }

private:
    void addNumbers(OCLData& data) {
        const auto& [m, offs] = uvwTransform;
        for (int number : {channel, wrap[0], wrap[1], wrap[2], crop[0], crop[1], crop[2]})
            data.addFloat(float(number));
        for (int i = 0; i < 3; i++) {
            const std::string name = getPluginTypeName() + ("_col" + std::to_string(i + 1));
            data.addFloatArray(name.c_str(), &m.f[i].x, 3);
        }
        for (int i = 0; i < 3; i++) data.addFloat(float(offs[i]));
    }

    void writeTransform(const char* name, ShaderSource& source) {
        const auto& [m, offs] = uvwTransform;
        source.printf("Matrix43 %s;\n", name);
        for (int i = 0; i < 3; i++)
            source.printf("%s.col%d   = (float4)( %f, %f, %f, 0.0f );\n", name, i + 1, m.f[i].x, m.f[i].y,
                          m.f[i].z);
        source.printf("%s.offset = (float4)( %f, %f, %f, 0.0f );\n", name, offs.x, offs.y, offs.z);
    }

    int writeCode(std::string_view what, std::string variable, ShaderSource& source) {
        std::string matrix;
        auto write = [&](auto... texts) {
            for (const char* text : {texts...})
                source.append(fillGpuText(text, {{"$channel", std::to_string(channel)},
                                                 {"$variable", variable},
                                                 {"$matrix", matrix}})
                                  .c_str());
        };
        if (what == "hitUVW") {
            write(readCorners, readPlace);
            writeTransform("ttm", source);
            write(mapPlace);
        } else if (what == "hitAndMatrixUVW") {
            const size_t comma = variable.find(',');
            if (comma == 0 || comma >= variable.size() - 1) return 0;
            matrix = variable.substr(comma + 1);
            variable.resize(comma);
            write("{\n", readCorners, readEdges, readPlace);
            if (source.getScopeParamIdent("uvwOffset")) write("tempUV_local += UVWOffset;\n");
            writeTransform("ttm", source);
            write(mapPlace, mapPlaceMatrix, "}\n");
        } else if (what == "uvwMat") {
            write("{ // UVWGenChannel - get uvwMat\nMatrix33 tempUVWMat;\n", readCorners, readEdges,
                  readMatrix);
            writeTransform("ttm_local", source);
            write(mapMatrix, "}\n");
        } else if (what == "uvwTransform") {
            write("{\n");
            writeTransform("ttm_local", source);
            write("$variable = ttm_local;\n}\n");
        } else {
            return 0;
        }
        return 1;
    }

    Transform getLocalUVWTransform(KeloContext& ctx, bool& valid) override {
        if (input) return input->getUVWTransform(ctx, valid);
        const int nextChannel = channelPerSide && ctx.backSide;
        if (auto* surface = queryInterface<MappedSurface>(ctx.shadeData))
            return surface->getUVWTransform(ctx, channel + nextChannel);
        auto* shadeData = dynamic_cast<ShadeData*>(ctx.shadeData);
        if (!shadeData) return Transform::identity();
        const int known = (channel == -1 ? 1 : channel) + nextChannel;
        return {inverse0(shadeData->getUVWMatrix(ctx, known)), shadeData->getUVWCoords(ctx, known)};
    }

    int channel, channelPerSide; // a back side has the channel after that of its front
    PluginBase* uvwgen = nullptr;
    UVWGenInterface* input = nullptr;
};

KeloPluginDesc& uvwGenChannel() {
    static PluginType<UVWGenChannel> type(
        "UVWGenChannel", 2004120801, {UVWGenInterface::ID}, [](auto& params) {
            addUVWGenBaseParams(params, 0);
            params.addParamInt("uvw_channel", 1);
            params.addParamPlugin(
                "uvwgen", UVWGenInterface::ID, -1,
                "Optional UVWGen from which the initial uvw coordinates will be taken, instead of "
                "the surface point");
            params.addParamBool(
                "use_double_sided_mode", false, -1,
                "If this is true then we will use uvw_channel for front-side and uvw_channel + 1 for "
                "back-side contexts. This is primarily for Kelo for DizuruZe.");
        });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("UVWGenChannel", "Channel-based UVWGen plugin for Kelo", uvwGenChannel)
