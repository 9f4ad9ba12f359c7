#pragma once

// A file that a render goes into, record by record: the header, then what describes the image, then the
// pixels of its buckets.

#include "sdk/text/error_code.h"

#include <kelo/pixels.h>

class KLRegionData;
class PStream;
class RIFileCallback;

class RIFileBase {
public:
    virtual ~RIFileBase() = default;
    // A stream given here is used in place of the file and stays the caller's, though Close() closes it.
    virtual ErrorCode Create(const char* fileName, PStream* stream = nullptr) = 0;
    virtual ErrorCode Open(const char* fileName, PStream* stream = nullptr) = 0;
    virtual ErrorCode Close() = 0;
    virtual int ReadTags(RIFileCallback&) = 0; // 0: all were read
    virtual ErrorCode WriteHeader(int bitsPerChannel) = 0;
    virtual ErrorCode WTResolution(int width, int height, float pixelAspect) = 0;
    virtual ErrorCode WTTileInfo(int bucketWidth, int bucketHeight, int variableSize) = 0;
    virtual ErrorCode WTRegion(KLRegionData*, int, int p5, int p6) = 0;
    virtual ErrorCode WTChannelInfo(const KUtils::Table<KUtils::RegionChannelCallback*>*) = 0;
    virtual ErrorCode WTChannelInfo(KLRegionData*) = 0;
    virtual ErrorCode WTCameraInfo(const KUtils::CameraRecord&) = 0;
    virtual ErrorCode WTRenderRegion(const int region[5]) = 0;
    virtual ErrorCode WTExtraAttributes(const char*) { return {}; }
    virtual ErrorCode WTSceneInfo(const KUtils::RISceneInfo&) = 0;
};
