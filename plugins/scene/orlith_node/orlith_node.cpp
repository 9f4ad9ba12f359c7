// A scene node: a geometry plug-in with a material, at a place that may change while the shutter is open.

#include "plugins/common/material_interfaces.h"
#include "plugins/common/scene_plugins.h"
#include "sdk/params/def_params.h"
#include "sdk/plugin/plugin_manager.h"

#include <kelo/library.h>
#include <kelo/material.h>
#include <kelo/mesh.h>
#include <kelo/sequence.h>

namespace KUtils {

// In a frame, frameBegin chooses the geometry and volume to render, compileGeometry makes and
// places the instance, clearGeometry removes it and frameEnd drops the displaced mesh. An instance
// may outlive its frame if keepsGeometry allows; frameBegin then only hands it fresh materials,
// volume and lights. The node owns the light table and the displaced mesh with its parameters,
// while the instance belongs to the source that made it.
class OrlithSceneNode : public WithInterfaces<KeloGeomGen, TopLevelPluginInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        // Unbound parameters have no member behind them. They are looked up in paramList when
        // needed, as the transform is read at several times and a missing light list differs from
        // an empty one.
        table.addUnbound<TraceTransform>("transform", inWorld(), "The placement of the object in the scene");
        table.add("geometry", geometry, StaticGeomSourceInterface::ID, "The shape of the object");
        table.add("material", material, MaterialInterface::ID, "The material of the object");
        table.add("volume", volume, VolumetricInterface::ID,
                  "The fog inside the object, unless its material brings its own");
        table.add("nsamples", sampleCount, IntDefault(0, mostMotionSamples), "Number of transform samples");
        table.addUnbound<KeloPluginList>("lights", LightInterface::ID,
                                         "The lights that shine on the object; without this list, all do");
        table.addUnbound<bool>("visible", true,
                               "true if the object is renderable (visible) and false otherwise; it only "
                               "makes sense to use this parameter if it is animated, or if another object "
                               "depends on this node but it must not be rendered");
        table.add("objectID", objectID, -1,
                  "This can be used to give instances of nodes an identifier - if -1 is provided then a "
                  "unique runtime render id will be calculated");
    }

    PluginInterface* newInterface(InterfaceID id) override {
        // Only a compiled instance can answer this; without one the request goes on to the base
        // class.
        if (id == InvertMappingInterface::ID && instance) return instance->newInterface(id);
        if (id == InfiniteGeomGenInterface::ID) {
            // The member can still be null here, and frameEnd sets it to null again, so the object
            // is then taken straight from the parameter list.
            KeloPluginParameter* given = geometry ? nullptr : paramList.getParam("geometry");
            if (given) geometry = given->getObject(0, 0);
            return queryInterface(geometry, id);
        }
        return WithInterfaces::newInterface(id);
    }

    void renderBegin(KeloRenderer* renderer) override {
        // Drawn once for the render, so the ID stays the same from frame to frame, also for an
        // instance that is kept.
        renderID = renderer->getSequenceData()->rayServer->newRayID();
        paramList.cacheParams(0, TracePoint());
    }
    void frameBegin(KeloRenderer* renderer) override {
        KeloGeomGen::frameBegin(renderer);
        // Cleared first, because createDisplacedMesh sets effectiveGeometry only if it succeeds;
        // compileGeometry takes null to mean the plain geometry.
        effectiveGeometry = effectiveVolume = nullptr;
        manager = getScenePluginManager(renderer);
        if (manager)
            createDisplacedMesh(renderer);
        else
            warn(renderer,
                 "EXT_PLUGIN_RENDERER / EXT_KELORENDERER_SCENEACCESS not supported - custom OrlithNode "
                 "functionality is not supported.");
        auto* provider = findInMaterial<OrlVolumeProviderInterface>(material);
        // The provider may still return null, in which case the node's own volume is used.
        if (provider && provider->hasVolumes()) effectiveVolume = provider->getProvidedVolume();
        if (!effectiveVolume) effectiveVolume = volume;
        // Without a kept instance there is nothing to update: compileGeometry reads the lights
        // itself.
        if (!instance) return;
        // This replaces the table that the instance was given a raw pointer to, so setInstanceInfo
        // has to follow with the new one.
        readLights();
        instance->setInstanceInfo(
            queryInterface<MaterialInterface>(material), queryInterface<BSDFInterface>(material), renderID,
            queryInterface<VolumetricInterface>(effectiveVolume), lights.get(), knownObjectID());
    }
    void frameEnd(KeloRenderer* renderer) override {
        if (displacedMesh) {
            // renderEnd pairs with the renderBegin at the end of createDisplacedMesh, which is not
            // reached if a parameter was refused.
            if (displacedMeshBegun) getKeloPlugin(displacedMesh)->renderEnd(renderer);
            manager->deletePlugin(displacedMesh);
        }
        displacedMesh = nullptr;
        displacedMeshBegun = false;
        // Only after the mesh is deleted, because it was given plain pointers to these parameters.
        displacementParams.clear();
        manager = nullptr;
        geometry = effectiveGeometry = nullptr;
    }

    void compileGeometry(KeloRenderer* renderer) override {
        // Set first so that, after any early return below, clearGeometry finds nothing to delete.
        instance = nullptr;
        if (!geometry) return;
        if (!effectiveGeometry) effectiveGeometry = geometry;
        const double now = renderer->getFrameData()->t;
        KeloPluginParameter* visible = paramList.getParam("visible");
        // Visibility is decided once, at the frame's own time, and does not change within the
        // shutter interval. A node without the parameter is visible.
        if (visible && !visible->getBool(0, now)) return;

        // Kept in a member because clearGeometry must give the instance back to the same source,
        // which may be the displaced mesh and not `geometry`.
        source = queryInterface<StaticGeomSourceInterface>(effectiveGeometry);
        auto* shading = queryInterface<MaterialInterface>(material);
        auto* bsdf = queryInterface<BSDFInterface>(material);
        const char* name = nameForMessages();
        if (!source) return warn(renderer, "No geometry source specified for node \"%s\"\n", name);
        // Either interface is enough; only a material that has neither stops the node.
        if (!shading && !bsdf) return warn(renderer, "No material or BSDF specified for node \"%s\"\n", name);
        readLights();

        // The transform here is the identity because the real placements, possibly several, follow
        // in compile.
        instance = source->createInstance(shading, bsdf, renderID,
                                          queryInterface<VolumetricInterface>(effectiveVolume), lights.get(),
                                          TraceTransform::identity(), knownObjectID(), nullptr, 1);
        if (!instance) return;
        const Placements placements = readPlacements(renderer);
        // The arrays live only until this function returns.
        instance->compile(renderer, placements.transforms.data(), placements.times.data(),
                          int(placements.times.size()));
    }
    void clearGeometry(KeloRenderer* renderer) override {
        if (instance) {
            // The order is clear, then delete, and only then the light table, to which the
            // instance has a pointer.
            instance->clear(renderer);
            source->deleteInstance(instance);
        }
        instance = nullptr;
        lights = nullptr;
    }

    bool keepsGeometry() override {
        // A displaced mesh is deleted in frameEnd, so an instance made from it cannot last into
        // the next frame.
        return instance && !displacedMesh &&
               (queryInterface<MaterialInterface>(material) || queryInterface<BSDFInterface>(material));
    }

    int getRenderID(KeloContext&) override { return renderID; }
    int getMaterialValue(KeloContext& ctx) override {
        auto* shading = queryInterface<MaterialInterface>(material);
        // A material that offers only a BSDF has the value 0.
        return shading ? shading->getMaterialID(ctx) : 0;
    }
    int getObjectID(KeloContext&) override { return knownObjectID(); }
    virtual PluginBase* getEffectiveGeometry() { return effectiveGeometry; }

