#pragma once

// From image points to rays, and how the camera moves while its shutter is open.

#include "kelo/context.h"

namespace KUtils {

class KELO_API KeloCamera {
public:
    virtual ~KeloCamera() = default;
    // The hooks may be called in any order.
    virtual void renderBegin(KeloRenderer*) {}
    virtual void renderEnd(KeloRenderer*) {}
    virtual void frameBegin(KeloRenderer*) {}
    virtual void frameEnd(KeloRenderer*) {}
    // x and y in pixels; false: there is no ray, as outside a fish-eye's circle
    virtual bool getRay(RayQuery& out, double x, double y, double lensU, double lensV, double time) = 0;
    virtual int getRays(RayPacket& out, const double* x, const double* y, const float* lensU,
                        const float* lensV, int lensFlag, int count) = 0; // at most 64
    virtual int getType() = 0;
    virtual PluginBase* getPlugin() { return nullptr; }
};

KELO_API KeloCamera* newDefaultCameraSampler(int type, int orthographic, void* reserved);
KELO_API void deleteDefaultCameraSampler(KeloCamera*);

class KELO_API PhysicalCameraSampler : public KeloCamera {};

struct CameraRay {
    double origin[3];
    float direction[3];
};

// Moves rays between the frame's camera pose and the pose at x, a fraction of the motion interval.
class KELO_API KeloCameraSampler : public Interface<0> {
public:
    virtual int traceCamera(KeloContext&, double x, double y, double time);
    virtual double* transformPointToTime(double out[3], const double p[3], double x) = 0;
    virtual float* transformDirToTime(float out[3], const float d[3], double x) = 0;
    virtual CameraRay& transformRayToTime(CameraRay& out, const CameraRay&, double x) = 0;
    virtual void initRayContext(KeloContext&);
    virtual void renderBegin(KeloRenderer*);
    virtual void renderEnd(KeloRenderer*);
    virtual void frameBegin(KeloRenderer*);
    virtual void frameEnd(KeloRenderer*);
    virtual double* transformPointFromTime(double out[3], const double p[3], double x) = 0;
    virtual float* transformDirFromTime(float out[3], const float d[3], double x) = 0;
    virtual CameraRay& transformRayFromTime(CameraRay& out, const CameraRay&, double x) = 0;
};

// The camera's placements over the frame; valid between frameBegin and frameEnd.
class KELO_API RTCamDataInterface : public Interface<201140201, "EXT_RT_CAMDATA"> {
public:
    virtual int getNumTransforms() = 0;
    virtual void getTransform(int, Transform& out) = 0;
};

// A camera for projections outside a render.
class KELO_API Camera {
public:
    virtual void getRay(CameraRay& out, float x, float y) = 0;
    virtual void getRays(CameraRay* out, const float* x, const float* y, int count);
    virtual bool getImagePoint(const double p[3], float& x, float& y) = 0;
    virtual void reserved() {}
    virtual void lookAt(const double from[3], const double target[3], const Vector& up);
    virtual void setAxes(const double from[3], const Vector& x, const Vector& y, const Vector& z);
    virtual void setValues(int i, float a, float b);
    virtual double getDepth(const double p[3]);
    virtual void getPosition(double out[3]);

    double pos[3] = {};
    Vector axisX{1, 0, 0}, axisY{0, 1, 0}, axisZ{0, 0, 1};
    float width = 0, height = 0;
    int i0 = 0;
    float f0 = 0, f1 = 0, scaleX = 1, scaleY = 1;
};

class KELO_API CameraExposure {
public:
    virtual ~CameraExposure() = default;
    virtual float getMultiplier() { return 1; }
    virtual float getMultiplier(KeloContext&) { return 1; }
    virtual Color getColor() { return Color::white(); }
};

} // namespace KUtils
