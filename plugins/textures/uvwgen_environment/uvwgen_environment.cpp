// Places a texture all around the scene, by the direction of the ray, or flat behind the picture.

#include "plugins/common/textures/uvwgen_base.h"
#include "sdk/sampling/environment_layouts.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

// Turns the direction of a ray, or the place of a pixel for the layout "screen", into texture
// coordinates. frameBegin has to run first, since it turns the layout's name into the value on
// which the other methods branch. getUVW then gives the place, getUVWFootprint its spread between
// neighbouring rays, and getUVWTransform a transform for "screen" alone. The function declared
// here is handed to WithGpuText for the GPU engines.
int writeEnvironmentMappingForGpu(GpuText&);

namespace {

class UVWGenEnvironment : public WithGpuText<KeloUVWGen, writeEnvironmentMappingForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        const char* const wrapModes = "0 - no wrapping, 1 - wrap, 2 - mirror tile";
        constexpr ParamHint wraps = "enum=(0:No wrapping; 1:Wrap; 2:Mirror tile)"_hint,
                            yesOrNo = "enum=(0:No; 1:Yes)"_hint;
        table.add("uvw_matrix", turn, Matrix::identity(), "Transformation of the input directions");
        table.add("uvw_transform", placement, Transform::identity(),
                  "Transformation of the resulting UVW coordinates");
        table.add("mapping_type", layoutName, "spherical",
                  "One of \"angular\", \"cubic\", \"spherical\", \"mirror_ball\", \"screen\", "
                  "\"max_spherical\", \"spherical_kelo\", \"max_cylindrical\" or \"max_shrink_wrap\"; "
                  "those with \"max\" or \"kelo\" show panoramas mirrored");
        table.add("wrap_u", wrap[0], wrapOff, wrapModes, wraps);
        table.add("wrap_v", wrap[1], wrapOff, wrapModes, wraps);
        table.add("wrap_w", wrap[2], wrapOff, wrapModes, wraps);
        table.add("crop_u", crop[0], 0, "1 to crop in the u-direction", yesOrNo);
        table.add("crop_v", crop[1], 0, "1 to crop in the v-direction", yesOrNo);
        table.add("crop_w", crop[2], 0, "1 to crop in the w-direction", yesOrNo);
        table.add("duvw_scale", footprintScale, 1, "Additional scale factor for the texture derivatives");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloUVWGen::frameBegin(renderer);
        const char* name = layoutName.empty() ? "" : layoutName.c_str();
        layout = findEnvironmentLayout(name);
        ProgressCallback* progress = renderer->getSequenceData()->progress;
        // An unknown name does not stop the frame: `layout` stays unknownLayout, and without a
        // progress callback there is no message.
        if (layout == unknownLayout && progress)
            progress->WarningMsg("[UVWGenEnvironment] Unknown mapping type \"%s\"\n", name);
    }

    Vector getUVW(KeloContext& ctx, bool& valid) override {
        valid = true;
        // The placement acts before the wrapping, so crop and wrap apply to the transformed
        // coordinates.
        Vector uvw(placement * (layout == layoutScreen ? onScreen(ctx) : map(ctx.rayDir)));
        for (int i = 0; i < 3; i++) {
            // A number other than those for tile and mirror counts as no wrapping.
            const int mode = wrap[i] == wrapTile || wrap[i] == wrapMirror ? wrap[i] : wrapOff;
            uvw[i] = wrapUVWCoord(uvw[i], 1, crop[i], mode, true, valid).x;
        }
        return uvw;
    }

    Vector getUVWFootprint(KeloContext& ctx, bool& valid) override {
        valid = true;
        const Matrix pixel = layout == layoutScreen ? getPixel(ctx) : Matrix();
        const Vector x = layout == layoutScreen ? pixel.f[0] : getStep(ctx.rayDir, ctx.dDdx);
        const Vector y = layout == layoutScreen ? pixel.f[1] : getStep(ctx.rayDir, ctx.dDdy);
        // Only the matrix of the placement is used: x and y are differences, in which its offset
        // cancels out.
        return getSpan(placement.m * x, placement.m * y) * footprintScale;
    }

    Transform getUVWTransform(KeloContext& ctx, bool& valid) override {
        valid = true;
        // The other layouts get the identity, whatever uvw_transform holds.
        if (layout != layoutScreen) return Transform::identity();
        // Takes a step on the surface to a step in pixels. onScreen lets v fall as imageY grows,
        // hence the minus before dPdy.
        const Matrix toPixels = inverse0({ctx.dPdx, -ctx.dPdy, ctx.normal});
        // Read from right to left: the surface step becomes pixels, then parts of the picture,
        // then texture coordinates.
        return {placement.m * getPixel(ctx) * toPixels * footprintScale, Vector(placement * onScreen(ctx))};
    }

private:
    Vector map(const Vector& dir) const { return environmentUV(turn * dir, layout); }
    // The size of a pixel in the layout "screen". The unit square is the whole picture, even when only a
    // region of it is rendered.
    static Matrix getPixel(const KeloContext& ctx) {
        const KeloFrameData& f = *ctx.renderer->getFrameData();
        // If scaleX equals sizeX, a pixel of a picture 1000 wide is 0.001 wide.
        return {{f.scaleX / f.sizeX / float(f.imgWidth), 0, 0},
                {0, f.scaleY / f.sizeY / float(f.imgHeight), 0},
                {0, 0, 1}};
    }
    static Vector onScreen(const KeloContext& ctx) {
        const KeloFrameData& f = *ctx.renderer->getFrameData();
        // Image rows count from the top and v from the bottom: with no offset, row 0 has v = 1.
        return {(f.offsetX + float(ctx.imageX) * f.scaleX / f.sizeX) / float(f.imgWidth),
                1 - (f.offsetY + float(ctx.imageY) * f.scaleY / f.sizeY) / float(f.imgHeight), 0};
    }

    // How far uvw moves between the rays on both sides of dir. Where these lie on both sides of a panorama's
    // seam, the way across the seam counts.
    Vector getStep(const Vector& dir, const Vector& change) const {
        // The two rays lie one `change` to either side of dir, so the step covers twice that
        // change.
        Vector step = map(dir + change) - map(dir - change);
        // Only u has a seam. From 0.98 to 0.02 the plain step is -0.96; taking away the rounded -1
        // leaves 0.04. Steps shorter than half the panorama stay as they are.
        if (layout == layoutSpherical || layout == layoutMaxSpherical || layout == layoutSphericalKelo)
            step.x -= std::round(step.x);
        return step;
    }

    Matrix turn;
    TraceTransform placement;
    CharString layoutName;
    int wrap[3], crop[3];
    float footprintScale;
    // Holds this value until frameBegin has looked up the name.
    EnvironmentLayout layout = unknownLayout;
};

KeloPluginDesc& uvwGenEnvironment() {
    static PluginType<UVWGenEnvironment> type("UVWGenEnvironment", 2004121202, {UVWGenInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("UVWGenEnvironment", "Environment UVWGen plugin for Kelo", uvwGenEnvironment)
