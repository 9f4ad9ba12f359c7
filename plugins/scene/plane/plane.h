#pragma once

// A plane without edges, which rays meet by one division. It doesn't move during a frame: it stays where its
// node is when the shutter opens.

#include "sdk/plugin/with_interfaces.h"

#include <kelo/geometry.h>

namespace KUtils {

// The plane z = 0 of a frame in the node's space. A unit of uvw spans 100 units of that frame.
class PlaneSource : public WithInterfaces<KeloStaticGeomSource, InfiniteGeomGenInterface> {
public:
    using WithInterfaces::WithInterfaces;

    KeloStaticGeometry* createInstance(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                                       Table<LightInterface*>* lights, const TraceTransform& baseTransform,
                                       int objectID, const char* userAttributes,
                                       int primaryVisibility) override;
    void deleteInstance(KeloStaticGeometry* instance) override { delete instance; }

    virtual TraceTransform getFrame() const { return TraceTransform::identity(); }
};

} // namespace KUtils
