// A layer that reflects as a real surface was measured to.

#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/materials/traced_layer.h"
#include "plugins/materials/brdf_sampled/importance_tables.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// What holds for all points of a frame.
struct Measurement {
    // getNewContext multiplies this by the tables' normalisation before it is compared.
    float cutoff;
    int subdivs;
    bool backSide, importanceOn;
    MeasuredBitmap data;
    // Built from data in frameBegin, even with importance sampling off, because filter needs their
    // normalisation.
    ImportanceTables tables;
};

// Lights are answered by eval. For rays, getNewContext clears the running sums, setupContext adds
// each ray that it accepts, and getAlpha reads the sums afterwards, so that order has to stay.
// Both ways use the same data and densities, which lets them share a light without counting it
// twice.
class SampledBSDF : public ReflectingLayer {
public:
    void init(KeloContext& ctx, const Measurement& frame, const Color& color, const Color& transparency,
              int flags) {
        measured = &frame;
        face(ctx, flags);
        passThrough = transparency;
        // The normalisation brings the brightest view of the data to a mean of 1. For black data
        // it is 0, which makes filter black and switches the reflection off below.
        filter = color * transparency.whiteComplement() * frame.tables.getNormalisation();
        numSamples = frame.subdivs * frame.subdivs;
        const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
        reflects = mayReflect(ctx) && ctx.depth < sequence.options.mtl_maxDepth && !ctx.isShadowRay() &&
                   (frame.backSide || !ctx.backSide) && !filter.isBlack();
        // getLightMult answers filter whether the layer reflects or not, so it has to be black
        // here. The frame and view stay unset, and eval and getNewContext test reflects before
        // they would use them.
        if (!reflects) return filter.makeZero();
        setFrame(ctx);
        // A vector times toWorld goes into the frame, and toWorld times a vector comes out of it.
        // This relies on axes that are perpendicular and of unit length.
        view = -ctx.rayDir * toWorld;
    }

    // The layer has no diffuse part of its own. What matters here is the side effect: light is
    // dimmed for the layers below.
    Color getDiffuseColor(Color& light) override {
        if (numSamples) light *= passThrough;
        return {};
    }
    Color getLightMult(Color& light) override {
        getDiffuseColor(light);
        return filter;
    }
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        Color answer;
        if (reflects && flags & evalSpecularLight) {
            const Vector dir = L * toWorld;
            // Must match what setupContext draws from: the tables, or an even hemisphere, whose
            // density counts as 1. If no rays are sent, a density of 0 leaves the whole light to
            // this answer.
            const float density = measured->importanceOn ? measured->tables.getDensity(view, dir) : 1;
            // The half fits the unit of the densities: a matte white surface has 2 * cosine as its
            // normalised value here, but answers a light with cosine.
            answer =
                light * filter * evalMeasured(dir) * (powerHeuristic(lightPdf, numSamples ? density : 0) / 2);
        }
        // Comes after the answer, which needs the light as it was before this layer dimmed it.
        getDiffuseColor(light);
        getDiffuseColor(unshadowed);
        return answer;
    }

    KeloContext* getNewContext(KeloContext& ctx, int& sequenceID, int kind) override {
        if (kind == noRays || !reflects || !numSamples) return nullptr;
        sequenceID = 0x5A3B1ED0;
        // getAlpha averages over these, so they must start from nothing for each set of rays.
        weightOfRays = Color();
        rayCount = 0;
        // The cutoff is for the share that is reflected, whatever the scale of the data.
        return sendRay(ctx, spawnGlossyReflection, measured->cutoff * measured->tables.getNormalisation());
    }
    float setupContext(KeloContext& ctx, KeloContext& child, float u, int) override {
        const float v = getDMCParam(child, 1);
        // Importance sampling takes three numbers: one to choose a term, and u and v for the place
        // within it. Otherwise exponent 0 spreads the rays evenly, with density 1.
        const LobeSample sample = measured->importanceOn
                                      ? measured->tables.sampleMeasured(view, getDMCParam(child, 2), u, v)
                                      : LobeSample{sampleCosineLobe(0, u, v), 1};
        const Vector dir = toWorld * sample.dir;
        // The negated test also drops a density that is not a number. A ray that fails here is not
        // counted in rayCount.
        if (!(sample.pdf >= 1e-6f) || dot(dir, geomNormal) < 0) return 0;
        child.weight = filter * evalMeasured(sample.dir) / sample.pdf;
        // The tables only approximate the data, so a bright value can meet a low density: 3 over
        // 0.5 would weigh 6 and show as a bright dot. The limit costs some energy.
        if (measured->importanceOn) child.weight = clamp(child.weight, 0, 1);
        // Stands after the clamp, which would otherwise cut off the gain that makes up for rays
        // not sent: a chance of 0.25 makes a weight of 1 into 4.
        child.weight /= chance;
        child.pathWeight = ctx.pathWeight * child.weight;
        // The counterpart of the density in eval, for sharing the lights that the ray meets.
        child.rayProbability = sample.pdf;
        setReflectDerivs(ctx, child, dir, mirroredRays, unlimited);
        child.copyRayState(ctx);
        child.setDir(dir);
        weightOfRays += child.weight;
        rayCount++;
        return 1;
    }
    Color getAlpha(KeloContext& ctx, const Color& traced) override {
        // Every ray may have been rejected, and then there is no mean weight to take.
        if (rayCount) coverMatte(ctx, weightOfRays / float(rayCount) * traced);
        return ReflectingLayer::getAlpha(ctx, traced);
    }

