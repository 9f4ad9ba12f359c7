/*
 * Makes the pixels of one bucket at a time from camera samples. render() empties the pixels and
 * the region, lets the sampler chosen in the settings take its samples, and then finishes and
 * stores each pixel. take() traces a sample into a fragment, add() spreads it over the pixels that
 * the filter reaches, and finish() divides by the weights that have gathered there. Samples and
 * pixels stay allocated from one bucket to the next. The samplers stop early when the render is
 * aborted or the bucket is claimed, and the half-filled pixels are then never stored.
 */
#include "core/render/image_sampler.h"

#include "core/render/cameras.h"
#include "core/render/guard.h"
#include "core/render/sample_sequence.h"
#include "imageio/region/pixel_formats.h"
#include "sdk/sampling/shutter.h"
#include <kelo/tracing.h>

#include <kelo/context.h>

#include <limits>
#include <span>

namespace KUtils {

namespace {

// The time in [0, 1) at which a sample sees the scene, from a random number u. A positive bias takes more
// light at the end. An efficiency below 1 is that of a real shutter, which needs time to open and close.
float shutterTime(float u, float bias, float efficiency) {
    // A bias of 1 takes the square root, so 0.25 becomes 0.5. A bias of -1 squares, so 0.5 becomes
    // 0.25.
    if (bias != 0) u = std::pow(u, bias > 0 ? 1 / (1 + bias) : 1 - bias);
    // The limit is the largest float below 1, which keeps the time inside the half-open range.
    return std::min(sqrtEaseCurve(u, efficiency), 0x1.fffffep-1f);
}

// Subdivisions count along one side of the pixel, so 4 of them make 16 samples. The clamp turns 0
// into 1, and keeps the square at 1048576 or less, which fits an int.
int countSamples(int subdivs) {
    subdivs = std::clamp(subdivs, 1, 1024);
    return subdivs * subdivs;
}

float findRadius(ImageFilter* filter) {
    constexpr float largest = 64; // pixels
    return filter && filter->getRadius() > 0 ? std::min(filter->getRadius(), largest) : 0;
}

// A NaN would stay in the weighted sum of every pixel that the sample reaches, so one bad
// component discards the whole colour.
Color finite(const Color& c) {
    return std::isfinite(c.r) && std::isfinite(c.g) && std::isfinite(c.b) ? c : Color();
}

// Colour mapping and channels may turn large numbers into infinity or NaN.
void makeFinite(KLRegionData& region) {
    constexpr float largest = std::numeric_limits<float>::max();
    const size_t pixels = size_t(region.getWidth()) * size_t(region.getHeight());
    for (int i = 0; KLRegionData::Channel* channel = region.getChannel(i); i++) {
        if (!channel->buffer || channel->type == channelTypeInt) continue;
        // Counts floats, not pixels: an element of 12 bytes gives three for each pixel.
        const size_t count = pixels * size_t(getChannelElementSize(channel->type)) / sizeof(float);
        // NaN needs its own test, because std::clamp would hand it back unchanged.
        for (float& value : std::span(channel->pixels<float>(), count))
            value = std::isnan(value) ? 0 : std::clamp(value, -largest, largest);
    }
}

// Whether each sample must keep its parts in a fragment, not just its colour and alpha. Render channels want
// them, and so does a background that colour mapping leaves alone, and a sampler that looks for edges.
bool areWanted(const KeloSequenceData& sequence, const Table<RegionChannelCallback*>& channels) {
    const auto isPart = [](RegionChannelCallback* channel) {
        return channel && channel->getAlias() != channelRGBColor &&
               channel->getAlias() != channelAlphaElement;
    };
    const auto& settings = sequence.imageSampler;
    const bool findsEdges = settings.subdivision_edges || settings.subdivision_normals;
    return std::ranges::any_of(channels, isPart) || (settings.type == subdivisionSampler && findsEdges) ||
           (sequence.colorMapper && !sequence.colorMapper->mapsBackground());
}

} // namespace

// Members are initialised in the order in which the header declares them. The filter and the
// settings must stay before the values found from them, and threadData before context.
ImageSampler::ImageSampler(KeloRenderer& renderer, int thread, const Table<RegionChannelCallback*>& channels,
                           LightNoise& lightNoise)
    : renderer(renderer),
      sequence(*renderer.getSequenceData()),
      frame(*renderer.getFrameData()),
      settings(sequence.imageSampler),
      filter(sequence.pixelFilter),
      filterRadius(findRadius(filter)),
      filtersNeighbours(filter && settings.filtering_mode != filterWithinPixels),
      wantsParts(areWanted(sequence, channels)),
      threadData(renderer.getThreadData(thread)),
      context(threadData->newContext()),
      lightNoise(lightNoise) {
    auto* efficiency = queryInterface<SequenceDataShutterEfficiency>(renderer.getSequenceData());
    if (efficiency) shutterEfficiency = efficiency->value;
    region.settings.checkRenderIDs = settings.subdivision_edges;
    region.settings.checkNormals = settings.subdivision_normals;
    region.settings.normalThreshold = settings.subdivision_normals_threshold;
    region.settings.threshold = settings.subdivision_threshold;
    region.settings.selectByDepth = sequence.renderChannels.unfiltered_fragment_method == takeNearestPart;
    region.setChannels(channels);
}

ImageSampler::~ImageSampler() { context->release(); }

bool ImageSampler::render(const Bucket& area) {
    for (Sample& sample : samples) sample.fragments.releaseAll();
    for (Pixel& pixel : pixels) {
        pixel.fragments.releaseAll();
        pixel.weight = pixel.absoluteWeight = 0;
        pixel.samples = 0;
    }
    bucket = area;
    const int corners[] = {area.x0, area.y0, area.x1, area.y1};
    region.setRegion(corners);
    region.allocBuffers();
    region.clearBuffers();
    // The deque only grows. A bucket of 48 by 48 needs 2304 pixels, and a smaller one after it
    // uses just the first of them.
    while (pixels.size() < size_t(region.getWidth()) * size_t(region.getHeight()))
        pixels.emplace_back(&region);

    // Samples around the bucket count for its outermost pixels.
    int margin = filtersNeighbours ? int(std::ceil(filterRadius - 0.5f)) : 0;
    // With a radius of 2 the margin is 2: the second pixel outside begins 1.5 pixels from the
    // centre of the outermost one, still within reach. With a radius of 1.5 it is 1.
    const Bucket wide{area.x0 - margin, area.y0 - margin, area.x1 + margin, area.y1 + margin};
    const auto takeSamples = [&] {
        if (settings.type == subdivisionSampler) return renderSubdivided(wide);
        if (settings.type == adaptiveSampler)
            return renderAdaptive(wide, countSamples(settings.dmc_minSubdivs),
                                  countSamples(settings.dmc_maxSubdivs));
        return renderFixed(wide, countSamples(settings.fixed_subdivs));
    };
    if (!takeSamples() || isStopped()) return false; // an abort cuts the samples' shading short
    for (int y = area.y0; y < area.y1; y++)
        for (int x = area.x0; x < area.x1; x++) finish(*findPixel(x, y), x, y);
    makeFinite(region);
    region.labelBucket();
    return true;
}

// --- samples

bool ImageSampler::isStopped() const { return isAborted(sequence.progress) || bucket.isClaimed(); }

// Takes a used Sample again if there is one, with its old contents, which take() has to replace. A
// deque keeps references to earlier samples valid while it grows.
ImageSampler::Sample& ImageSampler::newSample() {
    if (sampleCount == samples.size()) samples.emplace_back(&region);
    return samples[sampleCount++];
}

// Unless the sampling is time dependent, the frame counts as 0, so a pixel has the same seed in
// every frame.
uint32_t ImageSampler::getSeed(int x, int y) const {
    return samples::pixelSeed(x, y, sequence.dmcSampler.time_dependent ? frame.currentFrame : 0);
}

// Keeps what the traced ray tells besides colour and alpha.
void ImageSampler::keepParts(Fragment& fragment) {
    Color background; // shading has put it into the fragment, to be mapped apart
    fragment.getValue(channelBackgroundColor, &background);
    background = finite(background);
    fragment.setValue(channelBackgroundColor, &background);
    fragment.setValue(channelTransparency, &context->result.transparency);
    fragment.setValue(channelAlphaTransparency, &context->result.alphaTransparency);
    if (context->hasHit()) {
        // A key of 0 becomes -1, the id that addToPixel() also assumes for a sample without one,
        // so both end up in the same fragment.
        const int id = context->objectKey ? context->objectKey : -1;
        const SeenHit seen = getSeenHit(*context);
        // A normal is a direction, so only the matrix is applied to it. The point below needs the
        // offset of the transform as well.
        const Vector normal = normalize0(frame.worldToCam.m * seen.normal);
        const float depth = float((frame.worldToCam * seen.point).z);
        fragment.setValue(channelRenderID, &id);
        fragment.setValue(channelNormal, &normal);
        fragment.setValue(channelDepth, &depth);
    }
    const float whole = 1;
    fragment.setValue(channelCoverage, &whole);
}

void ImageSampler::take(Sample& s, double x, double y, uint32_t seed, uint32_t index) {
    auto draw = [&](samples::Dimension dimension) { return samples::value(index, seed, dimension); };
    s.x = x;
    s.y = y;
    // The Sample may come from an earlier pixel, so its one fragment is found again and reset to
    // transparent.
    Fragment* fragment = s.fragments.findOrAdd(FragmentList::total);
    fragment->reset(presetTransparent);
    context->init(threadData);
    context->fragmentList = &s.fragments;
    context->result.fragment = wantsParts ? fragment : nullptr;
    context->sampleSeed = seed;
    context->sampleIndex = index;
    // Shading begins at a dimension of its own, so that it does not repeat the numbers drawn for
    // the lens and the shutter.
    context->sampleDimension = samples::firstShading;

    CameraSample ray{x, y};
    if (sequence.cameraDof.on) {
        ray.lensU = draw(samples::lensU);
        ray.lensV = draw(samples::lensV);
    }
    if (sequence.motionBlur.on)
        ray.time = shutterTime(draw(samples::shutterTime), sequence.motionBlur.bias, shutterEfficiency);
    // Where the camera gives no ray, the fragment stays transparent, and the sample still counts
    // with its full weight.
    if (setCameraRay(*context, renderer, ray)) {
        context->traceCurrentRay();
        const ShadeResult& result = context->result;
        const Color color = finite(result.color), alpha = finite(result.alpha);
        fragment->setValue(channelColor, &color);
        fragment->setValue(channelAlpha, &alpha);
        const Color backdrop = finite(result.backdrop);
        fragment->setValue(channelBackdrop, &backdrop);
        if (wantsParts) keepParts(*fragment);
    }

    float value[4];
    fragment->getSampleValue(value);
    s.color = {value[0], value[1], value[2]};
    s.alpha = value[3];
    // This colour is mapped even when the fragment is not, because findDifference() is to judge
    // samples by what will be seen.
    if (const Color light = s.color; sequence.colorMapper)
        s.color = *sequence.colorMapper->map(&s.color, light, x, y);
    // Here the fragment itself is mapped, before filtering. finish() then skips its own mapping,
    // or the colours would be mapped twice.
    if (sequence.colorMapping.subpixel_mapping) s.fragments.mapColorAll(sequence.colorMapper, 0, x, y);
}

ImageSampler::Sample& ImageSampler::takeInPixel(int x, int y, int index, bool centred) {
    Sample& sample = newSample();
    const uint32_t seed = getSeed(x, y);
    uint32_t i = uint32_t(index);
    const auto [dx, dy] = centred ? std::pair(0.5f, 0.5f) : samples::latticePoint(i, seed);
    // The sum is made in double: at x = 20000 neighbouring floats are 1/512 of a pixel apart.
    take(sample, x + double(dx), y + double(dy), seed, i);
    // A sample in the margin around the bucket has no pixel here and is not counted.
    if (Pixel* pixel = findPixel(x, y)) pixel->samples++;
    return sample;
}

// How much two samples differ. Bright surfaces may differ by more before it shows.
float ImageSampler::findDifference(const Sample& a, const Sample& b) const {
    float largest = std::abs(a.alpha - b.alpha);
    for (int i = 0; i < 3; i++) {
        // Up to a mean of 1 the plain difference counts, so 0.2 and 0.6 differ by 0.4. Above that
        // it is relative: 8 and 12 have a mean of 10 and differ by 0.4 as well.
        const float brightness = std::max(1.0f, (a.color[i] + b.color[i]) / 2);
        largest = std::max(largest, std::abs(a.color[i] - b.color[i]) / brightness);
    }
    return largest;
}

// --- pixels

ImageSampler::Pixel* ImageSampler::findPixel(int x, int y) {
    // In a bucket 48 wide that begins at (48, 0), pixel (50, 2) has the index 2 * 48 + 2 = 98.
    bool inside = x >= bucket.x0 && x < bucket.x1 && y >= bucket.y0 && y < bucket.y1;
    return inside ? &pixels[size_t(y - bucket.y0) * size_t(bucket.x1 - bucket.x0) + size_t(x - bucket.x0)]
                  : nullptr;
}

void ImageSampler::addToPixel(Pixel& pixel, const Sample& sample, float weight) {
    Fragment* fragment = sample.fragments.getFirst();
    pixel.fragments.findOrAdd(FragmentList::total)->add(fragment, Color(weight), mergeSamples);
    // The parts are also gathered by render id, so that each object in the pixel has a fragment
    // beside the total.
    if (wantsParts) {
        int id = -1;
        fragment->getValue(channelRenderID, &id);
        pixel.fragments.findOrAdd(id)->add(fragment, Color(weight), mergeSamples);
    }
    pixel.weight += weight;
    pixel.absoluteWeight += std::abs(weight);
}

// Adds a sample at (x, y) to all pixels whose filter reaches there. Its own pixel always gets a trace of it,
// which shows only where the filter gives no sample any weight: the filter acts as a box then.
void ImageSampler::add(const Sample& sample, double x, double y, float weight) {
    constexpr float trace = 1e-15f;
    const int ownX = int(std::floor(x)), ownY = int(std::floor(y));
    const auto weigh = [&](int px, int py) {
        const float share = filter ? float(filter->getWeight(x - px - 0.5, y - py - 0.5)) : 1;
        return std::isfinite(share) ? share : 0;
    };
    if (Pixel* own = findPixel(ownX, ownY)) {
        const double distance = std::max(std::abs(x - ownX - 0.5), std::abs(y - ownY - 0.5));
        const float share = !filtersNeighbours || distance <= filterRadius ? weigh(ownX, ownY) : 0;
        // Four samples of weight 1/4 that all have a share of 0 leave a pixel weight of 1e-15.
        // Dividing by it in finish() gives their plain mean. Beside an ordinary share the trace
        // vanishes.
        if (weight != 0) addToPixel(*own, sample, weight * (std::abs(share) > trace ? share : trace));
    }
    if (!filtersNeighbours) return;
    // Finds the pixels whose centres lie within the radius. For x = 10.2 and a radius of 1.5 these
    // are 9 to 11, with centres at 9.5, 10.5 and 11.5. The cut to the bucket ensures that
    // findPixel() below never returns null.
    const int x0 = std::max(int(std::ceil(x - 0.5 - filterRadius)), bucket.x0);
    const int x1 = std::min(int(std::floor(x - 0.5 + filterRadius)), bucket.x1 - 1);
    const int y0 = std::max(int(std::ceil(y - 0.5 - filterRadius)), bucket.y0);
    const int y1 = std::min(int(std::floor(y - 0.5 + filterRadius)), bucket.y1 - 1);
    for (int py = y0; py <= y1; py++)
        for (int px = x0; px <= x1; px++) {
            // The sample's own pixel has had its share above and must not get it twice.
            const float share = px == ownX && py == ownY ? 0 : weight * weigh(px, py);
            if (share != 0) addToPixel(*findPixel(px, py), sample, share);
        }
}

void ImageSampler::finish(Pixel& pixel, int x, int y) {
    FragmentList& fragments = pixel.fragments;
    // Negative lobes can cancel the positive weights almost completely, and dividing by the tiny
    // rest would blow the colours up. A pixel without samples has 0 on both sides and is not
    // divided either.
    if (std::abs(pixel.weight) > 1e-6f * pixel.absoluteWeight) fragments.scaleAll(1 / pixel.weight);
    if (!sequence.colorMapping.subpixel_mapping) // else each sample has been mapped
        fragments.mapColorAll(sequence.colorMapper, 0, x + 0.5, y + 0.5);

    // Counts only samples taken inside the pixel, not those that reach it from neighbours: 4 of at
    // most 16 give 0.25.
    const float rate = float(pixel.samples) / float(mostSamples);
    if (settings.subdivision_show_samples && pixel.samples > 1) fragments.setColorAll(Color(rate));
    for (Fragment* f = fragments.getFirst(); f; f = f->next) {
        float coverage = 0;
        f->getValue(channelCoverage, &coverage);
        const Color shown(rate * coverage);
        f->setValue(channelSampleRate, &shown);
    }
    region.storePixel(x, y, &fragments);
}

// --- the fixed sampler

bool ImageSampler::renderFixed(const Bucket& area, int count) {
    mostSamples = count;
    // The area includes the margin. Its samples use the seeds of their own pixels, so the
    // neighbouring bucket takes the very same ones and no seam shows.
    for (int y = area.y0; y < area.y1; y++) {
        for (int x = area.x0; x < area.x1; x++)
            for (int i = 0; i < count; i++) {
                if (isStopped()) return false;
                // Nothing is compared here, so a single Sample serves for the whole bucket.
                releaseSamples();
                const Sample& sample = takeInPixel(x, y, i, count == 1);
                add(sample, sample.x, sample.y, 1 / float(count));
            }
    }
    return true;
}

} // namespace KUtils
