// The all-purpose surface for the GPU engines. Its code knows neither opacity nor emission, fog or frosting.

#include "plugins/common/gpu/gpu_materials.h"
#include "plugins/common/textures/texture.h"

#include <algorithm>
#include <optional>

using namespace KUtils;

namespace {

// The plain IOR, or none where a texture gives it. 1 for a surface that is only partly there: frameBegin has
// dropped its refract_ior.
std::optional<float> getIor(GpuText& gpu, const char* name) {
    // An empty answer means that the value varies over the surface, while a null pointer yields
    // the plain number 1. Callers must test the optional itself, as that is what sends them to the
    // texture path.
    TextureFloatInterface* input = gpu.get<TextureFloatInterface*>(name);
    if (isRealTexture(input)) return {};
    return input ? readParameter(*input, gpu.getTime()) : 1;
}

// --- the descriptor

bool isSet(GpuText& gpu, const char* name) { return gpu.plugin.paramList.isSet(name); }

// The slot's keyword takes a line of its own and the value follows it, so both are left out
// together when the parameter is not set.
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
// Unlike the two above, this writes its line whether or not the parameter is set, so a switch goes
// out with an explicit number.
void describeSwitch(GpuText& gpu, const char* keyword, const char* name) {
    gpu.source.printf("%s %i\n", keyword, gpu.get<int>(name));
}

// Colours and glossinesses appear only where their parameter is set, switches in every case, while
// the diffuse slot and the plain IORs hang on hasInputs. A textured IOR or fog colour is reported
// through gpu.tell.
void writeDescriptor(GpuText& gpu) {
    // frameBegin has worked these into other members.
    gpu.know({"fresnel_ior_lock", "fog_mult", "fog_unit_scale_on"});
    // One of these being set is enough to have the diffuse slot and both plain IORs written, even
    // if those are unset themselves. With only reflect set, the text still gets a diffuse slot,
    // with 0.5 grey to fall back on, and two IOR lines.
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
    // The two lines qualify the texture just described, so they must directly follow the opacity
    // slot; a plain number gets none.
    if (isRealTexture(gpu.get<TextureFloatInterface*>("opacity")))
        gpu.source.printf("subtex\nbitmap %i\n", takeIntensity);
    if (hasInputs) {
        gpu.write("diffuse\n");
        gpu.describeColor("diffuse", "color 0.5 0.5 0.5\n");
    }
    describeColor(gpu, "emission", "self_illumination");
    describeColor(gpu, "reflection", "reflect");
    describeColor(gpu, "refraction", "refract");
    // Black whatever the refraction colour is; the effect on shadows goes out separately as
    // affect_shadows.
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
    // Parameter and keyword have opposite senses: self_illumination_gi of 1 is written as 0, and 0
    // as 1.
    gpu.source.printf("emission_no_gi %i\n", !gpu.get<int>("self_illumination_gi"));
    // With the lock on, the highlight repeats reflect_glossiness, and that is also the name
    // describeFloat tests: if it is unset, the slot is missing even where hilight_glossiness is
    // set.
    describeFloat(gpu, "hilight_glossiness",
                  gpu.get<int>("hilight_glossiness_lock") ? "reflect_glossiness" : "hilight_glossiness");

    describeSwitch(gpu, "reflection_fresnel", "fresnel");
    for (const auto& [slot, name] :
         {std::pair("reflection_ior", "fresnel_ior"), {"refraction_ior", "refract_ior"}}) {
        // The test is for a texture, not for a number of 0. A plain number is written only when
        // hasInputs holds, and a missing interface then comes out as float 1.000000.
        if (const auto ior = getIor(gpu, name); !ior) {
            gpu.source.printf("%s\n", slot);
            gpu.describeFloat(name); // the device's record keeps only a plain number of this
            gpu.tell(std::string("takes no texture for ") + name);
        } else if (hasInputs) {
            gpu.source.printf("%s\nfloat %f\n", slot, *ior);
        }
    }
    describeSwitch(gpu, "reflection_maxdepth", "reflect_depth");
    describeSwitch(gpu, "refraction_maxdepth", "refract_depth");
    if (gpu.get<int>("refract_exit_color_on"))
        describeValue(gpu, "refraction_exitcolor\ncolor", gpu.get<Color>("refract_exit_color"));
    if (gpu.get<TextureInterface*>("fog_color_tex")) gpu.tell("ignores fog_color_tex");
    // White counts as no fog, so both lines are dropped. A fog texture drops them too, even if the
    // plain colour is not white: the surface then goes out without fog.
    if (gpu.get<Color>("fog_color") != Color::white() && !gpu.get<TextureInterface*>("fog_color_tex")) {
        describeValue(gpu, "fog\ncolor", gpu.get<Color>("fog_color"));
        gpu.write("fog_mult " + toText(gpu.get<float>("fog_mult")) + "\n");
    }
}

// --- the code

constexpr char declareLayers[] = R"(// Initialize BRDF for plugin $name
float4 diffuseColor_$id=(float4)(0.5f, 0.5f, 0.5f, 0.0f);
float4 reflectionColor_$id = (float4)(0.f,0.f,0.f,0.f);
float4 refractionColor_$id = (float4)(0.f,0.f,0.f,0.f);
float traceReflection_$id = 1.0f; // TODO: set from the material properties
float4 refractNormal_$id;
float ior_$id=1.6f;
)";
// Must follow the writing of the colours, since the gamma, the clamp and the test for refraction
// all read them. On rays flagged RT_GI a white of 1 counts as 0.95. On the back side the normals
// are flipped for transparent shadows and for two-sided surfaces without refraction; a refracting
// surface otherwise keeps its back side, which shareLight needs. realBack holds the side from
// before the flip. Both glossinesses start at -1, so one that gets no value acts as a mirror.
constexpr char initSides[] = R"(if (renderData->linearWorkflow) {
  float gamma=2.2f;
  pow_color(&diffuseColor_$id, gamma);
  pow_color(&reflectionColor_$id, gamma);
  pow_color(&refractionColor_$id, gamma);
}
  {
    float fmax=checkRayFlag(rayState, RT_GI)? 0.95f : 1.0f;
    clamp_color(&diffuseColor_$id, fmax);
    clamp_color(&reflectionColor_$id, fmax);
    clamp_color(&refractionColor_$id, fmax);
  }
