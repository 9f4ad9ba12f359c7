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

// Returns the direct light on one side of the hit, and writes its channels.
Color evalLightApart(KeloContext&, BRDFSampler&);

void writeIndirectLight(KeloContext&, const Color& light);

// Whether a channel wants to know which part of the diffuse rays' light they have found on lights: that part
// is direct light of the point, not GI.
bool wantsFoundLightApart(const KeloContext&);
// found: the light that diffuse rays have found on lights. writeIndirectLight counts it as GI, so it is taken
// off there.
void moveToDirectLight(KeloContext&, const Color& found);

// Writes the bump normal where the surface's layers have not written it themselves.
void completeBumpNormal(KeloContext&, BSDFSampler&);

} // namespace KUtils
