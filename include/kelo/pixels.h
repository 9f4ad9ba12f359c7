#pragma once

// An image as its readers see it, and the writer that puts it into files.

#include "kelo/channel.h"

namespace KUtils {

struct ChannelInfo {
    int type;
    const char* name;
    int alias;
};

// A colour operation between the image and its reader, such as that of a frame buffer.
class KELO_API PixelFilter {
public:
    virtual ~PixelFilter() = default;
    virtual void apply(Color* pixels, int count, int filterArgument) = 0;
    virtual void begin(int filterArgument) {}
    virtual void end(int filterArgument) {}
};

// An image with its render channels, which are numbered from 0.
class KELO_API PixelBufferInterface : public Interface<2005120901, "EXT_PIXEL_BUFFER_INTERFACE"> {
public:
    virtual int getWidth() = 0;
    virtual int getHeight() = 0;
    // Writes the pixels of a rectangle into the buffer, row after row without gaps, and returns 1. Returns 0
    // and writes nothing where the channel has no pixels, or the rectangle does not fit the image or the
    // buffer.
    //   alphaChannel  a channel of colours whose intensity is the alpha; -1: the alpha is 1
    //                 formats with alpha then get the picture without the environment behind it
    //   rect          x0, y0, x1, y1, width, height; the image's upper left pixel is 0, 0
    //   format        a PixelFormat of imageio/region/pixel_formats.h
    //   bufferSize    in bytes
    //   bgr           whether blue comes first
    //   filters       applied in their order, to colours only
    virtual int getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                          void* buffer, int bgr, int filterCount, PixelFilter** filters) = 0;
    virtual int getNumChannels() = 0;
    virtual int getChannelInfo(int channel, ChannelInfo*) = 0;
    virtual int findChannelByAlias(int alias) = 0;
};

class KELO_API PixelBufferInterface2 : public PixelBufferInterface {
public:
    static constexpr InterfaceID ID = 2010111001;
    InterfaceID getInterfaceID() override { return ID; }
    const char* getInterfaceName() override { return "EXT_PIXEL_BUFFER_INTERFACE2"; }
    // As getPixels, which hands its filters a 1.
    virtual int getPixelsEx(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                            void* buffer, int bgr, int filterCount, PixelFilter** filters,
                            int filterArgument) = 0;
    // The channel that the image's files get as their alpha; -1: none, as they show the environment.
    virtual int findFileAlpha() = 0;
};

struct CameraRecord {
    float transform[16];
    int projection;
    float aperture, fov, targetDistance, nearRange, farRange, nearClip, farClip, focalLength, fNumber;
};
static_assert(sizeof(CameraRecord) == 104);

// What a render image file tells about its scene: a number and a text of the writing program's choice.
struct RISceneInfo {
    RISceneInfo(CharString text = {}, int value = 0) : value(value), text(std::move(text)) {}
    int value;
    CharString text;
};

// The frame's camera as image files store it: Y is up, angles are in degrees.
KELO_API CameraRecord describeCamera(KeloFrameData&);

// Whether the render's files get its alpha. Only then do they leave out the backdrop (see ShadeResult).
KELO_API bool savesAlpha(KeloSequenceData&);

struct ExrCameraBlock {
    int valid;
    CameraRecord camera;
};

// Writes images to files. Its getPlugin() answers the settings interfaces below.
class KELO_API ImageWriterInterface : public Interface<2005120902, "EXT_IMAGE_WRITER_INTERFACE"> {
public:
    struct FileType {
        char extensions[64], description[128]; // "tif;tiff"
    };
    // format -1: by the name's extension
    virtual ErrorCode save(const char* name, int format, PixelBufferInterface*, int flags, int frame) = 0;
    virtual bool getOutputFileName(const char* base, int, int flags, int frame, char* out, int size) = 0;
    virtual int getNumFileTypes() = 0;
    virtual int getFileType(int index, FileType*) = 0;
};

