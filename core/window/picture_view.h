#pragma once

// The part of the frame buffer's window that shows the image: the wheel zooms, the right or middle button
// moves it, the left one draws a render region.

#include "core/window/layout.h"
#include "sdk/types/made.h"

#include <kelo/pixels.h>

#include <cstdlib>
#include <functional>
#include <mutex>
#include <optional>

namespace KUtils {

class PictureView : public MN_GUI::GenWnd {
public:
    static constexpr double zoomSteps[] = {0.125, 0.25, 0.5, 1, 2, 4, 8, 16};
    static constexpr int zoomToFit = -1; // the whole image, at most at its own size

    explicit PictureView(std::function<void()> changed) : changed(std::move(changed)) {} // zoom or region

    void setImageSize(int width, int height); // black
    // Reads the first rows of the part, and returns what is left of it.
    MN_GUI::Rect readImage(PixelBufferInterface&, int channel, const MN_GUI::Rect& part);
    int getZoom() const { return zoom; } // an index of the steps
    void setZoom(int step) { zoomAround(step, {width / 2, height / 2}); }
    MN_GUI::Rect getRegion(); // in the image; empty: none. From any thread.
    void forgetRegion();

    int OnCreate() override;
    int OnSize(int w, int h) override;
    int OnEraseBackground(MN_GUI::PaintStruct*) override { return 0; }
    int OnPaint(MN_GUI::PaintStruct*) override;
    int OnMouseMove(int x, int y, bool, bool) override;
    int OnLButtonDown(int x, int y, bool, bool) override;
    int OnLButtonUp(int x, int y, bool, bool) override;
    int OnRButtonDown(int x, int y, bool, bool) override;
    int OnRButtonUp(int x, int y, bool, bool) override;
    int OnMButtonDown(int x, int y, bool, bool) override { return OnRButtonDown(x, y, false, false); }
    int OnMButtonUp(int x, int y, bool, bool) override { return OnRButtonUp(x, y, false, false); }
    // A second press soon after the first comes as a double click.
    int OnLButtonDblClk(int x, int y, bool, bool) override { return OnLButtonDown(x, y, false, false); }
    int OnRButtonDblClk(int x, int y, bool, bool) override { return OnRButtonDown(x, y, false, false); }
    int OnMButtonDblClk(int x, int y, bool, bool) override { return OnRButtonDown(x, y, false, false); }
    int OnMouseWheel(int delta, int x, int y) override;
    int OnKeyDown(int key) override;

private:
    double getScale() const; // the screen's own pixels along one of the image's
    MN_GUI::Rect toWindow(const MN_GUI::Rect&) const;
    MN_GUI::Point toImage(MN_GUI::Point) const; // the nearest corner of a pixel
    void moveImageTo(MN_GUI::Point);
    void zoomAround(int step, MN_GUI::Point fixed);
    void stepZoom(int direction, MN_GUI::Point fixed);
    void dragRegionTo(MN_GUI::Point);
    void setRegion(const MN_GUI::Rect&);
    void paintPart(MN_GUI::PaintStruct&, const MN_GUI::Rect& inWindow) const;

    const std::function<void()> changed;
    int width = 0, height = 0;
    double pixelRatio = 1; // the screen's own pixels along one of the window's

    // A copy in the screen's form: moving and zooming never hold up the render.
    int imageWidth = 0, imageHeight = 0;
    Made<uint8_t[], std::free> rgb;
    int blackFrom = 0; // no row from here on has been read yet

    int zoom = zoomToFit;
    int wheelRest = 0;
    MN_GUI::Point origin{};                   // the image's corner in the window
    std::optional<MN_GUI::Point> grip;        // from that corner to the mouse that moves it
    std::optional<MN_GUI::Point> regionStart; // where the left button went down

    std::mutex regionMutex;
    MN_GUI::Rect region{};
};

} // namespace KUtils
