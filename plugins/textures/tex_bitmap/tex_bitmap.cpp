// An image file on a surface. The file itself is in a bitmap buffer plug-in, which many textures may share.

#include "plugins/common/gpu_names.h"
#include "plugins/common/textures/mapped_texture.h"
#include "sdk/params/parameter.h"
#include "sdk/text/format.h"

#include <kelo/core.h>
#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

constexpr char sampler[] =
    "const sampler_t texLinearSampler = CLK_NORMALIZED_COORDS_TRUE | CLK_ADDRESS_REPEAT | "
    "CLK_FILTER_LINEAR;\n";
constexpr char declarePlace[] = "float4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n";
constexpr char declareBump[] = R"(Matrix43 uvwMat$id;
Matrix43 uvwTexTransform;
matMakeIdentity43( &uvwTexTransform );
)";
constexpr char readColor[] =
    R"($variable = read_imagef( $image, texLinearSampler, (float2)( hitTexUV.x, hitTexUV.y ) );
)";
// How the grey value rises from one texel to the next, turned into the surface.
constexpr char readBump[] = R"(int2 texWH = get_image_dim( $image );
float texDu = 1.0f / (float)(texWH.x-1);
float texDv = 1.0f / (float)(texWH.y-1);
float4 tempvecDU = (float4)( texDu, 0.0f, 0.f, 0.f );
float4 tempvecDV = (float4)( 0.0f, texDv, 0.f, 0.f );
float4 hitUV_DU = (float4)( hitTexUV.x, hitTexUV.y, 0.f, 0.f ) + matPostMultVec43( &uvwTexTransform, tempvecDU );
float4 hitUV_DV = (float4)( hitTexUV.x, hitTexUV.y, 0.f, 0.f ) + matPostMultVec43( &uvwTexTransform, tempvecDV );
float4 texelCol   = read_imagef( $image, texLinearSampler, (float2)( hitTexUV.x, hitTexUV.y ) );
float4 texelColDU   = read_imagef( $image, texLinearSampler, (float2)( hitUV_DU.x, hitUV_DU.y ) );
float4 texelColDV   = read_imagef( $image, texLinearSampler, (float2)( hitUV_DV.x, hitUV_DV.y ) );
float grayCol   = (texelCol.x + texelCol.y + texelCol.z) / 3.0f;
float grayColDU = (texelColDU.x + texelColDU.y + texelColDU.z) / 3.0f;
float grayColDV = (texelColDV.x + texelColDV.y + texelColDV.z) / 3.0f;
float fu = (grayColDU-grayCol) / texDu;
float fv = (grayColDV-grayCol) / texDv;
matInvertSelf43( &uvwMat$id );
uvwMat$id.col1 = normalize( uvwMat$id.col1 );
uvwMat$id.col2 = normalize( uvwMat$id.col2 );
uvwMat$id.col3 = rayState->rayHitNormal;
float4 bumpVec$id = matPostMultVec43MtxOnly( &uvwMat$id, (float4)( -fu, -fv, 100.0f, 0.0f ) * 0.01f );
$variable = bumpVec$id;
)";

class TexBitmap : public MappedTexture {
public:
    explicit TexBitmap(KeloPluginDesc* desc) : MappedTexture(desc, hasTile) {
        paramList.setParamCache("bitmap", &bitmap);
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        image = queryInterface<BitmapInterface>(bitmap);
        tiledImage = queryInterface<BitmapInterface2>(bitmap);
        KeloSequenceData* sequence = renderer->getSequenceData();
        if (!image && sequence->progress)
            sequence->progress->WarningMsg("[TexBitmap] No bitmap buffer specified.\n");
        if (auto* assets = queryInterface<SequenceDataMissingAssets>(sequence))
            abortOnMissingAsset = assets->misc_abortOnMissingAsset;
        auto* filtering = queryInterface<SequenceDataGITexFiltering>(sequence);
        diffuseFootprint = filtering ? filtering->gi_texFilteringMultiplier : 1;
    }

    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        const std::string_view wanted = output ? output : "", form = mode ? mode : "";
        const bool describes = form == "MaterialDescriptor";
        if (form == "ParamList_SubtexPairs") {
            source.append("out_intensity 1\n");
            return 1;
        }
        if (form == "ParamList") {
            source.append("uvwgen\n");
            data.addFloat(float(bitmap ? registerImage(data, getDecoding(true)) : -1));
            return 1;
        }
        if (!variable) return 0;
        if (describes && wanted == "parameters") {
            if (auto* description = queryInterface<RTTexInterface>(bitmap))
                description->writeSource(output, variable, mode, source, data);
            getRTTexInterfaceSource(uvwGenerator, output, "", mode, source, data);
            describeModifiers(mode, source, data);
            return 1;
        }
        if ((wanted == "color" || wanted == "float") && (describes || form == "OCL")) {
            const int index = bitmap ? registerImage(data, getDecoding(false)) : -1;
            if (index < 0) return 1;
            if (!describes) {
                writeColor(variable, index, source, data);
                return 1;
            }
            getRTTexInterfaceSource(uvwGenerator, output, "", mode, source, data);
            source.printf("bitmap %i\n", index);
            describeModifiers(mode, source, data);
            return 1;
        }
        return wanted == "bumpVector" && writeBump(variable, source, data);
    }