enum WriterFlags : int {
    writerNoSeparateAlpha = 0x2,
    writerFrameNumber = 0x4,
    writerNoAlpha = 0x8,
    writerNoRGB = 0x20,
    writerIntegerIDs = 0x40,
    writerOneFile = 0x100,     // an EXR file holds all render channels
    writerCropToAlpha = 0x200, // with writerOneFile: leaves out the transparent border
};

class KELO_API ExrSettingsInterface : public Interface<2007020801, "EXT_EXRSETTINGS"> {
public:
    virtual void setCompression(int) = 0;
    virtual void setBits(int) = 0;
    virtual void setAttributes(const CharString&) = 0;
    virtual void setCamera(const ExrCameraBlock&) = 0;
    virtual int getCompression() = 0;
    virtual int getBits() = 0;
    virtual const CharString& getAttributes() = 0;
    virtual const ExrCameraBlock& getCamera() = 0;
};

class KELO_API FileNameFormatInterface : public Interface<2007101701, "EXT_IMAGE_WRITER_FILENAME_FORMAT"> {
public:
    virtual void setSeparator(char) = 0;
    virtual void setFrameDigits(int) = 0;
    virtual void setChannelFolders(bool) = 0;
    virtual void setSuffixMainChannel(bool) = 0;
};

class KELO_API PngSettingsInterface : public Interface<2007111501, "EXT_PNGSETTINGS"> {
public:
    virtual void setCompression(int) = 0;
    virtual void setBits(int) = 0;
    virtual int getCompression() = 0;
    virtual int getBits() = 0;
};

class KELO_API JpegSettingsInterface : public Interface<2007111505, "EXT_JPEGSETTINGS"> {
public:
    virtual void setQuality(int) = 0;
    virtual int getQuality() = 0;
};

class KELO_API TiffSettingsInterface : public Interface<2008012306, "EXT_TIFFSETTINGS"> {
public:
    virtual void setBits(int) = 0;
    virtual int getBits() = 0;
    virtual void setInterleaved(int) = 0;
    virtual int getInterleaved() = 0;
};

class KELO_API SgiSettingsInterface : public Interface<2010050702, "EXT_SGISETTINGS"> {
public:
    virtual void setBits(int) = 0;
    virtual int getBits() = 0;
};

class KELO_API TgaSettingsInterface : public Interface<2010110901, "EXT_TGASETTINGS"> {
public:
    virtual void setImageType(int) = 0;
};

// What a render image file tells beside its pixels. Channel table and region data are borrowed.
class KELO_API RawImageSettingsInterface : public Interface<2010081801, "EXT_RAW_IMAGE_SETTINGS"> {
public:
    virtual void setHeaderValue(int) = 0;
    virtual void setWidth(int) = 0;
    virtual void setHeight(int) = 0;
    virtual void setPixelAspect(float) = 0;
    virtual void setRenderRegion(const int region[5]) = 0;
    virtual void setBucketWidth(int) = 0;
    virtual void setBucketHeight(int) = 0;
    virtual void setVariableBucketSize(int) = 0;
    virtual void setChannels(Table<RegionChannelCallback*>*) = 0;
    virtual void setCamera(const CameraRecord&) = 0;
    virtual void setRegionData(KLRegionData*) = 0;
    virtual int getHeaderValue() = 0;
    virtual int getWidth() = 0;
    virtual int getHeight() = 0;
    virtual float getPixelAspect() = 0;
    virtual const int* getRenderRegion() = 0;
    virtual int getBucketWidth() = 0;
    virtual int getBucketHeight() = 0;
    virtual int getVariableBucketSize() = 0;
    virtual Table<RegionChannelCallback*>* getChannels() = 0;
    virtual const CameraRecord& getCamera() = 0;
    virtual KLRegionData* getRegionData() = 0;
    virtual void setSceneInfo(const RISceneInfo&) = 0;
    virtual const RISceneInfo& getSceneInfo() = 0;
};

ImageWriterInterface* newDefaultImageWriter();
void deleteDefaultImageWriter(ImageWriterInterface*);

} // namespace KUtils
