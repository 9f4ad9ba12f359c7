#pragma once

// Colours of wavelengths and of glowing bodies, and how glass bends each wavelength.

#include "sdk/types/color.h"
#include "sdk/types/vector.h"

#include <span>

namespace KUtils {

// Evenly spaced values with straight lines between them; 0 outside.
struct RegularSpectrum {
    float start, end;
    std::span<const float> samples;
    float value(float wavelength) const;
};

Vector colorMatchingAt(float nanometres); // how the eye's three receptors answer, as XYZ
Vector xyzToCieRGB(const Vector& xyz);
Vector blackbodyXYZ(float kelvin);
Color blackbodyColor(float kelvin); // of mean 1

// The index of refraction at a wavelength, for glass whose index and Abbe number are given.
float brdfFitCurve(float micrometres, float ior, float abbe);

// Light is split into single wavelengths between these two; the weights of all of them make white.
constexpr float shortestWavelength = 0.385f, longestWavelength = 0.71f; // micrometres
Color getWavelengthWeight(float micrometres);

} // namespace KUtils
