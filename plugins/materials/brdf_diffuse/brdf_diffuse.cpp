// A matt surface that may be partly transparent.

#include "plugins/common/gpu_names.h"
#include "plugins/materials/brdf_diffuse/diffuse_sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/gpusource.h>
#include <kelo/library.h>

#include <cstring>

using namespace KUtils;

namespace {

class BRDFDiffuse : public WithInterfaces<SimpleBSDF<MyDiffuseBRDF>, RTMtlInterface> {
public:
    explicit BRDFDiffuse(KeloPluginDesc* desc) : WithInterfaces(desc) {
        paramList.setParamCache("color", &color);
        paramList.setParamCache("color_tex", &colorTex);
        paramList.setParamCache("color_tex_mult", &colorTexMult);
        paramList.setParamCache("transparency", &transparency);
        paramList.setParamCache("transparency_tex", &transparencyTex);
        paramList.setParamCache("transparency_tex_mult", &transparencyTexMult);
        paramList.setParamCache("roughness", &roughness);
        paramList.setParamCache("use_irradiance_map", &useIrradianceMap);
        paramList.setParamCache("use_color_tex_alpha_as_transparency", &useAlphaAsTransparency);
        paramList.setParamCache("gi_transparency_cutoff", &giTransparencyCutoff);
    }

    void frameBegin(KeloRenderer* renderer) override {
        SimpleBSDF::frameBegin(renderer);
        const AColor nothing;
        AColor min(0, 0, 0, 0), max(1, 1, 1, 1);
        if (colorTex) colorTex->getTexColorBounds(min, max);
        colorTexShows = colorTex && !(min == nothing && max == nothing);
    }

    bool blocksAllLight() override {
        return !(colorTexShows && useAlphaAsTransparency) && !transparencyTex && transparency.isBlack();
    }

    void initBSDF(KeloContext& ctx, MyDiffuseBRDF& sampler, int flags) override {
        const bool shadow = ctx.rayFlags & rayShadow;
        Color diffuse, passing;
        if (colorTexShows && useAlphaAsTransparency) {
            const AColor texel = colorTex->getTexColor(ctx);
            diffuse = texel.color * colorTexMult;
            passing = Color(1 - std::clamp(texel.alpha, 0.0f, 1.0f));
        } else {
            diffuse = textureOver(ctx, colorTex, colorTexMult, color);
            passing = textureOver(ctx, transparencyTex, transparencyTexMult, transparency);
        }
        const float share = passing.intensity();
        if (ctx.isOnDiffusePath() && share > 1e-12f && share < giTransparencyCutoff) passing = Color();
        if (const float gamma = getWorkflowGamma(ctx); gamma != 1) diffuse = pow_color(diffuse, gamma);
        sampler.init(ctx, diffuse, passing, !(flags & bsdfOneSided),
                     roughness && !shadow ? roughness->getTexFloat(ctx) : 0, useIrradianceMap);
    }

    int writeSource(const char* function, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override;

private:
    void describe(const char* name, TextureInterface*, float mult, const Color& plain, ShaderSource&,
                  OCLData&);
    int writeColor(const char* function, const std::string& variable, TextureInterface*, const Color& plain,
                   ShaderSource&, OCLData&);

    Color color, transparency;
    float colorTexMult, transparencyTexMult;
    TextureInterface *colorTex = nullptr, *transparencyTex = nullptr;
    TextureFloatInterface* roughness = nullptr;
    int useIrradianceMap, useAlphaAsTransparency;
    float giTransparencyCutoff; // diffuse rays take what is less transparent for solid
    bool colorTexShows = false; // some textures are known to hold nothing
};

// What the kernel text says for $names: $id the plug-in, $diffuse and $transparency its colours, $result the
// variable that the caller wants.
const char initBRDF[] = R"(//BRDFDiffuse::initBRDF()
// Initialize BRDF for plugin $name
float4 $transparency = (float4)(0.f,0.f,0.f,0.f);
float4 $diffuse=(float4)(0.5f, 0.5f, 0.5f, 0.0f);
)";
const char initSides[] = R"($diffuse = $diffuse * ((float4)(1.0f, 1.0f, 1.0f, 0.0f) - $transparency);
if (renderData->linearWorkflow) {
  float gamma=2.2f;
  pow_color(&$diffuse, gamma);
}
int backSide_$id=backSide;
int hasRefraction_$id=0;
int doubleSided_$id=0;
int realBack_$id=backSide_$id;
int flipNormal_$id=(backSide_$id && (RAY_STATE_GET_FLAG(RT_TRANSP_SHADOW) || doubleSided_$id));
float nrmMult_$id=(flipNormal_$id? -1.0f : 1.0f);
float4 normal_$id=nrmMult_$id*normal;
float4 gnormal_$id=nrmMult_$id*rayState->rayHitGeomNormal;
if (flipNormal_$id) backSide_$id=!backSide_$id;
)";
const char evalBRDF[] = R"(//BRDFDiffuse::evalBRDF()
// Eval BRDF for plugin $name
{
  float cs=max(0.0f, dot(normal_$id, lightDir));
  float k=cs;
  float probReflectionSqr=2.0f*cs;
  probReflectionSqr*=probReflectionSqr;
  k*=probLightSqr/(probReflectionSqr+probLightSqr);
  $result=$diffuse*k*lightAmount;
lightAmount = /*((float4)( 1.0f, 1.0f, 1.0f, 0.0f ) - $diffuse)* */$transparency*lightAmount;
lightAmount.w = 0.0f;
}
)";
const char traceForward[] = R"(//BRDFDiffuse::traceForward()
{
	  if (RAY_STATE_GI_DEPTH>=renderData->numGIBounces) {
	    $result=false;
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
			    $result=false;
			  } else {
			    float probRay = 2.0f * dot( dir, normal_$id );
			    rayState->rayMiscParams3.y = probRay*probRay;
			    rayState->rayMultResult *= $diffuse / (transpProbD);
			    RAY_STATE_PATH_CHOOSER = RAY_STATE_PATH_CHOOSER / (transpProbD);
			    $result=1;
			  }
		  }
		else {
		    RAY_STATE_PATH_CHOOSER = (RAY_STATE_PATH_CHOOSER-transpProbD) / (1.0f-transpProbD);
		    rayState->rayMultResult *= ((float4)(1.0f, 1.0f, 1.0f, 0.0f) - $diffuse) / (1.0f-transpProbD);
		  $result=2;
		}
	}
}
)";

