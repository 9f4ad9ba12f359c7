#include "core/shading/diffuse_guide.h"

#include "core/render/guard.h"
#include "core/render/sample_sequence.h"
#include "core/renderer_state.h"
#include "sdk/sampling/basis.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/sequence.h>
#include <kelo/tracing.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <unordered_map>
#include <unordered_set>

namespace KUtils {

// --- the guide

uint32_t DiffuseGuide::findKey(const TracePoint& p, const Vector& normal, float fineness) {
    constexpr double farthest = 1e12;
    uint32_t key = 0;
    for (int i = 0; i < 3; i++) {
        // Half a place above the surface: floors often lie at 0, where places meet.
        const double at = (&p.x)[i] * fineness + (&normal.x)[i] / 2;
        const auto cell = uint32_t(int64_t(std::min(farthest, std::max(-farthest, at)) + farthest));
        const auto facing = uint32_t((&normal.x)[i] * 1.9f + 2.5f); // 0 to 4, walls in the middle of a step
        key = (key ^ (cell * 8 + facing)) * 0x9e3779b1;
    }
    return samples::hash(key) | 1;
}

DiffuseGuide::Steps DiffuseGuide::makeSteps(const float* shares) {
    Steps steps;
    float sum = 0;
    for (int i = 0; i < side; i++) {
        steps[size_t(i)] = sum;
        sum += shares[i];
    }
    for (float& step : steps) step /= sum;
    steps[side] = 1;
    return steps;
}

DiffuseGuide::DiffuseGuide(const std::vector<Place>& places, float fineness)
    : fineness(fineness), table(std::bit_ceil(2 * places.size() + 1)) {
    cells.reserve(places.size());
    constexpr float even = 0.3f; // this share of the rays goes everywhere alike, as the light is only guessed
    for (const auto& [key, light] : places) {
        const float mean = std::accumulate(light.begin(), light.end(), 0.0f) / float(light.size());
        if (!(mean > 0)) continue;
        table[find(key)] = {key, uint32_t(cells.size())};
        Cell& cell = cells.emplace_back();
        std::array<float, side> rows{};
        for (size_t row = 0; row < side; row++) {
            std::array<float, side> shares;
            for (size_t i = 0; i < side; i++) {
                shares[i] = even + (1 - even) * light[row * side + i] / mean;
                rows[row] += shares[i];
            }
            cell.columns[row] = makeSteps(shares.data());
        }
        cell.rows = makeSteps(rows.data());
    }
}

// Where the table has the key, or the free entry where it belongs.
size_t DiffuseGuide::find(uint32_t key) const {
    const size_t last = table.size() - 1;
    size_t i = key >> 1 & last;
    while (table[i].key && table[i].key != key) i = (i + 1) & last;
    return i;
}

float DiffuseGuide::aim(const TracePoint& from, const Vector& normal, float& u, float& turn) const {
    const Entry entry = table[find(findKey(from, normal, fineness))];
    if (!entry.key) return 1;
    const Cell& cell = cells[entry.cell];
    const auto move = [](const Steps& steps, float& x) {
        size_t i = 0;
        for (size_t k = 1; k < side; k++) i += x >= steps[k];
        const float length = steps[i + 1] - steps[i];
        x = std::min((float(i) + (x - steps[i]) / length) / side, 0x1.fffffep-1f);
        return std::pair(i, length * side);
    };
    const auto [row, height] = move(cell.rows, u);
    return height * move(cell.columns[row], turn).second;
}

// --- learning

namespace {

constexpr int side = DiffuseGuide::side;
using Parts = DiffuseGuide::Parts;

// What a ray has found from a point.
struct Finding {
    TracePoint point;
    Vector normal;
    size_t part;
    float distance, light;
    float count; // for how many rays it stands: fewer where the guide sends many
};

size_t findPart(const Vector& dir, const Vector& normal) {
    const auto [tangentU, tangentV] = makeQuickBasis(normal);
    const float cosine = dot(dir, normal);
    const float turn = std::atan2(dot(dir, tangentV), dot(dir, tangentU)) / (2 * std::numbers::pi_v<float>);
    const auto toStep = [](float x) { return size_t(std::clamp(int(x * side), 0, side - 1)); };
    return toStep(cosine * cosine) * side + toStep(turn < 0 ? turn + 1 : turn);
}

// Follows paths from all over the picture. At each of their points it asks what the next ray finds: the
// direct light where it ends, and that of one ray more.
class Scouts final : public MultiThreadedFor {
public:
    Scouts(KeloRenderer& renderer, int first, int paths)
        : renderer(renderer), first(first), paths(paths), found(size_t((paths + block - 1) / block)) {}

