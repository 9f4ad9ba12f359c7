#pragma once

namespace KUtils {

class KeloCamera;

// One of the core's own, which is orthographic whatever the frame says.
bool isAlwaysOrthographic(const KeloCamera*);

// The angle of the pixel in the middle of the image, times the image's width in pixels.
float findPixelAngle(int cameraType, float fov, float zoom);

} // namespace KUtils
