// Image textures for the GPU engines.

#include "plugins/common/textures/mapped_texture.h"
#include "sdk/params/parameter.h"
#include "sdk/text/format.h"

#include <kelo/core.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

// The coordinates run from 0 to 1 over the image and repeat beyond that, so u = 1.25 reads the
// same texel as 0.25. The name must stay the one that readColor and readBump use.
constexpr char sampler[] =
    "const sampler_t texLinearSampler = CLK_NORMALIZED_COORDS_TRUE | CLK_ADDRESS_REPEAT | "
    "CLK_FILTER_LINEAR;\n";
constexpr char declarePlace[] = "float4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n";
// The $id keeps the matrix names of several bitmaps in one kernel apart.
constexpr char declareBump[] = R"(Matrix43 uvwMat$id;
Matrix43 uvwTexTransform;
matMakeIdentity43( &uvwTexTransform );
)";
constexpr char readColor[] =
    R"($variable = read_imagef( $image, texLinearSampler, (float2)( hitTexUV.x, hitTexUV.y ) );
)";
// The slopes of the grey value between neighbouring texels, turned from the map into the surface's space.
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

// The first three are alternatives, numbered as the bitmap's "color_space" parameter is read; the
// last is a bit added on top, so byGamma with it is 5.
enum DecodingFlags : int { linear, byGamma, byScreenCurve, compatibleWithSecondHost = 4 };

// The defaults, a gamma of 1 applied as a gamma, hold for a bitmap plug-in without these
// parameters.
struct Decoding {
    float gamma = 1;
    int flags = byGamma;
};

// Callers take null to mean that the setting is absent, be it for want of a bitmap or of the
// parameter.
KeloPluginParameter* getImageParam(GpuText& gpu, const char* name) {
    KeloPlugin* image = getKeloPlugin(gpu.get<PluginBase*>("bitmap"));
    return image ? image->getParameter(name) : nullptr;
}

// For the sRGB curve, parameter lists expect a gamma of 2.2, and all other requests its inverse.
Decoding getDecoding(GpuText& gpu) {
    Decoding decoding;
    KeloPluginParameter *gamma = getImageParam(gpu, "gamma"), *space = getImageParam(gpu, "color_space");
    // A bitmap without a colour space parameter is decoded by its gamma.
    const int code = space ? space->getInt(0, gpu.getTime()) : byGamma;
    if (gamma && code == byGamma) decoding.gamma = gamma->getFloat(0, gpu.getTime());
    if (gamma && code == byScreenCurve) decoding.gamma = gpu.wantsParamList() ? 2.2f : 1 / 2.2f;
    // Parameter lists leave here with the flags still at byGamma, so for them the gamma alone
    // carries the colour space.
    if (gpu.wantsParamList()) return decoding;
    // For example, a colour space of 2 with the compatible setting on gives a gamma of 1 / 2.2 and
    // flags of 2 + 4 = 6. With a colour space of 0 the gamma stays 1 and the flags start from 0.
    if (gamma) decoding.flags = code;
    KeloPluginParameter* compatible = getImageParam(gpu, "maya_compatible");
    if (compatible && compatible->getInt(0, gpu.getTime())) decoding.flags += compatibleWithSecondHost;
    return decoding;
}

// An empty path counts as no file.
const char* getImageFile(GpuText& gpu) {
    KeloPluginParameter* file = getImageParam(gpu, "file");
    const char* path = file ? file->getString(0, gpu.getTime()) : nullptr;
    if (path && *path) return path;
    std::printf("No file assigned for TexBitmap plugin\n");
    return nullptr;
}

