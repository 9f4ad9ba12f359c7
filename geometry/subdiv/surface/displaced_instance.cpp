/*
 * Ties a plug-in that displaces another plug-in's mesh to the renderer: its parameter tables, the
 * making of instances and the answers an instance gives about its surfaces. On compile an instance
 * resolves the frame's parameters, compiles the mesh, measures the texture's range where it is
 * only guessed, and then makes and inserts the surfaces. Samples and shading queries are taken
 * from the first surface, so they have nothing to work on before that. Under a GPU engine, which
 * renderBegin looks for, instances are borrowed from the mesh's plug-in and given back to it on
 * deletion.
 */
#include "geometry/subdiv/surface/displaced_instance.h"

#include <kelo/engine.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Passes a question on to the plug-in that is connected as the mesh. Where plug-ins are connected in a ring,
// the answer is null.
template<class Ask> auto askOnward(const Ask& ask) {
    // Two plug-ins connected to each other would ask in turns without end. The 33rd nested call
    // finds a depth of 33, more than 32, and its null travels back through the callers. So ask has
    // to return a pointer.
    constexpr int longestChain = 32;
    // Counted per thread, since questions on other threads are no part of this chain. Each lambda
    // has a type of its own, so newInterface and createInstance keep separate counts.
    static thread_local int depth = 0;
    struct Step {
        // The destructor takes the count back on each way out, also when ask throws; otherwise
        // later questions would start too deep and end in null.
        Step() { depth++; }
        ~Step() { depth--; }
    } step;
    return depth > longestChain ? nullptr : ask();
}

} // namespace

void DisplacingGeomSource::describeSource(Parameters& table) {
    // Has no field in params; getConnected looks the connection up by name whenever it is needed.
    table.addUnbound<PluginBase*>("mesh", noDefault, "The triangle mesh that will be displaced");
    table.add("displacement_tex_color", params.colorTexture, noDefault, "The displacement texture");
    table.add("displacement_tex_float", params.floatTexture, noDefault, "The displacement texture");
    table.add(
        "displacement_amount", params.amount, 1,
        "Determines the displacement amount for white areas in the displacement map; if use_globals is true "
        "this is multiplied by the global displacement amount option.");
    table.add("displacement_shift", params.shift, 0, "This constant value is added to the displacement map");
}

void DisplacingGeomSource::describeGlobals(Parameters& table) {
    table.add("use_globals", params.useGlobals, true,
              "If true, the global displacement quality settings will be used.");
}

void DisplacingGeomSource::describeQuality(Parameters& table) {
    table.add("view_dep", params.viewDependent, 1,
              "If use_globals is false, this determines if view-dependent tesselation is used");
    table.add("edge_length", params.edgeLength, 4,
              "If use_globals is false, this determines the approximate edge length for the sub-triangles");
    table.add("max_subdivs", params.maxSubdivs, IntDefault(256, mostSubdivs),
              "If use_globals is false, this determines the maximum subdivisions for a triangle of the "
              "original mesh");
}

void DisplacingGeomSource::describeRims(Parameters& table) {
    table.add("keep_continuity", params.keepContinuity, false,
              "If true, the plugin will attempt to keep the continuity of the displaced surface");
    // The default equals DisplacementParams::noWater.
    table.add("water_level", params.waterLevel, -1e30f,
              "Geometry below this displacement level will be clipped away");
}

void DisplacingGeomSource::describeImageWidth(Parameters& table) {
    table.add(
        "image_width", params.imageWidth, 0,
        "This parameter overrides the imgWidth paramter from KeloFrameData during the calculation of the "
        "subdivision depth.");
}

void DisplacingGeomSource::describeBounds(Parameters& table) {
    table.add("use_bounds", params.useBounds, false,
              "If true, the min/max values for the displacement texture are specified by the min_bound and "
              "max_bound "
              "parameters; if false, these are calculated automatically.");
    table.add("min_bound", params.minBound, Color(0, 0, 0), "The lowest value for the displacement texture");
    table.add("max_bound", params.maxBound, Color(1, 1, 1), "The biggest value for the displacement texture");
}

PluginBase* DisplacingGeomSource::getConnected(const char* parameter) {
    KeloPluginParameter* connection = paramList.getParam(parameter);
    return connection ? connection->getObject(0, 0) : nullptr;
}

