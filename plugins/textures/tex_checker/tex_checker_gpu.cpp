// The checker for the GPU engines.

#include "plugins/common/textures/common_texture.h"

using namespace KUtils;

namespace {

// Builds the checker's kernel source out of fixed pieces of text. writeCheckerForGpu looks at what
// is asked for and passes the work to writeDescriptor, writeColor or writeBump. The pieces share
// variables by name only, such as hitTexUV, uvwMat, whiteCol and f, so a piece that declares a
// name has to be written before those that use it.
constexpr char declarePlace[] = "float4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n";
// Has to come before the pieces that call floor: a u of 0.49999997 that stands for 0.5 would fall
// into the square before, but becomes about 0.50001 here.
constexpr char goPastRounding[] = "hitTexUV += 1e-5f + 1e-6f * fabs( hitTexUV );\n"; // see pastRounding
// f is 1 on white squares, where the two floors add up to an even number. At uv (0.6, 0.2) they
// are 1 and 0, so f is 0 and the square is black.
constexpr char readSquare[] = R"(float2 _uv = (float2)( hitTexUV.x, hitTexUV.y ) * 2.0f;
float f = 1.0f-(float)((int)(floor(_uv.x)+floor(_uv.y))&1);
float4 whiteCol = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackCol = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
)";
// duvw is the extent of the pixel in uvw, measured from 0 over both screen derivatives: 0.02 and
// -0.01 along u give 0.03. f is read at the hit, fDX and fDY one such extent further along u and
// v.
constexpr char readSquaresAround[] = R"(float4 dTDdx = matPostMultVec( &uvwMat, rayState->dPdx );
float4 dTDdy = matPostMultVec( &uvwMat, rayState->dPdy );
float4 pmin = (float4)(0.0f,0.0f,0.0f,0.0f);
float4 pmax = (float4)(0.0f,0.0f,0.0f,0.0f);
pmin.x = min( dTDdx.x, pmin.x ); pmin.y = min( dTDdx.y, pmin.y ); pmin.z = min( dTDdx.z, pmin.z );
pmax.x = max( dTDdx.x, pmax.x ); pmax.y = max( dTDdx.y, pmax.y ); pmax.z = max( dTDdx.z, pmax.z );
pmin.x = min( dTDdy.x, pmin.x ); pmin.y = min( dTDdy.y, pmin.y ); pmin.z = min( dTDdy.z, pmin.z );
pmax.x = max( dTDdy.x, pmax.x ); pmax.y = max( dTDdy.y, pmax.y ); pmax.z = max( dTDdy.z, pmax.z );
float4 duvw = pmax - pmin;
float2 _uv = (float2)( hitTexUV.x, hitTexUV.y ) * 2.0f;
float2 _uvDX = (float2)( hitTexUV.x + duvw.x, hitTexUV.y ) * 2.0f;
float2 _uvDY = (float2)( hitTexUV.x, hitTexUV.y + duvw.y ) * 2.0f;
float f =   1.0f-(float)((int)(floor(_uv.x)+floor(_uv.y))&1);
float fDX = 1.0f-(float)((int)(floor(_uvDX.x)+floor(_uvDX.y))&1);
float fDY = 1.0f-(float)((int)(floor(_uvDY.x)+floor(_uvDY.y))&1);
float whiteIntens = 0.f;
float blackIntens = 0.f;
float4 whiteCol = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackCol = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
float4 whiteBump = (float4)( 1.0f, 1.0f, 1.0f, 1.0f );
float4 blackBump = (float4)( 0.0f, 0.0f, 0.0f, 1.0f );
)";
// Turns the differences between squares into slopes; a zero extent is left undivided. From white
// to black over 0.02 the slope is -50, which enters negated. The matrix is inverted in place, so
// this piece must follow readSquaresAround, which needs it as it was.
constexpr char mixBumps[] = R"(whiteIntens = (whiteCol.x+whiteCol.y+whiteCol.z) / 3.0f;
blackIntens = (blackCol.x+blackCol.y+blackCol.z) / 3.0f;
float difIntens = whiteIntens - blackIntens;
fDX -= f;
fDY -= f;
if( duvw.x ) { fDX *= 1.0f / duvw.x; }
if( duvw.y ) { fDY *= 1.0f / duvw.y; }
matInvertSelf43( &uvwMat );
$variable = matPostMultVec43MtxOnly( &uvwMat, (float4)( -fDX, -fDY, 0.0f, 0.0f ) ) + whiteBump*f + blackBump*(1.0f-f);
)";

int writeDescriptor(GpuText& gpu) {
    const int white = gpu.describeColor("white_color", "color 1.0 1.0 1.0\n");
    gpu.write("subtex\n");
    const int black = gpu.describeColor("black_color", "color 0.0 0.0 0.0 0.0\n");
    gpu.source.printf("subtex\nbitmap %i\n", mixAsChecker);
    gpu.describeMapping();
    describeModifiers(gpu);
    return white | black;
}

void writeColor(GpuText& gpu) {
    // For this output the kernel already has the place in hitUV, so uvwgen is not asked.
    if (gpu.output == "colorForBump") {
        gpu.write("float4 hitTexUV = hitUV;\n");
    } else {
        gpu.write("float4 hitP = rayState->rayHitPoint * 0.3f;\n");
        gpu.write(declarePlace);
        gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitUVW", "hitTexUV");
    }
    gpu.write(goPastRounding);
    gpu.write(readSquare);
    gpu.writeColor("white_color", "whiteCol");
    gpu.writeColor("black_color", "blackCol");
    gpu.write("$variable = whiteCol*f + blackCol*(1.0f-f);\n");
}

// writeCheckerForGpu writes a bump only if both colours pass this test; otherwise it returns 0.
bool hasTextures(GpuText& gpu) {
    return isRealTexture(gpu.get<TextureInterface*>("white_color")) &&
           isRealTexture(gpu.get<TextureInterface*>("black_color"));
}

void writeBump(GpuText& gpu) {
    // The braces keep uvwMat, f and the other names apart from the surrounding kernel.
    gpu.write("{\n");
    gpu.source.indent();
    gpu.write("Matrix43 uvwMat;\n");
    gpu.write(declarePlace);
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitAndMatrixUVW", "hitTexUV,uvwMat");
    gpu.write(goPastRounding);
    gpu.write(readSquaresAround);
    gpu.writeColor("white_color", "whiteBump", "bumpVector");
    gpu.writeColor("white_color", "whiteCol");
    gpu.writeColor("black_color", "blackBump", "bumpVector");
    gpu.writeColor("black_color", "blackCol");
    gpu.write(mixBumps);
    gpu.source.deindent();
    gpu.write("}\n");
}

} // namespace

// Returns 0 for a request that it does not answer. A descriptor returns the combined results of
// its two colours, the other answers return 1.
int writeCheckerForGpu(GpuText& gpu) {
    if (gpu.wantsParamList())
        gpu.write("white_color\nblack_color\nuvwgen\n");
    else if (gpu.wantsDescriptor() && gpu.output == "color")
        return writeDescriptor(gpu);
    else if (gpu.wantsCode() && (gpu.output == "color" || gpu.output == "colorForBump"))
        writeColor(gpu);
    else if (gpu.wantsCode() && gpu.output == "bumpVector" && hasTextures(gpu))
        writeBump(gpu);
    else
        return 0;
    return 1;
}
