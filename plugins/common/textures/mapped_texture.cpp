#include "plugins/common/textures/mapped_texture.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shadedata.h>

#include <cstring>

namespace KUtils {

namespace {

enum Placement : int { placeWhole, placeCrop, placeSector };

// Puts an image under the baked texture's inputs: they lie on it as they lie on the baked one.
class BakedSurface : public WithInterfaces<KeloShadeData, MappedSurface> {
public:
    Transform getUVWTransform(KeloContext& ctx, int) override {
        return {{}, {ctx.surfaceS, ctx.surfaceT, 0}};
    }
    Vector getUVW(KeloContext& ctx, int) override { return {1 - ctx.surfaceS, ctx.surfaceT, 0}; }
};

uint32_t packARGB(const AColor& c) {
    auto byte = [](float x) { return x > 0 ? uint32_t(std::min(x * 256, 255.0f)) : 0; };
    return byte(c.alpha) << 24 | byte(c.color.r) << 16 | byte(c.color.g) << 8 | byte(c.color.b);
}

bool isFinite(const Vector& v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }

} // namespace

void addMappedTextureParams(KeloParameterListDesc& params, int optional) {
    addCommonTextureParams(params);
    if (optional & hasTile)
        params.addParamInt(
            "tile", 1, -1,
            "0: not tiling; 1: tile in UV; 2: tile in U; 3: tile in V; 4: tile in UV, but not "
            "filter tiling;",
            "enum=(0:No tiling;1:Tile in UV;2:Tile in U;3:Tile in V;4:Tile in UV, but no filter "
            "tiling)");
    if (optional & has3DMapping) params.addParamBool("use_3d_mapping", false);
    if (optional & hasWrap) params.addParamBool("wrap", true);
    params.addParamPlugin("uvwgen", UVWGenInterface::ID, -1, "The uvw generator for the texture");
    params.addParamInt(
        "placement_type", placeWhole, -1,
        "The way the valid portion of the texture is applied: 0 - the whole texture is valid, 1 - "
        "crop, 2 -place",
        "enum=(0:Whole texture is valid;1:Crop;2:Place)");
    params.addParamFloat("u", 0, -1, "U coordinate of the valid texture sector");
    params.addParamFloat("v", 0, -1, "V coordinate of the valid texture sector");
    params.addParamFloat("w", 1, -1, "Width of the valid texture sector");
    params.addParamFloat("h", 1, -1, "Height of the valid texture sector");
    params.addParamFloat("jitter", 0, -1, "Amount of random placement variation");
    params.addParamInt("tile_u", 0, -1, "If true there is horizontal tiling");
    params.addParamInt("tile_v", 0, -1, "If true there is vertical tiling");
    params.addParamInt("uv_noise_on", 0, -1, "If true the noise is enabled");
    params.addParamInt("uv_noise_animate", 0, -1, "If true the noise is animated");
    params.addParamFloat("uv_noise_amount", 1, -1, "UV noise amount");
    params.addParamFloat("uv_noise_levels", 1, -1, "UV noise iterations");
    params.addParamFloat("uv_noise_size", 1, -1, "UV noise size");
    params.addParamFloat("un_noise_phase", 0, -1, "UV noise phase");
}

MappedTexture::MappedTexture(KeloPluginDesc* desc, int optional) : WithInterfaces(desc) {
    if (optional & hasTile) paramList.setParamCache("tile", &tile);
    if (optional & has3DMapping) paramList.setParamCache("use_3d_mapping", &mapsSpace);
    if (optional & hasWrap) paramList.setParamCache("wrap", &wrap);
    paramList.setParamCache("uvwgen", &uvwgen);
    paramList.setParamCache("placement_type", &placementType);
    paramList.setParamCache("u", &sectorU);
    paramList.setParamCache("v", &sectorV);
    paramList.setParamCache("w", &sectorWidth);
    paramList.setParamCache("h", &sectorHeight);
    paramList.setParamCache("jitter", &jitter);
    paramList.setParamCache("tile_u", &tileU);
    paramList.setParamCache("tile_v", &tileV);
    paramList.setParamCache("uv_noise_on", &shakes);
    paramList.setParamCache("uv_noise_animate", &shakeAnimated);
    paramList.setParamCache("uv_noise_amount", &shakeAmount);
    paramList.setParamCache("uv_noise_levels", &shakeLevels);
    paramList.setParamCache("uv_noise_size", &shakeSize);
    paramList.setParamCache("un_noise_phase", &shakePhase);
}

void MappedTexture::renderBegin(KeloRenderer* begun) {
    renderer = begun;
    CommonTexture::renderBegin(renderer);
    noise.take(renderer);
    surfaceMaps.begin(renderer->getSequenceData()->numThreads);
}

void MappedTexture::renderEnd(KeloRenderer*) {
    CommonTexture::renderEnd(renderer);
    renderer = nullptr;
    noise.release();
    surfaceMaps.end();
}

void MappedTexture::frameBegin(KeloRenderer* renderer) {
    CommonTexture::frameBegin(renderer);
    surfaceMaps.clear();
    noiseParams.frequency = 1 / shakeSize;
    uvwGenerator = getUVWGen(uvwgen);
    ProgressCallback* progress = renderer->getSequenceData()->progress;
    if (!uvwGenerator && progress)
        progress->WarningMsg("[CommonMappedTexture] No uvw generator specified.\n");
}

AColor MappedTexture::evalColor(KeloContext& ctx, bool& valid) {
    UVWPoint p;
    const bool filtered = ctx.isFilteringRequired();
    valid = findPlace(ctx, p, filtered);
    if (!valid) return {};
    return filtered ? evalAtFiltered(ctx, p) : evalAt(ctx, p.uvw);
}

// The slopes are turned into the space of the surface, along unit steps of the map.
Vector MappedTexture::evalGradient(KeloContext& ctx, bool& valid) {
    UVWPoint p;
    valid = findPlace(ctx, p, true);
    if (!valid) return {};
    const Vector gradient = evalUVWGradient(ctx, p);
    bool mapped = uvwGenerator;
    const Transform toUVW = mapped ? uvwGenerator->getUVWTransform(ctx, mapped) : Transform();
    if (!mapped) return gradient;
    Matrix axes = inverse0(toUVW.m);
    for (Vector& axis : axes.f) axis = normalize0(axis);
    return axes * gradient;
}

bool MappedTexture::findPlace(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    if (!findMap(ctx, p, wantFootprint) || !isFinite(p.uvw)) return false;
    if (placementType == placeCrop) crop(p);
    if (placementType == placeSector && !place(p)) return false;
    if (shakes && noise && shakeSize != 0) shake(p);
    return true;
}

bool MappedTexture::findMap(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    bool valid = true;
    if (mapsSpace)
        mapBySpace(ctx, p);
    else if (uvwGenerator) {
        p.uvw = uvwGenerator->getUVW(ctx, valid);
        constexpr float edge = 1.000001f;
        if (!wrap && std::max({std::abs(p.uvw.x), std::abs(p.uvw.y), std::abs(p.uvw.z)}) > edge) return false;
    } else
        valid = mapBySurface(ctx, p, wantFootprint);

    bool ignored = true;
    if (valid && uvwGenerator && wantFootprint) p.footprint = uvwGenerator->getUVWFootprint(ctx, ignored);
    return valid;
}

// The pattern fills the object's space; behind everything it lies on the directions.
void MappedTexture::mapBySpace(KeloContext& ctx, UVWPoint& p) {
    if (!ctx.hasHit()) {
        p.uvw = ctx.rayDir;
        return;
    }
    auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
    p.uvw = object ? object->worldToObjectPoint(ctx, ctx.hitPoint) : Vector(ctx.hitPoint);
    Matrix toObject = Matrix::identity();
    if (object)
        for (Vector& axis : toObject.f) axis = object->worldToObjectVector(ctx, axis);
    p.footprint = getMappedFootprint(ctx, toObject);
}

bool MappedTexture::mapBySurface(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    MappedUVW map;
    if (const MappedUVW* known = surfaceMaps.find(ctx)) {
        map = *known;
    } else {
        constexpr int defaultChannel = -1;
        auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
        map.valid = surface;
        if (surface) map.transform = surface->getUVWTransform(ctx, defaultChannel);
        surfaceMaps.store(ctx, map);
    }
    p.uvw = map.transform * Vector(ctx.hitPoint - ctx.refPoint);
    if (wantFootprint) p.footprint = getMappedFootprint(ctx, map.transform.m);
    return map.valid;
}

// Rows of an image count from its top, v from its bottom.
void MappedTexture::crop(UVWPoint& p) const {
    p.uvw.x = p.uvw.x * sectorWidth + sectorU;
    p.uvw.y = p.uvw.y * sectorHeight + 1 - sectorV - sectorHeight;
    p.footprint.x *= sectorWidth;
    p.footprint.y *= sectorHeight;
}

// The texture lies in a sector of each tile, which jitter moves by chance within the tile.
bool MappedTexture::place(UVWPoint& p) const {
    float &x = p.uvw.x, &y = p.uvw.y;
    auto getTile = [](float t) { return int(std::clamp(std::floor(t), -1e9f, 1e9f)); };
    SinRandom random(cellHash(getTile(x), getTile(y)));
    const float shiftU = float(random.next()) * (1 - sectorWidth) * jitter;
    const float shiftV = float(random.next()) * (1 - sectorHeight) * jitter;
    const float left = shiftU != 0 ? shiftU : sectorU;
    const float bottom = 1 - (shiftV != 0 ? shiftV : sectorV) - sectorHeight;

    if (tileU) x -= std::floor(x);
    if (tileV) y -= std::floor(y);
    if (!(x >= left && x <= left + sectorWidth && y >= bottom && y <= bottom + sectorHeight)) return false;
    x = (x - left) / sectorWidth;
    y = (y - bottom) / sectorHeight;
    p.footprint.x /= sectorWidth;
    p.footprint.y /= sectorHeight;
    return isFinite(p.uvw);
}

void MappedTexture::shake(UVWPoint& p) const {
    p.uvw.x += getShift(p.uvw.y);
    p.uvw.y += getShift(p.uvw.x);
    for (int i = 0; i < 2; i++)
        if (p.uvw[i] > 1) p.uvw[i] -= std::floor(p.uvw[i]);
}

float MappedTexture::getShift(float along) const {
    constexpr int mostLevels = 32; // further ones add nothing that a float could hold
    const double phase = shakeAnimated ? shakePhase : 0;
    double sum = 0, scale = 1;
    float levels = shakeLevels;
    for (int i = 0; levels > 0 && i < mostLevels; i++, levels--, scale *= 2) {
        const float weight = levels >= 1 ? shakeAmount : levels;
        sum += weight * noise->noise(noiseParams, 0, along * scale, phase * scale) / scale;
    }
    return float(std::abs(0.04 * sum));
}

float MappedTexture::getIntensityAt(KeloContext& ctx, const UVWPoint& p, const Vector& step) {
    const UVWPoint there{p.uvw + step, p.footprint};
    return (ctx.isFilteringRequired() ? evalAtFiltered(ctx, there) : evalAt(ctx, there.uvw))
        .color.intensity();
}

Vector MappedTexture::getIntensityGradient3D(KeloContext& ctx, const UVWPoint& p) {
    const float here = getIntensityAt(ctx, p, {});
    Vector slopes;
    for (int i = 0; i < 3; i++) {
        Vector step;
        step[i] = p.footprint[i];
        if (step[i] != 0) slopes[i] = (getIntensityAt(ctx, p, step) - here) / step[i];
    }
    return slopes;
}

Vector MappedTexture::getIntensityGradient(KeloContext& ctx, const UVWPoint& p) {
    const UVWPoint flat{p.uvw, {p.footprint.x, p.footprint.y, 0}};
    return getIntensityGradient3D(ctx, flat) * -0.01f;
}

int MappedTexture::writeSource(const char* output, const char*, const char* mode, ShaderSource& source,
                               OCLData& data) {
    if (std::strcmp(mode, "MaterialDescriptor") || std::strcmp(output, "color")) return 0;
    if (!renderer) return 1;

    constexpr int size = 512;
    constexpr float pixel = 1.0f / size;
    std::vector<uint32_t> pixels;
    pixels.reserve(size * size);
    BakedSurface surface;
    KeloContext* ctx = renderer->getThreadData(0)->newContext();
    ctx->setRay(0, 0, {{}, {0, 0, -1}}, rayEvaluation, 0, 0, unlimited, nullptr, Color::white());
    ctx->shadeData = &surface;
    for (int y = 0; y < size; y++)
        for (int x = 0; x < size; x++) {
            const Vector uvw((float(x) + 0.5f) * pixel, 1 - (float(y) + 0.5f) * pixel, 0);
            ctx->surfaceS = uvw.x;
            ctx->surfaceT = uvw.y;
            ctx->hitPoint = ctx->refPoint = TracePoint(uvw);
            ctx->setRayResult(hitSurface, nullptr, 0);
            pixels.push_back(packARGB(evalAtFiltered(*ctx, {uvw, {pixel, pixel, 0}})));
        }
    ctx->release();

    const int image = data.addBitmapFile(pixels.data(), size, size, 1, getName(), 1);
    getRTTexInterfaceSource(uvwGenerator, output, "", mode, source, data);
    source.printf("bitmap %i\n", image);
    return 1;
}

} // namespace KUtils