int backSide_$id=backSide;
int hasRefraction_$id=max(refractionColor_$id.x, max(refractionColor_$id.y, refractionColor_$id.z))>1e-6f;
int doubleSided_$id=($twoSides && !hasRefraction_$id);
int realBack_$id=backSide_$id;
int flipNormal_$id=(backSide_$id && (RAY_STATE_GET_FLAG(RT_TRANSP_SHADOW) || doubleSided_$id));
float nrmMult_$id=(flipNormal_$id? -1.0f : 1.0f);
float4 normal_$id=nrmMult_$id*normal;
float4 gnormal_$id=nrmMult_$id*rayState->rayHitGeomNormal;
if (flipNormal_$id) backSide_$id=!backSide_$id;
float hilightGlossiness_$id=-1.0f;
float reflectGlossiness_$id=-1.0f;
)";
// Behind this text a glossiness variable holds what the model makes of it, and -1 for a mirror.
constexpr char convertGlossiness[] = R"(if ($g>1.0f-1e-6f) $g = -1.0f;
else {
  $g=$converted;
}
)";
// Both turn a glossiness into the shape of the lobe, but in opposite directions. 0.5 gives an
// exponent of 2^3.5-1, about 10.3, and a width of 0.25; 0.9 gives about 3161 and 0.01.
// convertGlossiness sends values above 1-1e-6 to -1 beforehand, which keeps the division away from
// zero.
constexpr char toExponent[] = "(1.0f/pow(1.0f-$g, 3.5f)-1.0f)", toWidth[] = "(1.0f-$g)*(1.0f-$g)";
// Shares the light from the top down: reflection first, refraction from what that leaves, diffuse
// from the rest. Reflection 0.4, refraction 0.5 and diffuse 0.8 become 0.4, 0.5*0.6=0.3 and
// 0.8*(1-0.4-0.3)=0.24, so colours clamped to 1 cannot add up to more than 1. On total internal
// reflection the refraction colour moves to the reflection, which becomes a mirror without
// highlight and skips Fresnel. A Fresnel IOR that differs from the refractive one needs its own
// inner direction; on the back side its outer ray is the refracted one reversed.
constexpr char shareLight[] = R"(float4 refractDir_$id;
int internalReflection_$id=false;
float fresnelCoeff_$id=1.0f;
if (hasRefraction_$id || $fresnel!=0) {
  refractDir_$id=getRefractDir(viewDir, normal_$id, ior_$id, &internalReflection_$id);
} else {
  internalReflection_$id=false;
  refractDir_$id=-normal_$id;
}
if (internalReflection_$id) {
  reflectionColor_$id=refractionColor_$id;
  refractionColor_$id=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
  reflectGlossiness_$id=-1.0f;
  hilightGlossiness_$id=-1.0f;
} else {
  if (backSide_$id && $onBack==0) fresnelCoeff_$id=0.0f;
  else if ($fresnel) {
    float4 outside=viewDir, inside=refractDir_$id;
    if (fresnelIOR_$id!=ior_$id) {
      int isTotal;
      if (backSide_$id) outside=-refractDir_$id;
      inside=getRefractDir(outside, normal_$id, fresnelIOR_$id, &isTotal);
    }
    fresnelCoeff_$id=getFresnel(outside, normal_$id, inside, fresnelIOR_$id);
  }
}
reflectionColor_$id*=fresnelCoeff_$id;
float4 ones_$id=(float4)(1.f,1.f,1.f,0.f);
refractionColor_$id *= (ones_$id-reflectionColor_$id);
diffuseColor_$id *= (ones_$id-reflectionColor_$id-refractionColor_$id);
)";
// The square of the density by which highlights and rays share lamps, as ReflectionModel::getSharedDensity
// tells it; 0: by that of each direction.
constexpr char shareLamps[] = R"(float sharedSqr_$id=0.0f;
if (reflectGlossiness_$id>=0.0f) {
  float cs=max(fabs(dot(viewDir, normal_$id)), 1e-3f);
  float shared=$peak/64.0f;
  if (hilightGlossiness_$id<0.0f) sharedSqr_$id=1e18f;
  else if (hilightGlossiness_$id $isSharperThan reflectGlossiness_$id) sharedSqr_$id=shared*shared;
}
)";

