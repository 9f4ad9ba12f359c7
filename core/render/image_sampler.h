#pragma once

// Makes the pixels of a bucket. There is one ImageSampler for each render thread. All random numbers come
// from the sample sequence of each pixel, so a pixel is the same on any thread and machine, and in any
// bucket.

#include "core/render/light_noise.h"
#include "imageio/region/region_data.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <array>
#include <deque>

namespace KUtils {

class ImageSampler {
public:
    ImageSampler(KeloRenderer&, int thread, const Table<RegionChannelCallback*>& channels, LightNoise&);
    ~ImageSampler();
    ImageSampler(const ImageSampler&) = delete;

    // False: the render was aborted, or another machine has claimed the bucket, before it was finished.
    bool render(const Bucket&);
    KLRegionData& getRegion() { return region; }

private:
    struct Sample {
        explicit Sample(FragmentManager* manager) : fragments(manager) {}
        FragmentList fragments; // holds one fragment, the total
        double x = 0, y = 0;
        Color color; // after colour mapping, for comparing samples
        float alpha = 0;
        float area = 0;     // the area that the sample stands for, in pixels
        bool known = false; // to the cells around it
    };
    struct Pixel {
        explicit Pixel(FragmentManager* manager) : fragments(manager) {}
        FragmentList fragments;
        float weight = 0, absoluteWeight = 0; // they differ where a filter has negative lobes
        int samples = 0;
    };
    struct Noise;
    struct FirstLook;
    struct Grid;

    bool isStopped() const;
    Sample& newSample();
    void releaseSamples() { sampleCount = 0; }
    uint32_t getSeed(int x, int y) const;
    void keepParts(Fragment&);
    void take(Sample&, double x, double y, uint32_t seed, uint32_t index);
    Sample& takeInPixel(int x, int y, int index, bool centred);
    void add(const Sample&, double x, double y, float weight);
    void addToPixel(Pixel&, const Sample&, float weight);
    Pixel* findPixel(int x, int y);
    void finish(Pixel&, int x, int y);
    float findDifference(const Sample&, const Sample&) const;

    bool renderFixed(const Bucket& area, int count);
    bool renderAdaptive(const Bucket& area, int least, int most); // samples a pixel
    bool takeFirstSamples(FirstLook&, const Bucket& area);
    bool measureNoise(FirstLook&);
    void takeMore(FirstLook&, int x, int y, int least, int most);
    bool renderSubdivided(const Bucket& area);
    bool isEven(Grid&, int x, int y, int size, const std::array<Sample*, 4>& corners);
    void divide(Grid&, int x, int y, int size, bool fills);
    Sample& corner(Grid&, int x, int y);

    KeloRenderer& renderer;
    const KeloSequenceData& sequence;
    const KeloFrameData& frame;
    const KeloParams::ImageSamplerParams settings;
    ImageFilter* const filter;
    const float filterRadius;
    const bool filtersNeighbours;
    const bool wantsParts; // samples keep more than their colour and alpha
    float shutterEfficiency = 1;
    KeloThreadData* const threadData;
    KeloContext* const context;
    LightNoise& lightNoise;

    KLRegionData region;
    Bucket bucket{};
    std::deque<Sample> samples; // the first sampleCount are in use
    size_t sampleCount = 0;
    std::deque<Pixel> pixels; // of the bucket, row after row
    int mostSamples = 1;      // the most that a pixel may take
};

} // namespace KUtils
