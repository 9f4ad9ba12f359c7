// The all-purpose surface for the GPU engines. Its code knows neither opacity nor emission, fog or frosting.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/texture.h"

#include <algorithm>
#include <optional>

using namespace KUtils;

namespace {

// Devices take no texture for it. The frame has dropped the input of a surface that is only partly there.
std::optional<float> getIor(GpuText& gpu, const char* name) {
    TextureFloatInterface* input = gpu.get<TextureFloatInterface*>(name);
    if (isRealTexture(input)) return {};
    float min = 1, max = 1;
    if (input) input->getTexFloatBounds(min, max);
    return min;
}

// --- the descriptor

bool isSet(GpuText& gpu, const char* name) { return gpu.plugin.paramList.isSet(name); }

void describeColor(GpuText& gpu, const char* slot, const char* name) {
    if (!isSet(gpu, name)) return;
    gpu.source.printf("%s\n", slot);
    gpu.describeColor(name);
}
void describeFloat(GpuText& gpu, const char* slot, const char* name) {
    if (!isSet(gpu, name)) return;
    gpu.source.printf("%s\n", slot);
    gpu.describeFloat(name);
}
void describeSwitch(GpuText& gpu, const char* keyword, const char* name) {
    gpu.source.printf("%s %i\n", keyword, gpu.get<int>(name));
}
void describePlain(GpuText& gpu, const char* slot, const char* name) {
    const Color& color = gpu.get<Color>(name);
    gpu.source.printf("%s\ncolor %f %f %f\n", slot, color.r, color.g, color.b);
}

void writeDescriptor(GpuText& gpu) {
    constexpr const char* inputs[] = {"opacity",
                                      "diffuse",
                                      "self_illumination",
                                      "reflect",
                                      "refract",
                                      "reflect_glossiness",
                                      "refract_glossiness",
                                      "hilight_glossiness",
                                      "fresnel_ior",
                                      "refract_ior"};
    const bool hasInputs = std::ranges::any_of(inputs, [&](const char* name) { return isSet(gpu, name); });
    describeFloat(gpu, "opacity", "opacity");
    if (isRealTexture(gpu.get<TextureFloatInterface*>("opacity")))
        gpu.source.printf("subtex\nbitmap %i\n", takeIntensity);
    if (hasInputs) {
        gpu.write("diffuse\n");
        gpu.describeColor("diffuse", "color 0.5 0.5 0.5\n");
    }
    describeColor(gpu, "emission", "self_illumination");
    describeColor(gpu, "reflection", "reflect");
    describeColor(gpu, "refraction", "refract");
    gpu.write("transparency\ncolor 0.0 0.0 0.0\n");
    describeFloat(gpu, "reflection_glossiness", "reflect_glossiness");
    describeFloat(gpu, "refraction_glossiness", "refract_glossiness");

    describeSwitch(gpu, "lock_glossiness", "hilight_glossiness_lock");
    describeSwitch(gpu, "affect_shadows", "refract_affect_shadows");
    describeSwitch(gpu, "double_sided", "option_double_sided");
    describeSwitch(gpu, "reflect_on_backside", "option_reflect_on_back");
    gpu.write("clamp_colors 1\n");
    describeSwitch(gpu, "brdf_type", "brdf_type");
    describeSwitch(gpu, "fix_dark_edges", "option_fix_dark_edges");
    describeSwitch(gpu, "treat_glossy_as_diffuse", "option_glossy_rays_as_gi");
    gpu.source.printf("emission_no_gi %i\n", !gpu.get<int>("self_illumination_gi"));
    describeFloat(gpu, "hilight_glossiness",
                  gpu.get<int>("hilight_glossiness_lock") ? "reflect_glossiness" : "hilight_glossiness");

    describeSwitch(gpu, "reflection_fresnel", "fresnel");
    for (const auto& [slot, name] :
         {std::pair("reflection_ior", "fresnel_ior"), {"refraction_ior", "refract_ior"}})
        if (const auto ior = getIor(gpu, name); ior && hasInputs)
            gpu.source.printf("%s\nfloat %f\n", slot, *ior);
    describeSwitch(gpu, "reflection_maxdepth", "reflect_depth");
    describeSwitch(gpu, "refraction_maxdepth", "refract_depth");
    if (gpu.get<int>("refract_exit_color_on"))
        describePlain(gpu, "refraction_exitcolor", "refract_exit_color");
    if (gpu.get<Color>("fog_color") != Color::white() && !gpu.get<TextureInterface*>("fog_color_tex"))
        describePlain(gpu, "fog", "fog_color");
}

// --- the code

constexpr char declareLayers[] = R"(// Initialize BRDF for plugin $name
float4 diffuseColor_$id=(float4)(0.5f, 0.5f, 0.5f, 0.0f);
float4 reflectionColor_$id = (float4)(0.f,0.f,0.f,0.f);
float4 refractionColor_$id = (float4)(0.f,0.f,0.f,0.f);
float ior_$id=1.6f;
float fresnelIOR_$id = 1.6f;
float hilightGlossiness_$id=1.0f;
float reflectGlossiness_$id=1.0f;
)";
constexpr char initSides[] = R"(if (renderData->linearWorkflow) {
  float gamma=2.2f;
  pow_color(&diffuseColor_$id, gamma);
  pow_color(&reflectionColor_$id, gamma);
  pow_color(&refractionColor_$id, gamma);
}
{
  float most=checkRayFlag(rayState, RT_GI)? 0.95f : 1.0f;
  clamp_color(&diffuseColor_$id, most);
  clamp_color(&reflectionColor_$id, most);
  clamp_color(&refractionColor_$id, most);
}
int backSide_$id=backSide;
int hasRefraction_$id=max(refractionColor_$id.x, max(refractionColor_$id.y, refractionColor_$id.z))>1e-6f;
int doubleSided_$id=($twoSides && !hasRefraction_$id);
int flipNormal_$id=(backSide_$id && (RAY_STATE_GET_FLAG(RT_TRANSP_SHADOW) || doubleSided_$id));
float nrmMult_$id=(flipNormal_$id? -1.0f : 1.0f);
float4 normal_$id=nrmMult_$id*normal;
float4 gnormal_$id=nrmMult_$id*rayState->rayHitGeomNormal;
if (flipNormal_$id) backSide_$id=!backSide_$id;
)";
// From here on a glossiness is what the model makes of it, and -1 for a mirror.
constexpr char toExponent[] = R"(if ($g>1.0f-1e-6f) $g = -1.0f;
else $g=(1.0f/pow(1.0f-$g, 3.5f)-1.0f);
)";
constexpr char toWidth[] = R"(if ($g>1.0f-1e-6f) $g = -1.0f;
else $g=(1.0f-$g)*(1.0f-$g);
)";
constexpr char shareLight[] = R"(float4 refractDir_$id=-normal_$id;
int internalReflection_$id=false;
float fresnelCoeff_$id=1.0f;
if (hasRefraction_$id || $fresnel!=0)
  refractDir_$id=getRefractDir(viewDir, normal_$id, ior_$id, &internalReflection_$id);
