// The gradient as code for the GPU engines. Its thresholds spread the noise to its full range, unlike those
// on the processor.

#include "plugins/texmax/formulas.h"
#include "plugins/texmax/gpu_numbers.h"
#include "plugins/texmax/noise_code.h"
#include "plugins/texmax/ramp_noise.h"

#include <span>

using namespace KUtils;

namespace {

// The pieces of text below are assembled into three helper functions and a block that calls them:
// the noise, the position on the ramp, and the colour at that position. Scene values are written
// into the text as constants, so they are fixed once the code is generated. A colour request runs
// the chain once; a bump request runs it at three neighbouring points and turns the differences
// into a vector. The names in the pieces have to match across them, because they meet only in the
// finished text.
constexpr char singleOctave[] =
    "res=(float) PerlinNoise_noise( &noiseParams, p, mtlData, noisePermOffset, noiseGradOffset );\n";
constexpr char fractalSum[] = R"(float l,f = 1.0f;
for (l=noiseIterations; l>=1.0f; l-=1.0f, f*=2.0f) res+=$octave/f;
if (l>0.0f) res+=l*$octave/f;
)";
constexpr char turbulentSum[] = R"(float l, f=1.0f;
for (l=noiseIterations; l>=1.0f; l-=1.0f, f*=2.0f)
	res+=fabs($octave )/f;
if (l>0.0f) res+=l*fabs($octave)/f;
)";
constexpr char octave[] =
    "(float) PerlinNoise_noise( &noiseParams, p*f, mtlData, noisePermOffset, noiseGradOffset )";
// The noise is moved from -1..1 to 0..1, the scale of the two thresholds, and back afterwards. The
// three numbers are filled in by order: low, high, smooth.
constexpr char thresholds[] = R"(float noiseLow = %f;
float noiseHigh = %f;
float noiseSmooth = %f;
res=2.0f*sramp( (res+1.0f)/2.0f, noiseLow, noiseHigh, noiseSmooth)-1.0f;
)";

void writeNoiseFunction(GpuText& gpu) {
    const NoiseOffsets tables = ensureNoiseTables(gpu.data);
    const int type = gpu.get<int>("noise_type");
    // The limit also bounds the loop in the generated code.
    const float levels = std::min(gpu.get<float>("noise_iterations"), mostOctaves);
    const float low = gpu.get<float>("noise_low"), high = gpu.get<float>("noise_high");
    // A fractal sum of exactly one level equals the plain noise, so it needs no loop. Turbulence
    // always does, because it takes the absolute value even of a single octave.
    const bool single = type == noiseRegular || (type == noiseFractal && levels == 1);

    gpu.write("float gradientNoise$id( float4 p, __global float *mtlData )\n{\nfloat res = 0.0f;\n");
    declareNoiseParams(gpu.source);
    // For an unknown type no noise is added and res keeps its 0.
    if (type >= noiseRegular && type <= noiseTurbulence) {
        if (!single) gpu.source.printf("float noiseIterations = %f;\n", levels);
        gpu.source.printf("int noisePermOffset = %d;\nint noiseGradOffset = %d;\n", tables.permutation,
                          tables.gradients);
        gpu.write(single                 ? singleOctave
                  : type == noiseFractal ? fractalSum
                                         : turbulentSum,
                  {{"$octave", octave}});
    }
    // Thresholds that are equal or reversed leave the noise unchanged.
    if (high > low) gpu.source.printf(thresholds, low, high, gpu.get<float>("noise_smooth"));
    gpu.write("return res;\n}\n");
}

constexpr char radialPosition[] = R"(float u=uvw.x-0.5f;
float v=uvw.y-0.5f;
f=sqrt(u*u+v*v)*2.0f;
if (f>1.0f) f=1.0f;
)";
constexpr char addNoise[] =
    R"(f+=noiseAmount * gradientNoise$id( (float4)(uvw.x*noiseSize+1.0f, uvw.y*noiseSize+1.0f, noisePhase, 0.0f), mtlData );
f=clamp(f, 0.0f, 1.0f);
)";

void writePositionFunction(GpuText& gpu) {
    gpu.write("float getFunc$id( float4 uvw, __global float *mtlData )\n{\nfloat f=0.0f;\n");
    gpu.write(gpu.get<int>("type") ? radialPosition : "f=uvw.y;\n");
    // Without an amount the position stays unclamped. Otherwise the three constants must be
    // declared before the text that uses them.
    if (const float amount = gpu.get<float>("noise_amount"); amount != 0) {
        gpu.source.printf("float noiseSize = %f;\nfloat noiseAmount = %f;\nfloat noisePhase = %f;\n",
                          gpu.get<float>("noise_size"), amount, gpu.get<float>("noise_phase"));
        gpu.write(addNoise);
    }
    gpu.write("return f;\n}\n");
}

