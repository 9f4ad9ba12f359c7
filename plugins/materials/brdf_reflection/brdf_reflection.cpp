// A reflecting layer, from a mirror to a broad sheen. Its "transparency" is the share that it reflects: the
// rest goes on to the layers below.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/helper_plugin.h"
#include "plugins/common/materials/textured.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/materials/brdf_reflection/reflection_sampler.h"
#include "sdk/params/def_params.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Turns the parameters of a reflecting layer into settings for a frame and values for a point.
// frameBegin picks the reflection model, readies the interpolation map and finds the generator
// that gives the brushing its direction. initBSDF then evaluates the textures at a point and hands
// the results, with those settings, to a ReflectionBRDF, so it relies on frameBegin having run.
// For the GPU, writeSource passes on the model from frameBegin and the depth noted in renderBegin.
int writeReflectionForGpu(GpuText&, int usualDepth, int model);

namespace {

// These are the numbers that the shaderType parameter takes, so a new order would change what
// stored values select.
enum ShaderType : int { shaderBlinn, shaderPhong, shaderWard };

class BRDFReflection : public WithInterfaces<SimpleBSDF<ReflectionBRDF>, RTMtlInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters&);

    void renderBegin(KeloRenderer* renderer) override {
        SimpleBSDF::renderBegin(renderer);
        settings.map.renderBegin();
        // Noted here because writeSource is given no renderer to ask.
        usualDepth = renderer->getSequenceData()->options.mtl_maxDepth;
    }
    void frameBegin(KeloRenderer*) override;
    void frameEnd(KeloRenderer* renderer) override {
        // brushing may point to the generator that the next line ends, so it is cleared first.
        settings.brushing = nullptr;
        ownGenerator.end(renderer);
    }
    void renderEnd(KeloRenderer* renderer) override {
        // Ends the generator even if the last frame was not ended. frameEnd may therefore run
        // twice in a row.
        frameEnd(renderer);
        SimpleBSDF::renderEnd(renderer);
    }

    void initBSDF(KeloContext&, ReflectionBRDF&, int flags) override;
    bool weighsItsRays() override { return !settings.dimOn; }

    int writeSource(const char* output, const char* variable, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        GpuText text(*this, output, variable, mode, source, data);
        const int written = writeReflectionForGpu(text, usualDepth, settings.type);
        // shaderType reaches the writer as settings.type and not by its name, so it is marked as
        // known before the ignored parameters are told.
        text.know({"shaderType"});
        text.tellWhatIsIgnored();
        return written;
    }

private:
    UVWGenInterface* makeGenerator(KeloRenderer*);

    TexturedColor color, reflected;
    ColorInput exitColor;
    TexturedFloat hilightGlossiness, reflectionGlossiness, anisotropy, rotation;
    int shaderType, localAxis, mapChannel;
    bool useMapChannel;
    // May be null, and then frameBegin makes a generator of its own where the model needs one.
    PluginBase* generator;
    ReflectionSettings settings;

    // Holds the generator made by makeGenerator. It is made anew in each frame that needs it, so
    // changed axis or channel parameters take effect.
    HelperPlugin ownGenerator;
    int usualDepth = 5;
};

