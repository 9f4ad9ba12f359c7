// Random numbers of shading. Each depends on the pixel's seed, the sample's index and the way from the camera
// to where it is drawn, so that an image is the same on any number of threads.

#include "core/render/guard.h"
#include "core/render/sample_sequence.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <atomic>
#include <bit>

namespace KUtils {

namespace {

// A number in [0, 1) for the child's current sample. Dimension 0 is the u that sampleColor gets, samplers may
// ask for 1 to 4.
float sampleValue(const KeloContext& child, int dimension) {
    return samples::value(child.sampleIndex, child.sampleSeed, uint32_t(dimension));
}

class DefaultSamplingService final : public SamplingService {
public:
    explicit DefaultSamplingService(const KeloSequenceData& sequence) : sequence(sequence) {}

    PluginBase* getPlugin() override { return nullptr; }
    int newSequenceID() override { return ++sequenceIDs; }
    float getDMCParam(KeloContext& child, int dimension) override { return sampleValue(child, dimension); }

    void sample(Color& out, AdaptiveColorSampler* sampler, KeloContext& ctx, KeloContext& child, int count,
                uint32_t sequenceID) override {
        const double wanted = count * std::pow(double(settings().subdivs_mult), 2);
        // The seed is a hash already, so that an xor mixes well enough.
        child.sampleSeed ^= samples::hash(sequenceID);
        if (!(wanted >= 1.5)) { // nearly all calls want one sample
            float valid = 1;
            out = Color();
            child.sampleDimension = samples::firstShading;
            sampler->sampleColor(out, ctx, child, sampleValue(child, 0), valid);
            return sampler->multResult(1);
        }

        const int n = int(std::min(std::round(wanted), 1e7));
        const int enough = samplesToJudge(child, n);
        const double tolerance = enough < n ? getTolerance(ctx, child) : 0;
        // Each sample of the parent takes its own block of sample indices, as long as the next power of two:
        // only such blocks are spread evenly.
        const uint32_t block = child.sampleIndex * std::bit_ceil(uint32_t(n));
        Color sum;
        double brightness = 0, squares = 0;
        int taken = 0;
        auto takeSample = [&] {
            child.sampleIndex = block + uint32_t(taken);
            child.sampleDimension = samples::firstShading;
            Color color;
            float valid = 1;
            sampler->sampleColor(color, ctx, child, sampleValue(child, 0), valid);
            sum += color;
            brightness += color.intensity();
            squares += double(color.intensity()) * color.intensity();
            taken++;
        };
        const Temporarily atOnce(ctx.rayCallback, nullptr); // the mean needs all colours now
        const ContextFields start = child;
        takeSample();
        while (taken < n && !(taken >= enough && agree(brightness, squares, taken, tolerance))) {
            if (isAborted(sequence.progress)) break;
            releaseHit(child);
            releaseResults(child);
            static_cast<ContextFields&>(child) = start;
            takeSample();
        }

        sampler->multResult(1.0f / float(taken));
        out = sum / float(taken);
    }

private:
    const KeloParams::DmcSamplerParams& settings() const { return sequence.dmcSampler; }

    // The number of samples from which on sample() may stop, if they agree. Only shadow rays may end early:
    // what they miss is at most the light itself. Other rays can meet something small and bright that the
    // first samples say nothing about.
    int samplesToJudge(const KeloContext& child, int n) const {
        if ((child.rayFlags & (rayShadow | rayGI)) != rayShadow || settings().adaptive_amount <= 0) return n;
        float certain = std::max(0.0f, 1 - settings().adaptive_amount) * float(n);
        return std::max({2, settings().adaptive_min_samples, int(std::ceil(certain))});
    }

    // How far the mean may be off. The less of it the pixel shows, the further. Only light is exposed: shadow
    // rays without a lamp look for occlusion, which is a share.
    double getTolerance(const KeloContext& ctx, const KeloContext& child) const {
        Color shown = ctx.pathWeight;
        if (child.rayLight) {
            Color multiplier = Color::white();
            if (sequence.colorMapper) sequence.colorMapper->getMultiplier(multiplier);
            shown *= multiplier * (sequence.cameraExposure ? sequence.cameraExposure->getMultiplier() : 1);
        }
        return settings().adaptive_threshold / std::max(1e-6f, shown.maxComponentValue());
    }

    static bool agree(double sum, double squares, int n, double tolerance) {
        const double variance = std::max(0.0, squares - sum * sum / n) / (n - 1.0);
        return variance / n <= tolerance * tolerance;
    }

    const KeloSequenceData& sequence;
    std::atomic<int> sequenceIDs = 0;
};

} // namespace

std::unique_ptr<SamplingService> newSamplingService(const KeloSequenceData& sequence) {
    return std::make_unique<DefaultSamplingService>(sequence);
}

void KeloContext::drawPairs(uint32_t sequenceID, std::span<std::pair<float, float>> out) {
    const uint32_t seed = samples::derive(~sampleSeed, sampleDimension++) ^ samples::hash(sequenceID);
    uint32_t index = sampleIndex * std::bit_ceil(uint32_t(out.size()));
    for (auto& pair : out) pair = samples::latticePoint(index++, seed);
}

float drawChance(KeloContext& ctx) {
    return samples::chance(ctx.sampleIndex, ctx.sampleSeed, ctx.sampleDimension++);
}

float KeloContext::getDMCValue() { return samples::value(sampleIndex, sampleSeed, sampleDimension++); }

float BRDFSampler::getDMCParam(KeloContext& child, int dimension) { return sampleValue(child, dimension); }
float LightSampler::getDMCParam(KeloContext& child, int dimension) { return sampleValue(child, dimension); }

} // namespace KUtils
