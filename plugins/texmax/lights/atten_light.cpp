/*
 * Implements projection, fading with distance and soft shadows for lights with a position. A
 * projector map's point goes into the light's space, through the derived light's
 * getProjectorTransform, and its derivatives come back to world axes. getAttenuation multiplies
 * near fade, far fade and decay into one factor, and sampleShadowShape gives an offset that moves
 * the target of a shadow ray.
 */
#include "plugins/texmax/lights/atten_light.h"

#include "plugins/common/lights/shapes.h"
#include "plugins/texmax/formulas.h"

namespace KUtils {

namespace {

// Two faces of the unit box lie along each pair of axes: the first at -0.5 on the third, the other at 0.5.
constexpr struct { int first, second, across; } facePairs[] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}};

// A point of the unit box's surface, evenly spread over that of a box of this size.
Vector sampleBox(const Vector& size, float u, float v) {
    float areas[3], whole = 0; // of one face of each pair
    for (int i = 0; i < 3; i++) {
        areas[i] = std::abs(size[facePairs[i].first] * size[facePairs[i].second]);
        whole += 2 * areas[i];
    }
    // Written as a negation so that NaN lands here too. With areas[0] and whole both 1, the loop
    // stops at the first face for every u.
    if (!(whole > 0 && std::isfinite(whole))) areas[0] = whole = 1; // the box is a line: any face holds it
    float end = 0, area = 1;
    int face = 0;
    for (int i = 0; i < 6; i++) {
        // An empty face must not be chosen, as its area is the divisor below.
        if (areas[i / 2] == 0) continue;
        face = i;
        area = areas[i / 2];
        end += area;
        // For a box of 2 by 1 by 1 the areas are 2, 2, 1 and whole is 10. With u = 0.45 the target
        // is 4.5, which the running sums 2, 4, 6 pass at the third face.
        if (end >= u * whole) break;
    }
    const auto [first, second, across] = facePairs[face / 2];
    Vector point;
    // The rest of u is used again as a place on the face: (6 - 4.5) / 2 - 0.5 = 0.25 in that
    // example. The clamp catches rounding at the edges.
    point[first] = saturated((end - u * whole) / area) - 0.5f;
    point[second] = v - 0.5f;
    point[across] = float(face % 2) - 0.5f;
    return point;
}

} // namespace

void ProjectorLight::describe(Parameters& table) {
    PhotoPointLight::describe(table);
    table.add("projector_map", projectorMap, noDefault,
              "The picture that the light projects; its uvwgen has to be this light");
}

Transform ProjectorLight::project(const TracePoint& point, bool& valid) const {
    const Transform mapping = getProjectorTransform(toLocal(point));
    // False where the uvw is infinite, as in a spot light's own plane.
    valid = std::isfinite(mapping.offs.x + mapping.offs.y);
    // By the chain rule, the product turns changes per local unit into changes per world unit.
    return valid ? Transform(mapping.m * inverseTransform.m, mapping.offs) : Transform();
}

void AttenLight::describe(Parameters& table) {
    ProjectorLight::describe(table);
    table.add("decay_type", decayType, decayNone, "Decay type (0 - no decay, 1 - linear, 2 - square)");
    table.add("decay_start", decayStart, 1, "Up to this distance the light does not decay, in scene units");
    table.add("near_attenuation", near.on, false, "true to use near attenuation");
    table.add("near_attenuation_start", near.start, 0, "Near attenuation start");
    table.add("near_attenuation_end", near.end, 0, "Near attenuation end");
    table.add("far_attenuation", far.on, false, "true to use far attenuation");
    table.add("far_attenuation_start", far.start, 0, "far attenuation start");
    table.add("far_attenuation_end", far.end, 0, "far attenuation end");
    table.add("shadowShape", shadowShape, shadowBox, "Shape for soft shadows (0 - box, 1 - sphere)");
    table.add("shadowRadius1", boxV, 0, "V-size for box shadows");
    table.add("shadowRadius2", boxW, 0, "W-size for box shadows");
}

float AttenLight::getAttenuation(float distance) const {
    if ((near.on && distance < near.start) || (far.on && distance > far.end)) return 0;
    float share = 1;
    // The exits above leave only distances inside the ramp. If start and end are equal, no ramp is
    // evaluated and the edge is hard.
    if (near.on && distance < near.end) share *= smoothRamp(distance, near.start, near.end);
    if (far.on && distance > far.start) share *= smoothRamp(distance, far.end, far.start);
    if (decayType == decayNone || distance < 1e-6f) return share;
    // With a start of 10, a distance of 20 gives 0.5 for linear decay and 0.25 for square decay.
    const float decay = std::min(decayStart / distance, 1.0f);
    return share * (decayType == decaySquare ? decay * decay : decay);
}

std::optional<LightBounds> AttenLight::getDecayBounds(float halfAngle) const {
    // The bounds scale with decayStart squared, which fits only square decay. Other decays and
    // projected pictures get none.
    if (decayType != decaySquare || projectorMap) return {};
    std::optional<LightBounds> bounds = getPointBounds(halfAngle);
    if (!bounds) return {};
    bounds->box.add(Vector(transform.offs));
    bounds->intensity *= decayStart * decayStart;
    return bounds;
}

Vector AttenLight::sampleShadowShape(KeloContext& ctx, float u, float v) const {
    if (!softShadows) return {};
    const float radius = getShadowRadius(ctx);
    if (shadowShape != shadowBox) return getDirectionAboutZ(2 * u - 1, v) * radius;
    const Vector size(radius, boxV, boxW);
    // The samples lie between -0.5 and 0.5, so the three sizes are whole edge lengths. The box
    // turns with the light, which the sphere above does not need.
    return transform.m * mul(sampleBox(size, u, v), size);
}

} // namespace KUtils
