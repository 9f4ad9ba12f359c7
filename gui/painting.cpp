/*
 * Carries out drawing calls on a QPainter that the paint struct merely refers to, and converts
 * colours, fonts and pixels between the two sides. Pen, brush, font and clip stay in the painter
 * and apply to the shapes and text that follow. An off-screen paint struct brings its own pixmap
 * and painter; its picture can be drawn elsewhere with DrawPaintStruct() or read with GetPixels().
 */
#include "gui/painting.h"

#include "sdk/text/format.h"

#include <QWidget>

#include <cstring>

using namespace MN_GUI;

namespace {

constexpr size_t pixelSize = 3;

// The first row of a hint gives its code.
constexpr std::pair<FontFamily, QFont::StyleHint> families[] = {
    {familyDecorative, QFont::Decorative}, {familySerif, QFont::Serif},
    {familyScript, QFont::Decorative},     {familySansSerif, QFont::SansSerif},
    {familyTypewriter, QFont::TypeWriter}, {familyModern, QFont::TypeWriter},
};

QFont::Weight toQWeight(int weight) {
    return weight == weightLight ? QFont::Light : weight == weightBold ? QFont::Bold : QFont::Normal;
}

FontWeight toWeight(QFont::Weight weight) {
    if (weight == QFont::DemiBold || weight == QFont::Bold || weight == QFont::Black) return weightBold;
    return weight == QFont::Light ? weightLight : weightNormal;
}

// A base, so that it is made before the paint struct that draws with it.
struct Canvas {
    // Qt cannot paint on an empty pixmap, so 0 by 0 becomes 1 by 1.
    Canvas(int width, int height) : pixmap(std::max(width, 1), std::max(height, 1)) {
        pixmap.fill(Qt::black);
        pixmapPainter.begin(&pixmap);
    }
    QPixmap pixmap;
    // Declared after the pixmap, so that it is destroyed first and ends its painting while the
    // pixmap still exists.
    QPainter pixmapPainter;
};

class OffScreenPaintStruct final : private Canvas, public QPaintStruct {
public:
    OffScreenPaintStruct(int width, int height) : Canvas(width, height), QPaintStruct(pixmapPainter) {}
};

} // namespace

// QColor ignores the alpha byte of a QRgb, so 0x00102030 becomes an opaque colour of red 16, green
// 32, blue 48.
QColor toQColor(int colour) { return colour == noColor ? QColor(255, 255, 255, 0) : QColor(QRgb(colour)); }

QFont toQFont(const FontDesc& record) {
    QFont font;
    // Qt refuses sizes of 0 or less, so the default size stays.
    if (record.pointSize > 0) font.setPointSize(record.pointSize);
    const auto family = std::ranges::find(families, record.family, [](auto& row) { return int(row.first); });
    font.setStyleHint(family != std::end(families) ? family->second : QFont::System, QFont::PreferDefault);
    font.setItalic(record.italic == 1);
    font.setWeight(toQWeight(record.weight));
    font.setFamily(
        QString::fromUtf8(record.faceName, qsizetype(strnlen(record.faceName, sizeof record.faceName))));
    return font;
}

FontDesc toFontDesc(const QFont& font) {
    const auto family = std::ranges::find(families, font.styleHint(), [](auto& row) { return row.second; });
    // pointSize() is -1 for a font sized in pixels; toQFont() then keeps the default size.
    FontDesc record{font.pointSize(), family != std::end(families) ? family->first : familyDefault,
                    font.style() == QFont::StyleItalic, toWeight(font.weight()), ""};
    KUtils::copyString(record.faceName, font.family().toUtf8().constData(), sizeof record.faceName);
    return record;
}

QImage toQImage(int width, int height, const unsigned char* rgb, const unsigned char* alpha) {
    if (!rgb) return {};
    QImage image(width, height, QImage::Format_ARGB32);
    // If Qt cannot make an image of this size, its height is 0 and no pixel is read.
    for (int y = 0; y < image.height(); y++) {
        auto* row = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < width; x++, rgb += pixelSize)
            row[x] = qRgba(rgb[0], rgb[1], rgb[2], alpha ? *alpha++ : 255);
    }
    return image;
}

void copyPixels(const QImage& source, unsigned char* rgb, int width, int height) {
    const QImage image = source.convertToFormat(QImage::Format_RGB888);
    // Rows in the target lie width * 3 bytes apart, whatever the image's size. An image 100 wide
    // copied at width 120 fills 300 bytes of each 360 and leaves the other 60 as they were.
    const size_t rowSize = size_t(std::clamp(width, 0, image.width())) * pixelSize;
    for (int y = 0; y < std::min(height, image.height()); y++)
        std::memcpy(rgb + size_t(y) * size_t(width) * pixelSize, image.constScanLine(y), rowSize);
}

QPaintStruct* newOffScreenPaintStruct(int width, int height) {
    return new OffScreenPaintStruct(width, height);
}

// --- tools

void QPaintStruct::SetBrush(int colour) { painter.setBrush(toQColor(colour)); }
void QPaintStruct::SetPen(int colour, int width) {
    // A width of 0 is Qt's cosmetic pen, one pixel wide at any scale.
    painter.setPen(QPen(toQColor(colour), std::max(width, 0)));
}

