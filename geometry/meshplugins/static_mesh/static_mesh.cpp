// A triangle mesh given by parameters: vertices, faces, normals, uvw sets, material ids, velocities.

#include "geometry/mesh/mesh_info.h"
#include "geometry/mesh/mesh_instance.h"
#include "geometry/mesh/shared_objects.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

// Holds a triangle mesh as parameters and hands it out in two forms: instances placed in the
// scene, and mesh data for one time or for the way between two times. Mesh data is shared through
// meshes and ways, so a request for times already held gets the existing object, and what is
// obtained from a get method goes back through the matching release method. frameBegin() has to
// run before mesh data is requested, because it sets moving, which decides whether getMeshParams()
// passes the velocities on.
class GeomStaticMesh : public WithInterfaces<KeloStaticGeomSource, MeshInfoInterface,
                                             PrimaryVisibilityInterface, GeomMeshInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.addList("vertices", paramtype_vector, "The position of each vertex");
        table.addList("faces", paramtype_int, "Three indices into vertices for each triangle");
        table.addList("normals", paramtype_vector, "The normals that faceNormals names");
        table.addList("faceNormals", paramtype_int, "Three indices into normals for each triangle");
        table.addList("map_channels", paramtype_list,
                      "A list of mapping channels; each channel itself is a list of 3 elements - the channel "
                      "index, the channel vertices and the channel faces.");
        table.addList("map_channels_names", paramtype_string,
                      "A list containing the names of the mapping channels.");
        table.addList("edge_visibility", paramtype_int,
                      "A list of edge visibility flags, each integer in the list has edge visibility "
                      "information for 10 consecutive faces");
        table.addList("face_mtlIDs", paramtype_int, "Material IDs for each face");
        table.addList("smooth_derivs", paramtype_list,
                      "A list of mapping channels with smooth derivs; this can also be a single boolean "
                      "value to specify whether all channels are smooth.");
        // Unbound parameters have no field in this class. getMeshParams() passes this one on as a
        // parameter, and the default of -1 means no welding.
        table.addUnbound<float>(
            "weld_threshold", -1,
            "If this parameter is present, the vertices of the mesh which are within the given threshold of "
            "one another will be welded. If absent or negative, no welding is performed.");
        table.addUnbound<PluginBase*>(
            "reference_mesh", StaticGeomSourceInterface::ID,
            "The reference mesh which is used to calculate the uvw coordinates when a 3d placement is used.");
        table.addUnbound<TraceTransform>("reference_transform", inWorld(),
                                         "The transform of the reference mesh.");
        // This flag and the next two are bound to fields, which the getters further down return
        // unchanged.
        table.add("primary_visibility", primaryVisibility, true, "false to hide the mesh from the camera");
        table.add("dynamic_geometry", dynamicGeometry, false,
                  "When this flag is true Kelo will use dynamic geometry for this mesh(instead of copying "
                  "the mesh many times in the BSP tree, only the bounding box will be present many times and "
                  "ray intersections will occur in a separate object space BSP tree)");
        table.add("environment_geometry", environmentGeometry, false,
                  "When this flag is true Kelo will use this geometry as part of the background(for example, "
                  "this will be included in matte objects.");
        table.addUnbound<bool>(
            "smooth_uv_borders", true,
            "true to smooth UVs at mesh borders when rendering this mesh as a subdivision surface");
        table.addUnbound<bool>("smooth_uv", true,
                               "true to smooth UVs when rendering this mesh as a subdivision surface");
        table.addUnbound<std::vector<Vector>>("velocities", Vector(),
                                              "Per vertex velocities, taken from a ColorSet in Maya");
        table.addList("first_poly_vertices", paramtype_int,
                      "For each polygon of several triangles, the vertex at which its outline starts");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloPluginInterface::frameBegin(renderer);
        KeloPluginParameter* velocities = paramList.getParam("velocities");
        // A missing parameter or an empty list at the frame's time both count as not moving. The
        // answer holds until the next frameBegin().
        moving = velocities && velocities->getCount(renderer->getFrameData()->t) > 0;
    }

    KeloStaticGeometry* createInstance(MaterialInterface* material, BSDFInterface* bsdf, int renderID,
                                       VolumetricInterface* volumetric, Table<LightInterface*>* lights,
                                       const TraceTransform& baseTransform, int objectID,
                                       const char* userAttributes, int visible) override {
        // When memory runs out the caller gets a null pointer instead of an exception.
        return new (std::nothrow) MeshInstance(this, material, bsdf, renderID, volumetric, lights,
                                               baseTransform, objectID, userAttributes, visible);
    }
    void deleteInstance(KeloStaticGeometry* instance) override { delete instance; }

    MeshInfo* getMeshInfo(double time) override {
        // Times are compared by sameTime() and not by ==. Users of one time share one mesh.
        if (DefMeshInfo* mesh = meshes.find([=](DefMeshInfo& m) { return sameTime(m.getTime(), time); }))
            return mesh;
        // getMeshParams() runs before the new mesh joins the list, so its search for the earliest
        // time sees just the older ones. No update() is called here.
        return meshes.add(std::make_unique<DefMeshInfo>(getMeshParams(time), time));
    }
    // The cast holds because getMeshInfo() makes nothing but DefMeshInfo objects; a mesh from
    // another plug-in must not be passed in.
    void releaseMeshInfo(MeshInfo* mesh) override { meshes.release(static_cast<DefMeshInfo*>(mesh)); }

    MovingMeshInfo* getMovingMeshInfo(double t0, double t1) override {
        // Both ends must match, in order: a way from 0 to 1 serves neither 1 to 0 nor 0 to 2.
        auto matches = [=](DefMovingMeshInfo& way) {
            return sameTime(way.getStartMesh()->getTime(), t0) && sameTime(way.getEndMesh()->getTime(), t1);
        };
        if (DefMovingMeshInfo* way = ways.find(matches)) return way;
        // The way keeps both meshes in use until releaseMovingMeshInfo() gives them back. If t0
        // equals t1, both pointers name one mesh, which is requested twice here and released twice
        // there.
        MeshInfo *start = getMeshInfo(t0), *end = getMeshInfo(t1);
        // Both meshes are brought up to date before the way is built from them, since
        // getMeshInfo() does not do it.
        start->update(nullptr);
        end->update(nullptr);
        return ways.add(std::make_unique<DefMovingMeshInfo>(start, end));
    }
    void releaseMovingMeshInfo(MovingMeshInfo* way) override {
        // The list hands the way back when its last user is gone. Until then the result is null
        // and the two meshes stay in use.
        auto last = ways.release(static_cast<DefMovingMeshInfo*>(way));
        if (!last) return;
        // The pointers are read now because the way, which knows them, is destroyed next.
        MeshInfo *start = last->getStartMesh(), *end = last->getEndMesh();
        // Destroys the way while the meshes it refers to still exist; releasing them first could
        // leave it with dangling pointers.
        last = nullptr;
        releaseMeshInfo(start);
        releaseMeshInfo(end);
    }

    int getPrimaryVisibility() override { return primaryVisibility; }
    int isDynamicGeometry() override { return dynamicGeometry; }
    int isEnvironmentGeometry() override { return environmentGeometry; }
    int hasVelocities() override { return moving; }

