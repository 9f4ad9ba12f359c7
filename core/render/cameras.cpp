// The cameras of the core. All look along -Z with Y up, stand in the frame's pose and have the field of view
// across the width of the image.

#include "core/render/cameras.h"

#include <kelo/camera.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <memory>
#include <numbers>

namespace KUtils {

namespace {

using std::numbers::pi; // in double precision: panoramas are wide

enum CameraType {
    perspective,
    spherical,
    cylindrical,
    cylindricalOrtho,
    box,
    fishEye,
    warpedSpherical,
    orthogonal,
    pinhole
};

// What a projection makes of an image point: a ray in the camera's space.
struct CameraSpaceRay {
    TracePoint origin, dir;
};

// An image point with the origin in the middle, x from -1 to 1 over the width, y upwards in the same unit.
struct FilmPoint {
    double x, y;
};

// Six views onto the sides of a cube, unfolded to a cross: above, in the second row left, front and right,
// then below and, upside down, behind. The texture mapping "cubic" reads such an image.
bool boxDirection(double u, double v, TracePoint& dir) {
    int column = int(std::floor(u * 3)), row = int(std::floor(v * 4));
    double s = 2 * (u * 3 - column) - 1, t = 2 * (v * 4 - row) - 1;
    if (row < 0 || row > 3 || column < 0 || column > 2 || (column != 1 && row != 1)) return false;
    if (column == 0)
        dir = {-1, -t, -s};
    else if (column == 2)
        dir = {1, -t, s};
    else if (row == 0)
        dir = {s, 1, -t};
    else if (row == 1)
        dir = {s, -t, -1};
    else if (row == 2)
        dir = {s, -1, t};
    else
        dir = {s, t, 1};
    return true;
}

// The fish eye shows the scene as a mirroring ball of radius 1 reflects it, turned round so that the middle
// of the image looks ahead. The curve scales the angle at which the ball reflects.
bool fishEyeDirection(const FilmPoint& film, double tangent, double distance, double curve, TracePoint& dir) {
    double radius = std::hypot(film.x, film.y), tangentHere = radius * tangent;
    double fromAxis = std::atan(tangentHere), sine = distance * std::sin(fromAxis);
    if (sine > 1) return false;
    double incidence = std::asin(sine), normal = incidence - fromAxis, angle = normal + curve * incidence;
    double scale = radius > 0 ? std::sin(angle) / radius : 0;
    dir = {film.x * scale, film.y * scale, -std::cos(angle)};
    return true;
}

class DefaultCamera : public KeloCamera {
public:
    DefaultCamera(int type, bool orthographic) : type(type), asksOrthographic(orthographic) {}

    void frameBegin(KeloRenderer* renderer) override {
        const KeloSequenceData* sequence = renderer ? renderer->getSequenceData() : nullptr;
        const KeloFrameData* data = renderer ? renderer->getFrameData() : nullptr;
        if (!data) return;
        frame = *data;
        width = std::max(frame.imgWidth, 1);
        height = std::max(frame.imgHeight, 1);
        pixelAspect = frame.devAspect > 0 ? frame.devAspect : 1;
        tangent = std::tan(frame.fov * 0.5) / (frame.zoomFractor > 0 ? frame.zoomFractor : 1);
        isOrthographic =
            isAlwaysOrthographic() || (type == perspective && frame.projType && frame.infiniteProj);
        lens = sequence ? sequence->cameraDof : KeloParams::CameraDofParams();
    }

    bool getRay(RayQuery& out, double x, double y, double lensU, double lensV, double time) override {
        CameraSpaceRay ray;
        if (!project(x, y, ray)) return false;
        if (type == perspective && !isOrthographic && lens.on && frame.focal_dist > 0)
            bendThroughLens(ray, lensU, lensV);
        Vector dir = normalize0(frame.camToWorld.m * Vector(ray.dir));
        TracePoint origin = frame.camToWorld * ray.origin;
        const double from[] = {origin.x, origin.y, origin.z};
        const float along[] = {dir.x, dir.y, dir.z};
        double nearest = 0, farthest = unlimited;
        if (frame.clippingPlanes && ray.dir.z < 0) { // the planes are at right angles to the view
            const double size = std::sqrt(dot(ray.dir, ray.dir));
            nearest = frame.clipNear * size / -ray.dir.z;
            farthest = std::min(farthest, frame.clipFar * size / -ray.dir.z);
        }
        out.set(from, along, nearest, farthest, float(time));
        return true;
    }

