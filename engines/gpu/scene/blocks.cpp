/*
 * Flattens the renderer's sequence and frame data into one camera block, derives a random number
 * from a frame's number, and packs tables that depend on no scene. makeCameraBlock starts from a
 * zeroed block and passes it through the tellOf functions, each of which writes its own fields. A
 * field that none of them reaches therefore stays zero. Their order matters in one place: the lens
 * depends on the projection, which must be settled first.
 */
#include "engines/gpu/scene/blocks.h"

#include "plugins/common/textures/noise.h"
#include "sdk/sampling/frames.h"
#include "sdk/sampling/sampler_tables.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <bit>

namespace KUtils::gpu {

namespace {

void store(const Vector& v, float* out) { std::copy_n(&v.x, 3, out); }

// No camera counts as a perspective one. A perspective camera turns orthographic only if the frame
// has both projType and infiniteProj set; other types pass unchanged.
int findProjection(KeloCamera* camera, const KeloFrameData& frame) {
    const int type = camera ? camera->getType() : perspectiveCamera;
    return type == perspectiveCamera && frame.projType && frame.infiniteProj ? orthographicCamera : type;
}

void tellOfProjection(KeloCamera* camera, const KeloFrameData& frame, CameraBlock& block) {
    block.projection = findProjection(camera, frame);
    block.fov = frame.fov;
    // Half the image's width at distance 1: a field of view of 90 degrees with a zoom of 2 gives
    // tan(45°) / 2 = 0.5. A zoom of zero or less counts as 1, which also keeps the divisor from
    // being zero.
    block.halfWidth = std::tan(frame.fov / 2) / (frame.zoomFractor > 0 ? frame.zoomFractor : 1);
    // Parallel rays do not spread, so the width must be in scene units: that of the perspective
    // view at the focal distance. A half width of 0.5 at distance 200 becomes 100.
    if (block.projection == orthographicCamera && frame.focal_dist > 0) block.halfWidth *= frame.focal_dist;
    block.cylinderHeight = frame.height;
    // A mirroring ball that fits touches the left and right edge of the image.
    block.ballDistance =
        std::max(frame.auto_fit ? 1 / std::sin(std::atan(block.halfWidth)) : frame.dist, 1.0f);
    block.ballCurve = frame.curve;
}

// The eye is stored as twelve floats: the three vectors of its matrix, then its offset. Without
// stereo it is the identity.
void tellOfEyes(const RTBundleHeader& bundle, const KeloFrameData& frame, CameraBlock& block) {
    block.isStereo = bundle.stereoMode != 0;
    Transform eye = Transform::identity();
    if (block.isStereo)
        eye = offsetFrameOrigin(eye, bundle.stereoEyeDistance, int(bundle.stereoFocus), frame.focal_dist);
    for (int i = 0; i < 3; i++) store(eye.m.f[i], block.leftEye + 3 * i);
    store(eye.offs, block.leftEye + 9);
}

void tellOfView(const KeloFrameData& frame, CameraBlock& block) {
    block.clipNear = frame.clippingPlanes ? frame.clipNear : 0;
    block.clipFar = frame.clippingPlanes ? frame.clipFar : unlimited;
    block.width = std::max(frame.imgWidth, 1);
    block.height = std::max(frame.imgHeight, 1);
    block.bitmapWidth = frame.bmp_width;
    block.bitmapHeight = frame.bmp_height;
    std::ranges::copy(std::array{frame.r_left, frame.r_top, frame.r_width, frame.r_height}, block.region);
    store(frame.camToWorld.m.f[0], block.right);
    store(frame.camToWorld.m.f[1], block.up);
    // The camera looks along its negative z axis, hence the sign.
    store(-frame.camToWorld.m.f[2], block.forward);
    store(Vector(frame.camToWorld.offs), block.camPos);
    block.pixelAspect = frame.devAspect > 0 ? frame.devAspect : 1;
    block.filmOffset[0] = frame.offsetX;
    block.filmOffset[1] = frame.offsetY;
    block.filmScale[0] = frame.scaleX / frame.sizeX;
    block.filmScale[1] = frame.scaleY / frame.sizeY;
}

void tellOfLens(const KeloParams::CameraDofParams& lens, const KeloFrameData& frame, CameraBlock& block) {
    // Set before the early return, so that a camera without depth of field focuses at no finite
    // distance. Its aperture and focus mode keep the zeros of the new block.
    block.focusDistance = unlimited;
    if (block.projection != perspectiveCamera || !lens.on || !(frame.focal_dist > 0)) return;
    block.focusMode = focusOfFrame;
    block.aperture = frame.aperture;
    block.focusDistance = frame.focal_dist;
    block.lensBias = lens.center_bias;
    block.lensRotation = frame.rotation;
    block.lensAnisotropy = lens.anisotropy;
    // Fewer than three sides make no polygon, so 2 is stored as 0, just like a lens whose sides
    // are off.
    block.lensSides = lens.sides_on && lens.sides_num > 2 ? lens.sides_num : 0;
}

void tellOfBounces(const KeloSequenceData& sequence, const RTBundleHeader& bundle, CameraBlock& block) {
    const auto& gi = sequence.gi;
    // Zero bounces here also clear both entries of giFindsLights below.
    block.numBounces = sequence.options.mtl_reflectionRefraction ? bundle.traceDepth : 0;
    // Without a secondary engine indirect light bounces once at most: a giDepth of 5 becomes 1,
    // while 0 stays 0.
    block.numGIBounces = !gi.on ? 0 : gi.secondary_engine ? bundle.giDepth : std::min<int>(bundle.giDepth, 1);
    block.reflectCaustics = gi.reflect_caustics;
    block.refractCaustics = gi.refract_caustics;
    block.giMultiplier[0] = gi.primary_multiplier;
    block.giMultiplier[1] = gi.secondary_multiplier;
    // Diffuse rays may look for lights only where they find the same as shadow rays. Without refractive
    // caustics they do not: glass stops them, but may let shadow rays pass.
    for (int i = 0; i < 2; i++)
        block.giFindsLights[i] =
            block.giMultiplier[i] == 1 && gi.refract_caustics && block.numBounces && !gi.ray_distance_on;
    block.giDistance = gi.ray_distance_on ? gi.ray_distance : unlimited;
    block.giSaturation = gi.saturation;
    block.giContrast = gi.contrast;
    block.giContrastBase = gi.contrast_base;
    // Only the first entry is cleared; the second keeps what the loop found.
    if (gi.saturation != 1 || gi.contrast != 1 || sequence.options.light_onlyGI) block.giFindsLights[0] = 0;
}

void tellOfSwitches(const KeloSequenceData& sequence, const KeloFrameData& frame, CameraBlock& block) {
    const auto& options = sequence.options;
    // Each option is reduced to 0 or 1 before it is multiplied. Without the comparison with 0, an
    // option of value 2 would store twice its constant.
    block.switches = !options.light_doLights * lightsAreOff | (options.light_onlyGI != 0) * lightsAreUnseen |
                     !options.light_doShadows * shadowsAreOff | !options.mtl_glossy * glossIsOff |
                     (options.geom_backfaceCull != 0) * backFacesAreOff |
                     (options.mtl_limitDepth != 0) * ownDepthsAreOff;
    block.layerDepth = options.mtl_maxDepth;
    std::copy_n(&frame.globalLightLevel.r, 3, block.lightLevel);
}

} // namespace

CameraBlock makeCameraBlock(KeloRenderer& renderer, const RTBundleHeader& bundle) {
    const KeloSequenceData& sequence = *renderer.getSequenceData();
    const KeloFrameData& frame = *renderer.getFrameData();
    CameraBlock block{};
    tellOfView(frame, block);
    // Must run before tellOfLens, which reads block.projection.
    tellOfProjection(sequence.keloCamera, frame, block);
    tellOfEyes(bundle, frame, block);
    tellOfLens(sequence.cameraDof, frame, block);
    tellOfBounces(sequence, bundle, block);
    tellOfSwitches(sequence, frame, block);
    block.linearWorkflow = sequence.colorMapping.linearWorkflow;
    block.workflowGamma = sequence.colorMapping.gamma;
    block.three = 3;
    block.two = 2;
    return block;
}

// The result depends on the frame's number alone, so a frame rendered again gets the same number.
float getFrameRandom(int frame) {
    auto step = [](uint64_t x) {
        // Multiplier and addend are those of the drand48 generator. The product wraps modulo 2^64,
        // as unsigned arithmetic allows.
        x = x * 0x5DEECE66D + 11;
        return x + (std::bit_cast<uint64_t>(std::sin(double(int64_t(x) >> 16))) >> 32);
    };
    const auto v = int64_t(frame * 4294967295.0);
    const auto high = int32_t(v >> 32);
    // Folds the sign into the seed. Frame 2 gives v = 0x1FFFFFFFE, so high is 1 and the seed
    // 0x1FFFFFFFF; frame -1 has a high of -1, which the first term turns into 0.
    const uint64_t seed = uint64_t(uint32_t(high ^ high >> 31)) << 32 | (uint32_t(v) ^ uint32_t(high));
    // The state is cut to 48 bits between the two steps. The lowest 18 bits of the result are
    // dropped and the next 30 kept.
    const uint64_t bits = step(step(seed) & 0xFFFFFFFFFFFF) >> 18 & 0x3FFFFFFF;
    // A float holds 24 significant bits, so the largest values of 30 bits round up to 2^30 and
    // would give 1. The limit is the largest float below 1.
    return std::min(float(bits) * 0x1p-30f, 0x1.fffffep-1f);
}

Uploads packConstants() {
    const std::vector<uint16_t>&base2 = getSamplerBase2Entries(), &base3 = getSamplerBase3Entries();
    std::vector<float> second;
    // Repeats the entries in a circle up to samplerTableSize, so that the noise tables appended
    // below start at a fixed offset. There must be at least one entry, as the count is a divisor.
    for (size_t i = 0; i < samplerTableSize; i++) second.push_back(base3[i % base3.size()]);
    const PerlinNoise noise;
    second.insert(second.end(), noise.permutation.begin(), noise.permutation.end());
    for (const Vector& gradient : noise.gradients)
        second.insert(second.end(), {gradient.x, gradient.y, gradient.z});
    const uint32_t* revision = getKeloRevision1()->words + 3;
    return {{Argument::samplerBase2, std::vector<float>(base2.begin(), base2.end())},
            {Argument::samplerBase3, std::move(second)},
            {Argument::revision, std::vector(revision, revision + 4)},
            {Argument::cameraMotion, std::vector{0.0f}}}; // the progressive engine has no motion blur
}

} // namespace KUtils::gpu
