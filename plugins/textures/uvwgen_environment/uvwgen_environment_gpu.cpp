// The layouts of environment images for the GPU engines.

#include "plugins/common/textures/uvwgen_base.h"
#include "sdk/sampling/environment_layouts.h"

using namespace KUtils;

namespace {

// One text for each layout. It finds u and v from the ray's direction; v counts from the top.
constexpr char angular[] = R"(float4 dir = matPostMultVec( &tm, rayState->rayDir );
float u,v;
float len=sqrt(dir.x*dir.x+dir.z*dir.z);
if (len<1e-6f) { u = 0.5f; v = 0.5f; }
else {
	float r=0.159154943f*acos(clamp(dir.y, -1.0f, 1.0f))/len;
	u = 0.5f+dir.x*r;
	v = 0.5f-dir.z*r;
}
)";
constexpr char cubic[] = R"(float u,v;
float4 dir = matPostMultVec( &tm, rayState->rayDir );
// Cube map
int j=(fabs(dir.x) > fabs(dir.y)) ? ((fabs(dir.x) > fabs(dir.z)) ? 0 : 2) : ((fabs(dir.y) > fabs(dir.z)) ? 1 : 2);
float dirArr[3] = { dir.x, dir.y, dir.z };
int side=(dirArr[j]<0.0f) ? 2*j+1 : 2*j;
float4 ndir;
// mapDir( side, dir )
switch (side) {
	case 0: ndir = (float4)(-dir.y, -dir.z, dir.x, 0.0f); break; // +X
	case 1: ndir = (float4)(dir.y, -dir.z, -dir.x, 0.0f); break; // -X
	case 2: ndir = (float4)(dir.x, -dir.z, dir.y, 0.0f); break; // +Y
	case 3:	ndir = (float4)(dir.x, dir.z, -dir.y, 0.0f); break; // -Y
	case 4: ndir = (float4)(dir.x, dir.y, dir.z, 0.0f); break; // +Z
	case 5: ndir = (float4)(dir.x, -dir.y, -dir.z, 0.0f); break; // -Z
}
float k=1.0f/ndir.z;
float uc=ndir.x*k*0.5f+0.5f;
float vc=ndir.y*k*0.5f+0.5f;
if (uc<0.0f) uc=0.0f;
if (vc<0.0f) vc=0.0f;
float squareSizeX=1.0f/3.0f;
float squareSizeY=1.0f/4.0f;
uc*=squareSizeX;
vc*=squareSizeY;
switch (side) {
	case 0: u=uc+2.0f*squareSizeX; v=vc+1.0f*squareSizeY; break; // Right
	case 1: u=uc; v=vc+1.0f*squareSizeY; break; // Left
	case 2: u=uc+1.0f*squareSizeX; v=vc+1.0f*squareSizeY; break; // Forward
	case 3: u=uc+1.0f*squareSizeX; v=vc+3.0f*squareSizeY; break; // Back
	case 4: u=uc+1.0f*squareSizeX; v=vc; break; // Top
	case 5: u=uc+1.0f*squareSizeX; v=vc+2.0f*squareSizeY; break; // Bottom
}
)";
// atan2pi gives half turns, so halving it and adding 1 to negative values makes alpha run from 0
// to 1. The direction +Y gives alpha 0.25, so u = 0.75 and v = 0.5. Near the poles the angle has
// no meaning and alpha is set to 0. z is clamped because acos has no value beyond 1.
constexpr char spherical[] = R"(float u,v;
float4 dir = matPostMultVec( &tm, rayState->rayDir );
// Spherical map
float alpha, beta;
if (dir.y*dir.y+dir.x*dir.x<1e-12f) { alpha=0.0f; beta=(dir.z>0.0f)? 0.0f : 1.0f; }
else {
	alpha=atan2pi(dir.y, dir.x)*0.5f;
	if (alpha<0.0f) alpha+=1.0f;
	if (dir.z<-1.0f) dir.z=-1.0f;
	if (dir.z>1.0f) dir.z=1.0f;
	beta=acos(dir.z)/pi();
}
u=1.0f-alpha;
v=beta;
)";
// The bisector is the normal at which a mirror ball reflects the direction, and its x and z are
// the place on the ball's image. +Y lands in the middle; +X gives a bisector x of -0.707 and u =
// 0.146.
constexpr char mirrorBall[] = R"(float4 dir = matPostMultVec( &tm, rayState->rayDir );
float u,v;
dir.x=-dir.x;
dir.y=-dir.y;
float4 bisector=normalize((dir+(float4)(0.f,-1.f,0.f,0.f))*0.5f);
u=bisector.x*0.5f+0.5f;
v=-bisector.z*0.5f+0.5f;
)";
// The swap and the minus turn the direction by a quarter, from (x, y) to (-y, x); the rest is as
// in sphericalKelo. The direction +X gives u = 0.75 here and 0.5 there.
constexpr char maxSpherical[] = R"(float u,v;
float4 dir = matPostMultVec( &tm, rayState->rayDir );
float temp = dir.x; dir.x = dir.y; dir.y = temp;
dir.x=-dir.x;
// Spherical Kelo
float alpha, beta;
if (dir.y*dir.y+dir.x*dir.x<1e-12f) { alpha=0.0f; beta=(dir.z>0.0f)? 0.0f : 1.0f; }
else {
	alpha=atan2pi(dir.y, dir.x);
	if (dir.z<-1.0f) dir.z=-1.0f;
	if (dir.z>1.0f) dir.z=1.0f;
	beta=acos(dir.z)/pi();
}
u=alpha*0.5f+0.5f;
v=beta;
)";
// u grows with the angle, whereas in `spherical` it falls.
constexpr char sphericalKelo[] = R"(float u,v;
float4 dir = matPostMultVec( &tm, rayState->rayDir );
// Spherical Kelo
float alpha, beta;
if (dir.y*dir.y+dir.x*dir.x<1e-12f) { alpha=0.0f; beta=(dir.z>0.0f)? 0.0f : 1.0f; }
else {
	alpha=atan2pi(dir.y, dir.x);
	if (dir.z<-1.0f) dir.z=-1.0f;
	if (dir.z>1.0f) dir.z=1.0f;
	beta=acos(dir.z)/pi();
}
u=alpha*0.5f+0.5f;
v=beta;
)";
// beta stays in radians here. Each quarter of its range fills a quarter of the height, and the
// pieces meet: at pi/4 both neighbours give 0.25. The argument of tan stays between 0 and pi/4,
// far from where tan grows without limit.
constexpr char maxCylindrical[] = R"(float4 dir = matPostMultVec( &tm, rayState->rayDir );
float u,v;
float alpha, beta;
float res;
float temp = dir.x; dir.x = dir.y; dir.y = temp;
dir.x=-dir.x;
if (dir.y*dir.y+dir.x*dir.x<1e-12f) { alpha=0.0f; beta=(dir.z>0.0f)? 0.0f : pi(); }
else {
	alpha=atan2pi(dir.y, dir.x);
	if (dir.z<-1.0f) dir.z=-1.0f;
	if (dir.z>1.0f) dir.z=1.0f;
	beta=acos(dir.z);
}
if(beta < (pi()/4.0f)) {
	res = 0.25f*tan(beta);
}
else if(beta < (pi()/2.0f)) {
	res = 0.5f - 0.25f*tan(pi()/2.0f - beta);
}
else if(beta < (3.0f*pi()/4.0f)) {
	res = 0.5f + 0.25f*tan(beta - pi()/2.0f);
}
else {
	res = 1.0f - 0.25f*tan(pi() - beta);
}
u=alpha*0.5f + 0.5f;
v=res;
)";
// The direction +Z is the middle of the image, and the distance from it grows evenly with beta:
// 0.25 at the horizon and 0.5 for -Z, which is spread over the whole rim.
constexpr char maxShrinkWrap[] = R"(float u,v;
float4 dir = matPostMultVec( &tm, rayState->rayDir );
float temp = dir.x; dir.x = dir.y; dir.y = temp;
dir.x=-dir.x;
float alpha, beta;
if (dir.y*dir.y+dir.x*dir.x<1e-12f) { alpha=0.0f; beta=(dir.z>0.0f)? 0.0f : pi(); }
else {
	alpha=atan2pi(dir.y, dir.x);
	if (dir.z<-1.0f) dir.z=-1.0f;
	if (dir.z>1.0f) dir.z=1.0f;
	beta=acos(dir.z);
}
alpha = (alpha + 1.0f)*pi();
float fraction = beta/pi();
u = 0.5f - 0.5f*fraction*cos(alpha);
v = 0.5f + 0.5f*fraction*sin(alpha);
)";

