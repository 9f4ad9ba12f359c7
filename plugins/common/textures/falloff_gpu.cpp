// The falloff for the GPU engines. Its code knows neither explicit nor local directions, nor the blend by
// angle.

#include "plugins/common/textures/falloff.h"

namespace KUtils {

namespace {

// Declares dir for the amount code that follows, with the same meaning as in
// Falloff::getDirection.
void writeDirection(GpuText& gpu) {
    constexpr std::pair<FalloffDirection, const char*> directions[] = {
        {alongViewZ, "dir = -rayState->rayViewDir;\n"},
        {alongViewX, "dir = getViewAxis( rayState, rayState->dPdx );\n"},
        {alongViewY, "dir = -getViewAxis( rayState, rayState->dPdy );\n"},
        {alongWorldX, "dir = (float4)(1.0f, 0.0f, 0.0f, 0.0f);\n"},
        {alongWorldY, "dir = (float4)(0.0f, 1.0f, 0.0f, 0.0f);\n"},
        {alongWorldZ, "dir = (float4)(0.0f, 0.0f, 1.0f, 0.0f);\n"}};
    // Starts at zero, so that a direction missing from the table still leaves valid code.
    // Towards-away then gives 0.5.
    gpu.write("float4 dir = (float4)(0.0f, 0.0f, 0.0f, 0.0f);\n");
    for (const auto& [direction, text] : directions)
        if (gpu.get<int>("direction_type") == direction) gpu.write(text);
}

// Here dir is turned to the normal's side and passed negated, while getAmount turns it into the
// surface and passes it as it is. Both hand over the same incoming direction.
constexpr char byFresnel[] = R"(if( dot(dir,rayState->rayHitNormal) < 0.0f ) { dir=-dir; }
int internal=false;
float4 refractDir=getRefractDir( -dir, rayState->rayHitNormal, fresnel_ior, &internal );
res = getFresnelCoeff(-dir, rayState->rayHitNormal, refractDir, fresnel_ior, fresnel_ior);
)";
// Relies on nearDist and farDist, which writeAmount has to declare just before. As on the CPU, the
// result is 1 at the near distance and 0 at the far one.
constexpr char byDistance[] =
    R"(float4 camPos = (float4)( renderData->camPos[0], renderData->camPos[1], renderData->camPos[2], 0.0f );
res = length( rayState->rayHitPoint - camPos );
res=(res-farDist)/(nearDist-farDist);
)";

// Leaves its result in the shader variable blend. The order matters: dir and res must be declared
// before the formula that uses them.
void writeAmount(GpuText& gpu) {
    const int type = gpu.get<int>("type");
    writeDirection(gpu);
    // Types without a formula below keep this zero, and so show the first colour alone.
    gpu.write("float res=0.0f;\n");
    if (type == falloffTowardsAway) {
        gpu.write("res=0.5f-0.5f*dot(dir,rayState->rayHitNormal);\n");
    } else if (type == falloffPerpendicular) {
        gpu.write("res=1.0f-fabs( dot(dir,rayState->rayHitNormal) );\n");
    } else if (type == falloffFresnel) {
        // The settings are written into the code as literals: 1.6 becomes 1.600000f.
        gpu.source.printf("float fresnel_ior = %ff;\n", gpu.get<float>("fresnel_ior"));
        gpu.write(byFresnel);
    } else if (type == falloffDistance) {
        gpu.source.printf("float nearDist = %f;\nfloat farDist = %f;\n", gpu.get<float>("dist_near"),
                          gpu.get<float>("dist_far"));
        gpu.write(byDistance);
    }
    // Both conditions are printed as 0 or 1. Only a distance falloff with extrapolation gives (0
    // || 0) and leaves blend unclamped.
    gpu.source.printf(
        "float blend = res;\nint doClamp = (%d || %d);\nif (doClamp) blend=clamp(blend, 0.0f, 1.0f);\n",
        type != falloffDistance, !gpu.get<bool>("dist_extrapolate"));
}

