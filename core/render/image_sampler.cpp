#include "core/render/image_sampler.h"

#include "core/render/cameras.h"
#include "core/render/guard.h"
#include "core/render/sample_sequence.h"
#include "imageio/region/pixel_formats.h"
#include "sdk/sampling/shutter.h"
#include <kelo/tracing.h>

#include <kelo/context.h>

#include <limits>
#include <numbers>
#include <span>
#include <vector>

namespace KUtils {

namespace {

// The time in [0, 1) at which a sample sees the scene, from a random number u. A positive bias takes more
// light at the end. An efficiency below 1 is that of a real shutter, which needs time to open and close.
float shutterTime(float u, float bias, float efficiency) {
    if (bias != 0) u = std::pow(u, bias > 0 ? 1 / (1 + bias) : 1 - bias);
    return std::min(sqrtEaseCurve(u, efficiency), 0x1.fffffep-1f);
}

int countSamples(int subdivs) {
    subdivs = std::clamp(subdivs, 1, 1024);
    return subdivs * subdivs;
}

float findRadius(ImageFilter* filter) {
    constexpr float largest = 64; // pixels
    return filter && filter->getRadius() > 0 ? std::min(filter->getRadius(), largest) : 0;
}

Color finite(const Color& c) {
    return std::isfinite(c.r) && std::isfinite(c.g) && std::isfinite(c.b) ? c : Color();
}

// Colour mapping and channels may turn large numbers into infinity or NaN.
void makeFinite(KLRegionData& region) {
    constexpr float largest = std::numeric_limits<float>::max();
    const size_t pixels = size_t(region.getWidth()) * size_t(region.getHeight());
    for (int i = 0; KLRegionData::Channel* channel = region.getChannel(i); i++) {
        if (!channel->buffer || channel->type == channelTypeInt) continue;
        const size_t count = pixels * size_t(getChannelElementSize(channel->type)) / sizeof(float);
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
    while (pixels.size() < size_t(region.getWidth()) * size_t(region.getHeight()))
        pixels.emplace_back(&region);

    // Samples around the bucket count for its outermost pixels.
    int margin = filtersNeighbours ? int(std::ceil(filterRadius - 0.5f)) : 0;
    const Bucket wide{area.x0 - margin, area.y0 - margin, area.x1 + margin, area.y1 + margin};
    bool finished = settings.type == subdivisionSampler ? renderSubdivided(wide)
                    : settings.type == adaptiveSampler
                        ? renderAdaptive(wide)
                        : renderFixed(wide, countSamples(settings.fixed_subdivs));
    if (!finished || isAborted(sequence.progress)) return false; // an abort cuts the samples' shading short
    for (int y = area.y0; y < area.y1; y++)
        for (int x = area.x0; x < area.x1; x++) finish(*findPixel(x, y), x, y);
    makeFinite(region);
    region.labelBucket();
    return true;
}

// --- samples

ImageSampler::Sample& ImageSampler::newSample() {
    if (sampleCount == samples.size()) samples.emplace_back(&region);
    return samples[sampleCount++];
}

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
        const int id = context->objectKey ? context->objectKey : -1;
        const SeenHit seen = getSeenHit(*context);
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
    Fragment* fragment = s.fragments.findOrAdd(FragmentList::total);
    fragment->reset(presetTransparent);
    context->init(threadData);
    context->fragmentList = &s.fragments;
    context->result.fragment = wantsParts ? fragment : nullptr;
    context->sampleSeed = seed;
    context->sampleIndex = index;
    context->sampleDimension = samples::firstShading;

    CameraSample ray{x, y};
    if (sequence.cameraDof.on) {
        ray.lensU = draw(samples::lensU);
        ray.lensV = draw(samples::lensV);
    }
    if (sequence.motionBlur.on)
        ray.time = shutterTime(draw(samples::shutterTime), sequence.motionBlur.bias, shutterEfficiency);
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
    if (const Color light = s.color; sequence.colorMapper)
        s.color = *sequence.colorMapper->map(&s.color, light, x, y);
    if (sequence.colorMapping.subpixel_mapping) s.fragments.mapColorAll(sequence.colorMapper, 0, x, y);
}

ImageSampler::Sample& ImageSampler::takeInPixel(int x, int y, int index, bool centred) {
    Sample& sample = newSample();
    const uint32_t seed = getSeed(x, y);
    uint32_t i = uint32_t(index);
    const auto [dx, dy] = centred ? std::pair(0.5f, 0.5f) : samples::latticePoint(i, seed);
    take(sample, x + double(dx), y + double(dy), seed, i);
    if (Pixel* pixel = findPixel(x, y)) pixel->samples++;
    return sample;
}

// How much two samples differ. Bright surfaces may differ by more before it shows.
float ImageSampler::findDifference(const Sample& a, const Sample& b) const {
    float largest = std::abs(a.alpha - b.alpha);
    for (int i = 0; i < 3; i++) {
        const float brightness = std::max(1.0f, (a.color[i] + b.color[i]) / 2);
        largest = std::max(largest, std::abs(a.color[i] - b.color[i]) / brightness);
    }
    return largest;
}

// --- pixels

ImageSampler::Pixel* ImageSampler::findPixel(int x, int y) {
    bool inside = x >= bucket.x0 && x < bucket.x1 && y >= bucket.y0 && y < bucket.y1;
    return inside ? &pixels[size_t(y - bucket.y0) * size_t(bucket.x1 - bucket.x0) + size_t(x - bucket.x0)]
                  : nullptr;
}

void ImageSampler::addToPixel(Pixel& pixel, const Sample& sample, float weight) {
    Fragment* fragment = sample.fragments.getFirst();
    pixel.fragments.findOrAdd(FragmentList::total)->add(fragment, Color(weight), mergeSamples);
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
        if (weight != 0) addToPixel(*own, sample, weight * (std::abs(share) > trace ? share : trace));
    }
    if (!filtersNeighbours) return;
    const int x0 = std::max(int(std::ceil(x - 0.5 - filterRadius)), bucket.x0);
    const int x1 = std::min(int(std::floor(x - 0.5 + filterRadius)), bucket.x1 - 1);
    const int y0 = std::max(int(std::ceil(y - 0.5 - filterRadius)), bucket.y0);
    const int y1 = std::min(int(std::floor(y - 0.5 + filterRadius)), bucket.y1 - 1);
    for (int py = y0; py <= y1; py++)
        for (int px = x0; px <= x1; px++) {
            const float share = px == ownX && py == ownY ? 0 : weight * weigh(px, py);
            if (share != 0) addToPixel(*findPixel(px, py), sample, share);
        }
}

void ImageSampler::finish(Pixel& pixel, int x, int y) {
    FragmentList& fragments = pixel.fragments;
    if (std::abs(pixel.weight) > 1e-6f * pixel.absoluteWeight) fragments.scaleAll(1 / pixel.weight);
    if (!sequence.colorMapping.subpixel_mapping) // else each sample has been mapped
        fragments.mapColorAll(sequence.colorMapper, 0, x + 0.5, y + 0.5);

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

// --- the three samplers

bool ImageSampler::renderFixed(const Bucket& area, int count) {
    mostSamples = count;
    for (int y = area.y0; y < area.y1; y++) {
        for (int x = area.x0; x < area.x1; x++)
            for (int i = 0; i < count; i++) {
                if (isAborted(sequence.progress)) return false;
                releaseSamples();
                const Sample& sample = takeInPixel(x, y, i, count == 1);
                add(sample, sample.x, sample.y, 1 / float(count));
            }
    }
    return true;
}

// How far the mean of a pixel's samples may still be off.
struct ImageSampler::Noise {
    void add(const Sample& s) {
        const float values[] = {s.color.r, s.color.g, s.color.b, s.alpha};
        count++;
        for (int i = 0; i < 4; i++) {
            sum[i] += values[i];
            squares[i] += double(values[i]) * values[i];
        }
    }
    bool isAbove(double threshold) const {
        for (int i = 0; i < 4; i++) {
            double mean = sum[i] / count, variance = std::max(squares[i] / count - mean * mean, 0.0);
            double allowed = threshold * std::max(mean, 1.0);
            if (variance > allowed * allowed * count) return true;
        }
        return false;
    }
    bool isDarkerThan(double light) const { return sum[0] + sum[1] + sum[2] <= 3 * light * count; }
    int count = 0;
    double sum[4] = {}, squares[4] = {};
};

// What the adaptive sampler sees before it goes through the pixels of an area: the first sample of each, and
// how much the light there varies by chance.
//
// Where few samples meet a small lamp or window, a pixel whose samples have all missed it cannot know. The
// pixels around it can: a second ray through the place of a first sample differs from it by the noise of
// light, not by edges and textures. Second rays go through places on a grid over the whole image, also around
// the area, so that a pixel learns the same in any bucket.
struct ImageSampler::FirstLook {
    static constexpr int step = LightNoise::step;
    static constexpr int reach = 9; // the places on each side of a pixel that count for it
    static constexpr int margin = (reach + 1) * step;

    struct Place {
        bool isWanted = false;         // the place's first sample, to measure noise that no thread knows yet
        const Sample* first = nullptr; // where it is wanted, and of all pixels in the area or beside it
        float noise = 0;               // on the grid
        float needed = 0; // on the grid: the samples that make the noise around as weak as the threshold
    };

    FirstLook(const Bucket& area, const LightNoise& known)
        : left(toGrid(area.x0) - margin),
          top(toGrid(area.y0) - margin),
          right(toGrid(area.x1 - 1) + margin),
          bottom(toGrid(area.y1 - 1) + margin),
          places(size_t(right - left + 1) * size_t(bottom - top + 1)) {
        for (int y = top + step; y < bottom; y += step)
            for (int x = left + step; x < right; x += step) {
                at(x, y).noise = known.get(x, y);
                for (int i = 0; i < 9 && at(x, y).noise == LightNoise::unknown; i++)
                    at(x + step * (i % 3 - 1), y + step * (i / 3 - 1)).isWanted = true;
            }
    }

    static int toGrid(int x) { return int(std::floor(double(x) / step)) * step; }
    Place& at(int x, int y) { return places[size_t(y - top) * size_t(right - left + 1) + size_t(x - left)]; }

    void countNeeded(float threshold) {
        for (int y = top + margin; y <= bottom - margin; y += step)
            for (int x = left + margin; x <= right - margin; x += step) {
                float squares = 0;
                for (int j = -reach; j <= reach; j++)
                    for (int i = -reach; i <= reach; i++) {
                        const float noise = at(x + i * step, y + j * step).noise;
                        squares += noise * noise;
                    }
                constexpr int count = (2 * reach + 1) * (2 * reach + 1);
                at(x, y).needed = squares / count / (threshold * threshold);
            }
    }

    const int left, top, right, bottom; // of the places, with the last ones
    std::vector<Place> places;
};

// False: the render was aborted.
bool ImageSampler::takeFirstSamples(FirstLook& look, const Bucket& area) {
    for (int y = look.top; y <= look.bottom; y++) {
        if (isAborted(sequence.progress)) return false;
        for (int x = look.left; x <= look.right; x++) {
            const bool isNear = x >= area.x0 - 1 && x <= area.x1 && y >= area.y0 - 1 && y <= area.y1;
            if (isNear || look.at(x, y).isWanted) look.at(x, y).first = &takeInPixel(x, y, 0, false);
        }
    }
    return true;
}

// Where light is rarely found, only the places that found it differ from those around them. So second rays go
// through places that are brighter than others, and only the light that they miss counts, not what they find.
bool ImageSampler::measureNoise(FirstLook& look) {
    constexpr float uneven = 5; // times the threshold: pixels notice weaker noise themselves
    constexpr int step = FirstLook::step;
    Sample& second = newSample();
    const auto measure = [&](int x, int y) {
        const Sample& first = *look.at(x, y).first;
        const auto isDarker = [&](const Sample& other) {
            return other.color.intensity() <= first.color.intensity();
        };
        bool standsOut = false;
        for (int i = 0; i < 9 && !standsOut; i++) {
            const Sample& near = *look.at(x + step * (i % 3 - 1), y + step * (i / 3 - 1)).first;
            standsOut = isDarker(near) && findDifference(first, near) > uneven * settings.dmc_threshold;
        }
        if (!standsOut) return 0.0f;
        take(second, first.x, first.y, samples::derive(getSeed(x, y), 1), 0);
        return isDarker(second) ? findDifference(first, second) : 0;
    };
    bool isNoisy = false;
    for (int y = look.top + step; y < look.bottom; y += step) {
        if (isAborted(sequence.progress)) return false;
        for (int x = look.left + step; x < look.right; x += step) {
            float& noise = look.at(x, y).noise;
            if (noise == LightNoise::unknown) lightNoise.set(x, y, noise = measure(x, y));
            isNoisy = isNoisy || noise > 0;
        }
    }
    if (isNoisy) look.countNeeded(settings.dmc_threshold);
    return true;
}

// Takes the least number of samples in each pixel, and twice as many again and again while they disagree.
// Pixels whose first sample differs from those of the pixels around them get more too, and so do pixels in
// noisy light. Surfaces under GI that stay black, or much darker than a pixel beside them, get at least some
// more: many samples may have missed their light.
bool ImageSampler::renderAdaptive(const Bucket& area) {
    const int least = countSamples(settings.dmc_minSubdivs);
    const int most = std::max(countSamples(settings.dmc_maxSubdivs), least);
    if (most == least) return renderFixed(area, most);
    mostSamples = most;

    releaseSamples();
    FirstLook look(area, lightNoise);
    if (!takeFirstSamples(look, area) || !measureNoise(look)) return false;
    const size_t firstSamples = sampleCount;
    for (int y = area.y0; y < area.y1; y++) {
        for (int x = area.x0; x < area.x1; x++) {
            if (isAborted(sequence.progress)) return false;
            sampleCount = firstSamples;
            takeMore(look, x, y, least, most);
            const Sample& first = *look.at(x, y).first;
            const float share = 1 / float(1 + sampleCount - firstSamples);
            add(first, first.x, first.y, share);
            for (size_t i = firstSamples; i < sampleCount; i++)
                add(samples[i], samples[i].x, samples[i].y, share);
        }
    }
    return true;
}

// Takes all samples of a pixel but the first.
void ImageSampler::takeMore(FirstLook& look, int x, int y, int least, int most) {
    constexpr int enoughForDark = 16;
    constexpr float muchDarker = 0.6f;
    const float threshold = settings.dmc_threshold;
    const Sample& first = *look.at(x, y).first;
    bool differs = false;
    float dark = threshold;
    for (int i = 0; i < 9; i++) {
        const Sample& near = *look.at(x + i % 3 - 1, y + i / 3 - 1).first;
        differs = differs || findDifference(first, near) > threshold;
        dark = std::max(dark, muchDarker * near.color.intensity() - threshold);
    }
    const bool isLitByGI = sequence.gi.on && first.alpha > 0;
    const float needed = look.at(look.toGrid(x), look.toGrid(y)).needed;

    Noise noise;
    noise.add(first);
    const auto takeUpTo = [&](int count) {
        while (noise.count < count && !isAborted(sequence.progress))
            noise.add(takeInPixel(x, y, noise.count, false));
    };
    const auto isUnsure = [&] {
        const bool mayMissLight = isLitByGI && noise.count < enoughForDark;
        return float(noise.count) < needed || noise.isAbove(threshold) ||
               (mayMissLight && noise.isDarkerThan(dark));
    };
    takeUpTo(least);
    bool more = differs || isUnsure();
    while (more && noise.count < most && !isAborted(sequence.progress)) {
        const int next = std::max(2 * noise.count, 4); // with four, an edge in any quarter is seen
        takeUpTo(std::min(next, most));
        more = isUnsure();
    }
}

// The places of the subdivision sampler's samples: a grid as fine as the subdivision may get. Cells of all
// sizes have their corners on it, and a sample is taken when a cell first needs it.
struct ImageSampler::Grid {
    double spacing;               // of the samples, in pixels
    int largest;                  // the steps in a side of the largest cells
    int left, top, right, bottom; // of the cells that are filled; the samples reach a cell further
    std::vector<Sample*> samples{size_t(getWidth()) * size_t(bottom - top + 2 * largest + 1)};

    int getWidth() const { return right - left + 2 * largest + 1; }
    size_t getIndex(int x, int y) const {
        return size_t(y - top + largest) * size_t(getWidth()) + size_t(x - left + largest);
    }
    double getPosition(int i) const { return (i + 0.5) * spacing; }

    // Whether a cell is filled, or has a side in common with one that is.
    bool matters(int x, int y, int size) const {
        const int width = std::min(x + size, right) - std::max(x, left);
        const int height = std::min(y + size, bottom) - std::max(y, top);
        return width >= 0 && height >= 0 && width + height > 0;
    }

    // A place inside the largest cell around a place. It is nowhere near that of the next cells in the same
    // row or column, so a line along them soon meets one.
    std::pair<int, int> getInnerPlace(int x, int y) const {
        const double column = std::floor(double(x) / largest), row = std::floor(double(y) / largest);
        const auto spread = [&](double along, double across) {
            const double turns = along * std::numbers::phi + across * std::numbers::sqrt2;
            return 1 + int((turns - std::floor(turns)) * (largest - 1));
        };
        return {int(column) * largest + spread(row, column), int(row) * largest + spread(column, row)};
    }
};

ImageSampler::Sample& ImageSampler::corner(Grid& grid, int x, int y) {
    Sample*& sample = grid.samples[grid.getIndex(x, y)];
    if (sample) return *sample;
    sample = &newSample();
    sample->area = 0;
    sample->known = false;
    const uint32_t seed = getSeed(x, y);
    double dx = 0, dy = 0;
    if (settings.subdivision_jitter) {
        dx = (samples::value(0, seed, samples::pixelX) - 0.5) * grid.spacing;
        dy = (samples::value(0, seed, samples::pixelY) - 0.5) * grid.spacing;
    }
    const double px = grid.getPosition(x), py = grid.getPosition(y);
    take(*sample, px + dx, py + dy, seed, 0);
    if (Pixel* pixel = findPixel(int(std::floor(px)), int(std::floor(py)))) pixel->samples++;
    return *sample;
}

// Whether the corners of a cell agree, also with a sample inside and with what the cells beside it have found
// on the common sides: posts and joints are thinner than a cell, and pass between most corners.
bool ImageSampler::isEven(Grid& grid, int x, int y, int size, const std::array<Sample*, 4>& corners) {
    float threshold = settings.subdivision_threshold;
    const auto agree = [&](Sample& a, Sample& b) {
        return findDifference(a, b) <= threshold && !region.fragmentsDiffer(&a.fragments, &b.fragments, 1);
    };
    constexpr int around[] = {0, 1, 3, 2, 0};
    for (int i = 0; i < 4; i++)
        if (!agree(*corners[around[i]], *corners[around[i + 1]])) return false;

    threshold *= 2; // or the noise of light would divide too many cells
    const auto [innerX, innerY] = grid.getInnerPlace(x, y);
    const int right = innerX - x, down = innerY - y;
    if (std::min(right, down) >= 0 && std::max(right, down) <= size) {
        Sample& nearest = *corners[(right > size / 2) + 2 * (down > size / 2)];
        if (!agree(nearest, corner(grid, innerX, innerY))) return false;
    }

    const auto fits = [&](Sample& end, int sideX, int sideY) {
        Sample* found = grid.samples[grid.getIndex(sideX, sideY)];
        return !found || !found->known || agree(end, *found);
    };
    for (int i = 1; i < size; i++)
        if (!fits(*corners[0], x + i, y) || !fits(*corners[0], x, y + i) ||
            !fits(*corners[3], x + i, y + size) || !fits(*corners[3], x + size, y + i))
            return false;
    return true;
}

// Takes the samples at the corners of a cell. If they disagree, the cell is divided into four. If they agree,
// the cell is even, and filled with what lies between its corners.
void ImageSampler::divide(Grid& grid, int x, int y, int size, bool fills) {
    if (!grid.matters(x, y, size)) return;
    const std::array corners{&corner(grid, x, y), &corner(grid, x + size, y), &corner(grid, x, y + size),
                             &corner(grid, x + size, y + size)};
    if (size > 1 && !isAborted(sequence.progress) && !isEven(grid, x, y, size, corners)) {
        for (int i = 0; i < 4; i++)
            divide(grid, x + i % 2 * (size / 2), y + i / 2 * (size / 2), size / 2, fills);
        return;
    }
    if (!fills) return;
    const double side = size * grid.spacing;
    if (size == 1 && side <= 1) {
        for (Sample* sample : corners) sample->area += float(side * side / 4);
        return;
    }
    const int parts = std::max(1, int(side)); // parts in a side, none larger than a pixel
    const float area = float(side * side / (parts * parts));
    for (int row = 0; row < parts; row++)
        for (int column = 0; column < parts; column++) {
            const double u = (column + 0.5) / parts, v = (row + 0.5) / parts;
            const double shares[] = {(1 - u) * (1 - v), u * (1 - v), (1 - u) * v, u * v};
            for (int i = 0; i < 4; i++)
                add(*corners[i], grid.getPosition(x) + u * side, grid.getPosition(y) + v * side,
                    float(shares[i]) * area);
        }
}

bool ImageSampler::renderSubdivided(const Bucket& area) {
    const int minRate = std::clamp(settings.subdivision_minRate, -6, 4);
    const int maxRate = std::clamp(settings.subdivision_maxRate, minRate, 4);
    const int size = 1 << (maxRate - minRate); // steps of the grid in a side of the largest cells
    const double spacing = std::ldexp(1.0, -maxRate);
    mostSamples = maxRate > 0 ? 1 << 2 * maxRate : 1;

    // All cells that have a corner in the area.
    auto findCell = [&](double sample) { return int(std::floor(sample / size)); };
    const int left = findCell(std::floor(area.x0 / spacing) - 1),
              right = findCell(std::ceil(area.x1 / spacing) - 1) + 1;
    const int top = findCell(std::floor(area.y0 / spacing) - 1),
              bottom = findCell(std::ceil(area.y1 / spacing) - 1) + 1;
    releaseSamples();
    Grid grid{spacing, size, left * size, top * size, right * size, bottom * size};
    // First the cells are only looked at, together with those around them, and then they are filled. What the
    // first look has found is the same in any bucket and any order.
    for (const int margin : {1, 0}) {
        for (int y = top - margin; y < bottom + margin; y++) {
            if (isAborted(sequence.progress)) return false;
            for (int x = left - margin; x < right + margin; x++)
                divide(grid, x * size, y * size, size, margin == 0);
        }
        for (size_t i = 0; i < sampleCount; i++) samples[i].known = true;
    }
    for (int y = grid.top; y <= grid.bottom; y++)
        for (int x = grid.left; x <= grid.right; x++)
            if (const Sample* sample = grid.samples[grid.getIndex(x, y)]; sample && sample->area > 0)
                add(*sample, grid.getPosition(x), grid.getPosition(y), sample->area);
    return true;
}

} // namespace KUtils