void BRDFReflection::describe(Parameters& table) {
    table.add("color", color.plain, Color::white(), "The color of the reflections");
    table.add("color_tex", color.texture, noDefault, "A texture that covers color as far as it is opaque");
    table.add("color_tex_mult", color.mult, 1, "Multiplies the color of color_tex");
    table.add("transparency", reflected.plain, Color(),
              "How much light the layer reflects, by color; the rest goes on to the layers below");
    table.add("transparency_tex", reflected.texture, noDefault,
              "A texture that covers transparency as far as it is opaque");
    table.add("transparency_tex_mult", reflected.mult, 1, "Multiplies the color of transparency_tex");
    table.add("cutoff", settings.cutoff, 0.01f,
              "Of reflections that would add less than this to the pixel, few are traced, and count more");
    table.add("back_side", settings.backSide, false, "true if the back of the surface reflects too");
    table.add("trace_reflections", settings.traceReflections, true,
              "false for highlights of lights without reflections of the scene");
    table.add("trace_depth", settings.traceDepth, -1,
              "The maximum reflection depth (-1 is controlled by the global options)");
    table.add("affect_alpha", settings.affectAlpha, 0,
              "Specifies how render channels are propagated through the BRDF (0 - only the color channel; 1 "
              "- color and alpha; 2 - all channels");
    table.add("reflect_exit_color", exitColor.texture, AColor(),
              "The color to use when the maximum depth is reached");
    table.add("reflect_dim_distance", settings.dimDistance, 1e18f,
              "How much to dim reflection as length of rays increases");
    table.add("reflect_dim_distance_on", settings.dimOn, false, "True to enable dim distance");
    table.add("reflect_dim_distance_falloff", settings.dimFalloff, 0, "Fall off for the dim distance");

    table.add("hilightGlossiness", hilightGlossiness.plain, 0.8f,
              "The sharpness of highlights, from 0 (broad) to 1 (sharp)");
    table.add("hilightGlossiness_tex", hilightGlossiness.texture, noDefault,
              "A float texture that if present will override the hilightGlossiness parameter");
    table.add("hilightGlossiness_tex_mult", hilightGlossiness.mult, 1, "Multiplies hilightGlossiness_tex");
    table.add("reflectionGlossiness", reflectionGlossiness.plain, 0.8f,
              "The sharpness of reflections, from 0 (broad) to 1 (a mirror)");
    table.add("reflectionGlossiness_tex", reflectionGlossiness.texture, noDefault,
              "A float texture that if present will override the reflectionGlossiness parameter");
    table.add("reflectionGlossiness_tex_mult", reflectionGlossiness.mult, 1,
              "Multiplies reflectionGlossiness_tex");
    // The cost grows with the square: 8 stands for 64 rays, 16 for 256.
    table.add("subdivs", settings.subdivs, IntDefault(8, mostSubdivs),
              "The square root of the number of glossy rays that a point sends");
    table.add("glossyAsGI", settings.glossyAsGI, 1,
              "Determines if the glossy rays are treated by Kelo as GI rays: 0 - never; 1 - only for rays "
              "that are already marked as GI rays; 2 - always");
    table.add("soften_edge", settings.soften, 0, "Soften edge of the BRDF at light/shadow transition");
    settings.map.describe(table);

    table.add("shaderType", shaderType, 0, "0-Blinn, 1-Phong, 2-Ward");
    table.add("anisotropy", anisotropy.plain, 0, "reflection anisotropy in the range (-1, 1)");
    table.add("anisotropy_tex", anisotropy.texture, noDefault,
              "Texture for reflection anisotropy in the range (-1, 1)");
    table.add("anisotropy_tex_mult", anisotropy.mult, 1, "Multiplier for anisotropy texture");
    table.add("anisotropy_rotation", rotation.plain, 0, "anisotropy rotation in the range [0, 1]");
    table.add("anisotropy_rotation_tex", rotation.texture, noDefault,
              "Texture for anisotropy rotation in the range [0, 1]");
    table.add("anisotropy_rotation_tex_mult", rotation.mult, 1, "Multiplier for anisotropy rotation texture");
    table.add("anisotropy_local_axis", localAxis, 2, "Which axis to use for anistropy 0=x 1=y 2=z");
    table.add("anisotropy_map_channel", mapChannel, 1, "What uvw map channel to use for anistropy");
    table.add("anisotropy_use_map_channel", useMapChannel, true,
              "Whether to use a map channel instead of a local axis");
    table.add("anisotropy_uvwgen", generator, UVWGenInterface::ID,
              "If this is provided we will use it, otherwise we will make our own based on the local-axis/ "
              "map channel settings");
    table.add("fix_dark_edges", settings.fixDarkEdges, true,
              "true to fix dark edges with glossy reflections; only set this to false for compatibility with "
              "older versions");
}

