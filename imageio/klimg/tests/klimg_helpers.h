/*
 * Gives the tests a stream held in a string, a region with known pixel values, a writer for one
 * complete image, and a callback that turns what a reader tells into lines of text. writeTestImage
 * puts the image into whatever file it gets, while makeTestImage runs it against a LimitedFile and
 * returns the finished bytes. Reading those bytes with a Recorder gives lines that can be checked
 * against the numbers TestRegion made.
 */
#pragma once

// A file in memory that fails as disks do, an image with a tag of every kind, and a list of what a reader
// tells.

#include "imageio/klimg/ri_file.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

class LimitedFile : public PStream {
public:
    LimitedFile() = default;
    explicit LimitedFile(std::string contents) : contents(std::move(contents)) {}

    std::string contents;
    int64_t capacity = INT_MAX; // a full disk: the file cannot grow over this
    int64_t budget = INT_MAX;   // a dying one: after so many bytes nothing is written or cut off any more

    int open() override {
        position = 0;
        opened = true;
        return 0;
    }
    int close() override {
        opened = false;
        return 0;
    }
    int flush() override { return 0; }
    int write(const void* data, unsigned length, unsigned& written) override {
        // Takes what fits and reports an error for the rest: with a capacity of 100 and the
        // position at 90, a write of 20 bytes stores 10 and returns an error. A position behind
        // the capacity gives 0 and not a negative count.
        written = unsigned(std::clamp<int64_t>(std::min(capacity - position, budget), 0, length));
        budget -= written;
        // Writing over older bytes must not shorten the file, so the string only grows here.
        contents.resize(std::max(contents.size(), size_t(position) + written));
        std::memcpy(contents.data() + position, data, written);
        position += written;
        return written < length ? 28 : 0;
    }
    int read(void* buffer, unsigned length, unsigned& count) override {
        count = unsigned(std::clamp<int64_t>(getSize() - position, 0, length));
        if (count) std::memcpy(buffer, contents.data() + position, count);
        position += count;
        return 0;
    }
    int seek(int64_t to) override { return to < 0 ? 22 : (position = to, 0); }
    int seekCur(int64_t delta) override { return seek(movedBy(position, delta)); }
    int seekEnd(int64_t offset) override { return seek(movedBy(getSize(), offset)); }
    int64_t getSize() override { return int64_t(contents.size()); }
    int truncate() override {
        // A full disk can still be cut, so RIFile can take back a tag that did not fit; one whose
        // budget is used up cannot.
        if (budget <= 0) return 5;
        contents.resize(size_t(position));
        return 0;
    }
    int64_t tell() override { return position; }
    int eof() override { return position >= getSize(); }
    int isOpen() override { return opened; }

private:
    int64_t position = 0;
    // Open from the start, since Create and Open do not open a supplied stream.
    bool opened = true;
};

// Channels of every type; element i of a channel is made of the number 100 * channel + i.
struct TestRegion : KLRegionData {
    TestRegion(int x, int y, int w, int h) {
        const struct {
            int type, alias;
            const char* name;
        } channels[] = {{2, 126, "RGB color"},
                        {2, 125, "Alpha"},
                        {1, 117, "Z Depth"},
                        {3, 113, "Velocity"},
                        {4, 114, "Render ID"},
                        {5, 123, "Normals, in a text of more than sixty-three characters, all of them"}};
        setPlainChannels(int(std::size(channels)));
        const int region[] = {x, y, x + w, y + h};
        setRegion(region);
        for (int i = 0; i < getNumChannels(); i++)
            setChannelInfo(i, channels[i].type, channels[i].alias, channels[i].name);
        allocBuffers();
        for (int i = 0; i < getNumChannels(); i++) {
            const int components[] = {0, 1, 3, 2, 1, 3};
            // With w = 3 and h = 4, channel 0 has 3 components and the values 0 to 35, whose sum
            // 630 a test looks for; channel 3 has 2 components and the values 300 to 323, with the
            // sum 7476.
            for (int e = 0; e < w * h * components[channels[i].type]; e++)
                if (channels[i].type == 4)
                    getChannel(i)->pixels<int>()[e] = 100 * i + e;
                else
                    getChannel(i)->pixels<float>()[e] = float(100 * i + e);
        }
    }
};

