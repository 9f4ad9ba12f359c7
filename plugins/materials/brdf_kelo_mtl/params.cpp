/*
 * Gives each parameter of the material its public name, the field it belongs to, a default and a
 * help text. The fields are those of KeloMtlParams, from which KeloMtlFrame derives, so the layer
 * code reads them through its material pointer. Some are used as they stand, such as depths and
 * switches; textured ones are used as values at one shading point, held in KeloMtlPoint. The
 * entries follow the layers: base and diffuse, reflection, refraction with fog, translucency,
 * options, and the two interpolation maps.
 */
#include "plugins/materials/brdf_kelo_mtl/params.h"

namespace KUtils {

// The int and float fields have no initialiser in the struct, so their defaults are stated here
// alone. A new plain field needs its entry as well, or nothing here gives it a value.
void KeloMtlParams::describe(Parameters& table) {
    // The numbers are what brdfType holds. One that names no model leaves KeloMtlFrame::model
    // null.
    constexpr ParamHint models = "enum=(0:Phong;1:Blinn;2:Ward)"_hint;
    // Shared by the reflection and refraction entries. With 0 the layer leaves the surface's alpha
    // alone; any other value lets traceForward subtract the background seen through that layer.
    constexpr ParamHint alphaModes = "enum=(0:Color only;1:Color+alpha;2:All channels)"_hint;

    // The colours in KeloMtlPoint are already scaled by the opacity, so the layers must not apply
    // it again.
    table.add("opacity", opacity, 1.0f, "The opacity of the material");
    table.add("diffuse", diffuse, AColor(0.5f, 0.5f, 0.5f, 1), "The diffuse color of the material");
    // evalDiffuse works with 1 - roughness as an exponent: 0 gives the plain cosine, 1 gives an
    // even 0.5 at every angle above the surface.
    table.add("roughness", roughness, 0.0f, "The roughness of the diffuse part of the material");
    table.add("self_illumination", selfIllumination, AColor(0, 0, 0, 1),
              "The self-illumination color of the material");
    // When false, getSelfIllumination returns black for rays with a non-zero giDepth, while the
    // object still glows when seen directly.
    table.add("self_illumination_gi", selfIlluminationGI, true,
              "true if the self-illumination should affect GI");

    table.add("brdf_type", brdfType, 1, "The BRDF type (0 - Phong, 1 - Blinn, 2 - Ward)", models);
    table.add("reflect", reflect, AColor(0, 0, 0, 1), "The reflection color of the material");
    // Below sharpGlossiness the layer spreads many rays over a lobe; from there on it sends a
    // single mirror ray.
    table.add("reflect_glossiness", reflectGlossiness, 1.0f, "The glossiness of the reflections");
    table.add("hilight_glossiness", hilightGlossiness, 1.0f, "The glossiness of the hilights");
    table.add("hilight_glossiness_lock", hilightGlossinessLock, true,
              "true to use the reflection glossiness also for hilights (hilight_glossiness is ignored)");
    // Scales the reflection by the angle, and so also changes what shareLight leaves for
    // refraction and the diffuse layer.
    table.add("fresnel", fresnel, false, "true to enable fresnel reflections");
    table.add("fresnel_ior", fresnelIor, 1.6f, "The ior for calculating the Fresnel term");
    table.add("fresnel_ior_lock", fresnelIorLock, true,
              "true to use the refraction ior also for the Fresnel term (fresnel_ior is ignored)");
    // Squared by getNumSamples: 8 asks for 64 rays and 16 for 256, so doubling it costs four times
    // as much.
    table.add("reflect_subdivs", reflectSubdivs, IntDefault(8, mostSubdivs), "Subdivs for glossy reflectons");
    table.add("reflect_trace", reflectTrace, true, "true to trace reflections and false to only do hilights");
    // With 5, surfaces at depths 0 to 4 trace and one at depth 5 returns reflect_exit_color. The
    // renderer's own limit replaces this when mtl_limitDepth is set.
    table.add("reflect_depth", reflectDepth, 5, "The maximum depth for reflections");
    // Where reflections are traced, any colour but black also makes drawsRay refuse to answer for
    // the surface with one ray.
    table.add("reflect_exit_color", reflectExitColor, Color(),
              "The color to use when the maximum depth is reached");
    // The range of cosines over which highlights fade: with 0.2, a light at cosine 0.05 keeps a
    // quarter of its highlight. At 0 nothing fades.
    table.add("hilight_soften", hilightSoften, 0.0f,
              "How much to soften hilights and reflections at grazing light angles");
    table.add("reflect_dim_distance", dimDistance, 1e18f,
              "How much to dim reflection as length of rays increases");
    table.add("reflect_dim_distance_on", dimDistanceOn, false, "True to enable dim distance");
    // The part of the dim distance over which the fade runs: with distance 100 and 0.25 it starts
    // at 75. At 0 the reflection ends abruptly.
    table.add("reflect_dim_distance_falloff", dimDistanceFalloff, 0.0f, "Fall off for the dim distance");
    table.add("reflect_affect_alpha", reflectAffectAlpha, 0,
              "Determines how reflections affect the alpha channel (0 - opaque alpha; 1 - alpha is taken "
              "from refractions; 2 - all channels are propagated",
              alphaModes);
    // getFrame uses an even frame when the absolute value is under 1e-12 or at least 0.999999, so
    // the two ends of the range show no brushing.
    table.add("anisotropy", anisotropy, 0.0f,
              "The anisotropy for glossy reflections, from -1 to 1 (0.0 is isotropic reflections)");
    // Given from 0 to 1 here, but KeloMtlPoint holds it in degrees and getFrame converts those to
    // radians.
    table.add("anisotropy_rotation", anisotropyRotation, 0.0f,
              "The rotation of the anisotropy axes, from 0.0 to 1.0");
    table.add("anisotropy_derivation", anisotropyDerivation, 0,
              "What method to use for deriving anisotropy axes (0 - local object axis; 1 - a specified uvw "
              "generator)");
    // getFrame takes any number other than 0 or 1 as axis 2.
    table.add("anisotropy_axis", anisotropyAxis, 2,
              "Which local object axis to use when anisotropy_derivation is 0");
    table.add("anisotropy_uvwgen", anisotropyUVWGen, UVWGenInterface::ID,
              "The uvw generator to use for anisotropy when anisotropy_derivation is 1");

    table.add("refract", refract, AColor(0, 0, 0, 1), "The refraction color of the material");
    // Relative to the surrounding medium: setReflectivity divides it by the outer IOR, so 1.6
    // within 1.33 bends like about 1.2.
    table.add("refract_ior", refractIor, 1.6f, "The IOR for refractions");
    table.add("refract_glossiness", refractGlossiness, 1.0f, "Glossiness for refractions");
    table.add("refract_subdivs", refractSubdivs, IntDefault(8, mostSubdivs),
              "Subdivs for glossy refractions");
    table.add("refract_trace", refractTrace, true, "1 to trace refractions; 0 to disable them");
    // Past this depth rays are still traced, but straight on and unbent, unless
    // refract_exit_color_on stops them. For diffuse rays the bounces already made are added to the
    // limit.
    table.add("refract_depth", refractDepth, 5, "The maximum depth for refractions");
    table.add("refract_exit_color", refractExitColor, Color(),
              "The color to use when maximum depth is reached when refract_exit_color_on is true");
    table.add("refract_exit_color_on", refractExitColorOn, false,
              "If false, when the maximum refraction depth is reached, the material is assumed transparent, "
              "instead of terminating the ray");
    table.add("refract_affect_alpha", refractAffectAlpha, 0,
              "Determines how refractions affect the alpha channel (0 - opaque alpha; 1 - alpha is taken "
              "from refractions; 2 - all channels are propagated",
              alphaModes);
    // Shadow rays then pass with the refraction colour less what is reflected. computeRefraction
    // drops caustic photons in return, since they would bring the same light again.
    table.add(
        "refract_affect_shadows", refractAffectShadows, false,
        "true to enable the refraction to affect the shadows cast by the material (as transparent shadows)");
    table.add("dispersion_on", dispersionOn, false, "true to enable dispersion");
    // A lower value spreads the colours further apart.
    table.add("dispersion", dispersion, 50.0f, "abbe value");
    table.add("fog_color", fogColor, Color::white(),
              "The absorption (fog) color: what a centimetre lets through");
    table.add("fog_color_tex", fogColorTex, noDefault, "The absorption (fog) color texture");
    table.add("fog_mult", fogMult, 1.0f, "Multiplier for the absorption");
    table.add("fog_bias", fogBias, 0.0f, "Bias for the absorption");
    table.add("fog_unit_scale_on", fogUnitScaleOn, true,
              "Enable unit scale multiplication, when calculating absorption; if false, fog_color counts per "
              "scene unit");

    // The numbers must match TranslucencyMode. In mode 2, a refract_glossiness of 0.7 sends 0.7 of
    // the light on and leaves 0.3 to light the surface from inside.
    table.add("translucency", translucency, 0,
              "What becomes of light that has come through the object (0 - there is none; 1 - it lights the "
              "surface from inside, and rays enter straight; 2 - refract_glossiness says how much of it goes "
              "on; 3 - it lights the surface from inside)");
    table.add("translucency_color", translucencyColor, AColor(1, 1, 1, 1),
              "Filter color for the translucency effect");
    table.add("translucency_light_mult", translucencyLightMult, 1.0f,
              "A multiplier for the calculated lighting for the translucency effect");
    table.add("translucency_scatter_dir", translucencyScatterDir, 0.5f,
              "Scatter direction (0.0f is backward, 1.0f is forward)");
    table.add("translucency_scatter_coeff", translucencyScatterCoeff, 0.0f,
              "Scattering cone (0.0f - no scattering, 1.0f - full scattering");
    table.add("translucency_thickness", translucencyThickness, 1e18f,
              "Maximum distance to trace inside the object");

    // Has no effect where the point refracts, because there the back of a face means the inside of
    // the object.
    table.add("option_double_sided", doubleSided, true, "true if the material is double-sided");
    // Total reflection inside an object does not depend on this; setReflectivity handles it apart.
    table.add("option_reflect_on_back", reflectOnBack, false,
              "true to compute reflections for back sides of objects");
    table.add("option_glossy_rays_as_gi", glossyRaysAsGI, 1,
              "Specifies when to treat GI rays as glossy rays (0 - never; 1 - only for rays that are already "
              "GI rays; 2 - always");
    // Compared with the layer's weight times the path's weight: a weight of 0.5 on a path worth
    // 0.0015 gives 0.00075, and no ray is sent.
    table.add("option_cutoff", cutoff, 0.001f,
              "Specifies a cutoff threshold for tracing reflections/refractions");
    table.add("option_use_irradiance_map", useIrradianceMap, true,
              "false to perform local brute-force GI calculatons and true to use the current GI engine");
    // With 0, a pure red reflection leaves green and blue for the layers below. With 1, every
    // channel keeps the same share, one minus the reflection's intensity.
    table.add("option_energy_mode", energyMode, 0,
              "Energy preservation mode for reflections and refractions (0 - color, 1 - monochrome)");
    table.add("option_fix_dark_edges", fixDarkEdges, 1,
              "true to fix dark edges for glossy reflections with low samples; only set this to false for "
              "compatibility with older versions");
    table.add("environment_override", environmentOverride, noDefault, "Environment override texture");
    table.add("environment_priority", environmentPriority, 0,
              "Environment override priority (used when several materials override it along a ray path)");

    // computeReflection asks for a map only when this is non-zero and the reflection is glossy. It
    // also counts in drawsRay as a reason not to use a single ray.
    table.add("refl_interpolation_on", reflectMap.on, 0,
              "Stored only: 1 to trace few glossy reflections and interpolate between them");
    table.add("refl_imap_min_rate", reflectMap.minRate, -1,
              "Stored only: the resolution of the first pass; 0 is that of the image, -1 half of it");
    table.add("refl_imap_max_rate", reflectMap.maxRate, 1,
              "Stored only: the resolution of the last pass; 0 is that of the image, -1 half of it");
    table.add("refl_imap_color_thresh", reflectMap.colorThreshold, 0.25f,
              "Stored only: how far colors may differ before more rays are traced");
    table.add("refl_imap_norm_thresh", reflectMap.normalThreshold, 0.4f,
              "Stored only: how far normals may differ before more rays are traced");
    table.add("refl_imap_samples", reflectMap.samples, 20,
              "Stored only: how many values are averaged at a point");
    // computeRefraction asks for a map only when this is non-zero, the refraction is glossy and
    // the ray still bends.
    table.add("refr_interpolation_on", refractMap.on, 0,
              "Stored only: 1 to trace few glossy refractions and interpolate between them");
    table.add("refr_imap_min_rate", refractMap.minRate, -1,
              "Stored only: the resolution of the first pass; 0 is that of the image, -1 half of it");
    table.add("refr_imap_max_rate", refractMap.maxRate, 1,
              "Stored only: the resolution of the last pass; 0 is that of the image, -1 half of it");
    table.add("refr_imap_color_thresh", refractMap.colorThreshold, 0.25f,
              "Stored only: how far colors may differ before more rays are traced");
    table.add("refr_imap_norm_thresh", refractMap.normalThreshold, 0.4f,
              "Stored only: how far normals may differ before more rays are traced");
    table.add("refr_imap_samples", refractMap.samples, 20,
              "Stored only: how many values are averaged at a point");
}

} // namespace KUtils
