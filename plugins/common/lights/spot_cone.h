#pragma once

// Lights that shine only inside a cone: on which side of a plane the cone lies, and how far its rays stay
// there.

#include <kelo/light.h>

namespace KUtils {

// The divisor that turns lumens into the colour of a spot whose edge lies between cones with these two
// angles.
double getConeNormalizer(float outer, float inner);

class AcceleratedSpotLightInterface : public AcceleratedLightInterface {
public:
    // axis: unit, where it shines; angle: from edge to edge, at most half a turn
    virtual void getCone(Vector& apex, Vector& axis, float& angle) = 0;

    void getBoundingPlanes(Table<LightPlane>&) override;
    int classifyPlane(const LightPlane&) override;
    void getPlaneDistanceRange(float out[2], const LightPlane&) override;

private:
    struct Cone {
        Vector apex, axis;
        float angle = 0;
    };
    Cone readCone();
};

} // namespace KUtils