// The texts of a reflection model. peak is the highlight's density in the mirror direction, whose cosine is
// cs. hilight adds what the lobe makes of a light sample; ray draws reflectDir with uv, and tells its
// density.
struct Model {
    // isSharperThan has to suit exponent, as a width shrinks with sharpness where an exponent
    // grows. peak may divide by cs because shareLamps keeps that at 1e-3 or more. hilight runs
    // where nm is already the inverted normal matrix; ray has to build its own nm and set both
    // reflectDir and probRaySqr.
    const char *exponent, *isSharperThan, *peak, *hilight, *ray;
};
// The lobe lies around the mirrored view direction. Densities in these texts are counted in units
// of 1/(2*pi), so the lobe is (n+1)*cs^n, and at cs=1 it equals peak: about 11.3 for an exponent
// of 10.3.
constexpr Model phong{toExponent, ">", "(hilightGlossiness_$id+1.0f)",
                      R"(  float4 reflectDir=viewDir-2.0f*normal_$id*dot(normal_$id, viewDir);
  float cs=dot(reflectDir, lightDir);
  if (cs>1e-6f) {
    float k=pow(cs, hilightGlossiness_$id)*(hilightGlossiness_$id+1.0f);
    float probReflectionSqr=sharedSqr_$id>0.0f? sharedSqr_$id : k*k;
    k*=probLightSqr/(probReflectionSqr+probLightSqr);
    $variable+=reflectionColor_$id*(k*0.5f)*lightAmount;
  }
)",
                      R"(    float4 rdir = getReflectDir(viewDir, normal_$id);
    Matrix33 nm;
    makeNormalMatrixM( rdir, &nm, rayState->rayHitEdge1 );
    float4 ndir=getSpecularDirEx(uv.x, uv.y, reflectGlossiness_$id, &probRaySqr);
    probRaySqr*=probRaySqr;
	reflectDir = matPostMultVec( &nm, ndir );
)"};
// peak follows from hilight: in the mirror direction cs1 is 1 and the inner cs is twice the cosine
// that peak calls cs, so (n+1)*0.5/(2*cs) becomes (n+1)*0.25/cs. ray draws a half vector, mirrors
// viewDir in it and uses the same density formula, so a change to one of the three texts needs the
// same change in the others.
constexpr Model blinn{toExponent, ">", "(hilightGlossiness_$id+1.0f)*0.25f/cs",
                      R"(  float4 hw=lightDir-viewDir;
  float4 hn=matPostMultVec( &nm, hw );
  hn=normalize(hn);
  float cs1=hn.z;
  if (cs1>1e-6f) {
    if (cs1>1.0f) cs1=1.0f;
    float cs=-2.0f*dot(normalize(hw), viewDir);
    if (cs>1e-6f) {
      float k=pow(cs1, hilightGlossiness_$id)*(hilightGlossiness_$id+1.0f)*0.5f/cs;
      float probReflectionSqr=sharedSqr_$id>0.0f? sharedSqr_$id : k*k;
      k*=probLightSqr/(probReflectionSqr+probLightSqr);
      $variable+=reflectionColor_$id*(k*0.5f)*lightAmount;
    }
  }
)",
                      R"(    Matrix33 nm;
    makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
    float4 nn=getSpecularDir(uv.x, uv.y, reflectGlossiness_$id);
    float4 h=normalize(matPostMultVec( &nm, nn ));
    float cs=-2.0f*dot(h, viewDir);
    probRaySqr=pow(nn.z, reflectGlossiness_$id)*(reflectGlossiness_$id+1.0f)*0.5f/fabs(cs);
    probRaySqr*=probRaySqr;
    reflectDir=viewDir+cs*h;
)"};
// ray inverts the lobe: k=-log(1-u) makes the squared tangent width*k, which turns the exponential
// of hilight into just 1-u. With u=0.5 and a width of 0.25 the squared tangent is 0.173, and
// exp(-0.173/0.25) is 0.5. peak is hilight at a tangent of 0 with both cosines equal. A drawn
// direction that grazes the surface or points below it gets the density 1e18 in place of a
// division by almost zero.
constexpr Model ward{toWidth, "<", "0.5f/(hilightGlossiness_$id*cs)", R"(  float cs=dot(lightDir, normal_$id);
  if (cs>1e-3f) {
    float cs1=-dot(viewDir, normal_$id);
    if (cs1>1e-3f) {
      float4 h=normalize(lightDir-viewDir);
      float cosh=dot(h, normal_$id);
      if (cosh>1e-3f) {
        float tanhSqr=(1.0f/(cosh*cosh)-1.0f);
        float divd=max(cs1, cs)*2.0f*hilightGlossiness_$id;
        float k=(exp(-tanhSqr/hilightGlossiness_$id)/divd);
        float probReflectionSqr=sharedSqr_$id>0.0f? sharedSqr_$id : k*k;
        k*=probLightSqr/(probReflectionSqr+probLightSqr);
        $variable+=reflectionColor_$id*(k*0.5f)*lightAmount;
      }
    }
  }
)",
                     R"(    Matrix33 nm;
    makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
    float k=-log(1.0f-uv.x);
    if (k>=0.0f) {
      float thetaCos=sqrt(1.0f/(reflectGlossiness_$id*k+1.0f));
      float4 hn=getSphereDir(thetaCos, uv.y);
      float4 hw=normalize(matPostMultVec(&nm, hn));
      reflectDir=getReflectDir(viewDir, hw);
      float cs=dot(reflectDir, normal_$id);
      float cs1=-dot(viewDir, normal_$id);
      float t=cs*cs1;
      if (t<1e-6f) probRaySqr=1e18f;
      else {
        float divd=max(cs1, cs)*2.0f*reflectGlossiness_$id;
        probRaySqr=(1.0f-uv.x)/divd;
        probRaySqr*=probRaySqr;
      }
    }
)"};

