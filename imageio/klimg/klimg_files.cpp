/*
 * Serves the preview and note functions by running RIFile::ReadTags() with a callback made for the
 * purpose. Each of these callbacks narrows the tags in acceptTag(), and the shared base gathers
 * size and scene in info, which the functions copy out after the pass. Replacing a note and
 * getting a preview may take two steps: when the first pass does not meet the wanted tag, the note
 * is appended, or the picture is drawn from the pixels.
 */
#include "imageio/klimg/klimg_files.h"

#include "imageio/klimg/ri_file.h"
#include "imageio/region/preview.h"
#include "sdk/files/paths.h"

#include <algorithm>
#include <cstring>

using namespace KUtils;

namespace {

// Keeps what the previews tell about the image, and of the tags those that it is asked for.
class InfoCallback : public RIFileCallback {
public:
    bool resolution(int width, int height, float) override {
        info.width = width;
        info.height = height;
        return true;
    }
    bool channelCount(int) override { return true; }
    bool channelInfo(int, int, int, const char*) override { return true; }
    bool channelData(std::span<const std::byte>, int, int, int, int, int, int, int, int) override {
        return true;
    }
    bool sceneInfo(const RISceneInfo& scene) override {
        info.scene = scene;
        return true;
    }

    KLImgPreviewInfo info;

protected:
    ~InfoCallback() = default;
    // Unwanted tags are skipped, not answered with stop, which ReadTags() would report as an
    // error.
    static int acceptOnly(int type, std::initializer_list<int> wanted) {
        return std::find(wanted.begin(), wanted.end(), type) != wanted.end() ? process : skip;
    }
};

class ReadNoteCallback final : public InfoCallback {
public:
    // Emptied at once, so that a file without a note, or one that cannot be opened, leaves an
    // empty string. The capacity must be at least 1, which readKLImgNote() checks.
    ReadNoteCallback(char* buffer, int capacity) : buffer(buffer), capacity(capacity) { buffer[0] = 0; }
    int acceptTag(const KLImgTagHeader& tag) override { return acceptOnly(tag.type, {tagNote}); }
    bool note(const char* text) override {
        if (text) {
            // One byte is kept for the closing zero: with capacity 8, "background" becomes
            // "backgro".
            size_t length = strnlen(text, size_t(capacity) - 1);
            std::memcpy(buffer, text, length);
            buffer[length] = 0;
        }
        return true;
    }
    const char* noteText() override { return buffer; }

private:
    char* buffer;
    int capacity;
};

class ReplaceNoteCallback final : public InfoCallback {
public:
    explicit ReplaceNoteCallback(const char* text) : text(text) {}
    int acceptTag(const KLImgTagHeader& tag) override {
        return acceptOnly(tag.type, {tagNote, tagResolution, tagSceneInfo});
    }
    // False makes processNote() fetch noteText() and write it over the old note in place.
    bool note(const char*) override { return false; }
    const char* noteText() override {
        // Tells replaceKLImgNote() that a note tag was there, so that it does not append a second
        // one. For a note cut short by the file's end processNote() does not ask, and a new one is
        // appended.
        found = true;
        return text;
    }

    bool found = false;

private:
    const char* text;
};

class ReadPreviewCallback final : public InfoCallback {
public:
    explicit ReadPreviewCallback(const PreviewTarget& target) : target(target) {}
    int acceptTag(const KLImgTagHeader& tag) override {
        return acceptOnly(tag.type, {tagResolution, tagPreview, tagSceneInfo});
    }
    bool preview(std::span<const uint8_t> rgb, int, int width, int height) override {
        found = true;
        // Copied without scaling, cut to the smaller of both sizes. A stored 200 x 100 picture in
        // a 160 x 120 target fills 160 pixels of the first 100 rows; the other 20 rows keep the
        // fill colour.
        for (int y = 0; y < std::min(height, target.height); y++)
            std::copy_n(rgb.data() + int64_t(y) * width * 3, std::min(width, target.width) * 3,
                        target.rgb + int64_t(y) * target.width * 3);
        return true;
    }

    bool found = false;

private:
    PreviewTarget target;
};

// Draws the buckets of the colour channel, those of reduced texture levels excepted.
class MakePreviewCallback final : public InfoCallback {
public:
    MakePreviewCallback(const PreviewTarget& target, bool keepAspect)
        : target(target), keepAspect(keepAspect) {}

