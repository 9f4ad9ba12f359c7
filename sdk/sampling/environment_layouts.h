#pragma once

// The ways in which an image holds all directions.

#include "sdk/types/vector.h"

#include <string_view>

enum EnvironmentLayout : int {
    unknownLayout = -1,
    layoutAngular,
    layoutCubic,
    layoutSpherical,
    layoutMirrorBall,
    layoutScreen,
    layoutMaxSpherical,
    layoutSphericalKelo,
    layoutMaxCylindrical,
    layoutMaxShrinkWrap
};

EnvironmentLayout findEnvironmentLayout(std::string_view name);

// Where the image shows the direction: u from the left, v from the bottom, and 0.
KUtils::Vector environmentUV(const KUtils::Vector& direction, int layout);
