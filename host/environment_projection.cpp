/*
 * Fills a panorama with the colours of an environment image. For each output pixel the camera
 * gives a direction, the layout turns that into a place in the image, and the colour there is
 * copied. SphereCamera needs update before ray, as its scales depend on the output size.
 */
#include "host/environment_projection.h"

#include "host/bitmap_wrapper.h"

#include <numbers>

using namespace KUtils;

void SphereCamera::update(float newWidth, float newHeight, float horizontalAngle, float verticalAngle) {
    width = newWidth;
    height = newHeight;
    // A full turn, 2 pi, gives 1 / width. The vertical scale is capped at 1 / height: for 200 x
    // 100 and 2 pi, 4.93 is cut to pi, which gives 1 / 100.
    horizontalScale = horizontalAngle * 0.5f / (width * pi);
    verticalScale = std::min(height / width * pi * verticalAngle * 0.5f, pi) / (height * pi);
}

Vector SphereCamera::ray(double x, double y) const {
    double up = (height * 0.5 - y) * verticalScale * 2;
    // Brings values past a pole back into -1 to 1: 1.2 becomes -0.8.
    up += up < -1 ? 2 : up > 1 ? -2 : 0;
    const double latitude = up * std::numbers::pi / 2;
    // The added quarter turn makes the middle column look along local +z.
    const double longitude = ((x - width * 0.5) * horizontalScale + 0.25) * 2 * std::numbers::pi;
    const Vector local(float(-std::cos(latitude) * std::cos(longitude)), float(std::sin(latitude)),
                       float(std::cos(latitude) * std::sin(longitude)));
    return normalize0(axes * local);
}

bool projectEnvironment(const char* path, const char* layoutName, int width, int height,
                        const Transform& pose, AColor* out) {
    const int layout = findEnvironmentLayout(layoutName);
    BitmapWrapper bitmap;
    if (layout == unknownLayout || !bitmap.load(path)) return false;

    SphereCamera camera(TracePoint(pose.offs), {pose.m.f[0], pose.m.f[1], -pose.m.f[2]});
    camera.update(float(width), float(height), 2 * pi, 2 * pi);
    const auto pixel = [](float share, int size) {
        // A share of 0.5 in a size of 101 gives pixel 50; shares outside 0 to 1 end at the border
        // pixels.
        return std::clamp(int(share * float(size - 1)), 0, size - 1);
    };
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            const Vector uv = environmentUV(camera.ray(x, y), layout);
            *out++ = bitmap.getColor(pixel(uv.x, bitmap.getWidth()), pixel(1 - uv.y, bitmap.getHeight()));
        }
    return true;
}
