// Another plug-in's mesh, displaced by a texture: either cut into small triangles, or as a map of heights
// over its uv layout, which rays search directly.

#include "geometry/meshplugins/displaced_mesh/height_field_surface.h"
#include "geometry/subdiv/surface/displaced_instance.h"
#include "geometry/subdiv/surface/displaced_surface.h"

#include <kelo/library.h>

namespace KUtils {

// One node's displaced mesh. It borrows the plug-in's weak pointer to the height map, so the
// plug-in has to outlive it.
class DisplacedMeshInstance final : public BaseDisplacedMeshInstance {
public:
    DisplacedMeshInstance(DisplacingGeomSource& plugin, const NodeInfo& node,
                          std::weak_ptr<const DisplacementMap2d>& sharedMap)
        : BaseDisplacedMeshInstance(plugin, node), sharedMap(sharedMap) {}

private:
    // Adds one surface for each segment, all over the same map if there is one. If checkMesh fails
    // or the map was aborted, it returns before adding any.
    void makeSurfaces() override {
        if (!checkMesh(params.vectorMode != scalarMode || params.displace2d)) return;
        // From here on a null map means small triangles. The vector mode has no say in that
        // choice, so displace2d wins over it.
        const std::shared_ptr<const DisplacementMap2d> map = params.displace2d ? getMap() : nullptr;
        if (map && map->wasAborted()) return;
        for (const SurfaceSource& segment : getSegments()) {
            if (map)
                surfaces.push_back(std::make_unique<HeightFieldSurface>(segment, map));
            else
                surfaces.push_back(std::make_unique<DisplacedSurface>(segment));
        }
    }

    // Whichever instance asks first builds the map, and later ones reuse it for as long as some
    // shared pointer still holds it. After that the next call builds it again.
    std::shared_ptr<const DisplacementMap2d> getMap() {
        std::shared_ptr<const DisplacementMap2d> map = sharedMap.lock();
        // Assignment runs from right to left, so map owns the new object before the weak pointer
        // refers to it. The weak pointer alone would let it expire at once.
        if (!map) sharedMap = map = std::make_shared<const DisplacementMap2d>(params, *renderer);
        return map;
    }

    // A reference, so that a map stored by one instance is seen by the others.
    std::weak_ptr<const DisplacementMap2d>& sharedMap;
};

class GeomDisplacedMesh final : public DisplacingGeomSource {
public:
    using DisplacingGeomSource::DisplacingGeomSource;

    void describe(Parameters& table) {
        describeSource(table);
        describeGlobals(table);
        describeQuality(table);
        describeRims(table);
        table.add("vector_displacement", params.vectorMode, 0,
                  "When this is 1, the red, green and blue channels of displacement_tex_color will be used "
                  "to perform "
                  "vector displacement with base 0.5; if this is 2, then the map matches the Mudbox "
                  "displacement maps.");
        table.add("map_channel", params.mapChannel, 0,
                  "The mapping channel to use for vector and 2d displacement.");
        table.add("static_displacement", params.staticInsertion, false,
                  "If true, the resulting triangles of the displacement algorithm will be inserted into the "
                  "rayserver as "
                  "static geometry.");
        describeImageWidth(table);
        describeBounds(table);
        table.add("displace_2d", params.displace2d, false,
                  "Use to enable 2d displacement. Overrides the vector_displacement flag.");
        // Counts grid points, not texels: 256 gives a map of 255 texels a side. The map clamps the
        // value itself, so nothing is checked here.
        table.add("resolution", params.resolution, 256,
                  "Resolution at which to sample the displacement map for 2d displacement.");
        table.add("precision", params.precision, 8, "Increase for curved surfaces to avoid artifacts.");
        table.add("tight_bounds", params.tightBounds, 0,
                  "When this is on, initialization will be slower, but tighter bounds will be computed for "
                  "the displaced "
                  "triangles making rendering faster.");
        table.add("filter_texture", params.filterTexture, false, "Filter the texture for 2d displacement.");
        // The height map uses this only with filter_texture on, and otherwise samples with a blur
        // of 0.
        table.add("filter_blur", params.filterBlur, 0.001f,
                  "The amount of UV space to average for filtering purposes. A value of 1.0 will average thw "
                  "whole texture.");
    }

    // Makes the new frame sample the texture afresh. Resetting a weak pointer frees nothing: a map
    // that is still held elsewhere lives on, but getMap no longer finds it.
    void frameBegin(KeloRenderer* renderer) override {
        DisplacingGeomSource::frameBegin(renderer);
        map.reset();
    }

private:
    KeloStaticGeometry* newInstance(const NodeInfo& node) override {
        // With nothrow a failed allocation gives a null pointer instead of an exception. The map
        // goes in by reference, not as a copy.
        return new (std::nothrow) DisplacedMeshInstance(*this, node, map);
    }

    std::weak_ptr<const DisplacementMap2d> map; // the same for all nodes
};

KeloPluginDesc& geomDisplacedMesh() {
    // Built on the first call; every call returns this same object.
    static PluginType<GeomDisplacedMesh> type("GeomDisplacedMesh", 2006102901,
                                              {StaticGeomSourceInterface::ID, KeloPluginInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomDisplacedMesh", "Displaced mesh plugin for Kelo", KUtils::geomDisplacedMesh)