    int getRays(RayPacket& out, const double* x, const double* y, const float* lensU, const float* lensV,
                int lensFlag, int count) override {
        count = std::clamp(count, 0, packetSize);
        out.count = uint32_t(count);
        out.ownOrigins = 1;
        for (int i = 0; i < count; i++) {
            double u = lensFlag ? lensU[i] : 0, v = lensFlag ? lensV[i] : 0;
            RayQuery ray, right, below;
            bool valid = getRay(ray, x[i], y[i], u, v, 0);
            if (!valid) ray.maxDistance = 0; // no ray here
            bool hasRight = valid && getRay(right, x[i] + 1, y[i], u, v, 0);
            bool hasBelow = valid && getRay(below, x[i], y[i] + 1, u, v, 0);
            for (int k = 0; k < 3; k++) {
                out.origin[k][i] = float(ray.origin[k]);
                out.direction[k][i] = ray.direction[k];
                out.dPdx[k][i] = hasRight ? float(right.origin[k] - ray.origin[k]) : 0;
                out.dPdy[k][i] = hasBelow ? float(below.origin[k] - ray.origin[k]) : 0;
                out.dDdx[k][i] = hasRight ? right.direction[k] - ray.direction[k] : 0;
                out.dDdy[k][i] = hasBelow ? below.direction[k] - ray.direction[k] : 0;
            }
            out.minDistance[i] = ray.minDistance;
            out.maxDistance[i] = ray.maxDistance;
        }
        return count;
    }

    int getType() override { return type; }
    bool isAlwaysOrthographic() const {
        return type == orthogonal || (type == perspective && asksOrthographic);
    }

private:
    bool project(double x, double y, CameraSpaceRay& out) const {
        const FilmPoint film{2 * x / width - 1, (height - 2 * y) / (width * pixelAspect)};
        const double halfAngle = frame.fov * 0.5, longitude = film.x * halfAngle;
        if (isOrthographic) {
            double half = tangent * (frame.focal_dist > 0 ? frame.focal_dist : 1);
            out.origin = {film.x * half, film.y * half, 0};
            out.dir = {0, 0, -1};
            return true;
        }
        switch (type) {
        case spherical: {
            double latitude = film.y * halfAngle;
            if (std::abs(latitude) > pi / 2 + 1e-6) return false;
            out.dir = {std::sin(longitude) * std::cos(latitude), std::sin(latitude),
                       -std::cos(longitude) * std::cos(latitude)};
            return true;
        }
        case cylindrical:
            out.dir = {std::sin(longitude), film.y * halfAngle, -std::cos(longitude)};
            return true;
        case cylindricalOrtho:
            out.origin = {0, (0.5 - y / height) * frame.height, 0};
            out.dir = {std::sin(longitude), 0, -std::cos(longitude)};
            return true;
        case box:
            return boxDirection(x / width, y / height, out.dir);
        case fishEye: {
            // the ball touches the left and right edge of the image
            double distance = frame.auto_fit ? 1 / std::sin(std::atan(tangent)) : frame.dist;
            return fishEyeDirection(film, tangent, std::max(distance, 1.0), frame.curve, out.dir);
        }
        case warpedSpherical: { // the angle to the view grows evenly in all directions
            double radius = std::hypot(film.x, film.y), angle = radius * halfAngle;
            if (angle > pi) return false;
            double scale = radius > 0 ? std::sin(angle) / radius : 0;
            out.dir = {film.x * scale, film.y * scale, -std::cos(angle)};
            return true;
        }
        default:
            out.dir = {film.x * tangent, film.y * tangent, -1};
            return true;
        }
    }

