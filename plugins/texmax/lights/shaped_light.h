#pragma once

// A light whose beam is round or rectangular: whole inside the hot spot, and fading from there to its edge.

#include "plugins/texmax/formulas.h"
#include "plugins/texmax/lights/atten_light.h"

namespace KUtils {

class ShapedLight : public AttenLight {
public:
    using AttenLight::AttenLight;

    void describe(Parameters& table) {
        AttenLight::describe(table);
        table.add(
            "fallsize", fallSize, 1,
            "The entire spot cone, in radians; of a LightDirectMax the radius of the beam, in scene units");
        table.add("hotspot", hotSpot, 0, "The hotspot");
        table.add("shape_type", shape, circle, "The shape of the beam (0 - circular, 1 - rectangular)");
        table.add("rect_aspect", aspect, 1, "Aspect for the rectangle shape");
        table.add("overshoot", overshoot, false, "true if the light is not limited in the beam");
    }

protected:
    enum Shape : int { circle, rectangle };

    // The beam's strength, from 0 to 1, at a point of its cross-section.
    float beamRect(float x, float y) const {
        const float a = std::abs(x / extentX), b = std::abs(y / extentY), hot = hotSpot / fallSize;
        if (!(a <= 1 && b <= 1)) return 0;
        const auto getRest = [hot](float t) { return t > hot ? (1 - t) / (1 - hot) : 1; };
        return smoothCurve(getRest(a) * getRest(b));
    }

    float fallSize = 1, hotSpot = 0; // whole angles of a cone, radii of a parallel beam
    int shape = circle;
    float aspect = 1;
    int overshoot = 0;
    float extentX = 0, extentY = 0; // half the cross-section, for a cone at distance 1; set by frameBeginHook
};

} // namespace KUtils
