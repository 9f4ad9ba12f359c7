// A number sent through a curve that the user has drawn: points in ascending x, joined by cubic segments.

#include "plugins/common/textures/inputs.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// An offset from its control point, not a position; evalExact adds it to the point's coordinates.
struct Handle {
    float dx = 0, dy = 0;
};

struct ControlPoint {
    float x, y;
    Handle left, right;

    // Follows the handle's direction as a straight line. From the point (1, 2) with a handle of
    // (0.5, 1), x = 3 gives 2 + 2 / 0.5 * 1 = 6. A handle with no width, which is also what a
    // point without handles has, gives a level line and avoids dividing by zero.
    float extend(const Handle& along, float to) const {
        return along.dx == 0 ? y : y + (to - x) / along.dx * along.dy;
    }
};

// The Bezier cubic rewritten as a polynomial in t: at 0 it gives p0, and at 1 the terms add up to
// p3.
float getCubic(float t, float p0, float p1, float p2, float p3) {
    const float c = 3 * (p1 - p0), d = 3 * (p2 - p1) - c, e = p3 - p0 - c - d;
    return ((e * t + d) * t + c) * t + p0;
}

constexpr float tolerance = 1e-6f;

class TexBezierCurve : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("input_float", input.texture, noDefault, "The input texture");
        table.add("points", numbers, 0,
                  "The control points; 6 floats for each point: 2D coords of the point itself, and 2D coords "
                  "of the "
                  "left and right tangent.");
        table.add("types", hasHandles, 0,
                  "The type of the control points: 0 - free, 1 - bezier, 2- bezier smooth");
        table.add("num_bezier_points", samplesPerUnit, 256,
                  "The number of precisely calculated points from bezier curves: default 256");
        table.add("use_end_tangents", extendsEnds, true, "true to extrapolate beyound the control points");
    }

    // The order matters: the samples need the points and their span as well as sampledTo, and the
    // bounds are found by evaluating the curve with its samples.
    void frameBegin(KeloRenderer* renderer) override {
        KeloTextureFloat::frameBegin(renderer);
        // In a ring of textures this asks the curve's own last bounds.
        const Range<float> inputs = input ? input.bounds() : Range<float>{0, 1};
        // The table reaches as far as the input does, but at least to 0.1 and at most to 50.
        sampledTo = inputs.max > 0.1f ? std::min(inputs.max, 50.0f) : 0.1f;
        readPoints();
        takeSamples();
        findBounds(inputs);
    }

    float getTexFloat(KeloContext& ctx) override { return evalCurve(input(ctx)); }
    void getTexFloatBounds(float& min, float& max) override { bounds.get(min, max); }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    void readPoints() {
        constexpr size_t numbersPerPoint = 6;
        // Numbers left over after the last full six are ignored: 13 make two points.
        points.resize(numbers.size() / numbersPerPoint);
        // Points without a type get 0 and so no handles.
        hasHandles.resize(points.size());
        span = getEmptyRange<float>();
        for (size_t i = 0; i < points.size(); i++) {
            const float* n = &numbers[i * numbersPerPoint];
            points[i] = hasHandles[i] ? ControlPoint{n[0], n[1], {n[2], n[3]}, {n[4], n[5]}}
                                      : ControlPoint{n[0], n[1], {}, {}};
            span = span | Range<float>{n[0], n[0]};
        }
    }

    void takeSamples() {
        samples.clear();
        if (points.empty()) return;
        constexpr int mostSamples = 1 << 20;
        // A range shorter than 1 still gets the full samplesPerUnit, and one of 50 gets 12800 at
        // the default of 256. The cap keeps a huge setting from using up memory.
        const int count = std::min(truncated(float(samplesPerUnit) * std::max(sampledTo, 1.0f)), mostSamples);
        // Interpolation needs two samples. With fewer the table stays empty and evalCurve computes
        // each value exactly.
        if (count < 2) return;
        for (int i = 0; i < count; i++) samples.push_back(evalExact(sampledTo * float(i) / float(count - 1)));
    }

    // The curve is followed over its points, and goes on beyond them as straight lines.
    void findBounds(const Range<float>& inputs) {
        // Without points the curve passes its input through, so the input's bounds are its own.
        bounds = inputs;
        if (points.empty()) return;
        bounds = mapEnds(inputs, [this](float x) { return evalCurve(x); });
        // Outside the points the curve is straight, so the ends of the input already cover those
        // parts, and only the stretch between the points has to be walked.
        const float from = std::clamp(inputs.min, span.min, span.max),
                    to = std::clamp(inputs.max, span.min, span.max);
        constexpr int steps = 1024;
        for (int i = 0; i <= steps; i++) {
            const float y = evalCurve(mix(from, to, float(i) / steps));
            bounds = bounds | Range<float>{y, y};
        }
    }

    // Written as a negation so that NaN counts as before the start and never reaches the search
    // for a segment.
    bool isBeforeStart(float x) const { return !(x >= span.min + tolerance); }
    bool isBeyondEnd(float x) const { return x > span.max - tolerance; }

    float evalCurve(float x) const {
        if (points.empty()) return x;
        const ControlPoint &first = points.front(), &last = points.back();
        if (points.size() == 1) return first.y;
        if (isBeforeStart(x)) return extendsEnds ? first.extend(first.right, x) : first.y;
        if (isBeyondEnd(x)) return extendsEnds ? last.extend(last.left, x) : last.y;
        // The table covers only 0 to sampledTo; other values between the points are computed
        // exactly.
        if (samples.empty() || x <= 0 || x >= sampledTo) return evalExact(x);

        // The position counted in samples: with 256 of them up to 1, x = 0.5 gives 127.5, halfway
        // between samples 127 and 128. The index stops at the last but one, so that its neighbour
        // exists even if rounding brings the position to the end.
        const float place = x / sampledTo * float(samples.size() - 1);
        const size_t i = std::min(size_t(place), samples.size() - 2);
        return mix(samples[i], samples[i + 1], place - float(i));
    }

    float evalExact(float x) const {
        // takeSamples comes here directly, so a single point has to be caught here too; the search
        // below needs at least two.
        if (points.size() == 1 || isBeforeStart(x)) return points.front().y;
        if (isBeyondEnd(x)) return points.back().y;
        // The search leaves out the last point, so when nothing matches it returns that point, and
        // there is always one before it.
        const auto next = std::find_if(points.begin() + 1, points.end() - 1,
                                       [x](const ControlPoint& p) { return x <= p.x; });
        const ControlPoint &a = next[-1], &b = *next;

        // Halves the range of t until the curve's x meets the one asked for, which relies on x
        // rising with t along the segment. Twenty halvings bring the range below the tolerance,
        // and the same t then gives y.
        float low = 0, high = 1, t = 0;
        while (high - low >= tolerance) {
            t = (low + high) / 2;
            (x <= getCubic(t, a.x, a.x + a.right.dx, b.x + b.left.dx, b.x) ? high : low) = t;
        }
        return getCubic(t, a.y, a.y + a.right.dy, b.y + b.left.dy, b.y);
    }

    FloatInput input;
    std::vector<float> numbers;
    std::vector<int> hasHandles;
    int samplesPerUnit;
    bool extendsEnds;

    std::vector<ControlPoint> points;
    Range<float> span{};        // of the points' x
    std::vector<float> samples; // the curve's values, evenly from 0 to sampledTo
    float sampledTo = 1;
    Range<float> bounds{0, 1};
};

} // namespace

KeloPluginDesc& texBezierCurve() {
    static PluginType<TexBezierCurve> type("TexBezierCurve", 2008040290, {TextureFloatInterface::ID});
    return type;
}