int registerImage(GpuText& gpu) { // -1: there is no file
    // A texture without a bitmap plug-in gives -1 silently; the message is printed when there is a
    // bitmap but no file in it.
    const char* file = gpu.get<PluginBase*>("bitmap") ? getImageFile(gpu) : nullptr;
    if (!file) return -1;
    KeloRenderer* renderer = static_cast<MappedTexture&>(gpu.plugin).getRenderer();
    // Without a renderer, or without this interface, the setting to abort on a missing file counts
    // as off.
    auto* assets =
        queryInterface<SequenceDataMissingAssets>(renderer ? renderer->getSequenceData() : nullptr);
    // A copy, because checkAssetPath() takes a writable buffer and its size; the path registered
    // below is the one it leaves there.
    char path[4096];
    copyString(path, file, sizeof path);
    checkAssetPath(path, sizeof path, nullptr, assets && assets->misc_abortOnMissingAsset);
    const Decoding decoding = getDecoding(gpu);
    return gpu.data.addBitmapFile(path, decoding.gamma, decoding.flags);
}

void writeDescriptor(GpuText& gpu, int image) {
    gpu.describeMapping();
    gpu.source.printf("bitmap %i\n", image);
    describeModifiers(gpu);
}

// The order matters: hitTexUV is declared first, then the uvwgen is asked to fill it, and
// readColor reads the image there.
void writeColor(GpuText& gpu, int image) {
    gpu.source.addFunction("texLinearSampler", sampler);
    gpu.write("// TexBitmap $id: BEGIN \"color\"\n");
    gpu.write(declarePlace);
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitUVW", "hitTexUV");
    gpu.write(readColor, {{"$image", gpu.data.getBitmapIdentifier(image)}});
    gpu.write("// TexBitmap $id: END \"color\"\n");
}

// Writes code that takes the grey value at the hit and one texel further along u and v, and tilts
// the normal against the slopes. A slope fu of 50 gives -50 * 0.01 = -0.5 along the first axis,
// against 100 * 0.01 = 1 along the normal.
int writeBump(GpuText& gpu) {
    gpu.write(declarePlace);
    gpu.write(declareBump);
    // Without a bitmap the declarations alone count as success.
    if (!gpu.get<PluginBase*>("bitmap")) return 1;
    // Asks for two results at once, place and matrix. The matrix name is put together here and
    // must equal what $id makes of it in the other texts: for id 7, "hitTexUV,uvwMat7".
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitAndMatrixUVW",
            "hitTexUV,uvwMat" + std::to_string(getGpuID(gpu.plugin)));
    const char* file = getImageFile(gpu);
    if (!file) return 0;
    gpu.source.addFunction("texLinearSampler", sampler);
    // Heights are read with a gamma of 1 and flags of byGamma, whatever colour settings the bitmap
    // has.
    gpu.write(readBump, {{"$image", gpu.data.getBitmapIdentifier(gpu.data.addBitmapFile(file, 1, 1))}});
    return 1;
}

} // namespace

// Chooses by mode and output what to write. The result is 1 for the forms handled here, even if a
// missing file leaves a colour request without text, and 0 for outputs it does not know.
int writeBitmapForGpu(GpuText& gpu) {
    // Tested before the general parameter list, so that branch does not get this mode.
    if (gpu.mode == "ParamList_SubtexPairs") {
        gpu.write("out_intensity 1\n");
    } else if (gpu.wantsParamList()) {
        gpu.write("uvwgen\n");
        // With no file, -1 is still added, so the list keeps its number of entries.
        gpu.data.addFloat(float(registerImage(gpu)));
    } else if (gpu.wantsDescriptor() && gpu.output == "parameters") {
        gpu.ask(gpu.get<PluginBase*>("bitmap"), gpu.output, gpu.variable);
        gpu.ask(gpu.get<PluginBase*>("uvwgen"), gpu.output);
        gpu.knowUnusedPlacement();
        describeModifiers(gpu);
    } else if ((gpu.output == "color" || gpu.output == "float") &&
               (gpu.wantsDescriptor() || gpu.wantsCode())) {
        const int image = registerImage(gpu);
        if (image >= 0) (gpu.wantsDescriptor() ? writeDescriptor : writeColor)(gpu, image);
    } else {
        return gpu.wantsCode() && gpu.output == "bumpVector" && writeBump(gpu);
    }
    return 1;
}
