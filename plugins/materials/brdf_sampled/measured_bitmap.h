#pragma once

// Measured reflectance as an image. Its columns of tiles are the angles between the view and the half vector,
// and within a tile those between the half vector and the normal; its rows are the azimuths of the two.

#include <kelo/texture.h>

namespace KUtils {

class MeasuredBitmap {
public:
    // Counts of 0 and 1 stand for square tiles in one row. False, with a warning, where the image does not
    // fit: lookupBRDF is then black.
    bool setUp(KeloRenderer*, BitmapInterface*, int thetaDiffSamples, int phiDiffSamples);

    // BRDF x cosine x 2 pi, for unit directions that point away from the surface, whose normal is z.
    Color lookupBRDF(const Vector& view, const Vector& light) const;

private:
    BitmapInterface* bitmap = nullptr;
    int width = 0, height = 0;
    int thetaHalfRes = 0, phiHalfTiles = 0, thetaDiffTiles = 0, phiDiffRes = 0;
};

float getAzimuth(const Vector&); // in turns, from 0 to 1

} // namespace KUtils
