// The matt surface for the GPU engines.

#include "plugins/common/gpu/gpu_materials.h"
#include "plugins/common/textures/texture.h"

using namespace KUtils;

namespace {

// $diffuse and $transparency are the variables of its colours.
const char initBRDF[] = R"(//BRDFDiffuse::initBRDF()
// Initialize BRDF for plugin $name
float4 $transparency = (float4)(0.f,0.f,0.f,0.f);
float4 $diffuse=(float4)(0.5f, 0.5f, 0.5f, 0.0f);
)";
// Runs after both colours have been filled in. The diffuse colour loses what passes: 0.8 with a
// transparency of 0.25 becomes 0.6. Seen from behind, both normals are turned towards the ray and
// backSide is inverted, while realBack keeps the side that was really hit.
const char initSides[] = R"($diffuse = $diffuse * ((float4)(1.0f, 1.0f, 1.0f, 0.0f) - $transparency);
if (renderData->linearWorkflow) {
  float gamma=2.2f;
  pow_color(&$diffuse, gamma);
}
int backSide_$id=backSide;
int hasRefraction_$id=0;
int doubleSided_$id=1;
int realBack_$id=backSide_$id;
int flipNormal_$id=(backSide_$id && (RAY_STATE_GET_FLAG(RT_TRANSP_SHADOW) || doubleSided_$id));
float nrmMult_$id=(flipNormal_$id? -1.0f : 1.0f);
float4 normal_$id=nrmMult_$id*normal;
float4 gnormal_$id=nrmMult_$id*rayState->rayHitGeomNormal;
if (flipNormal_$id) backSide_$id=!backSide_$id;
)";
// The cosine is weighted by the power heuristic against the chance of the diffuse ray, 2 x cosine:
// with a cosine of 0.5 and probLightSqr of 1, k becomes 0.5 x 1 / (1 + 1) = 0.25. Light from below
// the geometric surface gives nothing. lightAmount is dimmed last, since the reflected part needs
// it as it arrived.
const char evalBRDF[] = R"(//BRDFDiffuse::evalBRDF()
// Eval BRDF for plugin $name
{
  float cs=max(0.0f, dot(normal_$id, lightDir));
  float k=cs;
  float probReflectionSqr=2.0f*cs;
  probReflectionSqr*=probReflectionSqr;
  k*=probLightSqr/(probReflectionSqr+probLightSqr);
  if (dot(gnormal_$id, lightDir)<1e-6f) k=0.0f;
  $variable=$diffuse*k*lightAmount;
lightAmount = /*((float4)( 1.0f, 1.0f, 1.0f, 0.0f ) - $diffuse)* */$transparency*lightAmount;
lightAmount.w = 0.0f;
}
)";
// Sets the variable to false to end the path, to 1 for a new diffuse ray and to 2 to go straight
// on. With an average transparency of 0.25, a chooser below 0.75 reflects. The chooser is then
// stretched to 0 to 1 for its next use, 0.6 to 0.6 / 0.75 = 0.8, and the colour is divided by the
// chance of the choice. At the limit of GI bounces only the diffuse choice ends, so transparent
// surfaces still let light through.
const char traceForward[] = R"(//BRDFDiffuse::traceForward()
{
	  if (RAY_STATE_GI_DEPTH>=renderData->numGIBounces && RAY_STATE_PATH_CHOOSER < 1.0f - ($transparency.x + $transparency.y + $transparency.z) / 3.0f) {
	    $variable=false;
	  } else {
		float transpProbD = ($transparency.x + $transparency.y + $transparency.z) / 3.0f;
		transpProbD = 1.0f - transpProbD;
		float t = RAY_STATE_PATH_CHOOSER;
		if( RAY_STATE_PATH_CHOOSER < transpProbD )
		{
			  float4 rayMiscParams2 = rayState->rayMiscParams2;
			  int seed = (int) RAY_STATE_SEED;
			  int currentDepth = (int) RAY_STATE_DEPTH;
			  int traceIndex = (int) RAY_STATE_TRACE_INDEX;
			  float2 uv=nmcFast2_cl(seed, traceIndex, currentDepth, 0, prms0, prms1);
			  Matrix33 nm;
			  makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
			  float4 ndir=getDiffuseDir(uv.x, uv.y);
			  float4 dir = matPostMultVec( &nm, ndir );
			  makeSpawnedRay(rayState, RT_GI | RT_PATH_GI | RT_SHADED_PER_ITER, dir, 0.0f, 1e18f);
			  RAY_STATE_DEPTH+=1.0f;
			  RAY_STATE_GI_DEPTH+=1.0f;
			  if( dot(gnormal_$id, dir ) < 1e-6f ) {
			    $variable=false;
			  } else {
			    float probRay = 2.0f * dot( dir, normal_$id );
			    rayState->rayMiscParams3.y = probRay*probRay;
			    rayState->rayMultResult *= $diffuse / (transpProbD);
			    RAY_STATE_PATH_CHOOSER = RAY_STATE_PATH_CHOOSER / (transpProbD);
			    $variable=1;
			  }
		  }
		else {
		    RAY_STATE_PATH_CHOOSER = (RAY_STATE_PATH_CHOOSER-transpProbD) / (1.0f-transpProbD);
		    rayState->rayMultResult *= $transparency / (1.0f-transpProbD);
		  $variable=2;
		}
	}
}
)";