void BRDFDiffuse::describe(const char* name, TextureInterface* texture, float mult, const Color& plain,
                           ShaderSource& source, OCLData& data) {
    auto* described = texture ? queryInterface<RTTexInterface>(texture->getPlugin()) : nullptr;
    if (described) {
        described->writeSource("color", "", "MaterialDescriptor", source, data);
        source.printf("bitmap_mult %f\nblendColor\n", mult);
    } else {
        source.printf("color %f %f %f\n", plain.r, plain.g, plain.b);
    }
    source.printReference("reference", this, (name + std::string(described ? "_tex" : "")).c_str());
}

int BRDFDiffuse::writeColor(const char* function, const std::string& variable, TextureInterface* texture,
                            const Color& plain, ShaderSource& source, OCLData& data) {
    ShaderSource color;
    if (!texture)
        color.printf("%s = (float4)( %f, %f, %f, 0.0f );\n", variable.c_str(), plain.r, plain.g, plain.b);
    else if (!RTTexInterface::getRTTexInterfaceSource(texture, "color", variable.c_str(), "OCL", color, data))
        return 0;
    source.printf("// BRDFDiffuse %u: BEGIN \"%s\"\n", getGpuID(*this), function);
    if (texture) source.indent();
    source.append(color);
    if (texture) source.deindent();
    source.printf("// BRDFDiffuse %u: END \"%s\"\n", getGpuID(*this), function);
    source.appendShaderSourceFunctions(color);
    return 1;
}

int BRDFDiffuse::writeSource(const char* function, const char* variable, const char* mode,
                             ShaderSource& source, OCLData& data) {
    if (!std::strcmp(mode, "MaterialDescriptor")) {
        source.append("diffuse\n");
        describe("color", colorTex, colorTexMult, color, source, data);
        source.append("transparency\n");
        describe("transparency", transparencyTex, transparencyTexMult, transparency, source, data);
        return 1;
    }

    const std::string_view wanted = function;
    const std::string result = variable ? variable : "", diffuse = getGpuIdentifier("diffuseColor", *this),
                      passing = getGpuIdentifier("transparencyColor", *this);
    auto write = [&](const char* text) {
        source.append(fillGpuText(text, {{"$id", std::to_string(getGpuID(*this))},
                                         {"$diffuse", diffuse},
                                         {"$transparency", passing},
                                         {"$result", result},
                                         {"$name", getGpuComment(*this)}})
                          .c_str());
        return 1;
    };
    if (wanted == "getDiffuseColor") return writeColor(function, result, colorTex, color, source, data);
    if (wanted == "getTransparencyColor")
        return writeColor(function, result, transparencyTex, transparency, source, data);
    if (wanted == "evalBRDF") return write(evalBRDF);
    if (wanted == "traceForward") return write(traceForward);
    if (wanted != "initBRDF") return 0;
    write(initBRDF);
    writeColor("getDiffuseColor", diffuse, colorTex, color, source, data);
    writeColor("getTransparencyColor", passing, transparencyTex, transparency, source, data);
    return write(initSides);
}

KeloPluginDesc& brdfDiffuse() {
    static PluginType<BRDFDiffuse> type("BRDFDiffuse", 0x77742B0D, {BSDFInterface::ID}, [](auto& params) {
        params.addParamColor("color", {1, 1, 1});
        params.addParamTexture("color_tex");
        params.addParamFloat("color_tex_mult", 1);
        params.addParamColor("transparency", {0, 0, 0});
        params.addParamTexture("transparency_tex");
        params.addParamFloat("transparency_tex_mult", 1);
        params.addParamTextureFloat("roughness");
        params.addParamBool("use_irradiance_map", true);
        params.addParamBool("use_color_tex_alpha_as_transparency", false);
        params.addParamFloat("gi_transparency_cutoff", 0.3f);
    });
    return type;
}

} // namespace

KeloPluginDesc& brdfDiffuseForSSS();

KELO_PLUGIN_LIBRARY("BRDFDiffuse", "Diffuse BRDFs for regular and sss materials", brdfDiffuseForSSS,
                    brdfDiffuse)
