#include "core/shading/ray_balance.h"

#include "core/render/guard.h"
#include "core/render/sample_sequence.h"
#include "core/renderer_state.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/light.h>
#include <kelo/sequence.h>
#include <kelo/tracing.h>

#include <algorithm>
#include <cmath>

namespace KUtils {

namespace {

// Two samples of one pixel.
struct Look {
    float brightness = 0;
    float noise = 0;  // the variance of one sample
    float ofRays = 0; // the part of it that comes from the diffuse rays of the camera's hit
};

class PixelLooks final : public MultiThreadedFor {
public:
    PixelLooks(KeloRenderer& renderer, int count) : renderer(renderer), looks(size_t(count)) {}

    const char* getThreadName() override { return "kelo render"; }

    std::vector<Look> run() {
        const KeloSequenceData& sequence = *renderer.getSequenceData();
        MultiThreadedFor::run(sequence.threadManager, int(looks.size()), sequence.numThreads, nullptr, 0);
        return std::move(looks);
    }

    void iteration(int index, int* abort, int thread, int) override {
        ProgressCallback* progress = renderer.getSequenceData()->progress;
        const bool good =
            !isAborted(progress) && guarded(progress, [&] { looks[size_t(index)] = look(index, thread); });
        if (!good) std::atomic_ref(*abort).store(1, std::memory_order_relaxed);
    }

private:
    Look look(int index, int thread) const {
        const KeloFrameData& frame = *renderer.getFrameData();
        const auto [x, y] = samples::latticePoint(uint32_t(index), samples::hash(0x62616c61));
        const int column = int(x * float(frame.bmp_width)), row = int(y * float(frame.bmp_height));
        float& spread = renderer.getState()->rayBalance.spread[size_t(thread)];
        Color colors[2];
        Look out;
        // Very small images have fewer pixels than there are looks: each look at a pixel takes other samples.
        const auto turn = uint32_t(index / (int64_t(frame.bmp_width) * frame.bmp_height));
        for (uint32_t i : {0, 1}) {
            spread = 0;
            colors[i] = trace(column, row, 2 * turn + i, thread);
            out.ofRays += spread / 2;
        }
        out.brightness = (colors[0] + colors[1]).intensity() / 2;
        const float difference = (colors[0] - colors[1]).intensity();
        out.noise = difference * difference / 2;
        return out;
    }

    Color trace(int column, int row, uint32_t index, int thread) const {
        const KeloSequenceData& sequence = *renderer.getSequenceData();
        const uint32_t seed = samples::pixelSeed(column, row);
        const auto draw = [&](samples::Dimension d) { return samples::value(index, seed, d); };
        const auto [x, y] = samples::latticePoint(index, seed);
        CameraSample place{column + double(x), row + double(y)};
        if (sequence.cameraDof.on) {
            place.lensU = draw(samples::lensU);
            place.lensV = draw(samples::lensV);
        }
        if (sequence.motionBlur.on) place.time = draw(samples::shutterTime);
        KeloThreadData* data = renderer.getThreadData(thread);
        KeloContext* camera = data->newContext();
        camera->sampleSeed = seed;
        camera->sampleIndex = index;
        camera->sampleDimension = samples::firstShading;
        const Color color = setCameraRay(*camera, renderer, place) ? camera->traceCurrentRay() : Color();
        camera->release();
        return color;
    }

    KeloRenderer& renderer;
    std::vector<Look> looks;
};

} // namespace

void findRayBalance(KeloRenderer& renderer) {
    constexpr int mostLooks = 1024, fewestLooks = 128;
    const KeloSequenceData& sequence = *renderer.getSequenceData();
    const KeloFrameData& frame = *renderer.getFrameData();
    RayBalance& balance = renderer.getState()->rayBalance;
    balance = {};
    // An engine that renders the image itself shows its first pictures soon. Where single samples are colour
    // mapped, another number of rays would give another brightness.
    if (!sequence.gi.on || sequence.options.gi_dontRenderImage || sequence.colorMapping.subpixel_mapping)
        return;
    const double samples =
        double(frame.bmp_width) * frame.bmp_height * sequence.imageSampler.getLeastSamples();
    const int count = int(std::min<double>(mostLooks, samples / 256)); // they add less than a hundredth
    if (count < fewestLooks) return;

    balance.spread.resize(renderer.getState()->threads.size());
    const std::vector<Look> looks = PixelLooks(renderer, count).run();
    balance.spread.clear();
    double brightness = 0, noise = 0, ofRays = 0;
    for (const Look& look : looks) brightness += look.brightness / count;
    for (const Look& look : looks) {
        if (look.ofRays == 0) continue; // mirrors and glass, say, where the balance changes nothing
        constexpr double most = 2;      // single bright dots must not decide
        const double scale = 1 / (look.brightness * look.brightness + 0.01 * brightness * brightness);
        noise += std::min(look.noise * scale, most);
        ofRays += std::min(look.ofRays * scale, most);
    }
    if (!(noise > 0 && noise < INFINITY)) return;

    // With n times as many rays, their noise is divided by n and their time multiplied by it. Noise x time is
    // least where n is the root of their noise / that of the rest x the time of the rest / theirs.
    constexpr double timeOfRest = 0.35; // beside that of two diffuse rays with all that follows
    // Edges average out sooner than the noise of rays, as a pixel's samples are spread evenly over it.
    const double rest = std::max(noise - ofRays, 0.05 * noise) / 2;
    const double n = std::sqrt(ofRays / rest * timeOfRest);
    // An adaptive sampler takes samples that lack a rare light for the end of the noise. And where points
    // choose among many lights by chance, the rest is mostly that choice, which averages out soon, as the
    // pixel's samples make it evenly.
    constexpr int manyLights = 8;
    auto* lights = queryInterface<LightListInterface>(sequence.lightManager);
    const bool hasManyLights = lights && lights->getLightList()->count() > manyLights;
    const float least = sequence.imageSampler.type == fixedSampler && !hasManyLights ? 0 : 1, most = 2;
    const double enough = std::clamp(n, 0.9, 1.9); // around the least, other numbers cost about the same
    balance.raysLog2 = std::clamp(1 + 2 * float(std::log2(n / enough)), least, most);
}

} // namespace KUtils