PluginInterface* DisplacingGeomSource::newInterface(InterfaceID id) {
    // Only the question for mesh information goes to the mesh's plug-in, which may itself displace
    // a further mesh. All other interfaces are this plug-in's own.
    if (id != MeshInfoInterface::ID) return KeloStaticGeomSource::newInterface(id);
    return askOnward([&] { return queryInterface(getMeshPlugin(), id); });
}

void DisplacingGeomSource::renderBegin(KeloRenderer* renderer) {
    constexpr int gpuEngine = 2;
    auto* engine = queryInterface<RTRendererInterface>(renderer->getSequenceData()->globalLightManager);
    // Set anew at each render, so that a change of engine is noticed. Until then it is false, and
    // createInstance makes this plug-in's own instances.
    gpuRenders = engine && engine->getEngineKind() == gpuEngine;
}

KeloStaticGeometry* DisplacingGeomSource::createInstance(MaterialInterface* material, BSDFInterface* bsdf,
                                                         int renderID, VolumetricInterface* volumetric,
                                                         Table<LightInterface*>* lights,
                                                         const TraceTransform& baseTransform, int objectID,
                                                         const char* userAttributes, int visible) {
    if (!gpuRenders)
        return newInstance(
            {material, bsdf, renderID, volumetric, lights, baseTransform, objectID, userAttributes, visible});
    auto* mesh = queryInterface<StaticGeomSourceInterface>(getMeshPlugin());
    if (!mesh) return nullptr;
    KeloStaticGeometry* instance = askOnward([&] {
        return mesh->createInstance(material, bsdf, renderID, volumetric, lights, baseTransform, objectID,
                                    userAttributes, visible);
    });
    // Notes the lender, because deleteInstance could not find it out later: by then another mesh
    // may be connected, or gpuRenders may have changed.
    if (instance) borrowed[instance] = mesh;
    return instance;
}

void DisplacingGeomSource::deleteInstance(KeloStaticGeometry* instance) {
    // Taking the entry out of the map, not just reading it, matters: a later instance of our own
    // could get the same address and would then be handed to the wrong plug-in.
    if (const auto loan = borrowed.extract(instance))
        loan.mapped()->deleteInstance(instance);
    else
        delete instance;
}

// Reads the parameters here too, as a node may have made this plug-in after the frame began.
DisplacementParams DisplacingGeomSource::getDisplacementParams(KeloRenderer* renderer) {
    const KeloFrameData& frame = *renderer->getFrameData();
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    paramList.cacheParams(frame.t, frame.getSceneOffset());
    // A copy, since resolve multiplies the amount by the global one. With an amount of 2 and a
    // global amount of 3 the copy gets 6 and params keeps 2, the value that the parameter table is
    // bound to.
    DisplacementParams resolved = params;
    resolved.resolve(sequence.defaultDisplacement);
    if (!sequence.options.geom_displacement) resolved.turnOff();
    return resolved;
}

Insertion DisplacingGeomSource::getInsertion() const {
    // A call of forceStaticInsertion outranks the parameter.
    return keepStaticFlag           ? Insertion::indexed
           : params.staticInsertion ? Insertion::stored
                                    : Insertion::onDemand;
}

// Copies what it needs, because the found points live only until generateSamples or sampleGeometry
// returns.
DisplacedMeshGeometrySample::DisplacedMeshGeometrySample(const IntersectionData& found)
    : primitive(found.primitive), id(uint32_t(found.hitFaceId)) {
    face = found.faceIndex;
    weights = Vector(found.bary);
    point = Vector(TracePoint(found.point));
    normal = Vector(found.smoothNormal);
    geomNormal = Vector(found.geomNormal);
    p0 = Vector(found.p0);
    e1 = Vector(found.e1);
    e2 = Vector(found.e2);
}

// The base class gets the mesh's plug-in as its source, while plugin is the one that displaces. It
// is held by reference and has to outlive the instance.
BaseDisplacedMeshInstance::BaseDisplacedMeshInstance(DisplacingGeomSource& plugin, const NodeInfo& node)
    : BaseMeshInstance(plugin.getMeshPlugin(), node.material, node.bsdf, node.renderID, node.volumetric,
                       node.lights, node.baseTransform, node.objectID, node.userAttributes,
                       node.primaryVisibility),
      plugin(plugin) {}