private:
    MeshInfoParams getMeshParams(double time) {
        MeshInfoParams params;
        params.vertices = paramList.getParam("vertices");
        params.faces = paramList.getParam("faces");
        params.normals = paramList.getParam("normals");
        params.faceNormals = paramList.getParam("faceNormals");
        params.mapChannels = paramList.getParam("map_channels");
        params.mapChannelNames = paramList.getParam("map_channels_names");
        params.edgeVisibility = paramList.getParam("edge_visibility");
        params.faceMaterialIDs = paramList.getParam("face_mtlIDs");
        params.smoothDerivatives = paramList.getParam("smooth_derivs");
        params.weldThreshold = paramList.getParam("weld_threshold");
        params.smoothUVBorders = paramList.getParam("smooth_uv_borders");
        params.smoothUV = paramList.getParam("smooth_uv");
        params.firstPolygonVertices = paramList.getParam("first_poly_vertices");
        // A plug-in without a name gives an empty string instead of a null pointer.
        params.meshName = getName() ? getName() : "";
        // Without velocities neither of these two fields is set, and they keep their defaults.
        if (moving) {
            // Velocities move the vertices from the time of the earliest mesh in use.
            double earliest = 1e18;
            meshes.forEach([&](DefMeshInfo& mesh) { earliest = std::min(earliest, mesh.getTime()); });
            // With meshes in use at 0 and 0.5, a request for 1 gets base time 0. With none in use
            // the search leaves 1e18, and the requested time becomes the base, so the first mesh
            // is its own starting point.
            params.velocityBaseTime = earliest < 1e18 ? earliest : time;
            params.velocities = paramList.getParam("velocities");
        }
        return params;
    }

    SharedObjects<DefMeshInfo> meshes;
    // Declared after meshes and therefore destroyed before it, so that remaining ways go before
    // the meshes they point to.
    SharedObjects<DefMovingMeshInfo> ways;
    int primaryVisibility, dynamicGeometry, environmentGeometry;
    bool moving = false;
};

KeloPluginDesc& geomStaticMesh() {
    static PluginType<GeomStaticMesh> type("GeomStaticMesh", 2004101812, {StaticGeomSourceInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomStaticMesh", "Static mesh plugin for Kelo", KUtils::geomStaticMesh)
