// The noise for the GPU engines: with constant parameters, and never filtered.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/noise.h"
#include "plugins/texmax/gpu_numbers.h"
#include "plugins/texmax/noise_code.h"
#include "plugins/texmax/noise_max.h"
#include "plugins/texmax/ramp_noise.h"

using namespace KUtils;

namespace {

// Writes the texture as two colours and a blend map, in the order color1, color2, noise bitmap.
// The numbers come from TypicalNoise, so the text holds one value for each parameter even where
// the scene varies it.
void writeDescriptor(GpuText& gpu) {
    const TypicalNoise noise(gpu.plugin.paramList);
    gpu.know({"type"});
    for (const char* name : {"size", "phase", "low", "high", "iterations"}) {
        const FloatInput input{0, gpu.get<TextureFloatInterface*>(name)};
        // Bounds that differ mean that the input varies over the surface. The text can't follow
        // that, so the user is told. With a size between 2 and 6, the noise is written with 4.
        const auto [min, max] = input.boundsAt(gpu.getTime());
        if (min != max) gpu.tell(std::string("has one ") + name + " for all places");
    }
    gpu.describeColor("color1", "color 0.0 0.0 0.0\n");
    gpu.write("subtex\n");
    gpu.describeColor("color2", "color 1.0 1.0 1.0\n");
    gpu.source.printf("subtex\nbitmap %i\n", blendByNoise);
    gpu.describeMapping();
    gpu.write("subtex\n");
    describeNumbers(gpu, {noise.size, noise.phase, noise.low, noise.high, noise.levels, float(noise.type),
                          noise.averageValue(), NoiseParams().frequency, getMeanAbsoluteNoise()});
    describeModifiers(gpu);
}

// Goes through printf, so its arguments must keep the order size, levels, phase, average value. It
// leaves two braces open, the function's and the else's, which the closing text ends. Levels below
// -3 return the average at once; lev is at least 1.
constexpr char opening[] = R"(float4 p = uvw * (1.0f / %ff);
float levels=%ff;
float smWidth=0.0f;
float phase=%f;
int filter = 0;
if (levels<(1.0f-4.0f)) { return %ff; }
else
{
float lev=levels;
if (lev<1.0f) lev=1.0f;
float res=0.0f;
)";
// Blends the noise at the two whole phases around the given one. A phase of 2.25 gives start 2 and
// f 0.25, thus 0.75 * n0 + 0.25 * n1. The last line takes -1 to 1 to 0 to 1.
constexpr char singleOctave[] = R"(float start=floor(phase);
float end=start+1.0f;
float f=phase-start;
float n0=(float) PerlinNoise_noise(noiseParams, p+start*(float4)(9.0f, 17.0f, 51.0f, 0.0f), $tables );
float n1=(float) PerlinNoise_noise(noiseParams, p+end*(float4)(9.0f, 17.0f, 51.0f, 0.0f), $tables );
res = n0*(1.0f-f)+n1*f;
res=0.5f+res*0.5f;
)";
// What is left of lev after the whole octaves weighs one more, so the pattern doesn't jump as
// levels grow. A lev of 2.5 adds octaves with the weights 1 and 1/2, then one with 0.5 / 4.
constexpr char fractalSum[] = R"(		float sum=0.0f;
		float f=1.0f;
		float l;
		for (l=lev; l >= 1.0f; l-=1.0f, f*=2.0f) sum+=noise4(noiseParams, p*f,phase, $tables)/f;
		if (l>0.0f) sum+=l*noise4( noiseParams, p*f, phase, $tables)/f;
		res=0.5f*(sum+1.0f);
)";
// The same walk over octaves as in fractalSum, but with absolute values. The sum can't fall below
// 0, so it isn't shifted and halved.
constexpr char turbulentSum[] = R"(		float sum=0.0f;
		float f=1.0f;
		float ml=$levels;
		float l;
		for (l=lev; l>=1.0f; l-=1.0f, ml-=1.0f, f*=2.0f) sum+=fabs(noise4(noiseParams, p*f, phase, $tables))/f;
		if (l>0.0f) sum+=l*fabs(noise4( noiseParams, p*f, phase, $tables))/f;
		res=sum;
)";
// Both else branches belong to the inner if, so nothing is stretched unless low is below high;
// then the clamp alone acts. With 0.2 and 0.7, a res of 0.45 becomes 0.5.
constexpr char closing[] = R"(if ($low<$high)
	if (res<$low) res = 0.0f;
	else if (res>$high) res  = 1.0f;
	else res = (res-$start)/($high-$start);
res = clamp(res, 0.0f, 1.0f);
return res;
}
}
)";

// Puts one function together: head, opening, the body for the noise type, closing. With a type
// other than these three, res stays 0 up to the closing text.
void writeNoiseFunction(GpuText& gpu) {
    const TypicalNoise noise(gpu.plugin.paramList);
    const auto [permutation, gradients] = ensureNoiseTables(gpu.data);
    const std::string tables = "mtlData, " + std::to_string(permutation) + ", " + std::to_string(gradients);
    gpu.write("float getNoise$id( NoiseParams *noiseParams, float4 uvw, __global float *mtlData )\n{\n");
    gpu.source.printf(opening, noise.size, noise.levels, noise.phase, noise.averageValue());
    if (noise.type == noiseRegular) gpu.write(singleOctave, {{"$tables", tables}});
    if (noise.type == noiseFractal) gpu.write(fractalSum, {{"$tables", tables}});
    if (noise.type == noiseTurbulence)
        gpu.write(turbulentSum, {{"$tables", tables}, {"$levels", toLiteral(noise.levels)}});
    // Low follows a minus sign at $start, where a bare negative literal would make "--" in the
    // generated code. Hence it is converted differently there.
    gpu.write(closing, {{"$low", toLiteral(noise.low)},
                        {"$high", toLiteral(noise.high)},
                        {"$start", toSubtrahend(noise.low)}});
}

