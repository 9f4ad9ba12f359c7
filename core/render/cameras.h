#pragma once

namespace KUtils {

// The angle of the pixel in the middle of the image, times the image's width in pixels.
float findPixelAngle(int cameraType, float fov, float zoom);

} // namespace KUtils