inline KUtils::CameraRecord testCamera() {
    KUtils::CameraRecord camera = {};
    camera.transform[15] = 7;
    camera.fNumber = 2.8f;
    return camera;
}

// Results are ignored so that it can also run against a full disk. The two buckets stand side by
// side and make up the 6 x 4 picture. The note has to stay last, because a test finds it by
// counting klimgNoteSize bytes back from the table.
inline void writeTestImage(RIFile& file, bool compressed = true) {
    constexpr int region[] = {1, 2, 3, 4, 5};
    constexpr uint8_t preview[] = {1, 2, 3, 4, 5, 6};
    file.WriteHeader(0);
    if (!compressed) file.WT3Float(std::vector<float>(12, 0.5f).data(), 126, 0, 0, 2, 2, 0, 1, 0);
    file.WTResolution(6, 4, 1.5f);
    file.WTTileInfo(3, 4, 0);
    file.WTRenderRegion(region);
    file.WTCameraInfo(testCamera());
    file.WTSceneInfo({"scene", 9});
    TestRegion left(0, 0, 3, 4), right(3, 0, 3, 4);
    file.WTChannelInfo(&left);
    file.WTRegion(&left, -1, 0, 0);
    file.WTRegion(&right, -1, 0, 0);
    file.WTPreview(preview, 2, 1);
    file.WTStamp("stamp", 5);
    file.WTNote("a note");
}

inline std::string makeTestImage() {
    LimitedFile stream;
    RIFile file;
    file.Create("", &stream);
    writeTestImage(file);
    // The table is written by Close, so the bytes are complete only after it.
    file.Close();
    return stream.contents;
}

// One line for everything that was told; pixels by their sum.
class Recorder : public RIFileCallback {
public:
    std::vector<std::string> lines;
    int answer = process;
    int dataLeft = INT_MAX; // stops after so many buckets

    int acceptTag(const KLImgTagHeader&) override { return answer; }
    bool resolution(int w, int h, float aspect) override { return add("resolution %i %i %g", w, h, aspect); }
    bool channelCount(int n) override { return add("channels %i", n); }
    bool channelInfo(int i, int type, int alias, const char* name) override {
        return add("channel %i %i %i %s", i, type, alias, name);
    }
    bool channelData(std::span<const std::byte> elements, int count, int channel, int x, int y, int w, int h,
                     int p5, int p6) override {
        double sum = 0;
        for (size_t i = 0; i + 4 <= elements.size(); i += 4) {
            float value;
            std::memcpy(&value, &elements[i], 4);
            // Int elements read as floats are tiny: 400 becomes about 5.6e-43 and would print as
            // 0.000. The factor brings it to about 560, so a wrong id shows in the sum.
            sum += std::abs(value) < 1e-30f ? double(value) * 1e45 : value;
        }
        add("data %i: %i at %i %i, %i x %i, %i %i, %zu bytes, %.3f", channel, count, x, y, w, h, p5, p6,
            elements.size(), sum);
        std::lock_guard lock(mutex);
        // With 1 left, the first bucket still gets true and the second false. Threads may call
        // this at the same time, hence the lock, which is taken after add has released the same
        // mutex.
        return --dataLeft >= 0;
    }
    bool cameraInfo(const KUtils::CameraRecord& c) override {
        return add("camera %g %g", c.transform[15], c.fNumber);
    }
    bool renderRegion(const int r[5]) override { return add("region %i %i", r[0], r[4]); }
    bool preview(std::span<const uint8_t> rgb, int count, int w, int h) override {
        return add("preview %i %i %i: %zu, last %i", count, w, h, rgb.size(), rgb.empty() ? 0 : rgb.back());
    }
    bool sceneInfo(const KUtils::RISceneInfo& i) override {
        return add("scene %i %s", i.value, i.text.orEmpty());
    }
    bool stamp(PBufStream& bytes) override {
        // A stamp has no closing zero, so its length limits what is printed.
        return add("stamp %.*s", int(bytes.getSize()), bytes.getBuffer());
    }
    bool note(const char* text) override { return !text || add("note %s", text); }

private:
    template<class... Values> bool add(const char* format, Values... values) {
        char line[2048];
        std::snprintf(line, sizeof line, format, values...);
        std::lock_guard lock(mutex);
        lines.push_back(line);
        return true;
    }
    std::mutex mutex;
};
