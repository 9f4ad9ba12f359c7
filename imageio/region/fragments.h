#pragma once

// Samples on their way into a pixel: fragments, the list of a pixel's fragments, and the pool that both live
// from.

#include <kelo/channel.h>

#include <memory>
#include <vector>

// Maps a colour as if it covered the whole pixel.
KUtils::Color mapCovered(KUtils::KeloColorMapper&, KUtils::Color, const KUtils::Color& coverage, double x,
                         double y);

// What is left of a pixel's backdrop when `shown`, which includes it, has become `mapped`. Without its
// backdrop the pixel then has the mapped colour of what covers it, as much as its alpha says.
KUtils::Color mapBackdrop(KUtils::KeloColorMapper&, const KUtils::Color& shown, const KUtils::Color& mapped,
                          const KUtils::Color& backdrop, const KUtils::Color& alpha, double x, double y);

// The fixed values of a sample, and beside them those of the region's channels that keep one a fragment.
class KLFragment final : public Fragment {
public:
    int getTag() override { return tag; }
    void setTag(int t) override { tag = t; }
    void add(Fragment* other, const KUtils::Color& weight, int mode) override;
    void scale(const KUtils::Color& weight, int mode) override;
    void setColor(const KUtils::Color&) override;
    void copyChannelValue(int channel, void* out) override;
    void setChannelValue(int channel, const void* value) override;
    void* getChannelValuePtr(int channel) override;
    int getValue(int alias, void* out) override;
    void setValue(int alias, const void* value) override;
    void* getValuePtr(int alias) override;
    void reset(int preset) override;
    void mapColor(KUtils::KeloColorMapper*, int mode, double x, double y) override;
    void getSampleValue(float out[4]) override;

private:
    friend class FragmentPool;
    struct FixedValue {
        void* value;
        size_t size;
    };
    FixedValue getFixed(int alias);
    template<class Action> void forEachValue(Action);
    void* valueOf(int channel);

    KUtils::Color color, alpha, transparency, background, alphaTransparency, backdrop;
    KUtils::Vector normal;
    float depth = 0, weight = 0;
    int renderID = -1;
    int tag = 0;
    bool hasGeometry = false; // render id, normal, depth and weight came from a contributor
    int preset = -1;          // the channels' values are still those of this preset
    KLRegionData* region = nullptr;
    std::byte* values = nullptr;
};

// Fragments in blocks that stay until the end; one thread at a time.
class FragmentPool {
public:
    explicit FragmentPool(KLRegionData* region) : region(region) {}
    KLFragment* take();
    void give(KLFragment*);
    void rewind() {
        used = 0;
        freeList = nullptr;
    }
    void setValueSize(size_t); // all fragments forget the values of their channels
    void freeMem() {
        rewind();
        blocks.clear();
    }

private:
    static constexpr size_t blockSize = 1000;
    struct Block {
        std::unique_ptr<KLFragment[]> fragments;
        std::unique_ptr<std::byte[]> values;
    };
    void attachValues(Block&);

    KLRegionData* region;
    std::vector<Block> blocks;
    size_t used = 0, valueSize = 0;
    Fragment* freeList = nullptr;
};

// What a pixel is made of. Tag -2 is the total of all, -3 a fragment that never counts as the dominant one,
// and from -1 on they stand for objects.
class FragmentList {
public:
    enum Tag { total = -2, hidden = -3 };

    explicit FragmentList(FragmentManager* manager = nullptr) : manager(manager) {}
    FragmentList(const FragmentList&) = delete;
    FragmentList& operator=(const FragmentList&) = delete;
    ~FragmentList() { releaseAll(); }

    Fragment* findOrAdd(int tag); // null without a manager
    void addList(const FragmentList& other, float weight);
    void scaleAll(float weight);
    void setColorAll(const KUtils::Color&);
    void mapColorAll(KUtils::KeloColorMapper*, int mode, double x, double y);
    void releaseAll();
    void releaseAllAndDetach() {
        releaseAll();
        manager = nullptr;
    }

    FragmentManager* getManager() const { return manager; }
    Fragment* getFirst() const { return first; }

private:
    FragmentManager* manager;
    Fragment* first = nullptr;
};
