#include "plugins/common/materials/reflection_lobes.h"

#include "sdk/sampling/basis.h"

namespace KUtils {

namespace {

constexpr float twoPi = 2 * pi;

Vector mirrored(const Vector& v, const Vector& axis) { return v - axis * (2 * dot(v, axis)); }

// cos^exponent of the angle to the third axis. Narrow lobes live where the cosine itself rounds to 1.
double cosinePower(const Vector& unit, double exponent) {
    if (unit.z < 1e-6f) return 0;
    const double sine2 = double(unit.x) * unit.x + double(unit.y) * unit.y;
    if (exponent * sine2 > 100) return 0; // less than e^-50, as in most directions that lamps stand in
    return std::exp(0.5 * exponent * std::log1p(-std::min(sine2, 1 - 1e-12)));
}

// Where brushing stretches a lobe, its density falls to this share. local: a unit vector, by toLocal.
float getStretchedShare(const ReflectionLobe& lobe, const Vector& local) {
    const float length = local.length();
    const Matrix& m = lobe.toWorld;
    return 1 / std::max(std::abs(mixed(m.f[0], m.f[1], m.f[2])) * length * length * length, 1e-6f);
}

// A power of the cosine to the mirror direction.
class Phong final : public ReflectionModel {
public:
    bool isAroundMirror() const override { return true; }
    LobeSample sample(const ReflectionLobe& lobe, float u, float v) const override {
        const Vector dir = normalize0(lobe.toWorld * sampleCosineLobe(lobe.exponent, u, v));
        return {dir, getCosineLobeDensity(lobe.exponent, u) * getStretchedShare(lobe, lobe.toLocal * dir)};
    }
    float getDensity(const ReflectionLobe& lobe, const Vector& out) const override {
        const Vector local = lobe.toLocal * out;
        return float(cosinePower(normalize0(local), lobe.exponent) * (lobe.exponent + 1.0)) *
               getStretchedShare(lobe, local);
    }
};

// A power of the cosine between half vector and normal.
class Blinn final : public ReflectionModel {
public:
    LobeSample sample(const ReflectionLobe& lobe, float u, float v) const override {
        const Vector half = normalize0(lobe.toWorld * sampleCosineLobe(lobe.exponent, u, v));
        const float spread = 4 * std::abs(dot(half, lobe.in));
        return {mirrored(lobe.in, half), getCosineLobeDensity(lobe.exponent, u) *
                                             getStretchedShare(lobe, lobe.toLocal * half) /
                                             std::max(spread, 1e-6f)};
    }
    float getDensity(const ReflectionLobe& lobe, const Vector& out) const override {
        const Vector half = normalize0(out - lobe.in);
        const float spread = -4 * dot(half, lobe.in);
        if (spread < 2e-6f) return 0;
        Vector local = lobe.toLocal * half;
        const float share = getStretchedShare(lobe, local);
        local = normalize0(local);
        local.z = std::abs(local.z); // a facet that faces away from the ray reflects it as one that faces it
        return float(cosinePower(local, lobe.exponent) * (lobe.exponent + 1.0) / spread) * share;
    }
};

class Ward final : public ReflectionModel {
public:
    // The square of the roughness. The lobe's formulas take anything narrower for a mirror.
    float getExponent(float glossiness) const override {
        return std::max((1 - glossiness) * (1 - glossiness), 1e-6f);
    }
    LobeSample sample(const ReflectionLobe& lobe, float u, float v) const override {
        const Vector dir = sampleWardLobe(u, v, lobe.exponent, lobe.in, lobe.toWorld);
        return {dir, getDensity(lobe, dir)};
    }
    float getDensity(const ReflectionLobe& lobe, const Vector& out) const override {
        const Vector half = normalize0(out - lobe.in), local = lobe.toLocal * half;
        const double height = std::abs(local.z), spread = -dot(half, lobe.in);
        if (height < 0.001 || spread < 1e-6) return 0;
        const double tan2 = (double(local.x) * local.x + double(local.y) * local.y) / (height * height);
        return float(std::exp(-tan2 / lobe.exponent) /
                     (2 * lobe.exponent * height * height * height * spread));
    }
};

class TheKelo final : public ReflectionModel {
public:
    float getExponent(float glossiness) const override { return glossiness; }
    LobeSample sample(const ReflectionLobe& lobe, float u, float v) const override {
        return sampleTheKeloLobe(u, v, lobe.exponent, lobe.in, lobe.toWorld, lobe.toLocal);
    }
    float getDensity(const ReflectionLobe& lobe, const Vector& out) const override {
        return evalTheKeloLobe(out, lobe.exponent, lobe.in, lobe.toLocal);
    }
};

} // namespace

SurfaceFrame makeEvenFrame(const Vector& normal) {
    const auto [u, v] = makeOrthonormalBasis(normal);
    return {{u, v, normal}, {u, v, normal}};
}

Vector getGrooves(const Vector& normal, const Vector& axis, const Vector& other) {
    constexpr float leastSine = 1e-3f; // rounding alone leans an upright axis by less
    return cross(normal, normalize0(axis)).length() < leastSine ? other : axis;
}

SurfaceFrame makeBrushedFrame(Vector u, Vector v, const Vector& normal, float anisotropy, float angle) {
    u = normalize0(u);
    v = normalize0(v);
    if (angle != 0) {
        const float c = std::cos(angle), s = std::sin(angle);
        const Vector turned = u * c - v * s;
        v = u * s + v * c;
        u = turned;
    }
    if (!(std::abs(mixed(u, v, normal)) >= 0.001f)) std::tie(u, v) = makeOrthonormalBasis(normal);
    const float stretch = anisotropy > 0 ? 1 / (1 - anisotropy) : 1 + anisotropy;
    return {{u, v, normal}, {u * stretch, v / stretch, normal}};
}

Vector getBendNormal(const Vector& in, const Vector& normal, const Vector& geomNormal) {
    return dot(in, normal) * dot(in, geomNormal) < 0 ? geomNormal : normal;
}

Vector getMirrorDirection(const Vector& in, const Vector& normal, const Vector& geomNormal) {
    const Vector mirror = mirrored(in, getBendNormal(in, normal, geomNormal));
    return dot(mirror, geomNormal) * dot(in, geomNormal) > 0 ? mirrored(in, geomNormal) : mirror;
}

// With Blinn's model, what a face mirrors of a lobe below it has a sharp peak even on rough surfaces. Small
// lamps must not show it: rays that find them there would leave specks, and highlights a star.
constexpr float mostFromBelow = 10;

bool ReflectionModel::keepAbove(const ReflectionLobe& lobe, const LobeGround& ground,
                                LobeSample& sample) const {
    Vector& dir = sample.dir;
    if (ground.foldsUp) {
        const Vector twin = mirrored(dir, ground.up);
        float below = getDensity(lobe, twin);
        if (dot(dir, ground.up) < 0) {
            dir = twin;
            std::swap(below, sample.pdf);
        }
        sample.pdf += std::min(below, mostFromBelow);
        return true;
    }
    const Vector& axis = isAroundMirror() ? lobe.toWorld.f[2] : lobe.in;
    if (ground.soften > 0) {
        const float limit = std::min(std::abs(dot(ground.up, axis)), ground.soften);
        dir = normalize0(liftAbove(liftAbove(dir, ground.smoothUp, limit), ground.up, limit));
        return true;
    }
    if (!isAroundMirror()) return dot(dir, ground.smoothUp) >= 0.001f && dot(dir, ground.up) >= 0.001f;
    for (const Vector& n : {ground.smoothUp, ground.up})
        if (dot(dir, n) < 0) dir = -mirrored(dir, axis); // half a turn about the mirror direction
    return true;
}

float ReflectionModel::getDensityAbove(const ReflectionLobe& lobe, const LobeGround& ground,
                                       const Vector& out, float lightPdf) const {
    const float density = getDensity(lobe, out);
    if (!ground.foldsUp || lightPdf >= unlimited) return density;
    const float below = getDensity(lobe, mirrored(out, ground.up));
    return density + std::min(below, mostFromBelow) / std::max(lightPdf, 1.0f);
}

// It is the same in all directions: the rays seldom go where the highlight is, and make up elsewhere for what
// it leaves to them. Of small lamps that is little, as rays that seldom find one show it as specks.
float ReflectionModel::getSharedDensity(const ReflectionLobe& hilight) const {
    // What one sample of a lamp of brightness 1 may bring. More would make large highlights noisy.
    constexpr float brightest = 32;
    const Vector peak = isAroundMirror() ? hilight.toWorld.f[2] : mirrored(hilight.in, hilight.normal);
    return getDensity(hilight, peak) / (2 * brightest);
}

float ReflectionModel::getExponent(float glossiness) const {
    const double roughness = 1.0 - glossiness;
    return float(1 / (roughness * roughness * roughness * std::sqrt(roughness)) - 1);
}

const ReflectionModel* ReflectionModel::get(int type) {
    static const Phong phong;
    static const Blinn blinn;
    static const Ward ward;
    static const TheKelo theKelo;
    static const ReflectionModel* const models[] = {&phong, &blinn, &ward, &theKelo};
    return type >= 0 && type < 4 ? models[type] : nullptr;
}

ReflectionLobe ReflectionModel::makeLobe(float exponent, const Vector& in, const Vector& mirror,
                                         const SurfaceFrame& frame) const {
    Matrix toWorld = frame.stretched;
    if (isAroundMirror()) {
        const auto [u, v] = makeOrthonormalBasis(mirror);
        toWorld = {frame.stretched * (u * frame.plain), frame.stretched * (v * frame.plain), mirror};
    }
    return {exponent, in, frame.plain.f[2], toWorld, inverse0(toWorld)};
}

Vector sampleCosineLobe(double exponent, float u, float v) {
    const double sine2 = -std::expm1(2 * std::log(double(u)) / (exponent + 1)), sine = std::sqrt(sine2),
                 phi = double(twoPi) * v;
    return {float(sine * std::cos(phi)), float(sine * std::sin(phi)), float(std::sqrt(1 - sine2))};
}

Vector sampleCosineLobe(const Vector& axis, double exponent, float u, float v) {
    const auto [across, up] = makeOrthonormalBasis(axis);
    return Matrix(across, up, axis) * sampleCosineLobe(exponent, u, v);
}

float getCosineLobeDensity(double exponent, float u) {
    return float(std::pow(double(u), exponent / (exponent + 1)) * (exponent + 1));
}

Vector liftAbove(const Vector& dir, const Vector& normal, float limit) {
    const float height = dot(dir, normal);
    return height < limit ? dir + normal * (limit * (1 + height) / (1 + limit) - height) : dir;
}

} // namespace KUtils