    // Moves the origin over the aperture; the point in the plane of focus stays.
    void bendThroughLens(CameraSpaceRay& ray, double u, double v) const {
        double radius = std::sqrt(u);
        if (lens.center_bias != 0) // positive: more light near the rim
            radius =
                std::pow(radius, lens.center_bias > 0 ? 1 / (1 + lens.center_bias) : 1 - lens.center_bias);
        const auto onCircle = [&](double turn) {
            const double angle = 2 * pi * turn + frame.rotation;
            return TracePoint(std::cos(angle), std::sin(angle), 0);
        };
        TracePoint onLens = onCircle(v);
        if (lens.sides_on && lens.sides_num > 2) { // the rim is straight from corner to corner
            const double sides = lens.sides_num, corner = std::floor(v * sides);
            const TracePoint from = onCircle(corner / sides), to = onCircle((corner + 1) / sides);
            onLens = from + (to - from) * (v * sides - corner);
        }
        onLens.x *= 1 - std::clamp(lens.anisotropy, 0.0f, 1.0f);
        onLens.y *= 1 + std::clamp(lens.anisotropy, -1.0f, 0.0f);
        TracePoint focus = ray.dir * (frame.focal_dist / -ray.dir.z);
        ray.origin = onLens * (radius * frame.aperture);
        ray.dir = focus - ray.origin;
    }

    int type;
    bool asksOrthographic, isOrthographic = false;
    FrameFields frame;
    KeloParams::CameraDofParams lens;
    double width = 1, height = 1, pixelAspect = 1, tangent = 1;
};

} // namespace

KeloCamera* newDefaultCameraSampler(int type, int orthographic, void*) {
    return new DefaultCamera(type, orthographic != 0);
}

void deleteDefaultCameraSampler(KeloCamera* camera) { delete camera; }

bool isAlwaysOrthographic(const KeloCamera* camera) {
    const auto* own = dynamic_cast<const DefaultCamera*>(camera);
    return own && own->isAlwaysOrthographic();
}

bool looksAround(int cameraType) { return cameraType >= spherical && cameraType <= warpedSpherical; }

bool isFlatProjection(int cameraType) {
    return !looksAround(cameraType) || cameraType == fishEye; // which looks at its ball
}

float findPixelAngle(int cameraType, float fov, float zoom) {
    switch (cameraType) {
    case spherical:
    case cylindrical:
    case cylindricalOrtho:
    case warpedSpherical:
        return fov;
    case box:
        return 6; // three sides of the cube, each 2 wide at distance 1
    case fishEye:
        return 4; // the ball is 2 wide, and its reflection doubles all angles
    default:
        return 2 * std::tan(fov / 2) / (zoom > 0 ? zoom : 1);
    }
}

// --- projections outside a render

void Camera::getRays(CameraRay* out, const float* x, const float* y, int count) {
    for (int i = 0; i < count; i++) getRay(out[i], x[i], y[i]);
}

void Camera::lookAt(const double from[3], const double target[3], const Vector& up) {
    std::copy_n(from, 3, pos);
    axisZ = normalize0(Vector(TracePoint(target) - TracePoint(from)));
    axisX = normalize0(cross(axisZ, up));
    axisY = normalize0(cross(axisX, axisZ));
}

void Camera::setAxes(const double from[3], const Vector& x, const Vector& y, const Vector& z) {
    std::copy_n(from, 3, pos);
    axisX = x;
    axisY = y;
    axisZ = z;
}

void Camera::setValues(int i, float a, float b) {
    i0 = i;
    f0 = a;
    f1 = b;
}

double Camera::getDepth(const double p[3]) {
    TracePoint d = TracePoint(p) - TracePoint(pos);
    return d.x * axisZ.x + d.y * axisZ.y + d.z * axisZ.z;
}

void Camera::getPosition(double out[3]) { std::copy_n(pos, 3, out); }

} // namespace KUtils
