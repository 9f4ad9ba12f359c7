// Bloom, a round glow about what is bright, and glare, the star of an aperture. Both spread the light of a
// finished frame as it was before colour mapping, which is then done again.

#include "imageio/region/region_data.h"
#include "plugins/lenseffects/effect.h"
#include "plugins/lenseffects/optics/kernels.h"
#include "plugins/lenseffects/optics/spread.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/setup.h>

#include <limits>

namespace KUtils {

namespace {

// The light of a picture, and the part of it that shows the environment. That part is empty where none is
// kept.
struct Light {
    // Both are in the units before colour mapping and have the same size, unless backdrop is
    // empty.
    Picture picture, backdrop;
};

// A part of a colour, once that has changed.
Color scaleWith(const Color& part, const Color& from, const Color& to) {
    Color scaled;
    // Each channel keeps its share: a part of 0.2 in 0.8 becomes 0.1 when the whole changes to
    // 0.4. Where the whole was 0 or less there is no share to keep, and the part becomes 0.
    for (int c = 0; c < 3; c++) scaled[c] = from[c] > 0 ? part[c] * (to[c] / from[c]) : 0;
    return scaled;
}

// The image of a rendered frame, with the render's callbacks that show it and its progress.
class FinishedFrame {
public:
    // Takes the region by reference, so the sequence must have one; frameEnd checks that before.
    explicit FinishedFrame(const KeloSequenceData& sequence)
        : sequence(sequence), image(*sequence.imageRegion) {}

    template<class T> const T* getPixels(int index) const {
        KLRegionData::Channel* channel = image.getChannel(index);
        return channel ? channel->pixels<T>() : nullptr;
    }
    Picture read(int channel) const {
        const Color* pixels = getPixels<Color>(channel);
        // An empty picture stands for a channel that is not there. frameEnd stops when the source
        // comes back like this.
        if (!pixels) return {};
        Picture picture(image.getWidth(), image.getHeight());
        std::copy_n(pixels, picture.pixels.size(), picture.pixels.begin());
        return picture;
    }

    // Before colour mapping, as the picture that is given.
    Picture readBackdrop(const Picture& picture) const {
        const Color* mapped = getPixels<Color>(image.findChannelByAlias(channelRGBColor));
        if (!mapped || picture.isEmpty()) return {};
        Picture backdrop(picture.width, picture.height);
        // Fetches the mapped image without its environment, so that the difference to the full one
        // below is what the environment adds.
        image.copyCutOut(0, int64_t(backdrop.pixels.size()), backdrop.pixels.data());
        for (size_t i = 0; i < backdrop.pixels.size(); i++) {
            Color& pixel = backdrop.pixels[i];
            // With 0.8 in the mapped image and 0.6 without the environment, the environment adds
            // 0.2, a quarter. If the picture held 1.6 before mapping, the backdrop gets 0.4.
            pixel = scaleWith(mapped[i] - pixel, mapped[i], picture.pixels[i]);
        }
        const auto isBlack = [](const Color& pixel) { return pixel == Color(); };
        // An environment that shows nowhere counts as none, which spares apply a second spreading
        // and show the writing of a backdrop.
        return std::ranges::all_of(backdrop.pixels, isBlack) ? Picture() : backdrop;
    }

