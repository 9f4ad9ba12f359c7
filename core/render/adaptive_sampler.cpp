// The adaptive sampler: pixels take samples until the noise in them is weak enough.

#include "core/render/image_sampler.h"
#include "core/render/sample_sequence.h"

#include <vector>

namespace KUtils {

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

// False: the bucket is no longer wanted.
bool ImageSampler::takeFirstSamples(FirstLook& look, const Bucket& area) {
    for (int y = look.top; y <= look.bottom; y++) {
        if (isStopped()) return false;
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
        if (isStopped()) return false;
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
bool ImageSampler::renderAdaptive(const Bucket& area, int least, int most) {
    if (most <= least) return renderFixed(area, least);
    mostSamples = most;

    releaseSamples();
    FirstLook look(area, lightNoise);
    if (!takeFirstSamples(look, area) || !measureNoise(look)) return false;
    const size_t firstSamples = sampleCount;
    for (int y = area.y0; y < area.y1; y++) {
        for (int x = area.x0; x < area.x1; x++) {
            if (isStopped()) return false;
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
    constexpr float black = 0.01f, muchDarker = 0.6f;
    const float threshold = settings.dmc_threshold;
    const Sample& first = *look.at(x, y).first;
    bool differs = false;
    float dark = std::min(threshold, black);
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
        while (noise.count < count && !isStopped()) noise.add(takeInPixel(x, y, noise.count, false));
    };
    const auto isUnsure = [&] {
        const bool mayMissLight = isLitByGI && noise.count < enoughForDark;
        return float(noise.count) < needed || noise.isAbove(threshold) ||
               (mayMissLight && noise.isDarkerThan(dark));
    };
    takeUpTo(least);
    bool more = differs || isUnsure();
    while (more && noise.count < most && !isStopped()) {
        const int next = std::max(2 * noise.count, 4); // with four, an edge in any quarter is seen
        takeUpTo(std::min(next, most));
        more = isUnsure();
    }
}

} // namespace KUtils