// Indexed by the number of the layout, so the order must match EnvironmentLayout. The null entry
// belongs to "screen", which never reaches writeCode.
constexpr const char* codeOfLayout[] = {angular,      cubic,         spherical,      mirrorBall,   nullptr,
                                        maxSpherical, sphericalKelo, maxCylindrical, maxShrinkWrap};

// Devices lay the whole image around the scene once, and know no other placement than flips.
void tellOfPlacement(GpuText& gpu, const TraceTransform& placement) {
    const auto& [u, v, w] = placement.m.f;
    // Passes a factor of 1 or -1 for u and v without any mixing of the two; a scale of 2 is
    // reported.
    const bool onlyFlips = std::abs(u.x) == 1 && std::abs(v.y) == 1 && u.y == 0 && v.x == 0;
    if (!onlyFlips || placement.offs.x != 0 || placement.offs.y != 0) gpu.tell("ignores uvw_transform");
    for (const std::string wrap : {"wrap_u", "wrap_v"})
        if (gpu.get<int>(wrap.c_str()) == wrapMirror) gpu.tell("ignores " + wrap);
    gpu.know({"wrap_w", "crop_u", "crop_v", "crop_w"});
}

void writeDescriptor(GpuText& gpu, int layout) {
    const auto& [x, y, z] = gpu.get<Matrix>("uvw_matrix").f;
    const TraceTransform& transform = gpu.get<TraceTransform>("uvw_transform");
    const Matrix& placement = transform.m;
    tellOfPlacement(gpu, transform);
    gpu.source.printf("env_mapping %i\n", layout);
    gpu.source.printf("env_tex_transform %f,%f,%f,%f,%f,%f,%f,%f,%f\n", x.x, x.y, x.z, y.x, y.y, y.z, z.x,
                      z.y, z.z);
    // Only the signs are kept: a scale of 2 is written as 1, and tellOfPlacement has reported the
    // loss by then.
    gpu.source.printf("env_hvflips %f,%f\n", placement.f[0].x > 0 ? 1.0 : -1.0,
                      placement.f[1].y > 0 ? 1.0 : -1.0);
}