    void writeMapped(int channel, const Picture& picture) const {
        constexpr float largest = std::numeric_limits<float>::max();
        // Effects that write no channel of their own come here with the index -1.
        if (channel < 0 || picture.isEmpty()) return;
        std::vector<AColor> row(size_t(picture.width));
        for (int y = 0; y < picture.height; y++) {
            for (int x = 0; x < picture.width; x++) {
                Color& shown = row[size_t(x)].color;
                // The mapper returns a pointer to its result, which is copied, so shown is right
                // wherever that result lies.
                shown = *sequence.colorMapper->map(&shown, picture.at(x, y), x, y);
                // What is no number has to be caught first, as clamp would pass it on. Infinite
                // values become the largest float.
                for (int c = 0; c < 3; c++)
                    shown[c] = std::isnan(shown[c]) ? 0 : std::clamp(shown[c], -largest, largest);
            }
            image.setRowPixels(0, y, picture.width, row.data(), channel, -1);
        }
    }
    void show(const Light& light) const {
        const int channel = image.findChannelByAlias(channelRGBColor);
        writeMapped(channel, light.picture);
        // Has to follow writeMapped: the backdrop is scaled to the pixels that have just been
        // mapped, not to those of the render.
        if (!light.backdrop.isEmpty()) writeBackdrop(light, getPixels<Color>(channel));
        if (sequence.regionDone) sequence.regionDone->updateRegion(&image, 0);
    }
    const Color* getAlpha() const { return getPixels<Color>(image.findChannelByAlias(channelAlphaElement)); }

    // Finds the light that becomes 1 after the channel factors and the mapper's multiplier.
    // Factors of 1 and a multiplier of 4 give 0.25. A channel whose product is almost 0 or below
    // gets 1, which avoids dividing by it.
    Color getEdgeCeiling() const {
        Color ceiling = sequence.channelFactors ? sequence.channelFactors->getFactors() : Color::white();
        Color brightness = Color::white();
        if (sequence.colorMapper) sequence.colorMapper->getMultiplier(brightness);
        ceiling *= brightness;
        for (int c = 0; c < 3; c++) ceiling[c] = ceiling[c] > 1e-12f ? 1 / ceiling[c] : 1;
        return ceiling;
    }

    bool isAborted() const { return sequence.progress && sequence.progress->GetAbort(); }
    void advance() const {
        // Goes on from where the progress stands, so that the effects and the final writing add up
        // in whichever combination they run.
        if (sequence.progress) sequence.progress->SetProgress(sequence.progress->GetProgress() + 10);
    }

    const KeloSequenceData& sequence;

private:
    void writeBackdrop(const Light& light, const Color* mapped) const {
        // The part keeps its share of the whole: 0.5 of 2 before mapping becomes 0.2 where the
        // mapped pixel is 0.8. The pointer to the mapped pixels runs on across the rows, so both
        // pictures must be as wide as the image.
        const auto& [whole, part] = light;
        std::vector<Color> row(size_t(part.width));
        for (int y = 0; y < part.height; y++) {
            for (int x = 0; x < part.width; x++)
                row[size_t(x)] = scaleWith(part.at(x, y), whole.at(x, y), *mapped++);
            image.setRowBackdrop(0, y, part.width, row.data());
        }
    }

    KLRegionData& image;
};

} // namespace

// Adds bloom and glare to a finished frame. setupSequence registers the channels and, if a mask is
// wanted, starts observing; observe then fills the masks while the frame renders. frameEnd reads
// the source, lets apply spread it once for each effect that is on, and writes the mixed image.
// renderEnd gives up the channels and the observing. The effects share the source and the image
// they are mixed into, but neither spreads the other's light.
class KeloLensEffects : public KeloRenderSettings, HitObserver {
public:
    using KeloRenderSettings::KeloRenderSettings;
    PluginBase* getPlugin() override { return this; }

