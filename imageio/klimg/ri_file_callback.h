#pragma once

// Takes what a render image file holds, tag by tag. Answering false ends the reading with an error.

#include "imageio/klimg/klimg_format.h"
#include "sdk/files/memory_stream.h"

#include <kelo/pixels.h>

#include <cstddef>
#include <span>

class RIFileCallback {
public:
    enum Answer { stop = 0, process = 1, skip = 2 };

    virtual int acceptTag(const KLImgTagHeader&) { return process; }
    virtual bool resolution(int width, int height, float pixelAspect) = 0;
    virtual bool channelCount(int count) = 0;
    virtual bool channelInfo(int index, int type, int alias, const char* name) = 0;
    // width x height elements, row after row, which are gone after the call
    virtual bool channelData(std::span<const std::byte> elements, int count, int channel, int x, int y,
                             int width, int height, int p5, int p6) = 0;
    virtual bool cameraInfo(const KUtils::CameraRecord&) { return true; }
    virtual bool renderRegion(const int[5]) { return true; }
    virtual bool preview(std::span<const uint8_t> rgb, int count, int width, int height) { return true; }
    virtual bool sceneInfo(const KUtils::RISceneInfo&) { return true; }
    virtual void* getResult() { return nullptr; }
    virtual bool stamp(PBufStream&) { return true; }
    // Called first with null: true asks for the text, false has the note replaced by noteText().
    virtual bool note(const char*) { return true; }
    virtual const char* noteText() { return nullptr; }

protected:
    ~RIFileCallback() = default;
};