void QPaintStruct::SetFontRecord(const FontDesc* font) {
    SetFont(font->pointSize, font->family, font->italic, font->weight, font->faceName);
}

void QPaintStruct::SetFont(int pointSize, int, int italic, int weight, const char* face) {
    painter.setFont(QFont(QString::fromUtf8(face), pointSize, toQWeight(weight), italic == 1));
}

void QPaintStruct::ResetFont() { painter.setFont(QFont()); }
// Qt draws text with the pen, so this replaces what SetPen() chose, its width included.
void QPaintStruct::SetTextColor(int colour) { painter.setPen(QPen(QColor(QRgb(colour)))); }

void QPaintStruct::SetBackground(int colour) {
    painter.setBackgroundMode(colour == noColor ? Qt::TransparentMode : Qt::OpaqueMode);
    if (colour != noColor) painter.setBackground(toQColor(colour));
}

void QPaintStruct::SetClipRect(int left, int top, int right, int bottom) {
    // Replaces the former clip instead of narrowing it. The corners 10, 20 and 110, 70 give 100 by
    // 50.
    painter.setClipRect(left, top, right - left, bottom - top, Qt::ReplaceClip);
}

// --- shapes

void QPaintStruct::DrawRectCorners(int x0, int y0, int x1, int y1) { DrawRect(x0, y0, x1 - x0, y1 - y0); }
void QPaintStruct::DrawRect(int x, int y, int w, int h) { painter.drawRect(x, y, w, h); }
void QPaintStruct::DrawLine(int x0, int y0, int x1, int y1) { painter.drawLine(x0, y0, x1, y1); }
void QPaintStruct::DrawCircle(int left, int top, int diameter) {
    painter.drawEllipse(left, top, diameter, diameter);
}

void QPaintStruct::DrawRoundRect(int x, int y, int w, int h, int radius) {
    painter.drawRoundedRect(QRectF(x, y, w, h), radius, radius, Qt::AbsoluteSize);
}

void QPaintStruct::DrawPolygon(const Point* points, int count) {
    QPolygon polygon;
    for (int i = 0; i < count; i++) polygon.append({points[i].x, points[i].y});
    painter.drawPolygon(polygon, Qt::OddEvenFill);
}

// --- text

void QPaintStruct::DrawText(int x, int y, const char* text, int alignment, const Rect* clip) {
    int w, h;
    GetTextExtent(text, &w, &h);
    QRect area(x, y, w, h);
    int flags = Qt::AlignLeft;
    if (alignment == alignRight) {
        area.translate(-w, 0);
        flags = Qt::AlignRight;
    } else if (alignment == alignCenter) {
        area.translate(-(w / 2), 0);
        flags = Qt::AlignCenter;
    }
    if (clip) area &= toQRect(*clip);
    if (!area.isEmpty()) painter.drawText(area, flags, QString::fromUtf8(text));
}

void QPaintStruct::GetTextExtent(const char* text, int* w, int* h) {
    *w = painter.fontMetrics().horizontalAdvance(QString::fromUtf8(text));
    *h = painter.fontMetrics().height();
}

// --- pixels

// Leaves out the painter's own scale, which would stretch the image on a scaled screen.
void QPaintStruct::DrawImage(int x, int y, int w, int h, const unsigned char* rgb) {
    if (w <= 0 || h <= 0 || !rgb) return;
    // Wraps the caller's bytes without a copy. The row length is given because Qt would otherwise
    // expect rows padded to 4 bytes: 16 instead of 15 for w = 5.
    const QImage image(rgb, w, h, qsizetype(size_t(w) * pixelSize), QImage::Format_RGB888);
    const QTransform toScreen = painter.deviceTransform();
    const QPoint corner = toScreen.map(QPointF()).toPoint();
    // The inverse cancels the scale, and only the shift of the origin remains: if that lies at
    // device pixel 200, 100, an image at 10, 5 begins at 210, 105, one device pixel for each of
    // its own. This counts on no world transform being set before.
    painter.setWorldTransform(QTransform::fromTranslate(corner.x(), corner.y()) * toScreen.inverted());
    painter.drawImage(x, y, image);
    painter.resetTransform();
}

void QPaintStruct::DrawPaintStruct(PaintStruct* other) {
    if (!other) return;
    // For a paint struct on a widget the cast gives null, and nothing is drawn.
    if (auto* pixmap = dynamic_cast<QPixmap*>(static_cast<QPaintStruct*>(other)->painter.device()))
        painter.drawPixmap(0, 0, *pixmap);
}

int QPaintStruct::GetPixels(unsigned char* rgb, int w, int h) {
    if (auto* pixmap = dynamic_cast<QPixmap*>(painter.device())) {
        copyPixels(pixmap->toImage(), rgb, w, h);
    } else if (auto* widget = dynamic_cast<QWidget*>(painter.device())) {
        const QImage image = widget->grab(QRect(0, 0, w, h)).toImage();
        // On a screen with scale 2, a grab of 100 by 50 has 200 by 100 pixels; this brings it back
        // to 100 by 50.
        copyPixels(image.scaled(image.deviceIndependentSize().toSize()), rgb, w, h);
    }
    return 1;
}