// Each of the two colours has a plain value, a texture and its multiplier.
void describeColor(GpuText& gpu, const std::string& name) {
    const Color& plain = gpu.get<Color>(name.c_str());
    // Tries the texture laid over the plain colour first. The plain value is described only if
    // that fails, and the reference then names the parameter that was really used.
    const bool textured = tryColorOver(gpu, name, plain);
    if (!textured) describeValue(gpu, "color", plain);
    gpu.source.printReference("reference", &gpu.plugin, (textured ? name + "_tex" : name).c_str());
}

// With use_color_tex_alpha_as_transparency, the surface is there as far as its texture covers it.
void describeCutOut(GpuText& gpu) {
    gpu.know({"color"}); // the texture replaces the plain colour
    gpu.write("diffuse\n");
    // If the texture cannot be described, the plain colour stands in and no transparency is
    // written.
    if (!tryColor(gpu, "color_tex")) return describeValue(gpu, "color", gpu.get<Color>("color"));
    // Colours that are already multiplied by alpha are divided by it first, as the cut-out will
    // dim them again.
    if (gpu.get<TextureInterface*>("color_tex")->getAlphaKind() == AlphaKind::multiplied)
        gpu.source.printf("subtex\nbitmap %i\n", divideByAlpha);
    gpu.makeRoomForModifiers();
    if (const float mult = gpu.get<float>("color_tex_mult"); mult != 1)
        gpu.source.printf("color_mult %f\n", mult);
    // The same texture is described once more, now reduced to its alpha and inverted: an alpha of
    // 0.25 becomes a transparency of 0.75, as in BRDFDiffuse::initBSDF.
    gpu.write("transparency\n");
    gpu.describeColor("color_tex");
    gpu.source.printf("subtex\nbitmap %i\ninvert_color\n", takeAlpha);
}

// Writes an assignment, not a declaration, when it falls back to the plain colour, so the variable
// has to exist in the program before.
void writeColor(GpuText& gpu, const char* function, const std::string& name, const std::string& variable) {
    gpu.write("// BRDFDiffuse $id: BEGIN \"$function\"\n", {{"$function", function}});
    const Color& plain = gpu.get<Color>(name.c_str());
    if (!gpu.writeColor((name + "_tex").c_str(), variable))
        gpu.source.printf("%s = (float4)( %f, %f, %f, 0.0f );\n", variable.c_str(), plain.r, plain.g,
                          plain.b);
    gpu.write("// BRDFDiffuse $id: END \"$function\"\n", {{"$function", function}});
}

} // namespace

// Writes the one piece of text that the caller wants, chosen by descriptor or output name. Returns
// 0 for an output that it does not know, having written nothing.
int writeDiffuseForGpu(GpuText& gpu) {
    const std::string diffuse = getGpuIdentifier("diffuseColor", gpu.plugin),
                      passing = getGpuIdentifier("transparencyColor", gpu.plugin);
    // The pieces share these two names, which is how evalBRDF and traceForward find what initBRDF
    // has declared.
    const GpuText::Values colors = {{"$diffuse", diffuse}, {"$transparency", passing}};
    // Without a texture there is no alpha to cut with, so the switch alone has no effect.
    const bool cutsOut =
        gpu.get<int>("use_color_tex_alpha_as_transparency") && gpu.get<TextureInterface*>("color_tex");
    if (gpu.wantsDescriptor() && cutsOut) {
        describeCutOut(gpu);
    } else if (gpu.wantsDescriptor()) {
        gpu.write("diffuse\n");
        describeColor(gpu, "color");
        gpu.write("transparency\n");
        describeColor(gpu, "transparency");
    } else if (gpu.output == "getDiffuseColor") {
        writeColor(gpu, "getDiffuseColor", "color", gpu.variable);
    } else if (gpu.output == "getTransparencyColor") {
        writeColor(gpu, "getTransparencyColor", "transparency", gpu.variable);
    } else if (gpu.output == "initBRDF") {
        // The order matters: this declares the variables, the next two calls fill them, and
        // initSides computes with them.
        gpu.write(initBRDF, colors);
        writeColor(gpu, "getDiffuseColor", "color", diffuse);
        writeColor(gpu, "getTransparencyColor", "transparency", passing);
        gpu.write(initSides, colors);
    } else if (gpu.output == "evalBRDF") {
        gpu.write(evalBRDF, colors);
    } else if (gpu.output == "traceForward") {
        gpu.write(traceForward, colors);
    } else {
        return 0;
    }
    // Belongs to both kinds of descriptor, so it follows the branches.
    if (gpu.wantsDescriptor())
        gpu.source.printf("gi_transparency_cutoff %f\n", gpu.get<float>("gi_transparency_cutoff"));
    return 1;
}