// In "$middlef" the last letter is not part of the placeholder: it becomes the suffix of the
// literal, as in 0.500000f. A position equal to the middle returns color2 at once, so a middle of
// 1 never leads to 0/0. With the middle at 0.5, a position of 0.75 is an even blend of color2 and
// color1.
constexpr char colorFunction[] = R"(float4 getColor$id( float f, float4 color1, float4 color2, float4 color3 )
{
	float4 c0 = (float4)(0.0f,0.0f,0.0f,0.0f);
	float4 c1 = (float4)(1.0f,1.0f,1.0f,1.0f);
	float middle = $middlef;
	if( f < middle )
	{
		f *= 1.0f / middle;
		c0 = color3;
		c1 = color2;
	}
	else if( f>middle)
	{
		f = (f-middle)/(1.0f-middle);
		c0 = color2;
		c1 = color1;
	}
	else
	{
		return color2;
	}
	float4 resColor;
	if( f < 1e-6f ) { resColor = c0;
 }
	else if( f > (1.0f-1e-6f) ) { resColor = c1;
 }
	else { resColor = c0*(1.0f-f) + c1*f; }
	return resColor;
}
)";

void writeColorFunction(GpuText& gpu) {
    gpu.write(colorFunction, {{"$middle", toLiteral(gpu.get<float>("middle"))}});
}

constexpr const char* inputs[] = {"color1", "color2", "color3"};

void declareColors(GpuText& gpu, std::span<const char* const> names) {
    for (const char* name : names)
        gpu.write("float4 $color_$id = (float4)(0.0f,0.0f,0.0f,0.0f);\n", {{"$color", name}});
}

void readInputs(GpuText& gpu) {
    // The target name is put together here as declareColors and pickColor spell it, for example
    // color1_7 for the number 7.
    for (const char* name : inputs) gpu.writeColor(name, name + ("_" + std::to_string(getGpuID(gpu.plugin))));
}

constexpr char findPosition[] = "float f = getFunc$id( hitTexUV, mtlData );\n";
// The closing brace ends a block that the caller has to open before it writes this piece.
constexpr char pickColor[] = "$result = getColor$id( f, color1_$id, color2_$id, color3_$id );\n}\n";

void writeColor(GpuText& gpu) {
    gpu.write("{\nfloat4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n");
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitUVW", "hitTexUV");
    gpu.write(findPosition);
    declareColors(gpu, inputs);
    readInputs(gpu);
    gpu.write(pickColor, {{"$result", gpu.variable}});
}

constexpr char declareScratch[] = R"(float f0, f1;
float4 c0 = (float4)(0.0f,0.0f,0.0f,0.0f);
float4 c1 = (float4)(1.0f,1.0f,1.0f,1.0f);
)";
// Brightness is the mean of the channels, and each difference is divided by its step: 0.4 at the
// point and 0.5 at a step of 0.02 give a slope of 5. A step of 0 skips the division.
constexpr char findSlopes[] = R"(float resTex = (colorTex_$id.x+colorTex_$id.y+colorTex_$id.z) / 3.0f;
float resTexDX = (colorDX_$id.x+colorDX_$id.y+colorDX_$id.z) / 3.0f;
float resTexDY = (colorDY_$id.x+colorDY_$id.y+colorDY_$id.z) / 3.0f;
resTexDX -= resTex;
resTexDY -= resTex;
if( duvw.x ) resTexDX *= 1.0f / duvw.x;
if( duvw.y ) resTexDY *= 1.0f / duvw.y;
)";
constexpr char turnSlopes[] = R"(float4 df=(float4)( -resTexDX, -resTexDY, 1.0f, 0.0f );
$variable = matPostMultVec43MtxOnly( &uvwMat, df );
)";

void writeBump(GpuText& gpu) {
    constexpr const char* samples[] = {"colorTex", "colorDX", "colorDY"};
    // The first sample is the point itself, the others lie one step along u and one along v.
    // findSlopes subtracts the first from both, so this order must match the sample names.
    constexpr const char* steps[] = {"", "+(float4)(duvw.x,0.0f,0.0f,0.0f)",
                                     "+(float4)(0.0f,duvw.y,0.0f,0.0f)"};
    declareColors(gpu, inputs);
    declareColors(gpu, samples);
    gpu.write("Matrix43 uvwMat;\nfloat4 hitTexUV_base = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n");
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), "hitAndMatrixUVW", "hitTexUV_base,uvwMat");
    declareFootprint(gpu, "matPostMultVec43MtxOnly");
    gpu.write(declareScratch);
    for (int i = 0; i < 3; i++) {
        // Each pass opens its own block, which lets hitTexUV and f be declared three times. The
        // results are declared outside, since the slopes are computed after the blocks have ended.
        gpu.write("{\nfloat4 hitTexUV = hitTexUV_base$step;\n", {{"$step", steps[i]}});
        gpu.write(findPosition);
        readInputs(gpu);
        gpu.write(pickColor, {{"$result", samples[i] + std::string("_$id")}});
    }
    gpu.write(findSlopes);
    invertMapping(gpu);
    gpu.write(turnSlopes);
}

} // namespace

int writeGradientForGpu(GpuText& gpu) {
    if (!gpu.wantsCode() || (gpu.output != "color" && gpu.output != "bumpVector")) return 0;
    gpu.data.addIncludeFile("noise.cl");
    // The order follows the calls: getFunc may call gradientNoise, and a function in C must be
    // declared before its use.
    addFunction(gpu, "gradientNoise", writeNoiseFunction);
    addFunction(gpu, "getFunc", writePositionFunction);
    addFunction(gpu, "getColor", writeColorFunction);
    if (gpu.output == "color")
        writeColor(gpu);
    else
        writeBump(gpu);
    return 1;
}
