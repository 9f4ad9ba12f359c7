#pragma once

// A frame buffer's image as the user sees it. Pixels of 8 or 16 bits, which the window and the writers of
// such files ask for, get the sRGB curve and the stamp. Floats stay as they were rendered.

#include "imageio/region/label.h"
#include "imageio/region/region_data.h"

#include <memory>
#include <mutex>

namespace KUtils {

class ShownImage final : public PixelBufferInterface2 {
public:
    struct Look {
        bool sRGB = false;
        std::string stamp;                 // empty: none
        int horizAlign = 0, vertAlign = 0; // 0 left or top, 1 centre, 2 right or bottom
        bool operator==(const Look&) const = default;
    };
    struct Rows {
        int top = 0, count = 0;
    };

    explicit ShownImage(KLRegionData& image) : image(image) {}

    std::vector<Rows> setLook(const Look&); // returns the rows that look different now

    PluginBase* getPlugin() override { return image.getPlugin(); }
    int getWidth() override { return image.getSize().width; }
    int getHeight() override { return image.getSize().height; }
    int getNumChannels() override { return int(image.getChannelNames().size()); }
    int getChannelInfo(int channel, ChannelInfo* info) override {
        return image.getChannelInfo(channel, info);
    }
    int findChannelByAlias(int alias) override { return image.findChannelByAlias(alias); }
    int findFileAlpha() override { return image.findFileAlpha(); }
    int getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize, void* buffer,
                  int bgr, int filterCount, PixelFilter** filters) override;
    int getPixelsEx(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                    void* buffer, int bgr, int filterCount, PixelFilter** filters,
                    int filterArgument) override;

private:
    // A look, laid out for one size of the image.
    struct Layout {
        Look look;
        KLRegionData::Size size;
        TextBitmap text;
        int textLeft = 0;
        Rows bar;
    };
    static Layout layOut(const Look&, KLRegionData::Size);
    template<class Component>
    static void drawStamp(const Layout&, const int rect[6], bool hasAlpha, void* pixels);

    KLRegionData& image;
    std::mutex mutex;
    std::shared_ptr<const Layout> layout = std::make_shared<Layout>();
};

} // namespace KUtils