if (internalReflection_$id) {
  reflectionColor_$id=refractionColor_$id;
  refractionColor_$id=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
  reflectGlossiness_$id=-1.0f;
  hilightGlossiness_$id=-1.0f;
} else {
  if (backSide_$id && $onBack==0) fresnelCoeff_$id=0.0f;
  else if ($fresnel) fresnelCoeff_$id=getFresnel(viewDir, normal_$id, refractDir_$id, fresnelIOR_$id);
}
reflectionColor_$id*=fresnelCoeff_$id;
float4 ones_$id=(float4)(1.f,1.f,1.f,0.f);
refractionColor_$id *= (ones_$id-reflectionColor_$id);
diffuseColor_$id *= (ones_$id-reflectionColor_$id-refractionColor_$id);
)";

// Each model gives k, the density of its lobe towards lightDir; and reflectDir, drawn with uv, with its
// density.
struct Model {
    const char *exponent, *hilight, *ray;
};
constexpr Model phong{toExponent, R"(  float cs=dot(getReflectDir(viewDir, normal_$id), lightDir);
  if (cs>1e-6f) k=pow(cs, hilightGlossiness_$id)*(hilightGlossiness_$id+1.0f);
)",
                      R"(      makeNormalMatrixM(reflectDir, &nm, rayState->rayHitEdge1);
      reflectDir=matPostMultVec(&nm, getSpecularDirEx(uv.x, uv.y, reflectGlossiness_$id, &probRay));
)"};
constexpr Model blinn{toExponent, R"(  float4 h=normalize(lightDir-viewDir);
  float cs1=min(dot(h, normal_$id), 1.0f), cs=-2.0f*dot(h, viewDir);
  if (cs1>1e-6f && cs>1e-6f) k=pow(cs1, hilightGlossiness_$id)*(hilightGlossiness_$id+1.0f)*0.5f/cs;
)",
                      R"(      makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
      float4 h=matPostMultVec(&nm, getSpecularDirEx(uv.x, uv.y, reflectGlossiness_$id, &probRay));
      probRay/=max(4.0f*fabs(dot(h, viewDir)), 1e-6f);
      reflectDir=getReflectDir(viewDir, h);
)"};
constexpr Model ward{toWidth, R"(  float cs=max(dot(lightDir, normal_$id), -dot(viewDir, normal_$id));
  float csh=dot(normalize(lightDir-viewDir), normal_$id);
  if (cs>1e-3f && csh>1e-3f) k=exp((1.0f-1.0f/(csh*csh))/hilightGlossiness_$id)/(cs*2.0f*hilightGlossiness_$id);
)",
                     R"(      makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
      float thetaCos=sqrt(1.0f/(1.0f-reflectGlossiness_$id*log(1.0f-uv.x)));
      reflectDir=getReflectDir(viewDir, matPostMultVec(&nm, getSphereDir(thetaCos, uv.y)));
      float cs=max(dot(reflectDir, normal_$id), -dot(viewDir, normal_$id));
      probRay=(1.0f-uv.x)/max(cs*2.0f*reflectGlossiness_$id, 1e-8f);
)"};

