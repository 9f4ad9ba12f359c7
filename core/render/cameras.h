#pragma once

namespace KUtils {

class KeloCamera;
class KeloCameraSampler;
class KeloRenderer;

// Whether this is a camera of the core, of a kind that is orthographic whatever the frame says.
bool isAlwaysOrthographic(const KeloCamera*);

// The host's sampler, which moves the frame's camera to its pose at another time. Null when the camera stands
// still, or its motion is not to be blurred.
KeloCameraSampler* getCameraMotion(const KeloRenderer&);

// Whether this type of camera projects onto a plane, and so needs a field of view below 180 degrees.
bool isFlatProjection(int cameraType);

// The angle of the pixel in the middle of the image, times the image's width in pixels.
float findPixelAngle(int cameraType, float fov, float zoom);

} // namespace KUtils