private:
    // The two vectors run in step: transforms[i] is the placement at times[i].
    struct Placements {
        std::vector<TraceTransform> transforms;
        std::vector<double> times;
    };

    template<class... Args> static void warn(KeloRenderer* renderer, const char* format, Args... args) {
        // Without a progress callback the message is dropped.
        if (ProgressCallback* progress = renderer->getSequenceData()->progress)
            progress->WarningMsg(format, args...);
    }
    // The result goes to a %s, which must not get a null pointer.
    const char* nameForMessages() { return getName() ? getName() : ""; }
    int knownObjectID() const { return objectID == -1 ? renderID : objectID; }

    Placements readPlacements(KeloRenderer* renderer) {
        const KeloFrameData& frame = *renderer->getFrameData();
        const int count = determineMotionBlurSamples(renderer->getSequenceData(), sampleCount);
        KeloPluginParameter* transform = paramList.getParam("transform");
        Placements placements;
        for (int i = 0; i < count; i++) {
            // Samples include both ends of the interval: 3 samples from 10 to 12 fall at 10, 11
            // and 12. A single sample takes the frame's own time, which also avoids dividing by
            // count - 1 = 0.
            const double time =
                count == 1 ? frame.t
                           : frame.frameStart + double(i) / (count - 1) * (frame.frameEnd - frame.frameStart);
            TraceTransform placement =
                transform ? transform->getTransform(0, time) : TraceTransform::identity();
            // Taken off every sample alike, so the motion between samples is unchanged.
            placement.offs -= frame.getSceneOffset();
            placements.transforms.push_back(placement);
            placements.times.push_back(time);
        }
        return placements;
    }

    // If "lights" isn't set, every light shines on the node. If it is an empty list, none does.
    void readLights() {
        KeloPluginParameter* list = paramList.getParam("lights");
        // The -1 keeps a missing list apart from an empty one: it leaves the pointer null, while 0
        // makes a table with no entries.
        const int count = list ? list->getCount(0) : -1;
        lights = count < 0 ? nullptr : std::make_unique<Table<LightInterface*>>();
        for (int i = 0; i < count; i++) lights->append(queryInterface<LightInterface>(list->getObject(i, 0)));
    }

    // If the material displaces, a GeomDisplacedMesh around the node's geometry stands in for it during this
    // frame.
    void createDisplacedMesh(KeloRenderer* renderer) {
        auto* provider = findInMaterial<OrlDisplacementProviderInterface>(material);
        if (!provider || !provider->hasDisplacement()) return;
        // On this return, as on the later ones, effectiveGeometry stays null and the node renders
        // undisplaced.
        if (geometry && !queryInterface<MeshInfoInterface>(geometry))
            return warn(renderer, "The geometry of node \"%s\" is no mesh; it is not displaced.",
                        nameForMessages());
        OrlDisplacementSettings settings;
        provider->getDisplacementSettings(&settings);
        displacedMesh = createScenePlugin("GeomDisplacedMesh", manager);
        KeloPlugin* mesh = getKeloPlugin(displacedMesh);
        if (!mesh) return warn(renderer, "[OrlithSceneNode - failed to create displaced mesh");

        // The parameter is stored before the mesh sees it, so it is freed with the others even if
        // the mesh refuses it.
        auto set = [&](auto* param) {
            displacementParams.emplace_back(param);
            return mesh->setParameter(param) != 0;
        };
        // The colour texture wins if both are set. With neither, the name is null and no texture
        // parameter is passed.
        const char* texture = settings.colorTex   ? "displacement_tex_color"
                              : settings.floatTex ? "displacement_tex_float"
                                                  : nullptr;
        // The chain stops at the first parameter that the mesh refuses. The half-configured mesh
        // is then not rendered, but displacedMesh still points to it, so that frameEnd deletes it.
        displacedMeshBegun = set(new DefPluginParam("mesh", getKeloPlugin(geometry))) &&
                             (!texture || set(new DefPluginParam(texture, settings.texture))) &&
                             set(new DefFloatParam("displacement_amount", settings.mult)) &&
                             set(new DefFloatParam("displacement_shift", settings.shift)) &&
                             set(new DefIntParam("use_globals", settings.useGlobals)) &&
                             set(new DefIntParam("view_dep", settings.viewDependent)) &&
                             set(new DefFloatParam("edge_length", settings.edgeLength)) &&
                             set(new DefIntParam("max_subdivs", settings.maxSubdivs)) &&
                             set(new DefIntParam("keep_continuity", settings.continuity)) &&
                             set(new DefFloatParam("water_level", settings.waterLevel));
        if (!displacedMeshBegun) return;
        effectiveGeometry = displacedMesh;
        mesh->renderBegin(renderer);
    }

    PluginBase *geometry, *material, *volume;
    int sampleCount, objectID;

    // What this frame renders: `geometry` or its displacedMesh, `volume` or that of the material.
    PluginBase *effectiveGeometry = nullptr, *effectiveVolume = nullptr;
    int renderID = 0;
    StaticGeomSourceInterface* source = nullptr; // the geometry that has made `instance`
    KeloStaticGeometry* instance = nullptr;
    // Null means that all lights shine on the node, so it must not be swapped for an empty table.
    std::unique_ptr<Table<LightInterface*>> lights;

    // Set in frameBegin and needed until frameEnd, which deletes the displaced mesh through it.
    PluginManager* manager = nullptr;
    Plugin* displacedMesh = nullptr;
    bool displacedMeshBegun = false;
    std::vector<std::unique_ptr<KeloPluginParameter>> displacementParams;
};

KeloPluginDesc& orlithNode() {
    static PluginType<OrlithSceneNode> type("OrlithNode", 0x2EC72C1918, {GeomGenInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("OrlithNode", "Geometric node plugin for Kelo", KUtils::orlithNode)