// Runs on the variables that initBRDF leaves behind. Each lobe scales the lamp's sample by
// light^2/(lobe^2+light^2), its part beside the rays that traceForward draws; equal densities give
// 0.5. The diffuse term assigns $variable and the highlight adds to it, so their order matters.
// Mirrors get no highlight, nor do paths flagged RT_PATH_NOSPECULAR, or RT_PATH_GI while
// reflectCaustics is off. Light from below the geometric surface is cleared last, whatever the
// shading normal says, and lightAmount is emptied.
constexpr char evalBRDF[] = R"(// Eval BRDF for plugin $name
{
  float cs=max(0.0f, dot(normal_$id, lightDir));
  float k=cs;
  float probReflectionSqr=2.0f*cs;
  probReflectionSqr*=probReflectionSqr;
  k*=probLightSqr/(probReflectionSqr+probLightSqr);
  $variable=diffuseColor_$id*k*lightAmount;
}
int checkFlags_$id=RT_PATH_NOSPECULAR;
checkFlags_$id|=(reflectCaustics? 0 : RT_PATH_GI);
if (hilightGlossiness_$id>=0.0f && RAY_STATE_GET_FLAG(checkFlags_$id)==0) {
  Matrix33 nm;
  makeNormalMatrixM(normal_$id, &nm, rayState->rayHitEdge1);
  matInvertSelf( &nm );
$hilight}
if (dot(gnormal_$id, lightDir)<1e-6f) $variable=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
lightAmount=(float4)(0.0f, 0.0f, 0.0f, 0.0f);
)";