    void describe(Parameters& table) {
        constexpr const char* targets = "0-image 1-image and buffer  2-buffer";
        table.add("bloomWeight", bloom.weight, 20, "How much of the picture the bloom replaces, in percent");
        table.add("bloomSize", bloom.size, 20, "The width of the glow, in percent of the image's width");
        table.add("bloomShape", bloomShape, 4,
                  "How fast the glow fades from its middle; the higher, the smaller it looks");
        table.add("bloomFillEdges", bloom.fillEdges, true,
                  "true if the image's border goes on outside of it, false if all is black there");
        table.add("bloomBuffer", bloom.target, 0, targets);
        table.add("bloomOn", bloom.on, false, "true to add bloom, a round glow about bright parts");
        table.add("bloomMaskIntensityOn", bloom.mask.byIntensity, false,
                  "true to give bloom to what is brighter than bloomMaskIntensity");
        table.add("bloomMaskIntensity", bloom.mask.intensity, 3,
                  "The brightness above which a pixel gets bloom");
        table.add("bloomMaskObjIDOn", bloom.mask.byObject, false,
                  "true to give bloom to the objects with bloomMaskObjID");
        table.add("bloomMaskObjID", bloom.mask.objectID, 0, "The id of the objects that get bloom");
        table.add("bloomMaskMtlIDOn", bloom.mask.byMaterial, false,
                  "true to give bloom to the materials with bloomMaskMtlID");
        table.add("bloomMaskMtlID", bloom.mask.materialID, 0, "The id of the materials that get bloom");

        table.add("glareWeight", glare.weight, 50, "How much of the picture the glare replaces, in percent");
        table.add("glareSize", glare.size, 20, "The width of the star, in percent of the image's width");
        table.add("glareOn", glare.on, false,
                  "true to add glare, the star that a lens makes of bright points");
        table.add("glareBitmap", glareBitmap, BitmapInterface::ID, "The image of the star, for glareType 0");
        table.add("glareObstacleImage", obstacleBitmap, BitmapInterface::ID,
                  "What lies before the lens, such as dust: black stops the light");
        table.add("glareType", glareType, 0, "0- from image  1 - from Lens Effect settings");
        table.add("glareDiffractionOn", aperture.diffraction, false,
                  "true to spread red light wider than blue");
        table.add("glareUseObstacleImage", useObstacle, false, "true to use glareObstacleImage");
        table.add("glareFillEdges", glare.fillEdges, true,
                  "true if the image's border goes on outside of it, false if all is black there");
        table.add("glareCamSidesOn", aperture.hasSides, true,
                  "true for a lens opening with straight sides, false for a round one");
        table.add("glareNumSides", aperture.sides, 6, "The number of straight sides");
        table.add("glareCamRotation", aperture.rotation, 0, "Rotation in degrees from 0.0 - 360.0");
        table.add("glareFNumber", aperture.fNumber, 8,
                  "The f-number of the lens; the higher, the smaller its opening");
        table.add("glareBuffer", glare.target, 0, targets);
        table.add("glareMaskIntensityOn", glare.mask.byIntensity, false,
                  "true to give glare to what is brighter than glareMaskIntensity");
        table.add("glareMaskIntensity", glare.mask.intensity, 3,
                  "The brightness above which a pixel gets glare");
        table.add("glareMaskObjIDOn", glare.mask.byObject, false,
                  "true to give glare to the objects with glareMaskObjID");
        table.add("glareMaskObjID", glare.mask.objectID, 0, "The id of the objects that get glare");
        table.add("glareMaskMtlIDOn", glare.mask.byMaterial, false,
                  "true to give glare to the materials with glareMaskMtlID");
        table.add("glareMaskMtlID", glare.mask.materialID, 0, "The id of the materials that get glare");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        // Comes first, because the parameters decide which channels are registered below.
        paramList.cacheParams(0, TracePoint());
        auto* list = queryInterface<SequenceDataOutputChannels>(sequence);
        // With both effects off the list is null and the source gets no channel, so frameEnd finds
        // an empty picture and leaves the image alone.
        findOrAppend(bloom.on || glare.on ? list : nullptr, sourceChannel, sourcePlace);
        bloom.registerResult(list);
        glare.registerResult(list);
        bloom.registerMask(list);
        glare.registerMask(list);
        // hasMask holds only after registerMask, so this cannot move up. Without a mask the render
        // is spared the calls to observe.
        if (bloom.hasMask() || glare.hasMask()) startObserving(*sequence);
    }
    void renderEnd(KeloRenderer*) override {
        stopObserving();
        sourcePlace.renderEnd();
        bloom.renderEnd();
        glare.renderEnd();
    }