private:
    // The grain of the surface runs along the object's z.
    void setFrame(KeloContext& ctx) {
        auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
        const Vector z(0, 0, 1), across = cross(object ? object->objectToWorldVector(ctx, z) : z, normal);
        // Where the normal runs nearly along z, the cross product is too short to give a
        // direction, so a frame made from the normal alone takes over.
        toWorld = across.lengthSqr() < 1e-6
                      ? makeEvenFrame(normal).plain
                      : makeBrushedFrame(across, cross(across, normal), normal, 0, 0).plain;
    }
    // Directions below the surface are black, and the bitmap is not asked about them.
    Color evalMeasured(const Vector& light) const {
        return view.z > 0 && light.z > 0 ? makeValid(measured->data.lookupBRDF(view, light)) : Color();
    }

    // Belongs to the plugin, which must outlive the sampler and leave it unchanged while points
    // are shaded.
    const Measurement* measured = nullptr;
    bool reflects = false;
    Matrix toWorld;
    Vector view; // towards the ray's origin, in the space of toWorld
    Color weightOfRays;
    int rayCount = 0;
};

// frameBegin prepares the data and tables once, and initBSDF then lends them to the sampler of
// each point.
class BRDFSampledPlugin : public SimpleBSDF<SampledBSDF> {
public:
    using SimpleBSDF::SimpleBSDF;

    void describe(Parameters& table) {
        table.add("color", color, Color::white(), "Multiplies the measured color");
        table.add("color_tex", colorTex, noDefault, "A texture that covers color as far as it is opaque");
        table.add("color_tex_mult", colorTexMult, 1, "Multiplies the color of color_tex");
        table.add("transparency", transparency, Color(0.5f),
                  "How much light goes on to the layers below, by color");
        table.add("transparency_tex", transparencyTex, noDefault,
                  "A texture that covers transparency as far as it is opaque");
        table.add("transparency_tex_mult", transparencyTexMult, 1,
                  "Multiplies the color of transparency_tex");
        table.add(
            "cutoff", measured.cutoff, 0.01f,
            "Of reflections that would add less than this to the pixel, few are traced, and count more");
        // The default of 8 means 64 rays.
        table.add("subdivs", measured.subdivs, IntDefault(8, mostSubdivs),
                  "The square root of the number of rays that a point sends");
        table.add("back_side", measured.backSide, false, "true if the back of the surface reflects too");
        table.add("brdf_bitmap", bitmap, BitmapInterface::ID, "The image with the measured values");
        table.add("brdf_nsamples_d_theta", thetaSamples, 0, "Number of d_theta samples");
        table.add("brdf_nsamples_d_phi", phiSamples, 1, "Number of d_phi samples (1 means isotropic BRDF)");
        table.add("brdf_importance_sampling_on", measured.importanceOn, true,
                  "true to use importance sampling for the reflections");
        // ImportanceTables::build keeps this from 1 to 100 for isotropic data and from 1 to 32
        // otherwise.
        table.add("brdf_importance_sampling_resolution", sizes.resolution, 32,
                  "Resolution for the resampling of the BRDF used for importance sampling of reflections");
        table.add("brdf_importance_sampling_view_terms", sizes.viewTerms, 4,
                  "Number of terms to decompose the view-dependent portion of the resampling matrix");
        // Applies to each view term, so 4 view terms with 2 of these make 8 terms in all.
        table.add("brdf_importance_sampling_half_terms", sizes.halfTerms, 2,
                  "Number of terms to decompose the half-angle portion of the resampling matrix");
    }

    void frameBegin(KeloRenderer* renderer) override {
        SimpleBSDF::frameBegin(renderer);
        // Comes before the early return, so that a frame without usable data does not go on with
        // the tables of the one before.
        measured.tables.clear();
        if (!measured.data.setUp(renderer, queryInterface<BitmapInterface>(bitmap), thetaSamples, phiSamples))
            return;
        ProgressCallback* progress = renderer->getSequenceData()->progress;
        if (progress) progress->InfoMsg("Calculating data for BRDF importance sampling.\n");
        // With a single d_phi sample the azimuth of the view makes no difference, so the tables
        // can drop that dimension.
        sizes.isotropic = phiSamples < 2;
        // An abort only ends the improvement early; the tables are still built from the factors
        // reached so far.
        Factoriser factoriser([=] { return progress && progress->GetAbort(); });
        measured.tables.build(measured.data, sizes, factoriser);
    }

    // setupContext gives each child a weight of its own.
    bool weighsItsRays() override { return true; }
    void initBSDF(KeloContext& ctx, SampledBSDF& sampler, int flags) override {
        sampler.init(ctx, measured, evalTextureOverColor(ctx, colorTex, color, colorTexMult),
                     evalTextureOverColor(ctx, transparencyTex, transparency, transparencyTexMult), flags);
    }

private:
    Color color, transparency;
    TextureInterface *colorTex, *transparencyTex;
    float colorTexMult, transparencyTexMult;
    PluginBase* bitmap;
    int thetaSamples, phiSamples;
    TableSizes sizes;
    Measurement measured;
};

KeloPluginDesc& brdfSampled() {
    static PluginType<BRDFSampledPlugin> type("BRDFSampled", 0x77B094AD, {BSDFInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFSampled", "Measured BRDF plugin for Kelo", brdfSampled)
