#pragma once

// The light on a surface that the camera sees, taken apart for the render channels. Lights and BRDFs know
// nothing of it.
//
//     Lighting = Diffuse x Raw Light      Shadow = Diffuse x Raw Shadow      GI = Diffuse x Raw GI
//     Total Light = Lighting + GI         what lights give = Lighting + Specular

#include <kelo/bsdf.h>
#include <kelo/fragment.h>

namespace KUtils {

bool wantsLightApart(const KeloContext&);

// Direct light on one side of the hit, and its channels.
Color evalLightApart(KeloContext&, BRDFSampler&);

void writeIndirectLight(Fragment&, const Color& light, const Color& diffuse);

// Diffuse rays find lights too, and bring part of the point's direct light: these channels want it apart.
bool wantsFoundLightApart(const KeloContext&);
// It is part of what writeIndirectLight gets.
void moveToDirectLight(Fragment&, const Color& found, const Color& diffuse);

// For a surface whose layers have not told their normal themselves.
void completeBumpNormal(KeloContext&, BSDFSampler&);

} // namespace KUtils