    // Ordinary buckets are matched by the index that channelInfo() found, so the channel list has
    // to come before them in the file; until then colorChannel is -1.
    int acceptTag(const KLImgTagHeader& tag) override {
        if (!tag.isChannelData()) return process;
        const bool texture = tag.p[0] > channelTypeVector; // then it is an alias
        const bool isColor = texture ? tag.p[0] == channelRGBColor : tag.p[7] == colorChannel;
        return isColor && tag.type == tagFloat3Data && tag.p[6] == 0 ? process : skip;
    }
    bool resolution(int width, int height, float) override {
        if (width < 0 || height < 0) return false;
        info.width = canvasWidth = width;
        info.height = canvasHeight = height;
        if (!keepAspect) return true;
        // The canvas is the image widened or heightened to the target's proportions. For 200 x 100
        // in a 100 x 100 target, tall is 200, so the canvas becomes 200 x 200 and the image starts
        // at row 50. The divisors are at least 1 because getKLImgPreview() checks them.
        const int64_t tall = int64_t(width) * target.height / target.width;
        const int64_t wide = int64_t(height) * target.width / target.height;
        if (tall > INT32_MAX || wide > INT32_MAX) return false;
        if (height < tall) {
            canvasHeight = int(tall);
            yOffset = (canvasHeight - height) / 2;
        } else if (width < wide) {
            canvasWidth = int(wide);
            xOffset = (canvasWidth - width) / 2;
        }
        return true;
    }
    bool channelInfo(int index, int, int alias, const char*) override {
        if (alias == channelRGBColor || alias == channelColor) colorChannel = index;
        return true;
    }
    bool channelData(std::span<const std::byte> elements, int, int, int x, int y, int width, int height, int,
                     int) override {
        // A bucket that reaches outside the image is left out without an error. The sums are made
        // in 64 bits, since x + width from a file could overflow an int.
        if (x < 0 || y < 0 || int64_t(x) + width > info.width || int64_t(y) + height > info.height)
            return true;
        resampleChannelToRGB8(true,
                              {channelTypeColor, channelRGBColor, elements.data(), canvasWidth, canvasHeight,
                               x + xOffset, y + yOffset, width, height},
                              target);
        return true;
    }
    void* getResult() override { return target.rgb; }

private:
    PreviewTarget target;
    bool keepAspect;
    int canvasWidth = 0, canvasHeight = 0, xOffset = 0, yOffset = 0, colorChannel = -1;
};

} // namespace

bool isKLImgFile(const char* fileName) {
    FileHandle file(fopenUtf8(fileName, "rb"));
    char start[sizeof(KLImgHeader)];
    // A file shorter than the header is refused too, even if it starts with the right letters.
    return file && std::fread(start, sizeof start, 1, file.get()) == 1 && !std::memcmp(start, "BRKL", 4);
}

bool readKLImgNote(const char* fileName, char* note, int capacity) {
    if (!note || capacity < 1) return false;
    ReadNoteCallback callback(note, capacity);
    RIFile file;
    return !file.Open(fileName).error() && !file.ReadTags(callback);
}

bool replaceKLImgNote(const char* fileName, const char* text, KLImgPreviewInfo* info) {
    PFileStream file;
    return !file.openFile(fileName, fileRead | fileWrite, shareRead, openExisting) &&
           replaceKLImgNote(file, text, info);
}

bool replaceKLImgNote(PStream& stream, const char* text, KLImgPreviewInfo* info) {
    if (!text) return false;
    ReplaceNoteCallback replace(text);
    RIFile file;
    bool done = !file.Open("", &stream).error() && !file.ReadTags(replace);
    if (info) *info = replace.info;
    // Close() stands first so that it also runs after a failed read.
    done = !file.Close().error() && done;
    if (!done || replace.found) return done;
    // ReadInfoTags() must come between the two: it takes the old table off the end and makes the
    // file ready for writing tags.
    done = !file.Append("", &stream).error() && !file.ReadInfoTags() && !file.WTNote(text).error();
    return !file.Close().error() && done;
}

bool getKLImgPreview(const char* fileName, int width, int height, uint8_t* rgb, KLImgPreviewInfo* info,
                     bool keepAspect, uint32_t fillColor) {
    if (!rgb || width < 1 || height < 1) return false;
    // The shift runs through 0, 8 and 16: 0x332211 gives the bytes 0x11, 0x22, 0x33 for each
    // pixel.
    for (int64_t i = 0; i < int64_t(width) * height * 3; i++) rgb[i] = uint8_t(fillColor >> i % 3 * 8);

    RIFile file;
    if (file.Open(fileName).error()) return false;
    const PreviewTarget target = {rgb, width, height};
    ReadPreviewCallback stored(target);
    int error = file.ReadTags(stored);
    if (stored.found) {
        if (info) *info = stored.info;
        return !error;
    }
    // A second pass over the same open file works because ReadTags() begins by seeking to the
    // header. An error of the first pass is dropped here, and this one decides the result.
    MakePreviewCallback made(target, keepAspect);
    error = file.ReadTags(made);
    if (info) *info = error ? KLImgPreviewInfo() : made.info;
    return !error;
}