void BRDFReflection::frameBegin(KeloRenderer* renderer) {
    SimpleBSDF::frameBegin(renderer);
    // A number outside the enum falls through to Blinn, so 7 gives the same as 0.
    settings.type = shaderType == shaderPhong  ? phongReflection
                    : shaderType == shaderWard ? wardReflection
                                               : blinnReflection;
    // What a texture holds is not looked at here, so its mere presence counts as glossy. A plain
    // value counts as a mirror only from 0.999999 up; the default of 0.8 is glossy.
    auto isGlossy = [](const TexturedFloat& glossiness) {
        return glossiness.texture || glossiness.plain < 0.999999f;
    };
    settings.map.frameBegin(renderer,
                            settings.traceReflections &&
                                (isGlossy(hilightGlossiness) || isGlossy(reflectionGlossiness)),
                            "Registering reflection interpolation map for BRDFGlossyReflectiveBase\n");

    // Releases what an earlier frame may have left, before makeGenerator creates another in the
    // same holder.
    ownGenerator.end(renderer);
    settings.brushing = getUVWGen(generator);
    // The user's generator goes first. Phong gets no substitute, because initBSDF reads no
    // anisotropy for it. brushing can stay null, for Phong or when makeGenerator fails.
    if (!settings.brushing && settings.type != phongReflection) settings.brushing = makeGenerator(renderer);
}

UVWGenInterface* BRDFReflection::makeGenerator(KeloRenderer* renderer) {
    if (!ownGenerator.create(renderer, useMapChannel ? "UVWGenChannel" : "UVWGenObject")) return nullptr;
    TraceTransform axes = TraceTransform::identity();
    // Whatever is neither 0 nor 1 is taken as 2, which also keeps the index below within the three
    // axes.
    const int axis = localAxis == 0 || localAxis == 1 ? localAxis : 2;
    // Axis 0 trades places with axis 1, and axis 2 does likewise; for axis 1 the swap changes
    // nothing and the identity remains. Only UVWGenObject is given this transform.
    std::swap(axes.m.f[axis], axes.m.f[1]); // grooves follow the v axis
    // The parameter must be set before the generator's frameBegin. Each kind of generator gets
    // just the one that suits it, and ownership passes with the unique_ptr.
    const bool accepted = useMapChannel
                              ? ownGenerator.set(std::make_unique<DefIntParam>("uvw_channel", mapChannel))
                              : ownGenerator.set(std::make_unique<DefTransformParam>("uvw_transform", axes));
    // The refused generator stays in ownGenerator until the next end.
    if (!accepted) return nullptr;
    ownGenerator.frameBegin(renderer);
    // The result still belongs to ownGenerator and is good only until that is ended.
    return getUVWGen(ownGenerator.get());
}

void BRDFReflection::initBSDF(KeloContext& ctx, ReflectionBRDF& sampler, int flags) {
    // When init declines, no further texture is evaluated and setPoint is not reached. The
    // reflected share goes in first, as init needs it for that decision.
    if (!sampler.init(ctx, settings, reflected.withoutNegative(ctx), flags)) return;
    ReflectionPoint point;
    point.color = color.withoutNegative(ctx);
    // Of the values gathered here, only the reflection colour is raised to the gamma; exitColor is
    // stored as it comes. A gamma of 1 would change nothing, so the power is spared.
    if (const float gamma = getWorkflowGamma(ctx); gamma != 1) point.color = pow_color(point.color, gamma);
    point.exitColor = exitColor(ctx).color;
    // With glossy effects switched off for the scene, the point keeps the glossiness and
    // anisotropy that it was constructed with.
    if (ctx.renderer->getSequenceData()->options.mtl_glossy) {
        point.hilightGlossiness = hilightGlossiness(ctx);
        point.reflectionGlossiness = reflectionGlossiness(ctx);
        if (settings.type != phongReflection) point.anisotropy = anisotropy(ctx);
        // Rotation has no meaning without anisotropy, so its texture is read only after that is
        // known. The parameter counts full turns: 0.25 becomes pi / 2, a quarter turn.
        if (point.anisotropy != 0) point.rotation = 2 * pi * rotation(ctx);
    }
    sampler.setPoint(ctx, point);
}

KeloPluginDesc& brdfReflection() {
    static PluginType<BRDFReflection> type("BRDFReflection", 0x2EC6F159AD, {BSDFInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFReflection",
                    "All purpose reflection shader that wraps Blinn, Phong, and Ward or a simple mirror",
                    brdfReflection)
