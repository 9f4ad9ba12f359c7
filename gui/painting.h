#pragma once

// The core's drawing calls on a QPainter, and its values in Qt's forms.

#include <kelo/gui.h>

#include <QPainter>
#include <QPixmap>

inline QRect toQRect(const MN_GUI::Rect& r) { return {r.x, r.y, r.width, r.height}; }
inline MN_GUI::Rect toRect(const QRect& r) { return {r.x(), r.y(), r.width(), r.height()}; }
QColor toQColor(int colour); // no colour is transparent
QFont toQFont(const MN_GUI::FontDesc&);
MN_GUI::FontDesc toFontDesc(const QFont&);
// A copy of packed pixels; alpha may be null.
QImage toQImage(int width, int height, const unsigned char* rgb, const unsigned char* alpha);
// Into packed rows of that size, as far as the image reaches.
void copyPixels(const QImage&, unsigned char* rgb, int width, int height);

class QPaintStruct : public MN_GUI::PaintStruct {
public:
    explicit QPaintStruct(QPainter& painter) : painter(painter) {}
    virtual ~QPaintStruct() = default;

    void SetBrush(int colour) override;
    void SetPen(int colour, int width) override;
    void SetFontRecord(const MN_GUI::FontDesc*) override;
    void SetFont(int pointSize, int family, int italic, int weight, const char* face) override;
    void ResetFont() override;
    void SetTextColor(int colour) override;
    void SetBackground(int colour) override;
    void DrawRectCorners(int x0, int y0, int x1, int y1) override;
    void DrawRect(int x, int y, int w, int h) override;
    void DrawRoundRect(int x, int y, int w, int h, int radius) override;
    void DrawImage(int x, int y, int w, int h, const unsigned char* rgb) override;
    void DrawPolygon(const MN_GUI::Point*, int count) override;
    void DrawText(int x, int y, const char* text, int alignment, const MN_GUI::Rect* clip) override;
    void DrawLine(int x0, int y0, int x1, int y1) override;
    void DrawCircle(int left, int top, int diameter) override;
    void SetClipRect(int left, int top, int right, int bottom) override;
    void DrawPaintStruct(PaintStruct*) override;
    void GetTextExtent(const char* text, int* w, int* h) override;
    int NoOp18(int, int) override { return 0; }
    int GetPixels(unsigned char* rgb, int w, int h) override;

private:
    QPainter& painter;
};

// One that draws into a pixmap of its own, black at first; deleting it deletes that too.
QPaintStruct* newOffScreenPaintStruct(int width, int height);