constexpr char evalBRDF[] = R"(// Eval BRDF for plugin $name
if (dot(gnormal_$id, lightDir)<1e-6f) lightAmount=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
{
  float cs=max(0.0f, dot(normal_$id, lightDir));
  $variable=diffuseColor_$id*lightAmount*(cs*probLightSqr/(4.0f*cs*cs+probLightSqr));
}
if (hilightGlossiness_$id>=0.0f && RAY_STATE_GET_FLAG(RT_PATH_NOSPECULAR | (reflectCaustics? 0 : RT_PATH_GI))==0) {
  float k=0.0f;
$hilight  $variable+=reflectionColor_$id*lightAmount*(k*0.5f*(probLightSqr/(k*k+probLightSqr)));
}
lightAmount=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
)";

constexpr char traceForward[] = R"(// Generate rays for plugin $name
{
  float maxR = max(reflectionColor_$id.x, max(reflectionColor_$id.y, reflectionColor_$id.z));
  float maxT = max(refractionColor_$id.x, max(refractionColor_$id.y, refractionColor_$id.z));
  float maxD = max(diffuseColor_$id.x, max(diffuseColor_$id.y, diffuseColor_$id.z));
  if (RAY_STATE_GET_FLAG(RT_PATH_GI)!=0) {
    if (!reflectCaustics && !internalReflection_$id) maxR=0.0f;
    if (!refractCaustics) maxT=0.0f;
  }
  if (RAY_STATE_DEPTH>=renderData->numBounces) maxR=maxT=0.0f;
  if (RAY_STATE_GI_DEPTH>=renderData->numGIBounces) maxD=0.0f;
  float componentsSum = maxR+maxT+maxD;
  if (RAY_STATE_DEPTH>0) componentsSum=max(1.0f, componentsSum);
  if( componentsSum < 1e-8f ) {
    RAY_STATE_SET_FLAG(RT_INACTIVE);
    return;
  }
  maxR /= componentsSum;
  maxT /= componentsSum;
  maxD /= componentsSum;
  float t = RAY_STATE_PATH_CHOOSER;
  float2 uv=nmcFast2_cl((int) RAY_STATE_SEED, (int) RAY_STATE_TRACE_INDEX, (int) RAY_STATE_DEPTH, 0, prms0, prms1);
  Matrix33 nm;
  RAY_STATE_DEPTH+=1.0f;
  $variable=0;
  if( t < maxR ) {
    if (backSide_$id) {
      normal_$id=-normal_$id;
      gnormal_$id=-gnormal_$id;
    }
    float4 reflectDir=getReflectDir(viewDir, normal_$id);
    if (dot(gnormal_$id, reflectDir)<0.0f) reflectDir=getReflectDir(viewDir, gnormal_$id);
    int flags=RT_REFLECTION | RT_PATH_REFLECTION | RT_SHADED_PER_ITER;
    rayState->rayMiscParams3.y=1e18f;
    if (reflectGlossiness_$id>=0.0f) {
      float probRay;
$ray      rayState->rayMiscParams3.y=min(probRay*probRay, 1e17f);
      if ($fixesEdges && dot(gnormal_$id, reflectDir)<0.0f) reflectDir=getReflectDir(reflectDir, gnormal_$id);
      if (!reflectCaustics) flags|=RT_PATH_NOSPECULAR;
    }
    makeSpawnedRay(rayState, flags, reflectDir, 0.0f, 1e18f);
    rayState->rayMultResult *= reflectionColor_$id/maxR;
    $variable=dot(gnormal_$id, reflectDir)>=1e-6f;
  } else if( t < (maxR+maxT) ) {
    makeSpawnedRay(rayState, RT_REFRACTION | RT_PATH_REFRACTION | RT_SHADED_PER_ITER, refractDir_$id, 0.0f, 1e18f);
    rayState->rayMultResult *= refractionColor_$id/maxT;
    if (!$passesShadows) rayState->rayMiscParams3.y=1e18f;
    $variable=1;
  } else if( t < (maxR+maxT+maxD) ) {
    makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
    float4 dir = matPostMultVec( &nm, getDiffuseDir(uv.x, uv.y) );
    makeSpawnedRay(rayState, RT_GI | RT_PATH_GI | RT_SHADED_PER_ITER, dir, 0.0f, 1e18f);
    RAY_STATE_GI_DEPTH+=1.0f;
    float probRay = 2.0f * dot( dir, normal_$id );
    rayState->rayMiscParams3.y = probRay*probRay;
    rayState->rayMultResult *= diffuseColor_$id/maxD;
    $variable=dot(gnormal_$id, dir)>=1e-6f;
  }
}
)";

