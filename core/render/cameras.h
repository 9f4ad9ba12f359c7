#pragma once

namespace KUtils {

class KeloCamera;
class KeloCameraSampler;
class KeloRenderer;

// One of the core's own, which is orthographic whatever the frame says.
bool isAlwaysOrthographic(const KeloCamera*);

// Moves the frame's pose to that of another time; null when the camera stands still.
KeloCameraSampler* getCameraMotion(const KeloRenderer&);

// Whether the image is a plane in front of the camera, which shows less than a half of what is around.
bool isFlatProjection(int cameraType);

// The angle of the pixel in the middle of the image, times the image's width in pixels.
float findPixelAngle(int cameraType, float fov, float zoom);

} // namespace KUtils
