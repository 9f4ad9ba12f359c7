// KeloSequenceData and KeloFrameData, the records of a render and of a frame, with the extensions that they
// always have.

#include <kelo/material.h>
#include <kelo/sequence.h>

#include <algorithm>
#include <cstring>

namespace KUtils {

namespace {

// An extension that is a member of its owner, and is found by asking the owner for the interface.
template<class T> struct Part : T {
    // The owner is handed the address of this object, so a Part must stay where it was built. Both
    // owners here therefore allocate their Extensions once, in the constructor, and reset it in
    // place.
    explicit Part(PluginBase* owner) : owner(owner) { owner->addInterface(this, 0); }
    PluginBase* getPlugin() override { return owner; }
    PluginBase* owner;
};

// The copy comes from new[] and belongs to the caller, who frees it with delete[]. Null stays
// null, while an empty text becomes an array of one byte.
char* copyText(const char* text) {
    if (!text) return nullptr;
    size_t size = std::strlen(text) + 1;
    return static_cast<char*>(std::memcpy(new char[size], text, size));
}

} // namespace

struct KeloSequenceData::Extensions {
    explicit Extensions(PluginBase* owner)
        : environment(owner),
          channels(owner),
          output(owner),
          units(owner),
          lightTree(owner),
          cameraMotionBlur(owner),
          shutterEfficiency(owner),
          giTexFiltering(owner),
          missingAssets(owner),
          volumes(owner) {}

    Part<SequenceDataBgMap> environment;
    Part<SequenceDataOutputChannels> channels;
    Part<SequenceDataOutputOptions> output;
    Part<SequenceDataUnitsInfo> units;
    Part<SequenceDataLightTree> lightTree; // takes its settings and ignores them
    Part<SequenceDataCameraMotionBlur> cameraMotionBlur;
    Part<SequenceDataShutterEfficiency> shutterEfficiency;
    Part<SequenceDataGITexFiltering> giTexFiltering;
    Part<SequenceDataMissingAssets> missingAssets;
    Part<SequenceDataEnvironmentVolumes> volumes;
};

// The base classes are complete by now, so each Part can already register itself with the owner.
// Values are left to setDefaults().
KeloSequenceData::KeloSequenceData() : extensions(std::make_unique<Extensions>(this)) {}

// Stands below the definition of Extensions, because destroying it needs the complete type.
KeloSequenceData::~KeloSequenceData() = default;

void KeloSequenceData::setDefaults() {
    KeloParams::setDefaults();
    // The cast limits the assignment to the plain fields, so the extensions and the interfaces
    // registered for them stay as they are.
    static_cast<SequenceFields&>(*this) = SequenceFields();
    resetMaterialIDs();

    Extensions& e = *extensions;
    e.environment.setDefaults();
    e.channels.setDefaults();
    e.output.setDefaults();
    e.units.setDefaults();
    e.cameraMotionBlur.camera_motion_blur = 1;
    e.shutterEfficiency.value = 1;
    e.giTexFiltering.gi_texFilteringMultiplier = 1;
    e.missingAssets.misc_abortOnMissingAsset = 0;
    e.volumes.volumes.setCount(0);
}

struct KeloFrameData::Extensions {
    explicit Extensions(PluginBase* owner) : exposure(owner), filmOffset(owner), camera(owner) {}

    Part<FrameDataExposure> exposure;
    Part<FrameDataFilmOffset> filmOffset;
    Part<FrameDataPhysicalCamera> camera;
};

KeloFrameData::KeloFrameData() : extensions(std::make_unique<Extensions>(this)) {}

KeloFrameData::~KeloFrameData() = default;

// As for the sequence, the plain fields are replaced as a whole, and the extensions get their
// values in place.
void KeloFrameData::setDefaults() {
    static_cast<FrameFields&>(*this) = FrameFields();
    extensions->exposure.exposure = Color::white();
    extensions->filmOffset.x = extensions->filmOffset.y = 0;
    extensions->camera.fNumber = 8;
    extensions->camera.filmWidth = 36;
    extensions->camera.focalLength = 40;
}

// Finds where a world point falls in the image. With imgWidth 200, fov pi / 2 and zoomFractor 1, a
// point one unit to the right at depth 1 gets x = 100 + 1 * 100 = 200. Points outside the image
// still return true. On false, x and y are untouched.
bool KeloFrameData::project(const double p[3], double& x, double& y) const {
    TracePoint q = worldToCam * TracePoint(p);
    bool orthographic = projType && infiniteProj;
    // Without perspective the scale is that of the focal distance for every point, however far
    // away it is.
    double depth = orthographic ? focal_dist : -q.z;
    // The first test is needed for the orthographic case too, where depth says nothing about the
    // side of the camera on which the point lies.
    if (-q.z <= 0 || depth <= 0) return false;
    // the same image plane as the camera's: its half width lies at tan(fov / 2)
    double pixels = imgWidth * zoomFractor / (2 * std::tan(fov / 2.0) * depth);
    x = imgWidth * 0.5 + q.x * pixels;
    y = imgHeight * 0.5 - q.y * pixels * (devAspect > 0 ? devAspect : 1);
    // With offsetX 50, scaleX 100 and sizeX 200, x = 75 becomes (75 - 50) * 200 / 100 = 50. Unless
    // both scales are positive, the place stays in pixels of the whole image.
    if (scaleX > 0 && scaleY > 0) { // the bitmap shows a region of the image
        x = (x - offsetX) * sizeX / scaleX;
        y = (y - offsetY) * sizeY / scaleY;
    }
    return true;
}

SequenceDataOutputOptions::~SequenceDataOutputOptions() {
    delete[] frames;
    delete[] fileName;
    delete[] dirName;
}

void SequenceDataOutputOptions::setDefaults() {
    imgWidth = 640;
    imgHeight = 480;
    pixelAspect = 1;
    frameStart = 0;
    framesPerSecond = 30;
    framePadding = 4;
    renumberOn = 0;
    renumberStart = 0;
    renumberStep = 1;
    renumberFirstFrame = 0;
    delete[] std::exchange(frames, nullptr); // without a list, numFrames are counted from frameStart on
    numFrames = 1;
    flags = rawFile = rawFileKFB = 0;
    fileFormat = -1;
    setFileName(nullptr);
    setDirName(nullptr);
}

// Copies the list before the old one is freed, so it may be the current list itself. A negative
// count is taken as 0.
void SequenceDataOutputOptions::setFrames(const int* list, int count) {
    int* copy = new int[size_t(std::max(count, 0))];
    std::copy_n(list, std::max(count, 0), copy);
    delete[] std::exchange(frames, copy);
    numFrames = std::max(count, 0);
}

// copyText() runs before the old name is freed, so the text may be the current name. Null clears
// it.
void SequenceDataOutputOptions::setFileName(const char* text) {
    delete[] std::exchange(fileName, copyText(text));
}

void SequenceDataOutputOptions::setDirName(const char* text) {
    delete[] std::exchange(dirName, copyText(text));
}

// A positive request wins even if motion blur is off. Otherwise the result is geom_samples, but at
// least 1, with blur on, and 1 with blur off or without a sequence.
int determineMotionBlurSamples(KeloSequenceData* sequence, int requested) {
    if (requested > 0) return requested;
    return sequence && sequence->motionBlur.on ? std::max(sequence->motionBlur.geom_samples, 1) : 1;
}

} // namespace KUtils