const char* BaseDisplacedMeshInstance::getName() const { return plugin.getName() ? plugin.getName() : ""; }

void BaseDisplacedMeshInstance::prepare(KeloRenderer* compiler, const TraceTransform* placements,
                                        const double* when, int count) {
    // The sampler is reset while the surfaces still exist, as resetSampler tells the first of them
    // that sampling has ended.
    resetSampler();
    surfaces.clear();
    renderer = compiler;
    params = plugin.getDisplacementParams(renderer);
    BaseMeshInstance::compile(renderer, placements, when, count);
    // Comes after the compile, because the texture is read at points of the compiled mesh, and
    // before the surfaces are made, because they are built for this range.
    if (getMesh(0) && !params.knowsRange && !params.displace2d) measureRange();
}

// Finds the range of a displacement texture that has no bounds of its own, such as vertex colours or uvws.
// Such colours are extreme at the corners of the faces; a texture that has more detail is read at some points
// between them too.
void BaseDisplacedMeshInstance::measureRange() {
    constexpr double enoughPoints = 1 << 15, largest = 1e12;
    const int faceCount = getMesh(0)->getNumFaces();
    // The more faces, the fewer points on each: 127 faces pass sqrt(32768 / 128) = 16 to levelFor,
    // 32767 faces pass 1. The added 1 avoids a division by zero for a mesh without faces.
    const int level = levelFor(float(std::sqrt(enoughPoints / (faceCount + 1))));
    const std::vector<Vector> places = FaceGrid{false, level}.getPlaces();
    const MeshSegment segment(*this, Segment());
    const Displacer displacer(segment, params, *renderer, getName());
    // Each render thread widens a box of its own, so no lock is needed. The extra box is for the
    // index that threads outside the renderer share.
    std::vector<StaticBox> seen(size_t(renderer->getNumThreads()) + 1);
    runOnRenderThreads(*renderer->getSequenceData(), faceCount, false, [&](int face, int thread) {
        if (!segment.hasArea(face)) return;
        for (const Vector& place : places) {
            const Vector displacement = displacer.readTexture(thread, {face, place});
            // The comparison is false for NaN and infinity too, so a single broken texel cannot
            // spoil the range.
            if (displacement.length() < largest) seen[thread].add(displacement);
        }
    });
    for (const StaticBox& box : seen)
        if (!box.isEmpty()) {
            // Both corners are added, since a negative amount swaps their roles: values from 0 to
            // 1 with an amount of -2 and no shift reach from -2 to 0.
            params.addToRange(Vector(box.min));
            params.addToRange(Vector(box.max));
        }
}

bool BaseDisplacedMeshInstance::checkMesh(bool needsMapping) {
    const auto warn = [this](const char* format, auto... values) {
        if (ProgressCallback* progress = renderer->getSequenceData()->progress)
            progress->WarningMsg(format, values...);
    };
    MeshInfo* mesh = getMesh(0);
    if (!mesh) {
        warn("%s has no underlying mesh !", getName());
        return false;
    }
    if (!needsMapping || mesh->findMapChannel(params.mapChannel) >= 0) return true;
    KeloPlugin* source = getKeloPlugin(owner);
    warn("map_channel with index %d for vector/2d displacement, specified in plug-in \"%s\" not present "
         "in underlying mesh \"%s\" !",
         params.mapChannel, getName(), source && source->getName() ? source->getName() : "");
    if (mesh->getNumMapChannels() > 0) {
        // Changes the instance's copy only; the next prepare starts again from the plug-in's
        // parameter.
        params.mapChannel = mesh->getMapChannel(0)->channel;
        warn("Using map channel with index %d instead !", params.mapChannel);
    } else {
        warn("Turning off displacement for %s !", getName());
        // Scalar mode needs no mapping, so the missing channel is not asked for again. With an
        // amount of 0 the range has to be computed anew; its two ends then meet at the shift.
        params.amount = 0;
        params.vectorMode = scalarMode;
        params.displace2d = false;
        params.computeTextureRange();
    }
    return true;
}