    const char* getThreadName() override { return "kelo render"; }

    std::vector<std::vector<Finding>> run() {
        const KeloSequenceData& sequence = *renderer.getSequenceData();
        MultiThreadedFor::run(sequence.threadManager, int(found.size()), sequence.numThreads, nullptr, 0);
        return std::move(found);
    }

    void iteration(int index, int* abort, int thread, int) override {
        ProgressCallback* progress = renderer.getSequenceData()->progress;
        const bool good = !isAborted(progress) && guarded(progress, [&] {
            KeloThreadData* data = renderer.getThreadData(thread);
            KeloContext* camera = data->newContext();
            for (int i = index * block; i < std::min((index + 1) * block, paths); i++) {
                camera->init(data);
                follow(*camera, uint32_t(first + i), found[size_t(index)]);
            }
            camera->release();
        });
        if (!good) std::atomic_ref(*abort).store(1, std::memory_order_relaxed);
    }

private:
    static constexpr int block = 64, bounces = 4;

    void follow(KeloContext& camera, uint32_t index, std::vector<Finding>& out) const {
        constexpr uint32_t seed = samples::hash(0x69676874);
        const KeloFrameData& frame = *renderer.getFrameData();
        const auto [x, y] = samples::latticePoint(index, seed);
        camera.sampleSeed = seed;
        camera.sampleIndex = index;
        camera.sampleDimension = samples::firstShading;
        CameraSample place{double(x) * frame.bmp_width, double(y) * frame.bmp_height};
        if (renderer.getSequenceData()->motionBlur.on)
            place.time = samples::value(index, seed, samples::shutterTime);
        if (!setCameraRay(camera, renderer, place)) return;
        renderer.findIntersection(camera);

        RayLimits limits[bounces];
        KeloContext* point = &camera;
        for (RayLimits& limit : limits) {
            if (!point->hasHit() || point->isUnoriented()) break;
            if (point->backSide) point->flipNormal();
            point->limits = nullptr;
            point->pathWeight = Color::white();
            KeloContext* ray = point->newDiffuseRay(Color::white());
            if (!ray) break;
            limit = {ray->depth + 2, ray->giDepth + 1};
            ray->limits = &limit;
            const float light = ray->traceCurrentRay().intensity();
            constexpr float brightest = 1e12f; // its square is still a float
            if (light < brightest)
                out.push_back({point->hitPoint, point->normal, findPart(ray->rayDir, point->normal),
                               ray->hasHit() ? float(ray->hitDistance) : unlimited, light,
                               ray->weight.intensity()});
            point = ray;
        }
        while (point != &camera) std::exchange(point, point->parent)->release();
    }

    KeloRenderer& renderer;
    int first, paths;
    std::vector<std::vector<Finding>> found; // by each block of paths
};

// Draws up what the rays have found. Few of them have gone to one part of a place, so what is found next to
// it and in the wider surroundings counts too, the less the more is known.
class Survey {
public:
    void add(const std::vector<std::vector<Finding>>& found) {
        if (fineness == 0) measure(found);
        for (const auto& block : found)
            for (const Finding& f : block) {
                (f.distance < unlimited ? ofSurfaces : ofSky).add(f.light);
                Place& place = places[DiffuseGuide::findKey(f.point, f.normal, fineness)];
                if (!place.around)
                    place.around = &surroundings[DiffuseGuide::findKey(f.point, f.normal, fineness / 4)];
                place.rays++;
                place.own.add(f);
                place.around->add(f);
            }
    }

    // Outdoors a guide would cost more than it saves: the sky's light comes evenly from all sides. Not so in
    // a room, where most rays meet walls, even if all light comes from the sky behind its window.
    bool isOutdoors() const { return ofSky.light > ofSurfaces.light && ofSky.rays > ofSurfaces.rays / 4; }