const Model& getModel(GpuText& gpu) {
    const int type = gpu.get<int>("brdf_type");
    return type == 0 ? phong : type == 1 ? blinn : ward;
}
std::string getSwitch(GpuText& gpu, const char* name) { return gpu.get<int>(name) ? "1" : "0"; }

bool writeIor(GpuText& gpu, const char* name, const std::string& variable) {
    const auto ior = getIor(gpu, name);
    if (ior) gpu.source.printf("%s=%ff;\n", variable.c_str(), *ior);
    return ior || gpu.writeFloat(name, variable);
}

void writeInit(GpuText& gpu) {
    const std::string id = "_" + std::to_string(getGpuID(gpu.plugin));
    gpu.write(declareLayers);
    writeIor(gpu, "refract_ior", "ior" + id);
    writeIor(gpu, "fresnel_ior", "fresnelIOR" + id);
    gpu.writeColor("diffuse", "diffuseColor" + id);
    gpu.writeColor("reflect", "reflectionColor" + id);
    gpu.writeColor("refract", "refractionColor" + id);
    gpu.write(initSides, {{"$twoSides", getSwitch(gpu, "option_double_sided")}});
    gpu.writeFloat("reflect_glossiness", "reflectGlossiness" + id);
    gpu.write(getModel(gpu).exponent, {{"$g", "reflectGlossiness" + id}});
    if (gpu.get<int>("hilight_glossiness_lock")) {
        gpu.write("hilightGlossiness_$id=reflectGlossiness_$id;\n");
    } else {
        gpu.writeFloat("hilight_glossiness", "hilightGlossiness" + id);
        gpu.write(getModel(gpu).exponent, {{"$g", "hilightGlossiness" + id}});
    }
    gpu.write(shareLight, {{"$fresnel", getSwitch(gpu, "fresnel")},
                           {"$onBack", getSwitch(gpu, "option_reflect_on_back")}});
}

} // namespace

int writeKeloMtlForGpu(GpuText& gpu) {
    if (gpu.wantsDescriptor())
        writeDescriptor(gpu);
    else if (gpu.output == "initBRDF")
        writeInit(gpu);
    else if (gpu.output == "evalBRDF")
        gpu.write(evalBRDF, {{"$hilight", getModel(gpu).hilight}});
    else if (gpu.output == "traceForward")
        gpu.write(traceForward, {{"$ray", getModel(gpu).ray},
                                 {"$fixesEdges", getSwitch(gpu, "option_fix_dark_edges")},
                                 {"$passesShadows", getSwitch(gpu, "refract_affect_shadows")}});
    else if (gpu.output == "getTransparencyColor")
        gpu.write(gpu.get<int>("refract_affect_shadows") ? "$variable=refractionColor_$id;\n"
                                                         : "$variable=(float4) (0.0f, 0.0f, 0.0f, 0.0f);\n");
    else if (gpu.output == "getDiffuseColor")
        return gpu.writeColor("diffuse", gpu.variable);
    else if (gpu.output == "getReflectionColor")
        return gpu.writeColor("reflect", gpu.variable);
    else if (gpu.output == "getRefractionColor")
        return gpu.writeColor("refract", gpu.variable);
    else
        return gpu.output == "getRefractionIOR" && writeIor(gpu, "refract_ior", gpu.variable);
    return 1;
}
