// How shading changes from one image pixel to the next: bumps from textures, footprints of reflected rays.

#include <kelo/fragment.h>
#include <kelo/material.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

// The slope along the surface of what height() returns. It is asked at the hit point and beside it,
// deltaScale pixels away in x and in y.
template<class Height> Vector bump(KeloContext& ctx, int which, float deltaScale, Height height) {
    const Vector frame = cross(ctx.dPdx, ctx.dPdy);
    const float area = frame.length();
    if (deltaScale == 0 || !(area > 1e-6f * ctx.dPdx.length() * ctx.dPdy.length())) return {};

    const TracePoint point = ctx.hitPoint;
    const Temporarily moved(ctx.hitPoint);
    const Temporarily elsewhere(ctx.serial);
    auto heightAt = [&](const Vector& offset) {
        ctx.newSerial(); // caches hold values of the point before
        ctx.hitPoint = point + offset;
        return height();
    };
    const float h = heightAt({});
    const float hx = (heightAt(ctx.dPdx * deltaScale) - h) / deltaScale;
    const float hy = (heightAt(ctx.dPdy * deltaScale) - h) / deltaScale;

    const Vector b = (ctx.dPdx * hy - ctx.dPdy * hx) / area;
    return which == bumpFacingNormal && dot(frame, ctx.rayDir) < 0 ? -b : b;
}

} // namespace

Vector getAutoBump(KeloContext& ctx, TextureInterface* texture, int which, float deltaScale) {
    if (!texture) return {};
    return bump(ctx, which, deltaScale, [&] { return texture->getTexColor(ctx).color.intensity(); });
}

Vector getAutoBump(KeloContext& ctx, TextureFloatInterface* texture, int which, float deltaScale) {
    if (!texture) return {};
    return bump(ctx, which, deltaScale, [&] { return texture->getTexFloat(ctx); });
}

Vector getBumpVector(const Vector& from, const Vector& to) {
    const float cosine = dot(from, to);
    return cosine == 0 ? Vector() : cross(to, from) / cosine;
}

void setReflectDerivs(KeloContext& parent, KeloContext& child, const Vector& dir, int neighbours,
                      float distance) {
    child.dOdx = parent.dPdx;
    child.dOdy = parent.dPdy;
    child.dDdx = child.dDdy = Vector();
    if (neighbours == mirroredRays) {
        // The changes of direction are mirrored at the plane that turns rayDir into dir.
        const Vector axis = dir - parent.rayDir;
        const float size2 = dot(axis, axis), twice = size2 > 1e-30f ? 2 / size2 : 0;
        child.dDdx = parent.dDdx - axis * (twice * dot(axis, parent.dDdx));
        child.dDdy = parent.dDdy - axis * (twice * dot(axis, parent.dDdy));
        child.maxt = distance;
    } else if (neighbours == meetingRays && distance > 0) {
        child.dDdx = -parent.dPdx / distance;
        child.dDdy = -parent.dPdy / distance;
    }
}

void writeBumpNormal(KeloContext& ctx, const Vector& n, float weight) {
    if (!ctx.result.fragment || !ctx.result.fragment->getValuePtr(channelBumpNormal)) return;
    const Vector x = normalize0(ctx.dOdx + ctx.dDdx), y = normalize0(ctx.dOdy + ctx.dDdy), d = ctx.rayDir;
    const float volume = mixed(y, d, x);
    Vector seen(0, 0, 1);
    if (std::abs(volume) >= 1e-12f)
        seen = normalize0(-Vector(mixed(y, d, n), mixed(d, x, n), mixed(x, y, n)) / volume);
    seen *= weight;
    ctx.result.fragment->setValue(channelBumpNormal, &seen);
}

} // namespace KUtils