// Where caustics of reflections are off, a total reflection goes by the switch for refractions, as its light
// was refracted into the object; and mirrors still show the highlights of other surfaces.
constexpr char traceForward[] = R"(// Generate rays for plugin $name
{
float maxD=1.0f;
float maxR=1.0f;
float maxT=1.0f;
maxR = max(reflectionColor_$id.x, max(reflectionColor_$id.y, reflectionColor_$id.z));
maxT = max(refractionColor_$id.x, max(refractionColor_$id.y, refractionColor_$id.z));
maxD = max(diffuseColor_$id.x, max(diffuseColor_$id.y, diffuseColor_$id.z));
if (RAY_STATE_GET_FLAG(RT_PATH_GI)!=0) {
  if (!internalReflection_$id || !refractCaustics)
  if (!reflectCaustics) maxR=0.0f;
  if (!refractCaustics) maxT=0.0f;
}
float componentsSum = maxR+maxT+maxD; // max(R+T+G, 1.0f);
if (RAY_STATE_DEPTH>0) componentsSum=max(1.0f, componentsSum);
if( componentsSum < 1e-8f ) 
{
	RAY_STATE_SET_FLAG(RT_INACTIVE);
	return;
}
const float componentsLen = 1.0f / componentsSum;
maxR *= componentsLen;
maxT *= componentsLen;
maxD *= componentsLen;
float t = RAY_STATE_PATH_CHOOSER;
if( t < maxR )
{
  if (RAY_STATE_DEPTH>=renderData->numBounces) {
    $variable=false;
  } else {
  if (backSide_$id) {
    normal_$id=-normal_$id;
    gnormal_$id=-gnormal_$id;
    backSide_$id=!backSide_$id;
  }
  float4 reflectDir;
  float probRaySqr=1e18f;
  if (reflectGlossiness_$id<0.0f) {
    const float IdotN = dot( viewDir, normal_$id );
    reflectDir = viewDir - normal_$id*(2.0f*IdotN);
    reflectDir.w=0.0f;
    reflectDir=normalize(reflectDir);
    if (dot(gnormal_$id, reflectDir)<0.0f) reflectDir=getReflectDir(viewDir, gnormal_$id);
  } else {
    int seed = (int) RAY_STATE_SEED;
    int currentDepth = (int) RAY_STATE_DEPTH;
    int traceIndex = (int) RAY_STATE_TRACE_INDEX;
    float2 uv=nmcFast2_cl(seed, traceIndex, currentDepth, 0, prms0, prms1);
$ray    if (sharedSqr_$id>0.0f) probRaySqr=sharedSqr_$id;
    if ($fixesEdges && dot(gnormal_$id, reflectDir)<0.0f) reflectDir=getReflectDir(reflectDir, gnormal_$id);
  }
  if (dot(gnormal_$id, reflectDir)<1e-6f) {
    $variable=0;
  } else {
    int flags=(reflectCaustics? 0 : RT_PATH_NOSPECULAR);
    if (reflectGlossiness_$id<0.0f) flags=0;
    makeSpawnedRay(rayState, RT_REFLECTION | RT_PATH_REFLECTION | RT_SHADED_PER_ITER | flags, reflectDir, 0.0f, 1e18f);
    RAY_STATE_DEPTH+=1.0f;
    rayState->rayMultResult *= reflectionColor_$id/maxR;
    RAY_STATE_PATH_CHOOSER/=maxR;
    rayState->rayMiscParams3.y=probRaySqr;
    $variable=1;
  }
  }
}
else if( t < (maxR+maxT) )
{
  if (RAY_STATE_DEPTH>=renderData->numBounces) {
    $variable=false;
  } else {
    makeSpawnedRay(rayState, RT_REFRACTION | RT_PATH_REFRACTION | RT_SHADED_PER_ITER, refractDir_$id, 0.0f, 1e18f);
    RAY_STATE_DEPTH+=1.0f;
    rayState->rayMultResult *= refractionColor_$id/maxT;
    RAY_STATE_PATH_CHOOSER=(t-maxR)/maxT;
$findsLights    $variable=1;
  }
}
else if( t < (maxR+maxT+maxD) )
{
  if (RAY_STATE_GI_DEPTH>=renderData->numGIBounces) {
    $variable=false;
  } else {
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
    rayState->rayMultResult *= diffuseColor_$id/maxD;
    RAY_STATE_PATH_CHOOSER=(t-maxR-maxT)/maxD;
    $variable=true;
  }
  }
}
else
{
  $variable=false;
}
}
)";
// Goes into the refraction branch of traceForward when refract_affect_shadows is off.
// getTransparencyColor is then black, so the refracted ray gets the squared density 1e18 that a
// mirror's ray carries.
constexpr char findLightsInFull[] = "    rayState->rayMiscParams3.y=1e18f;\n";