std::vector<SurfaceSource> BaseDisplacedMeshInstance::getSegments() {
    std::vector<SurfaceSource> segments;
    if (!getMesh(0)) return segments;
    const bool moving = isInMotion(*renderer);
    // Motion samples bound the segments, so three samples give two segments. A mesh that stands
    // still has a single one, and a segment whose mesh is missing is left out.
    for (int k = 0; k < (moving ? getSampleCount() - 1 : 1); k++)
        if (getMesh(k)) segments.push_back({*this, {k, moving}, params, *renderer, getName()});
    return segments;
}

void BaseDisplacedMeshInstance::compile(KeloRenderer* compiler, const TraceTransform* placements,
                                        const double* when, int count) {
    prepare(compiler, placements, when, count);
    makeSurfaces();
    // prepare has emptied the list and makeSurfaces has filled it again, so only this frame's
    // surfaces are inserted.
    for (const auto& surface : surfaces) surface->insert(plugin.getInsertion());
}

void BaseDisplacedMeshInstance::clear(KeloRenderer* compiler) {
    resetSampler();
    // Surfaces refer to this instance and its mesh, so they go before the base class clears these.
    surfaces.clear();
    BaseMeshInstance::clear(compiler);
}

Surface* BaseDisplacedMeshInstance::getStillSurface() const {
    // A mesh in motion gives null, so the shading queries, invertMapping and sampleGeometry then
    // find nothing.
    return surfaces.empty() || surfaces[0]->segment.moves() ? nullptr : surfaces[0].get();
}

KeloShadeData* BaseDisplacedMeshInstance::getShadeData(KeloContext&) {
    return getStillSurface() ? &surfaces[0]->getShadeData() : nullptr;
}

KeloShadeInstance* BaseDisplacedMeshInstance::getShadeInstance(KeloContext&) {
    return getStillSurface() ? &surfaces[0]->getShadeInstance() : nullptr;
}

int BaseDisplacedMeshInstance::invertMapping(const float uvw[3], int channel, IntersectionData& out,
                                             float radius) {
    // Cleared before the early return, so that a failed search leaves no old point behind.
    out.clearHead();
    Surface* surface = getStillSurface();
    // The surface wants the place in the mesh's list of channels, not the channel's number:
    // channel 5 stored second is position 1.
    const int position = surface ? getMesh(0)->findMapChannel(channel) : -1;
    if (position < 0) return 0;
    return surface->invertMapping(uvw, position, radius,
                                  out.context ? out.context->threadIndex : renderer->getNumThreads(), out);
}

int64_t BaseDisplacedMeshInstance::initGeometrySampler(float wanted) {
    density = wanted;
    // One empty list for each item that the surface names; generateSamples fills them singly, each
    // writing to its own element.
    samples.assign(surfaces.empty() ? 0 : size_t(surfaces[0]->beginSampling()), {});
    return 0;
}

void BaseDisplacedMeshInstance::resetSampler() {
    samples.clear();
    if (!surfaces.empty()) surfaces[0]->endSampling();
}

void BaseDisplacedMeshInstance::generateSamples(int item, int thread) {
    if (size_t(item) >= samples.size()) return;
    const std::vector<IntersectionData> points = surfaces[0]->spreadSamples(item, density, thread);
    samples[item] = std::vector<DisplacedMeshGeometrySample>(points.begin(), points.end());
}

void BaseDisplacedMeshInstance::freeItem(int item) {
    // Assigning a new vector gives the memory back, which clear() need not do.
    if (size_t(item) < samples.size()) samples[item] = std::vector<DisplacedMeshGeometrySample>();
}

int BaseDisplacedMeshInstance::enumerateSamples(int item, int start, GeometrySampleCallback* callback) {
    if (size_t(item) >= samples.size()) return 0;
    // Without a callback the caller only learns how many samples the item has.
    return callback ? handOutSamples(samples[item], start, *callback) : int(samples[item].size());
}

// A sample that cannot be found is cleared.
void BaseDisplacedMeshInstance::sampleGeometry(int face, int thread, const float weights[3],
                                               GeometrySampleInterface* sample) {
    IntersectionData point;
    Surface* surface = getStillSurface();
    if (surface && face >= 0 && face < getMesh(0)->getNumFaces())
        surface->describePoint({face, Vector(weights)}, thread, point);
    // The cast relies on the sample coming from newGeometrySample. If no point was found, the
    // untouched IntersectionData overwrites what the sample held.
    static_cast<DisplacedMeshGeometrySample&>(*sample) = DisplacedMeshGeometrySample(point);
}

} // namespace KUtils
