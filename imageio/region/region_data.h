#pragma once

// One rectangle of the image, a bucket or all of it: a buffer a channel, and the fragments that its pixels
// are made of. x1 and y1 lie outside.
//
// A bucket belongs to one thread. On a whole image many threads draw at once, each its own part, while others
// look at it and save it; layOut() may come in between.

#include "imageio/region/fragments.h"
#include "sdk/threads/locks.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/pixels.h>

#include <atomic>
#include <shared_mutex>
#include <string>

class alignas(128) KLRegionData : public OutputRegion, public KUtils::PixelBufferInterface2 {
public:
    struct Channel {
        int type = 0;
        char name[64] = "";
        int alias = -1;
        KUtils::RegionChannelCallback* callback = nullptr; // borrowed
        int valueOffset = 0, valueSize = 0;                // of its value inside a fragment
        int flags = 0;                                     // ChannelFlags
        std::unique_ptr<std::byte[]> buffer;               // width x height elements, row after row

        template<class T> T* pixels() const { return reinterpret_cast<T*>(buffer.get()); }
        void setName(const char*);
    };

    KLRegionData();
    ~KLRegionData() override;

    PluginInterface* newInterface(InterfaceID) override;
    PluginBase* getPlugin() override { return this; }

    // A new channel has no pixels before allocBuffers.
    int addChannel(KUtils::RegionChannelCallback*);
    void setChannels(const KUtils::Table<KUtils::RegionChannelCallback*>&);
    void setPlainChannels(int count);
    void setChannelInfo(int channel, int type, int alias, const char* name);
    void setChannelNames(const KUtils::Table<KUtils::RegionChannelCallback*>&);
    int channelsMatch(const KUtils::Table<KUtils::RegionChannelCallback*>&) const;
    void detachCallbacks();
    // For a list that equals the present one: the pixels stay. False: it does not.
    bool attachCallbacks(const KUtils::Table<KUtils::RegionChannelCallback*>&);
    int findChannelByName(const char*) const; // the last one, ignoring letter case; -1
    Channel* getChannel(int i) { return i >= 0 && i < int(channels.size()) ? &channels[size_t(i)] : nullptr; }

    // An image for the next render, black unless it keeps the pixels of an equal one.
    // Without a backdrop the picture shows the environment, and its files have no alpha.
    void layOut(const int region[4], const KUtils::Table<KUtils::RegionChannelCallback*>&, bool keepPixels,
                bool keepsBackdrop = true, KUtils::ThreadManager* = nullptr);
    void allocBuffers(KUtils::ThreadManager* = nullptr); // keeps buffers that are large enough
    void allocChannelBuffer(int channel, KUtils::ThreadManager* = nullptr);
    void freeChannelBuffers();
    void clear();

    Fragment* newFragment() override { return pool.take(); }
    void deleteFragment(Fragment* fragment) override { pool.give(static_cast<KLFragment*>(fragment)); }
    void getRegion(int out[8]) override;
    void setRegion(const int region[4]) override;
    void storePixel(int x, int y, FragmentList*) override;
    void clearBuffers() override;
    void resetFragments() override { pool.rewind(); }
    int fragmentsDiffer(FragmentList*, FragmentList*, float scale) override;
    // The flat form in which render machines exchange buckets.
    struct FlatHeader {
        int magic;
        char hostName[32];
        int region[4];
        int channelCount;
    };
    static_assert(sizeof(FlatHeader) == 56);
    int getBuffer(uint8_t* buffer, int size) override;
    int setBuffer(const uint8_t* buffer, int size) override;

    int getWidth() override { return width; }
    int getHeight() override { return height; }
    int getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize, void* buffer,
                  int bgr, int filterCount, KUtils::PixelFilter** filters) override;
    int getPixelsEx(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                    void* buffer, int bgr, int filterCount, KUtils::PixelFilter** filters,
                    int filterArgument) override;
    int getNumChannels() override { return countChannels(); }
    int getChannelInfo(int channel, KUtils::ChannelInfo*) override;
    int findChannelByAlias(int alias) override; // the last one; -1
    int findFileAlpha() override;
    // The picture as files with alpha have it: without the environment that shows behind all.
    void copyCutOut(int64_t firstPixel, int64_t count, KUtils::Color*) const;

    // For those who look while another thread may lay the image out.
    struct Size {
        int width = 0, height = 0;
        bool operator==(const Size&) const = default;
    };
    Size getSize();
    std::vector<std::string> getChannelNames();

    void copyFrom(const KLRegionData&); // where both have pixels
    // A rectangle in image coordinates; source holds w elements a row.
    void copyChannelRect(const void* source, int elementSize, int channel, int x, int y, int w, int h);

    // Writes who rendered the bucket into the channel that shows it; null: this machine.
    void labelBucket(const char* hostName = nullptr);

    // Drawing; coordinates count from the region's corner, only colours and vectors are drawn into.
    void fillRect(int x0, int y0, int x1, int y1, const KUtils::Color& a, const KUtils::Color& b,
                  int channelA, int channelB);
    void setRowPixels(int x, int y, int count, const KUtils::AColor* pixels, int colorChannel,
                      int alphaChannel);
    void setRowBackdrop(int x, int y, int count, const KUtils::Color*);
    enum OverlayPattern { checkeredWithBlack = 1, everyOtherRowBlack, darker, bluer, black };
    void overlayPattern(int x0, int y0, int x1, int y1, OverlayPattern);

    struct Settings {
        // what makes neighbouring samples differ
        int checkRenderIDs = 0, checkNormals = 0, checkDepth = 0;
        float normalThreshold = 0.1f, depthThreshold = 10, threshold = 0.15f;
        int selectByDepth = 0; // the dominant fragment is the closest, not the largest
    } settings;

private:
    friend class KLFragment;

    int countChannels() const { return int(channels.size()) - hasBackdrop; }
    int64_t getPixelCount() const { return width > 0 && height > 0 ? int64_t(width) * height : 0; }
    void setBackdrop(bool wanted);
    static void clearElements(const Channel&, std::byte* elements, int64_t count,
                              KUtils::ThreadManager* = nullptr);
    void layOutValues();
    int getFirstWithAlias(int alias) const { return aliasHeads[alias > 0 && alias < aliasCount ? alias : 0]; }
    std::byte* getElement(Channel&, int64_t index);
    KUtils::Color* getColors(int channel);
    const KUtils::Color* getBackdrop() const {
        return hasBackdrop ? channels.back().pixels<KUtils::Color>() : nullptr;
    }

    static constexpr int aliasCount = 140;

    // Shared by those who draw, as they never meet in a pixel. Whoever reads pixels or lays them out is
    // alone.
    RWSpinLock drawing;
    std::vector<Channel> channels;
    bool hasBackdrop = false; // as the last channel, which nobody outside sees
    std::atomic<bool> savesAlpha = true;
    int x0 = 0, y0 = 0, x1 = 0, y1 = 0, width = 0, height = 0;
    int64_t allocatedPixels = 0;
    std::string hostName;

    // How fragments keep the channels' values; as of the last allocBuffers.
    std::vector<int> valueChannels; // last to first
    std::vector<int> nextWithAlias; // a channel's successor in the list of its alias
    int aliasHeads[aliasCount];     // those outside 1 to 139 share the first list
    int valueSize = 0;
    std::vector<std::byte> presets[3];
    FragmentPool pool{this};
};
