/*
 * Turns wavelengths and temperatures into colours through tables that sample the eye's response
 * every 5 nm. A single wavelength is looked up with interpolation, while the glow of a body is
 * summed at the table's own wavelengths. Both ways give XYZ, which one matrix turns into RGB
 * before the result is scaled. The refraction formula stands apart and uses none of the tables.
 */
#include "plugins/common/spectrum.h"

namespace KUtils {

namespace {

constexpr float firstWavelength = 360, step = 5; // nanometres
constexpr int count = 71;

// The CIE 1964 observer, from 360 to 710 nm.
// clang-format off
constexpr float matchX[count] = {
    0, 0, 0, 0, 0, 0, 0, 0.01f, 0.02f, 0.04f, 0.08f, 0.14f, 0.20f, 0.26f, 0.31f, 0.36f, 0.38f, 0.39f, 0.37f, 0.34f,
    0.30f, 0.25f, 0.20f, 0.13f, 0.08f, 0.04f, 0.02f, 0.01f, 0, 0.02f, 0.04f, 0.07f, 0.12f, 0.17f, 0.24f, 0.30f,
    0.38f, 0.45f, 0.53f, 0.62f, 0.71f, 0.79f, 0.88f, 0.95f, 1.01f, 1.07f, 1.12f, 1.13f, 1.12f, 1.09f, 1.03f, 0.95f,
    0.86f, 0.75f, 0.65f, 0.54f, 0.43f, 0.34f, 0.27f, 0.20f, 0.15f, 0.11f, 0.08f, 0.06f, 0.04f, 0.03f, 0.02f, 0.01f,
    0.01f, 0.01f, 0};
constexpr float matchY[count] = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0.01f, 0.01f, 0.02f, 0.03f, 0.04f, 0.05f, 0.06f, 0.07f, 0.09f, 0.11f,
    0.13f, 0.15f, 0.19f, 0.22f, 0.25f, 0.30f, 0.34f, 0.40f, 0.46f, 0.53f, 0.61f, 0.69f, 0.76f, 0.82f, 0.88f, 0.92f,
    0.96f, 0.98f, 0.99f, 1.00f, 1.00f, 0.98f, 0.96f, 0.92f, 0.87f, 0.83f, 0.78f, 0.72f, 0.66f, 0.59f, 0.53f, 0.46f,
    0.40f, 0.34f, 0.28f, 0.23f, 0.18f, 0.14f, 0.11f, 0.08f, 0.06f, 0.04f, 0.03f, 0.02f, 0.02f, 0.01f, 0.01f, 0.01f,
    0, 0, 0};
// The list stops at 545 nm; the language fills the other 33 elements with zeros.
constexpr float matchZ[count] = {
    0, 0, 0, 0, 0, 0, 0.01f, 0.03f, 0.09f, 0.20f, 0.39f, 0.66f, 0.97f, 1.28f, 1.55f, 1.80f, 1.97f, 2.03f, 1.99f, 1.90f,
    1.75f, 1.55f, 1.32f, 1.03f, 0.77f, 0.57f, 0.42f, 0.30f, 0.22f, 0.16f, 0.11f, 0.08f, 0.06f, 0.04f, 0.03f, 0.02f,
    0.01f, 0.01f};
// clang-format on

} // namespace

float RegularSpectrum::value(float wavelength) const {
    // Written in the negative so that NaN gives 0 too. An empty range also ends here, before the
    // division by end - start.
    if (!(wavelength >= start && wavelength < end)) return 0;
    const float t = (wavelength - start) * float(samples.size() - 1) / (end - start);
    const size_t i = size_t(t);
    // Just below end, rounding can bring t up to the last index, which has no next sample to read.
    // For 557.5 nm t is 39.5, so matchX gives 0.62 + 0.5 * 0.09 = 0.665.
    return i + 1 < samples.size() ? samples[i] + (t - float(i)) * (samples[i + 1] - samples[i]) : 0;
}

Vector colorMatchingAt(float nanometres) {
    constexpr float last = firstWavelength + step * (count - 1);
    auto at = [&](const float(&match)[count]) {
        return RegularSpectrum{firstWavelength, last, match}.value(nanometres);
    };
    return {at(matchX), at(matchY), at(matchZ)};
}

Vector xyzToCieRGB(const Vector& xyz) {
    // These vectors are the columns. Each row adds up to 1, so equal X, Y and Z give equal red,
    // green and blue.
    return Matrix({2.3706727f, -0.5138831f, 0.005298142f}, {-0.90003854f, 1.4253021f, -0.014694884f},
                  {-0.47063425f, 0.088581145f, 1.0093969f}) *
           xyz;
}

Vector blackbodyXYZ(float kelvin) {
    constexpr double hc = 1.9864455003959036e-25, k = 1.3806504e-23, c2 = 89875517873681760.0,
                     twoPiH = 4.1632820292369456e-33;
    double sum[3] = {};
    for (int i = 0; i < count; i++) {
        const double wavelength = (firstWavelength + step * i) * 1e-9; // metres
        // Planck's law in SI units. expm1 keeps its digits where the exponent is small, as at high
        // temperatures.
        const double exitance =
            c2 * twoPiH / std::pow(wavelength, 5) / std::expm1(hc / (wavelength * kelvin * k));
        sum[0] += exitance * matchX[i];
        sum[1] += exitance * matchY[i];
        sum[2] += exitance * matchZ[i];
    }
    return {float(step * sum[0]), float(step * sum[1]), float(step * sum[2])};
}

Color blackbodyColor(float kelvin) {
    const Vector rgb = xyzToCieRGB(blackbodyXYZ(kelvin));
    const Color color(rgb.x, rgb.y, rgb.z);
    return color / color.intensity();
}

float brdfFitCurve(float micrometres, float ior, float abbe) {
    const float d = (ior - 1) / abbe * 0.5234538f;
    // Cauchy's formula, with d as the factor of 1 / wavelength squared. 2.880544 is 1 / 0.5892
    // squared, so at 0.5892 micrometres the terms with d cancel and leave ior.
    return d / (micrometres * micrometres) + (ior - d * 2.880544f);
}

Color getWavelengthWeight(float micrometres) {
    const Vector rgb = xyzToCieRGB(colorMatchingAt(micrometres * 1000));
    // At 0.5 micrometres red is about -0.518 and missing -0.259, which lifts green from 0.675 to
    // 0.934; its factor then makes 2.271.
    const float missing = std::min(rgb.x, 0.0f) / 2; // negative red, which no screen can show
    return {std::max(rgb.x, 0.0f) * 2.1719298f, std::max(rgb.y - missing, 0.0f) * 2.4320545f,
            std::max(rgb.z - missing, 0.0f) * 2.4271784f};
}

} // namespace KUtils
