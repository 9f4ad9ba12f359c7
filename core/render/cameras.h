#pragma once

#include <kelo/context.h>

namespace KUtils {

class KeloCamera;
class KeloCameraSampler;
class KeloRenderer;

// Whether this is a camera of the core, of a kind that is orthographic whatever the frame says.
bool isAlwaysOrthographic(const KeloCamera*);

// The host's sampler, which moves the frame's camera to its pose at another time. Null when the camera stands
// still, or its motion is not to be blurred.
KeloCameraSampler* getCameraMotion(const KeloRenderer&);

// The hit's place and its normal, which faces the ray, as they lie to the frame's camera: where the camera
// moves, it has seen them from another pose.
struct SeenHit {
    TracePoint point;
    Vector normal;
};
SeenHit getSeenHit(const KeloContext&);

// Finds the volumes that the frame's camera stands in. The ray trees have to be ready.
void findCameraVolumes(KeloRenderer&);

// Whether this type of camera has rays in all directions, as a panorama does.
bool looksAround(int cameraType);

// Whether this type of camera projects onto a plane, and so needs a field of view below 180 degrees.
bool isFlatProjection(int cameraType);

// The angle of the pixel in the middle of the image, times the image's width in pixels.
float findPixelAngle(int cameraType, float fov, float zoom);

} // namespace KUtils
