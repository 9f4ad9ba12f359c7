/*
 * Common ground of the surfaces: it fills in what a hit takes from the mesh face below it, answers
 * shading queries with a surface's own mapping or else the mesh's, and spreads loops over the
 * render threads. Lookups by texture coordinates find a mesh point here and pass it to the virtual
 * describePoint, so the derived surface decides what lies there.
 */
#include "geometry/subdiv/surface/surface.h"

#include <kelo/sequence.h>

namespace KUtils {

Transform RemappedShadeData::getUVWTransform(KeloContext& ctx, int channel) {
    const std::optional<Transform> own = findMapping(ctx, channel);
    return own ? *own : BaseMeshShadeData::getUVWTransform(ctx, channel);
}

// The coordinates are the offset of the transform that getUVWTransform would return, so the two
// agree on a point.
Vector RemappedShadeData::getUVW(KeloContext& ctx, int channel) {
    const std::optional<Transform> own = findMapping(ctx, channel);
    return own ? own->offs : BaseMeshShadeData::getUVW(ctx, channel);
}

// The displacer takes the renderer from the source because the member of that name is declared,
// and so initialised, after it.
Surface::Surface(const SurfaceSource& source)
    : segment(source.instance, source.segment),
      params(source.params),
      displacer(segment, source.params, source.renderer, source.name),
      renderer(source.renderer),
      name(source.name) {}

bool Surface::isAborted() const { return getSequence().progress && getSequence().progress->GetAbort(); }

// Searches the mesh's own map channel. Face and weights come from findFace; a face index outside
// the mesh counts as not found, and out is then left untouched.
bool Surface::invertMapping(const float uvw[3], int channelPosition, float radius, int thread,
                            IntersectionData& out) {
    MeshPoint point;
    point.face = segment.mesh().getMapChannel(channelPosition)->findFace(uvw, &point.weights.x, radius);
    return point.face >= 0 && point.face < segment.mesh().getNumFaces() && describePoint(point, thread, out);
}

void Surface::describeBase(MeshPoint point, float time, IntersectionData& hit) {
    hit.shadeable = &shadeData;
    hit.shadeData = &shadeData;
    hit.shadeInstance = &shadeInstance;
    hit.volume = segment.instance.volume;
    hit.surfaceProperties = nullptr;
    hit.faceIndex = point.face;
    setVector(hit.bary, point.weights);
    // Blends the corners of both segment ends to the given time, carried as the three columns of a
    // matrix.
    const auto [p0, p1, p2] = segment
                                  .blend(time,
                                         [&](int end) {
                                             const auto [a, b, c] = segment.getCorners(end, point.face);
                                             return Matrix(a, b, c);
                                         })
                                  .f;
    WorldTriangle{p0, p1 - p0, p2 - p0}.describe(hit);
}

Vector Surface::ShadeInstance::getOriginalPoint(const TracePoint& world, KeloContext& ctx) {
    const MeshPoint point = surface.findBasePoint(world, ctx);
    return surface.segment.blend(float(ctx.time), [&](int end) {
        return surface.segment.mesh(end).getInterpolatedPoint(point.face, &point.weights.x);
    });
}

bool runOnRenderThreads(KeloSequenceData& sequence, int count, bool showProgress,
                        const std::function<void(int, int)>& work) {
    struct Job final : MultiThreadedFor {
        explicit Job(const std::function<void(int, int)>& work) : work(work) {}
        void iteration(int i, int*, int thread, int) override { work(i, thread); }
        const std::function<void(int, int)>& work;
    } job(work);
    ProgressCallback* progress = showProgress ? sequence.progress : nullptr;
    if (progress) {
        progress->SetTotal(count);
        progress->SetProgress(0);
    }
    // The result of run is negated, so true means that the loop was not aborted.
    return !static_cast<MultiThreadedFor&>(job).run(count > 1 ? sequence.threadManager : nullptr, count,
                                                    std::max(sequence.numThreads, 1), progress, showProgress);
}

} // namespace KUtils
