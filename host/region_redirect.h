#pragma once

// Stands before a frame buffer and sees every region that goes there.

#include <kelo/output.h>

#include <QImage>

#include <mutex>

class RedirectRegionDoneCallback : public KUtils::RegionDoneCallback {
public:
    explicit RedirectRegionDoneCallback(KUtils::RegionDoneCallback* target) : target(target) {}

    void beginSequence(KUtils::KeloSequenceData*) override;
    void endSequence() override;
    void beginImage(const KUtils::KeloImageData&) override;
    void endImage(int aborted) override;
    void beginFrame(KUtils::KeloFrameData*) override;
    void endFrame() override;
    KLRegionData* getRegionData() override;
    void fillRegion(const KUtils::Color&, const KUtils::Color& alpha, int left, int top, int right,
                    int bottom) override;
    void setChannels(KUtils::Table<KUtils::RegionChannelCallback*>*) override;
    void updateRegion(KLRegionData*, int flag) override;
    void markRegion(const KUtils::Color&, int, int left, int top, int right, int bottom) override;
    void regionDone(int left, int top, int right, int bottom) override;
    void regionBegin(int left, int top, int right, int bottom) override;
    void reserved() override;
    KUtils::PixelBufferInterface* getPixelBuffer() override;

private:
    KUtils::RegionDoneCallback* const target; // may be null
};

// Images that scripts may have painted into, by a handle. Unknown handles are nobody's.
uint64_t addDeviceContext(QImage*);
void removeDeviceContext(uint64_t handle);

// Paints the colours of finished regions into a device context.
class HDCRegionDoneCallback : public RedirectRegionDoneCallback {
public:
    HDCRegionDoneCallback(KUtils::RegionDoneCallback* target, uint64_t deviceContext)
        : RedirectRegionDoneCallback(target), deviceContext(deviceContext) {}

    void beginImage(const KUtils::KeloImageData&) override;
    void endImage(int aborted) override;
    void updateRegion(KLRegionData*, int flag) override;
    void markRegion(const KUtils::Color&, int, int left, int top, int right, int bottom) override;
    void regionDone(int left, int top, int right, int bottom) override;

private:
    void show(const QRect&);

    const uint64_t deviceContext;
    std::mutex mutex;
    QImage painted;
};

// The colours of a region, row after row; empty when it has none.
std::vector<KUtils::Color> getRegionColors(KLRegionData&, int width, int height);