// A type other than 0 and 1 gets ward. The texts of one material must share this choice, since the
// glossiness converted in initBRDF has a meaning only for hilight and ray of the same model.
const Model& getModel(GpuText& gpu) {
    const int type = gpu.get<int>("brdf_type");
    return type == 0 ? phong : type == 1 ? blinn : ward;
}
// Gives text, as it is pasted into conditions such as $onBack==0; a non-zero parameter becomes 1.
std::string getSwitch(GpuText& gpu, const char* name) { return gpu.get<int>(name) ? "1" : "0"; }

bool writeIor(GpuText& gpu, const char* name, const std::string& variable) {
    const auto ior = getIor(gpu, name);
    // %f prints a decimal point even for whole numbers, and an OpenCL literal with the suffix f
    // needs one: 1 becomes 1.000000f.
    if (ior) gpu.source.printf("%s=%ff;\n", variable.c_str(), *ior);
    // Asks whether there is a plain number, not what it is, so an IOR of 0 also counts as written.
    // Only a textured one goes on to writeFloat.
    return ior || gpu.writeFloat(name, variable);
}

// Collects the text aside first, so that a failed writeColor leaves gpu.source untouched, without
// even the BEGIN and END marks. The functions that text uses are carried over by a call of their
// own.
bool writeDiffuse(GpuText& gpu, const std::string& variable) {
    ShaderSource aside;
    if (!GpuText(gpu.plugin, "color", "", "OCL", aside, gpu.data).writeColor("diffuse", variable))
        return false;
    gpu.write("// BRDFKeloMtl $id: BEGIN \"getDiffuseColor\"\n");
    gpu.source.append(aside);
    gpu.source.appendShaderSourceFunctions(aside);
    gpu.write("// BRDFKeloMtl $id: END \"getDiffuseColor\"\n");
    return true;
}

