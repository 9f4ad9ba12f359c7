#pragma once

// Streams a render into an OpenEXR file with all its channels: bucket by bucket, each of which becomes a
// tile, or the whole image at once. An old file of that name stays until the new one is complete.

#include "imageio/klimg/ri_file_base.h"

#include <memory>

// WTResolution, WTTileInfo, WTRenderRegion and WriteHeader come before WTChannelInfo, all others after it.
class ExrFile : public RIFileBase {
public:
    explicit ExrFile(bool tiled);
    ~ExrFile() override;

    // Call these two right after the constructor.
    void setCompression(int setting); // 0 and 4 ZIP, 2 RLE, 3 ZIPS, 5 PIZ, 6 PXR24, else none
    void setCropToAlpha(bool crop);   // only pixels that are not transparent; not for tiles

    ErrorCode Create(const char* fileName, PStream* stream = nullptr) override; // opens nothing yet
    ErrorCode Open(const char* fileName, PStream* stream = nullptr) override;
    ErrorCode Close() override;
    int ReadTags(RIFileCallback&) override { return -1; }
    ErrorCode WriteHeader(int bitsPerChannel) override; // above 16: floats, else halves
    ErrorCode WTResolution(int width, int height, float pixelAspect) override;
    ErrorCode WTTileInfo(int bucketWidth, int bucketHeight, int variableSize) override;
    ErrorCode WTRegion(KLRegionData*, int, int p5, int p6) override;
    ErrorCode WTChannelInfo(const KUtils::Table<KUtils::RegionChannelCallback*>*) override;
    ErrorCode WTChannelInfo(KLRegionData*) override { return {}; }
    ErrorCode WTCameraInfo(const KUtils::CameraRecord&) override;
    // region: -1 for none, or any other number; then x, y, width, height.
    ErrorCode WTRenderRegion(const int region[5]) override;
    ErrorCode WTExtraAttributes(const char*) override;
    ErrorCode WTSceneInfo(const KUtils::RISceneInfo&) override { return {}; }

private:
    class Writer;
    class TiledWriter;
    class ScanLineWriter;
    std::unique_ptr<Writer> writer;
};