// Must come before findBlend or findSlopes is written, as they use hitTexUV and call getNoise$id.
// Variables that the caller names besides hitTexUV must be declared already.
void prepareNoise(GpuText& gpu, const char* wanted, const char* variables) {
    gpu.data.addIncludeFile("noise.cl");
    gpu.write("float4 hitTexUV = (float4)( 0.0f, 0.0f, 0.0f, 0.0f );\n");
    gpu.ask(gpu.get<PluginBase*>("uvwgen"), wanted, variables);
    declareNoiseParams(gpu.source);
    addFunction(gpu, "getNoise", writeNoiseFunction);
}

constexpr char findBlend[] = R"(float res = getNoise$id( &noiseParams, hitTexUV, mtlData );
float4 resAColor = (float4)(res,res,res,1.0f);
float blend = res;
float4 color1_$id = (float4)(0.0f, 0.0f, 0.0f, 1.0f), color2_$id = (float4)(1.0f, 1.0f, 1.0f, 1.0f);
)";
// Within 1e-6 of either end, one colour is taken unmixed. Otherwise a blend of 0.25 gives 0.75 of
// color1 and 0.25 of color2, alpha included.
constexpr char blendColors[] = R"(if( fabs(blend)<1e-6f ) {
	resAColor = color1_$id; }
else if( blend>(1.0f-1e-6f) ) {
	resAColor = color2_$id; }
else {
	resAColor = color1_$id*(1.0f-blend)+color2_$id*blend; }
$variable = resAColor;
)";

void writeColor(GpuText& gpu) {
    const std::string id = std::to_string(getGpuID(gpu.plugin));
    prepareNoise(gpu, "hitUVW", "hitTexUV");
    gpu.write(findBlend);
    // The colours are written between findBlend, which declares their variables, and blendColors,
    // which reads them.
    gpu.writeColor("color1", "color1_" + id);
    gpu.writeColor("color2", "color2_" + id);
    gpu.write(blendColors);
}

// Forward differences: the noise one step along each axis, less the noise here, over the step. A
// rise of 0.02 over 0.1 is a slope of 0.2. A step of 0 compares a place with itself, so the slope
// stays 0 and the division is left out.
constexpr char findSlopes[] = R"(float resTex = getNoise$id( &noiseParams, hitTexUV, mtlData );
float resTexDX = getNoise$id( &noiseParams, hitTexUV+(float4)(duvw.x,0.0f,0.0f,0.0f), mtlData );
float resTexDY = getNoise$id( &noiseParams, hitTexUV+(float4)(0.0f,duvw.y,0.0f,0.0f), mtlData );
float resTexDZ = getNoise$id( &noiseParams, hitTexUV+(float4)(0.0f,0.0f,duvw.z,0.0f), mtlData );
resTexDX -= resTex;
resTexDY -= resTex;
resTexDZ -= resTex;
if( duvw.x ) resTexDX *= 1.0f / duvw.x;
if( duvw.y ) resTexDY *= 1.0f / duvw.y;
if( duvw.z ) resTexDZ *= 1.0f / duvw.z;
)";
// The 1/size added along z becomes 1 after the multiplication by size. Constant noise thus gives
// (0, 0, 1) before the matrix is applied.
constexpr char turnSlopes[] =
    R"(float4 bumpVec$id = matPostMultVec43MtxOnly( &uvwMat, (float4)( resTexDX, resTexDY, resTexDZ+(1.0f/$sizef), 0.0f ) * $sizef );
$variable = bumpVec$id;
)";

void writeBump(GpuText& gpu) {
    // Declared ahead of prepareNoise, which names uvwMat as a variable to be filled.
    gpu.write("Matrix43 uvwMat;\n");
    for (float unread : {0.0f, 1.0f, 0.0f, 0.3f, 0.0f}) gpu.data.addFloat(unread);
    prepareNoise(gpu, "hitAndMatrixUVW", "hitTexUV,uvwMat");
    declareFootprint(gpu, "matPostMultVec43");
    gpu.write(findSlopes);
    invertMapping(gpu);
    gpu.write(turnSlopes, {{"$size", toLiteral(TypicalNoise(gpu.plugin.paramList).size)}});
}

} // namespace

// Answers one request per call. The result is 1 if text was written, and 0 for an output other
// than these two, with nothing written.
int writeNoiseForGpu(GpuText& gpu) {
    if (gpu.wantsDescriptor())
        writeDescriptor(gpu);
    else if (gpu.wantsCode() && gpu.output == "color")
        writeColor(gpu);
    else if (gpu.wantsCode() && gpu.output == "bumpVector")
        writeBump(gpu);
    else
        return 0;
    return 1;
}
