#pragma once

// Where the image goes while it renders.

#include "kelo/pixels.h"

namespace KUtils {

struct KeloImageData {
    int flags = 0;
    int width = 0, height = 0;
};

// Receives the image: a frame buffer, or an object that passes the calls on to one. Render threads call
// fillRegion and the functions from updateRegion to regionBegin, the thread that runs the hooks calls the
// others. No call may wait for another render thread.
class KELO_API RegionDoneCallback : public PluginBase {
public:
    virtual void beginSequence(KeloSequenceData*) {}
    virtual void endSequence() {}
    virtual void beginImage(const KeloImageData&) {}
    virtual void endImage(int aborted) {}
    virtual void beginFrame(KeloFrameData*) {}
    virtual void endFrame() {}
    virtual KLRegionData* getRegionData() = 0; // the whole image; null: the core keeps its own
    virtual void fillRegion(const Color&, const Color& alpha, int left, int top, int right, int bottom) = 0;
    virtual void setChannels(Table<RegionChannelCallback*>*) = 0; // null: forget them
    virtual void updateRegion(KLRegionData*, int flag) = 0; // one finished bucket, or the whole image again
    virtual void markRegion(const Color&, int, int left, int top, int right, int bottom) {}
    virtual void regionDone(int left, int top, int right, int bottom) {}
    virtual void regionBegin(int left, int top, int right, int bottom) {}
    virtual void reserved() {}
    virtual PixelBufferInterface* getPixelBuffer() { return nullptr; }
};

class KELO_API RowWriterInterface : public Interface<2008072701> {
public:
    virtual void writeRow(int x, int y, int count, const AColor* colors) = 0;
};

} // namespace KUtils