    // The image is written once, at the end: whatever goes wrong before leaves it as it was rendered.
    void frameEnd(KeloRenderer* renderer) override {
        const KeloSequenceData& sequence = *renderer->getSequenceData();
        // Progressive engines fill no channels, and a render server has only some of the buckets.
        if (!sequence.imageRegion || sequence.options.gi_dontRenderImage || sequence.isServer) return;
        const FinishedFrame frame(sequence);
        const auto lacksMask = [&](const Effect& effect) {
            // An effect without a mask also hands a null pointer to spread. A wanted mask that is
            // missing has to be told apart from that here, or the effect would go on as if no mask
            // had been asked for.
            return effect.hasMask() && !frame.getPixels<float>(effect.getMaskChannel());
        };
        if (frame.isAborted() || lacksMask(bloom) || lacksMask(glare)) return;
        Light source{frame.read(sourcePlace.getIndex()), {}};
        if (source.picture.isEmpty()) return;
        source.backdrop = frame.readBackdrop(source.picture);

        // The effects read source and change this copy, so glare is made from the render and not
        // from the bloom. The order still counts for the weights: with 20 and 50 per cent the
        // image ends up as 0.4 of the render, 0.1 of the bloom and 0.5 of the glare.
        Light image = source;
        apply(bloom, "Applying bloom...", &KeloLensEffects::getBloomKernel, frame, source, image);
        apply(glare, "Applying glare...", &KeloLensEffects::getGlareKernel, frame, source, image);
        // The effects' own channels may be filled by now, but the image is not touched before
        // show.
        if (frame.isAborted()) return;
        frame.show(image);
        frame.advance();
    }

private:
    using GetKernel = Picture (KeloLensEffects::*)(const Picture& source, ThreadManager*) const;

    void observe(KeloContext& ctx, Fragment& fragment) override {
        if (!ctx.isCameraHit()) return;
        bloom.writeMask(ctx, fragment);
        glare.writeMask(ctx, fragment);
    }

    void apply(const Effect& effect, const char* title, GetKernel getKernel, const FinishedFrame& frame,
               const Light& source, Light& image) const {
        if (!effect.on || frame.isAborted()) return;
        ProgressCallback* progress = frame.sequence.progress;
        if (progress) progress->SetProgTitle(title);
        try {
            // The kernel's size depends on the width of the picture. An empty kernel means that
            // there is nothing to spread with, and the effect is left out without a warning.
            const Picture kernel = (this->*getKernel)(source.picture, frame.sequence.threadManager);
            if (kernel.isEmpty()) return;
            SpreadOptions options;
            options.mask = frame.getPixels<float>(effect.getMaskChannel());
            options.progress = progress;
            // Left unset otherwise, so spread learns from this option that the border is to go on
            // outside.
            if (effect.fillEdges) options.edgeCeiling = frame.getEdgeCeiling();
            const Picture light = spread(source.picture, kernel, options, frame.sequence.threadManager);
            const bool changesImage = effect.target != Effect::channelOnly;
            Picture backdrop;
            // Spread with the same kernel and mask, so that the backdrop stays a part of the
            // picture. This has to follow the first spreading, since the cover set here must not
            // act on the whole light.
            if (changesImage && !source.backdrop.isEmpty()) {
                options.cover = frame.getAlpha(); // what covers the environment keeps its light
                backdrop = spread(source.backdrop, kernel, options, frame.sequence.threadManager);
            }
            // Written for each target; an effect that is for the image alone has no channel, and
            // the call returns at once.
            frame.writeMapped(effect.getResultChannel(), light);
            if (changesImage) {
                mixInto(image.picture, light, effect.weight * 0.01f);
                mixInto(image.backdrop, backdrop, effect.weight * 0.01f);
            }
        } catch (const SpreadAborted&) {
            // Mixing comes after both spreadings, so image still holds what it held before this
            // effect. Progress does not advance.
            return;
        } catch (...) { // memory has run out: operator new throws a text in plug-ins, bad_alloc elsewhere
            // The effect counts as done: progress advances below, and the other effect and the
            // writing of the image go on.
            if (progress) progress->WarningMsg("%s not enough memory: the effect is left out\n", title);
        }
        frame.advance();
    }