    std::shared_ptr<const DiffuseGuide> makeGuide() const {
        std::unordered_map<const Sums*, Parts> wide;
        for (const auto& [key, sums] : surroundings) {
            Parts mean;
            mean.fill(sums.getMean());
            wide[&sums] = sums.guess(mean, 4);
        }
        std::vector<DiffuseGuide::Place> known;
        known.reserve(places.size());
        for (const auto& [key, place] : places) {
            if (place.rays < 8) continue;
            known.push_back({key, place.own.guess(wide[place.around], 16)});
            for (float& light : known.back().light) light = std::sqrt(light);
        }
        return std::make_shared<const DiffuseGuide>(known, fineness);
    }

private:
    // The least noise is left where the number of rays follows the root of the light's mean square.
    struct Sums {
        void add(const Finding& f) {
            squares[f.part] += f.light * f.light * f.count;
            counts[f.part] += f.count;
        }
        float getMean() const {
            return std::accumulate(squares.begin(), squares.end(), 0.0f) /
                   std::accumulate(counts.begin(), counts.end(), 0.0f);
        }
        // expected counts as much as `rays` rays
        Parts guess(const Parts& expected, float rays) const {
            constexpr float raysNear = 16;
            const Parts light = addNeighbours(squares), count = addNeighbours(counts);
            Parts out;
            for (size_t i = 0; i < out.size(); i++) {
                const float near = (light[i] + rays * expected[i]) / (count[i] + rays);
                out[i] = (squares[i] + raysNear * near) / (counts[i] + raysNear);
            }
            return out;
        }
        // To each part half of the next ones in its row and column, and a quarter of those at its corners.
        static Parts addNeighbours(const Parts& parts) {
            Parts inRow, out;
            for (size_t i = 0; i < parts.size(); i++) {
                const size_t row = i / side * side;
                inRow[i] =
                    parts[i] + 0.5f * (parts[row + (i + side - 1) % side] + parts[row + (i + 1) % side]);
            }
            for (size_t i = 0; i < parts.size(); i++) {
                const float above = i >= side ? inRow[i - side] : 0;
                const float below = i + side < parts.size() ? inRow[i + side] : 0;
                out[i] = inRow[i] + 0.5f * (above + below);
            }
            return out;
        }
        Parts squares{}, counts{};
    };
    struct Place {
        int rays = 0;
        Sums own, *around = nullptr;
    };
    struct Share {
        void add(float more) {
            light += more;
            rays++;
        }
        double light = 0, rays = 0;
    };

    size_t countPlaces(const std::vector<std::vector<Finding>>& found) const {
        std::unordered_set<uint32_t> keys;
        for (const auto& block : found)
            for (const Finding& f : block) keys.insert(DiffuseGuide::findKey(f.point, f.normal, fineness));
        return keys.size();
    }

    // Places are small beside the distances that light travels, but not so small that few rays have been
    // there.
    void measure(const std::vector<std::vector<Finding>>& found) {
        std::vector<float> distances;
        for (const auto& block : found)
            for (const Finding& f : block)
                if (f.distance < unlimited) distances.push_back(f.distance);
        if (distances.empty()) return;
        const auto middle = distances.begin() + std::ptrdiff_t(distances.size() / 2);
        std::ranges::nth_element(distances, middle);
        if (!(*middle > 0)) return;
        fineness = 3 / *middle;
        constexpr size_t raysToPlace = 4;
        for (int i = 0; i < 16 && countPlaces(found) * raysToPlace > distances.size(); i++) fineness /= 2;
    }

    float fineness = 0;
    Share ofSky, ofSurfaces; // of what the rays have found
    std::unordered_map<uint32_t, Place> places;
    std::unordered_map<uint32_t, Sums> surroundings;
};

// How many paths to follow. For one in 16 samples of the picture they add a few hundredths to its time.
int countPaths(const KeloSequenceData& sequence, const KeloFrameData& frame) {
    constexpr int mostPaths = 1 << 18;
    const auto& sampler = sequence.imageSampler;
    if (!sequence.gi.on) return 0;
    // An engine that renders the image itself shows its first picture soon, and takes any number of samples.
    if (sequence.options.gi_dontRenderImage) return 8192;
    const double samples =
        sampler.type == adaptiveSampler ? double(sampler.dmc_minSubdivs) * sampler.dmc_maxSubdivs
        : sampler.type == fixedSampler  ? double(sampler.fixed_subdivs) * sampler.fixed_subdivs
                                        : 1;
    return int(std::min(samples * frame.bmp_width * frame.bmp_height / 16, double(mostPaths)));
}

} // namespace

void learnDiffuseGuide(KeloRenderer& renderer) {
    constexpr int fewest = 1024, mostAtOnce = 1 << 17;
    const KeloSequenceData& sequence = *renderer.getSequenceData();
    const int paths = countPaths(sequence, *renderer.getFrameData());
    std::shared_ptr<const DiffuseGuide>& guide = renderer.getState()->diffuseGuide;
    guide = nullptr;
    Survey survey;
    // What the first paths find guides the next ones.
    for (int done = 0; paths - done >= fewest && !isAborted(sequence.progress);) {
        const int next = std::min(std::clamp(4 * done, fewest, mostAtOnce), paths - done);
        survey.add(Scouts(renderer, done, next).run());
        done += next;
        if (done == fewest && survey.isOutdoors()) return;
        guide = survey.makeGuide();
    }
}

} // namespace KUtils