// Converts only what was written. An unwritten variable must stay at -1: the formulas would make
// about -0.91 of it as an exponent and 4 as a width, and the latter would pass for a real lobe.
void writeGlossiness(GpuText& gpu, const char* name, const std::string& variable) {
    if (gpu.writeFloat(name, variable))
        gpu.write(convertGlossiness, {{"$converted", getModel(gpu).exponent}, {"$g", variable}});
}

// The order is fixed by the texts: colours and IORs before initSides, which also declares the
// glossinesses; those before shareLight, which may reset them; shareLamps at the end.
void writeInit(GpuText& gpu) {
    // The writers below get finished variable names, so this must spell the same suffix that _$id
    // becomes in the texts.
    const std::string id = "_" + std::to_string(getGpuID(gpu.plugin));
    gpu.write(declareLayers);
    writeIor(gpu, "refract_ior", "ior" + id);
    gpu.write("float fresnelIOR_$id = ior_$id;\n");
    // With the lock on, the Fresnel IOR stays a copy of the refractive one. That fails where
    // refract_ior is null: writeIor has then put 1 there, and an IOR of 1 reflects nothing, so
    // fresnel_ior is read in spite of the lock.
    if (!gpu.get<int>("fresnel_ior_lock") || !gpu.get<TextureFloatInterface*>("refract_ior"))
        writeIor(gpu, "fresnel_ior", "fresnelIOR" + id);
    // The answers of these three calls are not needed: a colour that is not written keeps its
    // start value, 0.5 grey for diffuse and black for the other two.
    writeDiffuse(gpu, "diffuseColor" + id);
    gpu.writeColor("reflect", "reflectionColor" + id);
    gpu.writeColor("refract", "refractionColor" + id);
    gpu.write(initSides, {{"$twoSides", getSwitch(gpu, "option_double_sided")}});
    writeGlossiness(gpu, "reflect_glossiness", "reflectGlossiness" + id);
    // The copy is taken after the conversion and must not be converted again.
    if (gpu.get<int>("hilight_glossiness_lock"))
        gpu.write("hilightGlossiness_$id=reflectGlossiness_$id;\n");
    else
        writeGlossiness(gpu, "hilight_glossiness", "hilightGlossiness" + id);
    gpu.write(shareLight, {{"$fresnel", getSwitch(gpu, "fresnel")},
                           {"$onBack", getSwitch(gpu, "option_reflect_on_back")}});
    const Model& model = getModel(gpu);
    // Compares the glossinesses as shareLight leaves them; after a total reflection both are -1
    // and sharedSqr stays 0.
    gpu.write(shareLamps, {{"$isSharperThan", model.isSharperThan}, {"$peak", model.peak}});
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
        gpu.write(traceForward,
                  {{"$ray", getModel(gpu).ray},
                   {"$fixesEdges", getSwitch(gpu, "option_fix_dark_edges")},
                   {"$findsLights", gpu.get<int>("refract_affect_shadows") ? "" : findLightsInFull}});
    else if (gpu.output == "getTransparencyColor")
        gpu.write(gpu.get<int>("refract_affect_shadows") ? "$variable=refractionColor_$id;\n"
                                                         : "$variable=(float4) (0.0f, 0.0f, 0.0f, 0.0f);\n");
    else if (gpu.output == "getDiffuseColor")
        return writeDiffuse(gpu, gpu.variable);
    else if (gpu.output == "getReflectionColor")
        return gpu.writeColor("reflect", gpu.variable);
    else if (gpu.output == "getRefractionColor")
        return gpu.writeColor("refract", gpu.variable);
    else
        return gpu.output == "getRefractionIOR" && writeIor(gpu, "refract_ior", gpu.variable);
    // Reached by the branches that write fixed texts. The colour and IOR branches return their
    // writer's answer instead, and an unknown output gives 0.
    return 1;
}
