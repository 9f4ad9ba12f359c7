#pragma once

// Environment images in any of nine layouts, seen as a panorama.

#include "sdk/sampling/environment_layouts.h"
#include "sdk/types/color.h"
#include "sdk/types/vector.h"

// A panorama camera: longitude runs with x, latitude with y.
class SphereCamera {
public:
    SphereCamera(const KUtils::TracePoint& position, const KUtils::Matrix& axes)
        : position(position), axes(axes) {}

    void update(float width, float height, float horizontalAngle, float verticalAngle);
    KUtils::Vector ray(double x, double y) const; // from the position; unit length

    const KUtils::TracePoint position;

private:
    KUtils::Matrix axes;
    float width = 320, height = 240, horizontalScale = 1, verticalScale = 1;
};

// out takes width x height colours. False for an unknown layout name or an image that cannot be read.
bool projectEnvironment(const char* path, const char* layoutName, int width, int height,
                        const KUtils::Transform& pose, KUtils::AColor* out);