    // Replaces light instead of adding it: at a weight of 0.2, a pixel of 10 and a light of 5 give
    // 9. An empty picture has no pixels to visit, so an absent backdrop may come with an empty
    // light.
    static void mixInto(Picture& picture, const Picture& light, float weight) {
        for (size_t i = 0; i < picture.pixels.size(); i++)
            picture.pixels[i] = picture.pixels[i] * (1 - weight) + light.pixels[i] * weight;
    }

    static double getKernelWidth(const Effect& effect, const Picture& source) {
        // A size of 20 in a picture 1920 wide gives 384. Small sizes can give 0, which the two
        // kernels treat differently: bloom takes at least one pixel, glare is left out.
        return std::floor(double(source.width) * effect.size / 100);
    }

    Picture getBloomKernel(const Picture& source, ThreadManager*) const {
        const double diameter = std::max(getKernelWidth(bloom, source), 1.0);
        // Gets the size as a double, before it is cast to int and a kernel of that size is made.
        checkSpreadSize(source, diameter, diameter);
        return makeBloomKernel(int(diameter), bloomShape);
    }

    Picture getGlareKernel(const Picture& source, ThreadManager* threads) const {
        const Picture pattern = getGlarePattern(threads);
        if (pattern.isEmpty()) return {};
        // The star keeps the proportions of its pattern: one of 200 by 100 at a width of 384
        // becomes 192 high. The division is fine, as an empty pattern has returned already.
        const double width = getKernelWidth(glare, source),
                     height = std::floor(width * pattern.height / pattern.width);
        // A very flat pattern can round to a height of 0 even if its width is enough. The negation
        // also catches sizes that are no number.
        if (!(width >= 1 && height >= 1)) return {};
        checkSpreadSize(source, width, height);
        Picture kernel = resample(pattern, int(width), int(height));
        balanceColors(kernel);
        return kernel;
    }

    Picture getGlarePattern(ThreadManager* threads) const {
        constexpr int fromImage = 0;
        if (glareType == fromImage) return readBitmap(queryInterface<BitmapInterface>(glareBitmap));
        const Picture obstacle =
            readBitmap(useObstacle ? queryInterface<BitmapInterface>(obstacleBitmap) : nullptr);
        // An obstacle that is asked for but cannot be read gives no glare at all, rather than the
        // star of a lens without it. If none is asked for, the empty picture goes on to
        // makeLensKernel.
        return useObstacle && obstacle.isEmpty() ? Picture() : makeLensKernel(aperture, obstacle, threads);
    }

    // findOrAppend compares these names without regard to case, so a user's channel called "bloom"
    // of the same type is shared instead of added twice.
    Effect bloom{"Bloom", "BloomMask"}, glare{"Glare", "GlareMask"};
    float bloomShape;
    int glareType;
    PluginBase *glareBitmap, *obstacleBitmap;
    bool useObstacle;
    Aperture aperture;

    // The light that frameEnd spreads comes from here and must not be colour mapped yet, since
    // writeMapped maps it when the result is written.
    ColorChannelCallback sourceChannel{"LensEffectsSource", channelRealColor};
    RegisteredChannel sourcePlace;
};

KeloPluginDesc& effectLens() {
    // Made at the first call and kept, so each caller gets the same description.
    static PluginType<KeloLensEffects> type("EffectLens", 201107011754, {RenderSettingsInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("EffectLens", "Lens Glare / Bloom Post Effects", KUtils::effectLens)
