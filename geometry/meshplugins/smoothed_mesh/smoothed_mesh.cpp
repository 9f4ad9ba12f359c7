// Another plug-in's mesh, smoothed by subdivision, and perhaps displaced. Two triangles with a hidden edge
// between them count as a quad.

#include "geometry/subdiv/surface/displaced_instance.h"
#include "geometry/subdiv/surface/smoothed_surface.h"

#include <kelo/library.h>

namespace KUtils {

// Turns another plug-in's mesh into subdivision surfaces, one for each segment that getSegments()
// gives, and holds them in the inherited list surfaces. The list is filled in one of two ways:
// makeSurfaces() builds with the plug-in's own settings, while addTo() builds with fixed ones for
// a primitive that takes the mesh in, and removeFrom() undoes that. The plug-in class below
// describes the parameters, resolves the displacement and creates the instances, which read its
// smoothing settings by reference.
class SmoothedMeshInstance final
    : public WithInterfaces<BaseDisplacedMeshInstance, DynamicGeometryInterface> {
public:
    SmoothedMeshInstance(DisplacingGeomSource& plugin, const NodeInfo& node, const SmoothingParams& smoothing)
        : WithInterfaces(plugin, node), smoothing(smoothing) {}

    void prepareDynamicShadeData(KeloRenderer* compiler, const TraceTransform* placements, const double* when,
                                 int count) override {
        prepare(compiler, placements, when, count);
    }
    void releaseShadeData(KeloRenderer* compiler) override { clear(compiler); }
    int buildMovingDynamicMeshes(KeloRenderer*, int thread, DynamicRaycaster<MovingBox>* collector,
                                 GeometryGenerator* inside, GeometryGenerator*) override {
        return addTo(*collector, thread, inside);
    }
    int buildStaticDynamicMesh(KeloRenderer*, int thread, DynamicRaycaster<StaticBox>* collector,
                               GeometryGenerator* inside, GeometryGenerator*) override {
        return addTo(*collector, thread, inside);
    }
    void releaseMovingDynamicMeshes(KeloRenderer*, int thread,
                                    DynamicRaycaster<MovingBox>* collector) override {
        removeFrom(*collector, thread);
    }
    void releaseStaticDynamicMesh(KeloRenderer*, int thread,
                                  DynamicRaycaster<StaticBox>* collector) override {
        removeFrom(*collector, thread);
    }

private:
    void makeSurfaces() override {
        // Vectors in object space do not depend on the directions of the map, so checkMesh() is
        // told whether the map matters.
        const bool alongTheMap = params.displacesByVectors() && params.vectorMode != objectSpaceMode;
        // A mesh that fails the check leaves the list as it was, without surfaces from this call.
        if (!checkMesh(alongTheMap)) return;
        for (const SurfaceSource& segment : getSegments())
            surfaces.push_back(std::make_unique<SmoothedSurface>(segment, smoothing));
    }

    // Adds the mesh to another primitive, where it is always smoothed with the same settings. Returns how
    // many primitives were added.
    template<class Box> int addTo(DynamicRaycaster<Box>& collector, int thread, GeometryGenerator* inside) {
        // A filled list adds nothing more, so a second build call returns 0. The surfaces added
        // here are therefore of one box type, and removeFrom() can judge them by the first.
        if (!surfaces.empty()) return 0;
        for (const SurfaceSource& source : getSegments()) {
            // With MovingBox a still segment gives false != true and is skipped; with StaticBox
            // the moving ones are.
            if (source.segment.moving != std::is_same_v<Box, MovingBox>) continue;
            // The member smoothing is not used here, so preserve_map_borders and classic_catmark
            // have no effect inside another primitive.
            auto surface =
                std::make_unique<SmoothedSurface>(source, SmoothingParams{int(MapBorders::internal), false});
            // Taken before the move: the surface stays at its address when the list takes
            // ownership, so the reference remains good for insert().
            DynamicPrimitive<Box>& root = surface->template getRoot<Box>();
            surfaces.push_back(std::move(surface));
            collector.insert(thread, &root, inside, collector.newRayID());
        }
        return int(surfaces.size());
    }
    template<class Box> void removeFrom(DynamicRaycaster<Box>& collector, int thread) {
        // Nothing to do when the list is empty or holds the other box type, so a caller may
        // release both kinds in turn.
        if (surfaces.empty() || surfaces[0]->segment.moves() != std::is_same_v<Box, MovingBox>) return;
        resetSampler();
        // The roots must leave the ray caster before clear() destroys their surfaces, or it would
        // keep pointers to freed memory.
        for (const auto& surface : surfaces)
            collector.remove(thread, &static_cast<SmoothedSurface&>(*surface).getRoot<Box>());
        surfaces.clear();
    }

    // Refers to the plug-in's member, so the plug-in must outlive its instances.
    const SmoothingParams& smoothing;
};

class GeomStaticSmoothedMesh final : public DisplacingGeomSource {
public:
    using DisplacingGeomSource::DisplacingGeomSource;

    void describe(Parameters& table) {
        describeSource(table);
        describeRims(table);
        table.add("vector_displacement", params.vectorMode, 0,
                  "When this is 1, the red, green and blue channels of displacement_tex_color will be used "
                  "to perform "
                  "vector displacement with base 0.5; if this is 2, then the map matches the Mudbox "
                  "displacement maps in "
                  "absolute tangent space; 3 - vector displacement in object space.");
        table.add("map_channel", params.mapChannel, 0, "The mapping channel to use for vector displacement.");
        describeImageWidth(table);
        describeGlobals(table);
        table.add("static_subdiv", params.staticInsertion, false,
                  "True if the resulting triangles of the subdivision algorithm will be inserted into the "
                  "rayserver as "
                  "static geometry.");
        describeQuality(table);
        describeBounds(table);
        table.add("preserve_map_borders", smoothing.mapBorders, SmoothingParams::asTheMeshSays,
                  "The valid values are: -1 - not set; 0 - none; 1 - internal; 2 - all");
        table.add(
            "classic_catmark", smoothing.classic, 0,
            "If equal to 1 then the classical Catmull-Clark masks will be used for meshes which contain only "
            "quadrangles.");
    }

    DisplacementParams getDisplacementParams(KeloRenderer* renderer) override {
        DisplacementParams resolved = DisplacingGeomSource::getDisplacementParams(renderer);
        // The displacement texture may also supply rest positions. One that does not offer the
        // interface, like FormulaTexture with an empty rest list, leaves this null.
        resolved.restPositions =
            queryInterface<RestPositionInterface>(getConnected("displacement_tex_color"));
        return resolved;
    }

private:
    KeloStaticGeometry* newInstance(const NodeInfo& node) override {
        return new SmoothedMeshInstance(*this, node, smoothing);
    }

    SmoothingParams smoothing;
};

KeloPluginDesc& geomStaticSmoothedMesh() {
    static PluginType<GeomStaticSmoothedMesh> type("GeomStaticSmoothedMesh", 2005072401,
                                                   {StaticGeomSourceInterface::ID, KeloPluginInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomStaticSmoothedMesh", "Static smoothed mesh plugin for Kelo",
                    KUtils::geomStaticSmoothedMesh)
