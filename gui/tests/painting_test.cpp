/*
 * Checks drawing by reading pixels back: the tests draw on a black picture, find the bounds of
 * what isn't black and look at single points. Images, text and fonts are tested at their edges,
 * where they are cut, aligned or converted. Painter then does the same for windows, whose damaged
 * rectangles and background are decided by the results of its callbacks, so the last test changes
 * those results between its grabs.
 */
#include "gui/tests/gui_test.h"

#include "gui/painting.h"

#include <QTemporaryDir>

namespace {

constexpr int red = 0xFF0000, green = 0x00FF00;
using Draw = std::function<void(PaintStruct&)>;

// On black, and read back as the core would.
QImage draw(int width, int height, const Draw& action) {
    PaintStruct* paint = gui().NewPaintStruct(width, height);
    action(*paint);
    std::vector<unsigned char> rgb(size_t(width * height * 3));
    EXPECT_EQ(paint->GetPixels(rgb.data(), width, height), 1);
    EXPECT_EQ(gui().ReleasePaintStruct(paint), paint);
    return toQImage(width, height, rgb.data(), nullptr);
}

// Drops the alpha bits so that pixels compare equal to plain colour numbers.
int colourAt(const QImage& image, int x, int y) { return int(image.pixel(x, y) & RGB_MASK); }

QRect boundsOfInk(const QImage& image) {
    // Starts as a null rectangle, which stays empty if all pixels are black.
    QRect bounds;
    for (int y = 0; y < image.height(); y++)
        for (int x = 0; x < image.width(); x++)
            if (colourAt(image, x, y)) bounds |= QRect(x, y, 1, 1);
    return bounds;
}

TEST(Painting, Shapes) {
    // Static, so that the lambda in the table can use it without a capture.
    static const Point triangle[] = {{2, 2}, {22, 2}, {2, 22}};
    // Each case gives the bounds of pen and brush together, a point the brush must fill and one
    // that must stay black. The size given to DrawRect leads to one pixel more with the pen, 11 by
    // 21 for 10 by 20, while DrawRectCorners includes both corners: 10 - 2 + 1 = 9 and 20 - 3 + 1
    // = 18.
    const struct {
        Draw action;
        QRect bounds;
        QPoint filled, empty;
    } cases[] = {
        {[](PaintStruct& p) { p.DrawRect(2, 3, 10, 20); }, {2, 3, 11, 21}, {3, 4}, {13, 4}},
        {[](PaintStruct& p) { p.DrawRectCorners(2, 3, 10, 20); }, {2, 3, 9, 18}, {3, 4}, {11, 4}},
        {[](PaintStruct& p) { p.DrawRoundRect(2, 2, 20, 20, 6); }, {2, 2, 21, 21}, {5, 5}, {2, 2}},
        {[](PaintStruct& p) { p.DrawCircle(2, 4, 20); }, {2, 4, 21, 21}, {12, 14}, {4, 6}},
        {[](PaintStruct& p) { p.DrawPolygon(triangle, 3); }, {2, 2, 21, 21}, {6, 6}, {18, 18}},
        {[](PaintStruct& p) {
             // The last two numbers are the right and bottom ends, themselves outside: 8 - 4 = 4
             // columns and 10 - 5 = 5 rows remain.
             p.SetClipRect(4, 5, 8, 10);
             p.DrawRect(0, 0, 25, 25);
         },
         {4, 5, 4, 5},
         {4, 5},
         {8, 5}},
        {[](PaintStruct& p) {
             // Without a pen the brush covers exactly the given 10 by 20.
             p.SetPen(noColor, 3);
             p.DrawRect(2, 3, 10, 20);
         },
         {2, 3, 10, 20},
         {2, 3},
         {1, 3}},
    };
    for (const auto& c : cases) {
        // Names the index of the case in a failure message.
        SCOPED_TRACE(&c - cases);
        const QImage image = draw(30, 30, [&](PaintStruct& paint) {
            paint.SetPen(red, -2);
            paint.SetBrush(green);
            c.action(paint);
        });
        EXPECT_EQ(boundsOfInk(image), c.bounds);
        EXPECT_EQ(colourAt(image, c.filled.x(), c.filled.y()), green);
        EXPECT_EQ(colourAt(image, c.empty.x(), c.empty.y()), 0);
    }
    const QImage outlines = draw(30, 30, [](PaintStruct& paint) {
        // A line three pixels wide at y = 5 covers rows 4 to 6, so row 6 is red and row 7 is
        // black. The rectangle below has no brush, and its inside stays black.
        paint.SetPen(red, 3);
        paint.DrawLine(5, 5, 20, 5);
        paint.SetBrush(noColor);
        paint.DrawRect(5, 12, 15, 15);
    });
    EXPECT_THAT((std::vector{colourAt(outlines, 9, 6), colourAt(outlines, 9, 7), colourAt(outlines, 12, 20)}),
                ElementsAre(red, 0, 0));
}

TEST(Painting, ImagesAreCutWhereTheyLeave) {
    const unsigned char rgb[] = {0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5, 0, 0, 6}; // 3 x 2
    PaintStruct* source = onWorker([] { return gui().NewPaintStruct(6, 3); });
    // Only the last two pixels of the lower row, 5 and 6, are left, at the top left corner. The
    // next image keeps 1 and 2 at the right end of the bottom row, and the third lies wholly
    // outside.
    source->DrawImage(-1, -1, 3, 2, rgb);
    source->DrawImage(4, 2, 3, 2, rgb);
    source->DrawImage(9, 0, 3, 2, rgb);
    // The target is one column wider than the source, so column 6 must stay black.
    const QImage image = draw(7, 4, [&](PaintStruct& paint) { paint.DrawPaintStruct(source); });
    EXPECT_THAT((std::vector{colourAt(image, 0, 0), colourAt(image, 1, 0), colourAt(image, 5, 2),
                             colourAt(image, 6, 2)}),
                ElementsAre(5, 6, 2, 0));

    // Asks for more than the 6 by 3 picture has. Rows are laid out for the requested width of 8,
    // so pixel 5, 2 starts at (2 * 8 + 5) * 3, and bytes beyond the picture keep their 9.
    std::vector<unsigned char> larger(8 * 4 * 3, 9);
    source->GetPixels(larger.data(), 8, 4);
    EXPECT_THAT((std::vector{larger[(2 * 8 + 5) * 3 + 2], larger[6 * 3], larger.back()}),
                ElementsAre(2, 9, 9));
    gui().ReleasePaintStruct(source);

    const QTemporaryDir folder;
    const QByteArray file = folder.filePath("größe.png").toUtf8();
    int width = -1, height = -1;
    // The file doesn't exist yet: the result is null and the sizes are left alone.
    EXPECT_EQ(gui().LoadImage(file, &width, &height), nullptr);
    EXPECT_EQ(width, -1);
    toQImage(3, 2, rgb, nullptr).save(file);
    unsigned char* loaded = gui().LoadImage(file, &width, &height);
    EXPECT_EQ(QSize(width, height), QSize(3, 2));
    EXPECT_THAT(std::vector(loaded, loaded + 18), testing::ElementsAreArray(rgb));
    // The pixels belong to the caller and are released with free, not delete.
    std::free(loaded);
}

TEST(Painting, TextStandsAtItsAnchor) {
    int w = 0, h = 0;
    // With a background the bounds are those of the whole text box, which can be compared with the
    // extent. Each call also sets w and h, so the first one has to come before they are used.
    const auto boundsOf = [&](int alignment, const Rect* clip, int background = green) {
        return boundsOfInk(draw(200, 60, [&](PaintStruct& paint) {
            paint.SetTextColor(red);
            paint.SetBackground(background);
            paint.GetTextExtent("oooo", &w, &h);
            paint.DrawText(100, 10, "oooo", alignment, clip);
        }));
    };
    const QRect left = boundsOf(0, nullptr);
    EXPECT_NEAR(left.x(), 100, 1);
    EXPECT_NEAR(left.width(), w, 1);
    EXPECT_NEAR(left.height(), h, 1);
    // Alignment 2 puts the right end at the anchor, and 3 puts the middle there.
    EXPECT_NEAR(boundsOf(2, nullptr).x(), 100 - w, 1);
    EXPECT_NEAR(boundsOf(3, nullptr).x(), 100 - w / 2, 1);
    // Without a background only the ink counts, and the letter o is lower than its line.
    EXPECT_LT(boundsOf(0, nullptr, noColor).height(), h - 2);
    const Rect clip{0, 0, 110, 60}, elsewhere{0, 0, 5, 5};
    // A clip 110 wide ends at column 109, as QRect::right names the last column inside.
    EXPECT_EQ(boundsOf(0, &clip).right(), 109);
    EXPECT_TRUE(boundsOf(0, &elsewhere).isEmpty());

    draw(1, 1, [&](PaintStruct& paint) {
        const auto widthWith = [&](const FontDesc* font) {
            int width, height;
            font ? paint.SetFontRecord(font) : paint.ResetFont();
            paint.GetTextExtent("oooo", &width, &height);
            return width;
        };
        const FontDesc large{30, 0, 0, weightNormal, "DejaVu Sans"},
            bold{30, 0, 0, weightBold, "DejaVu Sans"};
        EXPECT_GT(widthWith(&large), 2 * w);
        EXPECT_GT(widthWith(&bold), widthWith(&large));
        // After ResetFont the text must be as wide as before any font was set.
        EXPECT_EQ(widthWith(nullptr), w);
    });
}

TEST(Painting, FontRecordsComeBack) {
    // Some families come back as another one: 3 as 1, 5 as 6 and 7 as 0.
    const int familyAfter[] = {0, 1, 2, 1, 4, 6, 6, 0};
    for (int family = 0; family < 8; family++) {
        const FontDesc back = toFontDesc(toQFont({11, family, family % 2, family % 3, "Fraktür"}));
        EXPECT_THAT((std::vector{back.pointSize, back.family, back.italic, back.weight}),
                    ElementsAre(11, familyAfter[family], family % 2, family % 3));
        EXPECT_STREQ(back.faceName, "Fraktür");
    }
    EXPECT_EQ(toFontDesc(QFont("a", 9, QFont::DemiBold)).weight, 2);
    // A name of 120 characters is cut to 99.
    EXPECT_EQ(std::strlen(toFontDesc(QFont(QString(120, 'a'))).faceName), 99u);
    FontDesc font{};
    EXPECT_EQ(gui().GetDefaultFont(0, &font), 1);
    EXPECT_EQ(font.pointSize, QFont().pointSize());
}

struct Painter : Recorder, UpdateRectsCallback {
    using Recorder::Recorder;
    int WantsPaint() override { return wants; }
    int OnEraseBackground(PaintStruct* paint) override {
        paint->SetBrush(green);
        paint->DrawRect(0, 0, 200, 100);
        return erases;
    }
    int OnPaint(PaintStruct* paint) override {
        if (readsItself) paint->GetPixels(pixel, 1, 1);
        // Hands the damaged rectangles one by one to process, which notes them.
        return EnumUpdateRects(paint, this);
    }
    int InvalidateHook(Rect* rect) override { return note("invalid", rect->width); }
    void process(Rect* r) override { note("paint", r->x, r->y, r->width, r->height); }
    int wants = 1, erases = 1;
    bool readsItself = false;
    unsigned char pixel[3];
};

TEST(Painting, WindowsPaintWhatWasDamaged) {
    Painter top(normalWindow), child(styleChild, "", &top);
    top.showNow();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(top.widget()));
    handleEvents();
    // Drops what was noted while the window first appeared, so that only the damage below is
    // compared.
    child.take();
    Rect first{1, 2, 5, 6}, second{40, 50, 8, 2};
    EXPECT_EQ(child.InvalidateRect(&first), 0);
    EXPECT_EQ(child.Redraw(&second), -1);
    ASSERT_TRUE(eventually([&] { return child.events.size() > 2; }));
    EXPECT_THAT(child.take(), ElementsAre("invalid 5", "invalid 8", "paint 1 2 8 6", "paint 40 50 8 2"));

    const auto shownAt = [&](int x, int y) { return colourAt(top.widget()->grab().toImage(), x, y); };
    child.SetBackgroundColor(red);
    EXPECT_EQ(shownAt(50, 50), child.GetSysColor(colorButton));
    // While OnEraseBackground returns 1 its green is replaced by the window colour. Once it
    // returns 0 the green stays.
    EXPECT_EQ(shownAt(5, 5), top.GetSysColor(colorWindow));
    top.erases = 0;
    // A child that doesn't want to paint lets its parent's green show through at 50, 50.
    child.wants = 0;
    EXPECT_EQ(shownAt(50, 50), green);
    // Reading pixels in the middle of a paint must not disturb what has been drawn already.
    top.readsItself = true;
    EXPECT_EQ(shownAt(5, 5), green);
}

} // namespace