// The names must match those that writeCode builds, such as color1_7 for the id 7. Black and white
// are the same defaults that the descriptor gives.
constexpr char declareColors[] = R"(float4 resAColor;
float4 color1_$id = (float4)(0.0f, 0.0f, 0.0f, 1.0f), color2_$id = (float4)(1.0f, 1.0f, 1.0f, 1.0f);
)";
// Each starts as the surface normal, so an input that writes no bump leaves the surface as it was.
constexpr char declareBumps[] = R"(float4 bumpvec_$id = rayState->rayHitNormal;
float4 bumpvec1_$id = rayState->rayHitNormal;
float4 bumpvec2_$id = rayState->rayHitNormal;
)";
constexpr char blendBoth[] = R"(if( fabs(blend)<1e-6f ) {
	$mix = $first; }
else if( fabs(blend-1.0f)<1e-6f ) {
	$mix = $second; }
else {
	$mix = $first*(1.0f-blend)+$second*blend; }
$variable = $mix;
)";

void writeCode(GpuText& gpu, const char* declarations, const char* mix, const std::string& inputs) {
    // The plugin's id in the names keeps two falloffs in one shader apart.
    const std::string id = std::to_string(getGpuID(gpu.plugin)), first = inputs + "1_" + id,
                      second = inputs + "2_" + id;
    // The braces confine dir, res and blend, whose names carry no id, so that another falloff can
    // declare them again.
    gpu.write("{\n");
    writeAmount(gpu);
    gpu.write(declarations);
    // The inputs are asked for the same output as this texture, colour or bump, and must be filled
    // before the mix reads them.
    gpu.writeColor("color1", first, gpu.output.c_str());
    gpu.writeColor("color2", second, gpu.output.c_str());
    gpu.write(blendBoth, {{"$mix", mix}, {"$first", first}, {"$second", second}});
    gpu.write("}\n");
}

int writeDescriptor(GpuText& gpu) {
    const Vector& dir = gpu.get<Vector>("explicit_dir");
    // Both colours come before the operation that mixes them, and the first must stay first, since
    // the blend is not symmetric.
    const int first = gpu.describeColor("color1", "color 0.0 0.0 0.0\n");
    gpu.write("subtex\n");
    const int second = gpu.describeColor("color2", "color 1.0 1.0 1.0\n");
    gpu.source.printf("subtex\nbitmap %i\nblend_globaltype 1\n", mixByFalloff);
    gpu.source.printf("blend_dir %d\nblend_type %d\n", gpu.get<int>("direction_type"), gpu.get<int>("type"));
    gpu.source.printf("blend_fresnel_ior %f\n", gpu.get<float>("fresnel_ior"));
    gpu.source.printf("blend_explicit_dir %f %f %f\n", dir.x, dir.y, dir.z);
    gpu.source.printf("blend_near_dist %f\nblend_far_dist %f\n", gpu.get<float>("dist_near"),
                      gpu.get<float>("dist_far"));
    describeModifiers(gpu);
    // Nonzero as soon as one of the two colours reports something.
    return first | second;
}

void writeParamList(GpuText& gpu) {
    const Vector& dir = gpu.get<Vector>("explicit_dir");
    gpu.write("color1\ncolor2\n");
    // The numbers carry no names, so their order is what identifies them; it is that of the
    // descriptor. The two enums travel as floats.
    for (float number :
         {float(gpu.get<int>("direction_type")), float(gpu.get<int>("type")), gpu.get<float>("fresnel_ior"),
          dir.x, dir.y, dir.z, gpu.get<float>("dist_near"), gpu.get<float>("dist_far")})
        gpu.data.addFloat(number);
}

} // namespace

// The descriptor's own result is passed on, even if it is 0. Other requests answer 1 once written,
// and 0 for an output that is neither colour nor bump.
int writeFalloffForGpu(GpuText& gpu) {
    if (gpu.wantsDescriptor()) return writeDescriptor(gpu);
    if (gpu.wantsParamList())
        writeParamList(gpu);
    else if (gpu.wantsCode() && gpu.output == "color")
        writeCode(gpu, declareColors, "resAColor", "color");
    else if (gpu.wantsCode() && gpu.output == "bumpVector")
        writeCode(gpu, declareBumps, "bumpvec_$id", "bumpvec");
    else
        return 0;
    return 1;
}

} // namespace KUtils