// `tm` and `ttm` come first because the text of the layout reads `tm` and the last line reads
// `ttm`. The layout must have an entry in codeOfLayout.
void writeCode(GpuText& gpu, const std::string& name, int layout) {
    gpu.source.printf("// NOTE: mapping = %s\n// NOTE: mappingType = %d\nMatrix33 tm;\n", name.c_str(),
                      layout);
    for (int i = 0; i < 3; i++) {
        const Vector& axis = gpu.get<Matrix>("uvw_matrix").f[i];
        gpu.source.printf("tm.col%d = (float4)( %f, %f, %f, 0.0f );\n", i + 1, axis.x, axis.y, axis.z);
    }
    declarePlacement(gpu, "ttm");
    gpu.write(codeOfLayout[layout]);
    // v counts from the top in the layout texts, so it is negated before the placement. 0.25
    // becomes -0.25, which is the same place as 0.75 in an image that repeats.
    gpu.write(
        "float4 uvw$id = (float4)( u, -v, 0.0f, 0.0f );\n$variable = matPostMultVec43( &ttm, uvw$id );\n");
}

} // namespace

// The descriptor is written for any layout, even "screen" or an unknown one. Code is written for
// hitUVW only, and "screen" gets 0.
int writeEnvironmentMappingForGpu(GpuText& gpu) {
    const CharString& given = gpu.get<CharString>("mapping_type");
    const std::string name = given.empty() ? "" : given.c_str();
    const int layout = findEnvironmentLayout(name);
    if (gpu.wantsDescriptor() && gpu.output == "parameters")
        writeDescriptor(gpu, layout);
    else if (!gpu.wantsCode() || gpu.output != "hitUVW" || layout == layoutScreen)
        return 0;
    else if (layout == unknownLayout)
        gpu.source.printf("//WARNING: [UVWGenEnvironment] Unknown mapping type \"%s\"\n",
                          toGpuComment(name).c_str());
    else
        writeCode(gpu, name, layout);
    return 1;
}