private:
    struct Decoding {
        float gamma = 1;
        int flags = 1;
    };

    // The two requests know the curve of screens by different numbers.
    Decoding getDecoding(bool forParamList) {
        Decoding decoding;
        KeloPluginParameter *gamma = getImageParam("gamma"), *space = getImageParam("color_space");
        const int code = space ? space->getInt(0, 0) : 1;
        if (gamma && code == 1) decoding.gamma = gamma->getFloat(0, 0);
        if (gamma && code == 2) decoding.gamma = forParamList ? 2.2f : 1 / 2.2f;
        if (forParamList) return decoding;
        if (gamma) decoding.flags = code;
        KeloPluginParameter* compatible = getImageParam("maya_compatible");
        if (compatible && compatible->getInt(0, 0)) decoding.flags += 4;
        return decoding;
    }
    KeloPluginParameter* getImageParam(const char* name) {
        KeloPlugin* plugin = getKeloPlugin(bitmap);
        return plugin ? plugin->getParameter(name) : nullptr;
    }
    const char* getImageFile() {
        KeloPluginParameter* file = getImageParam("file");
        const char* path = file ? file->getString(0, 0) : nullptr;
        if (path && *path) return path;
        std::printf("No file assigned for TexBitmap plugin\n");
        return nullptr;
    }
    int registerImage(OCLData& data, const Decoding& decoding) { // -1: there is no file
        const char* file = getImageFile();
        if (!file) return -1;
        char path[512];
        copyString(path, file, sizeof path);
        checkAssetPath(path, sizeof path, nullptr, abortOnMissingAsset);
        return data.addBitmapFile(path, decoding.gamma, decoding.flags);
    }

    void writeColor(const char* variable, int index, ShaderSource& source, OCLData& data) {
        const std::string image = data.getBitmapIdentifier(index);
        source.addFunction("texLinearSampler", sampler);
        source.printf("// TexBitmap %d: BEGIN \"color\"\n", int(getGpuID(*this)));
        source.append(declarePlace);
        getRTTexInterfaceSource(uvwGenerator, "hitUVW", "hitTexUV", "OCL", source, data);
        source.append(fillGpuText(readColor, {{"$variable", variable}, {"$image", image}}).c_str());
        source.printf("// TexBitmap %d: END \"color\"\n", int(getGpuID(*this)));
    }

    int writeBump(const char* variable, ShaderSource& source, OCLData& data) {
        const std::string id = std::to_string(int(getGpuID(*this)));
        source.append(declarePlace);
        source.append(fillGpuText(declareBump, {{"$id", id}}).c_str());
        if (!bitmap) return 1;
        getRTTexInterfaceSource(uvwGenerator, "hitAndMatrixUVW", ("hitTexUV,uvwMat" + id).c_str(), "OCL",
                                source, data);
        const char* file = getImageFile();
        if (!file) return 0;
        const std::string image = data.getBitmapIdentifier(data.addBitmapFile(file, 1, 1));
        source.addFunction("texLinearSampler", sampler);
        source.append(
            fillGpuText(readBump, {{"$variable", variable}, {"$image", image}, {"$id", id}}).c_str());
        return 1;
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        AColor color;
        if (tiledImage) {
            const Vector hitUVW = getHitUVW(ctx, uvw);
            int valid = 1;
            tiledImage->getColorAt(color, &uvw.x, &hitUVW.x, tile, ctx, valid);
            return valid ? color : getNoUVWColor(ctx);
        }
        if (image) image->getColor(color, &uvw.x, tile);
        return color;
    }

    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        const Vector size = p.footprint * getFootprintScale(ctx);
        AColor color;
        if (tiledImage) {
            const Vector hitUVW = getHitUVW(ctx, p.uvw);
            int valid = 1;
            tiledImage->getFilteredColorAt(color, &p.uvw.x, &size.x, &hitUVW.x, tile, ctx, valid);
            return valid ? color : getNoUVWColor(ctx);
        }
        if (image) image->getFilteredColor(color, &p.uvw.x, &size.x, tile);
        return color;
    }

    void getBounds(AColor& min, AColor& max) override {
        min = max = AColor();
        if (image) image->getColorBounds(min, max);
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    // Diffuse and glossy rays may see a blurred or a sharpened image.
    float getFootprintScale(const KeloContext& ctx) const {
        if (!(ctx.rayFlags & (rayGI | rayGlossy))) return 1;
        const float count = ctx.texFilterCount;
        const float kept = count >= 1 ? (count - 1) / count * ctx.texFilterWeight : 0;
        return kept + (1 - kept) * diffuseFootprint;
    }

    // Which image of a set a point belongs to does not change while somebody looks around it.
    Vector getHitUVW(KeloContext& ctx, const Vector& uvw) {
        if (!tiledImage->needsSecondUV()) return uvw;
        const TracePoint point = std::exchange(ctx.hitPoint, ctx.refPoint);
        UVWPoint hit;
        findPlace(ctx, hit, false);
        ctx.hitPoint = point;
        return hit.uvw;
    }

    PluginBase* bitmap = nullptr;
    BitmapInterface* image = nullptr;
    BitmapInterface2* tiledImage = nullptr;
    float diffuseFootprint = 1;
    int abortOnMissingAsset = 0;
};

KeloPluginDesc& texBitmap() {
    static PluginType<TexBitmap> type("TexBitmap", 2004120521, {TextureInterface::ID}, [](auto& params) {
        addMappedTextureParams(params, hasTile);
        params.addParamPlugin("bitmap", BitmapInterface::ID);
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexBitmap", "Bitmap Texture plugin for Kelo", texBitmap)
