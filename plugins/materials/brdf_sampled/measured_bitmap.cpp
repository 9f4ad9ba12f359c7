/*
 * Turns a pair of directions into a single texel fetch. setUp works out how the image is cut into
 * tiles and refuses counts that do not divide its size; it stores the bitmap pointer last, and
 * lookupBRDF takes that pointer as the sign that the layout holds. The lookup goes from the two
 * directions to the half vector, from there to four angles scaled to 0 to 1, and from these to a
 * tile and a place inside it.
 */
#include "plugins/materials/brdf_sampled/measured_bitmap.h"

#include "plugins/common/materials/material.h"

namespace KUtils {

float getAzimuth(const Vector& v) { return saturated(fraction(std::atan2(v.y, v.x) / (2 * pi))); }

bool MeasuredBitmap::setUp(KeloRenderer* renderer, BitmapInterface* image, int thetaDiffSamples,
                           int phiDiffSamples) {
    bitmap = nullptr;
    if (!image) {
        warn(renderer, "[BRDFSampled] No bitmap specified\n");
        return false;
    }
    image->getSize(width, height);
    if (width <= 0 || height <= 0) {
        warn(renderer, "[BRDFSampled] No bitmap dimensions specified\n");
        return false;
    }
    // With no counts given, a 1024 x 256 image becomes 4 tiles of 256 x 256 in one row.
    const bool told = thetaDiffSamples != 0 || phiDiffSamples > 1;
    thetaDiffTiles = told ? thetaDiffSamples : width / height;
    phiDiffRes = told ? phiDiffSamples : height;
    // The tests for less than 1 come first, or the remainders could divide by zero; an image
    // narrower than it is high gives 0 tiles by default and ends here.
    if (thetaDiffTiles < 1 || phiDiffRes < 1 || width % thetaDiffTiles || height % phiDiffRes) {
        warn(renderer,
             "Sampling bitmap resolution (%i x %i) does not match the given number of angular samples (%i x "
             "%i)\n",
             width, height, thetaDiffTiles, phiDiffRes);
        return false;
    }
    thetaHalfRes = width / thetaDiffTiles;
    phiHalfTiles = height / phiDiffRes;
    bitmap = image;
    return true;
}

Color MeasuredBitmap::lookupBRDF(const Vector& view, const Vector& light) const {
    if (!bitmap) return {};
    auto angleOf = [](float cosine) { return saturated(std::acos(saturated(cosine)) * (2 / pi)); };
    const Vector half = normalize0(view + light), across = cross(half, Vector(0, 0, 1));
    // A half vector along the normal has no azimuth; this binormal is the one for a tilt towards
    // x, which matches the azimuth of 0 that atan2 gives there.
    const Vector binormal = across.lengthSqr() > 1e-12 ? normalize0(across) : Vector(0, -1, 0);
    const float phiDiff =
        saturated(std::abs(std::atan2(dot(view, binormal), dot(view, cross(half, binormal)))) / pi);

    auto place = [](float ofTiles, int tiles, float inTile, int size) {
        // An angle of exactly 1 would name a tile past the end, hence the limit. With 4 tiles of
        // 256, 0.6 picks tile 2, and 0.5 within it gives column 640.
        return (float(std::min(int(ofTiles * float(tiles)), tiles - 1)) + inTile) * float(size);
    };
    const float uv[2] = {place(angleOf(dot(half, view)), thetaDiffTiles, angleOf(half.z), thetaHalfRes) /
                             float(width),
                         place(getAzimuth(half), phiHalfTiles, phiDiff, phiDiffRes) / float(height)};
    AColor value;
    bitmap->getColor(value, uv, 0);
    return value.color;
}

} // namespace KUtils
