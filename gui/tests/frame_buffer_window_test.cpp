// The core's window on this backend, with real renders behind it.

#include "gui/tests/gui_test.h"

#include "core/render/tests/test_render.h"
#include "core/window/frame_buffer_window.h"
#include "gui/progress_window.h"
#include "imageio/region/pixel_formats.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QWindow>

using namespace KUtils;
using namespace std::chrono_literals;

namespace {

// Stands in for the program that owns the frame buffer: save, save all and render requests end up
// in onCommand, an abort goes to whatever progress points at, and stamp settings are kept between
// calls.
struct Host : KeloKFBNotifyCallback2, KeloKFBSaveAll {
    PluginBase* getPlugin() override { return this; }
    void abortRender() override { progress->SetAbort(1); }
    void saveImage(KeloKFB*) override { onCommand("save"); }
    void saveAll(KeloKFB*) override { onCommand("save all"); }
    int runHostAction() override {
        onCommand("render");
        return 1;
    }
    void* getParentWindow() override { return parentWindow; }
    void loadStampSettings(StampSettings* settings) override { *settings = stamp; }
    void saveStampSettings(const StampSettings* settings) override {
        stamp = *settings;
        // The struct copy above takes over only a pointer to the caller's text. Keeping the
        // characters in stampText and pointing stamp.text at them lets a later loadStampSettings
        // hand out text that outlives the caller's buffer.
        stampText = settings->text;
        stamp.text = stampText.c_str();
    }
    int getNumStampVariables() override { return 0; }
    void getStampVariable(int, StampVariableInfo*) override {}
    int evalStampVariable(int, char*) override { return 0; }
    KFBOptions* getKFBOptions(KFBOptions* options) override {
        *options = {KFBOptions::hasHostAction, KFBOptions::usersChoice};
        return options;
    }
    void loadHistorySettings(HistorySettings*) override {}
    void saveHistorySettings(const HistorySettings*) override {}
    void passApplicationName(KeloKFB*) override {}

    ProgressCallback* progress = nullptr;
    void* parentWindow = nullptr;
    std::function<void(const char*)> onCommand;
    StampSettings stamp;
    std::string stampText;
};

constexpr QRgb orange = qRgb(255, 128, 0), black = qRgb(0, 0, 0);

struct FrameBufferWindowTest : testing::Test {
    FrameBufferWindowTest() {
        render.width = 192; // four buckets by two
        render.height = 96;
        render.sequence.regionDone = kfb->getRegionDoneCallback(1);
        // As an 8-bit value 0.501 becomes 128, so the rendered pixels equal the orange constant
        // exactly and countShown can compare without a tolerance.
        render.renderer.light = [](KeloContext&) { return Color(1, 0.501f, 0); };
        render.renderer.object = [](KeloContext&) { return 1; };
        // The window's abort request comes back through Host::abortRender, which needs the
        // progress of this very render.
        host.progress = &render.progress;
        kfb->show(true);
    }
    // Runs before the members are destroyed, so host and render still exist while the frame buffer
    // goes. Tests that delete it themselves set kfb to null, and this call then gets null.
    ~FrameBufferWindowTest() override { deleteDefaultKeloKFB(kfb); }

    QWidget* window() { return widgetOf(kfb->getWindow()); }
    QWidget* view() { return window()->childAt(window()->rect().center()); }
    // Counts in the order in which findChildren meets the boxes. Tests rely on 0 being the
    // channel, 2 the zoom and 4 a box that is there once the stamp controls are, so a new box in
    // the window can shift these numbers.
    QComboBox* combo(int index) { return window()->findChildren<QComboBox*>()[index]; }
    // Matches the whole caption, dots included, and gives null when no button has it; click needs
    // a caption that exists.
    QPushButton* button(const char* text) {
        for (QPushButton* found : window()->findChildren<QPushButton*>())
            if (found->text() == text) return found;
        return nullptr;
    }
    void click(const char* text) { QTest::mouseClick(button(text), Qt::LeftButton); }
    // Takes points of the view, which may lie outside it. The events go to the native window so
    // that Qt itself finds the widget under the mouse, hence the view's position is added.
    void drag(Qt::MouseButton mouseButton, QPoint from, QPoint to) {
        QTest::mousePress(window()->windowHandle(), mouseButton, {}, from + view()->pos());
        QTest::mouseMove(window()->windowHandle(), to + view()->pos());
        QTest::mouseRelease(window()->windowHandle(), mouseButton, {}, to + view()->pos());
    }

    // Of an image that fits, at its own size.
    QPoint corner() { return {(view()->width() - render.width) / 2, (view()->height() - render.height) / 2}; }
    QImage shown() { return view()->grab({corner(), QSize(render.width, render.height)}).toImage(); }
    int countShown(QRgb colour) {
        const QImage image = shown();
        int count = 0;
        for (int y = 0; y < image.height(); y++)
            for (int x = 0; x < image.width(); x++) count += image.pixel(x, y) == colour;
        return count;
    }
    void renderAndShow() {
        ASSERT_TRUE(render.render()); // on this very thread: the render waits for no window
        // The window learns of the render's end through events, so the picture is compared only
        // after its Save button has become usable.
        ASSERT_TRUE(eventually([&] { return button("Save...")->isEnabled(); }));
    }
    // An empty vector stands for no region, which lets tests compare both cases in the same way.
    std::vector<int> region() {
        int l, t, r, b;
        return kfb->getRegion(l, t, r, b) ? std::vector{l, t, r, b} : std::vector<int>{};
    }

    // Must stay above kfb, whose initializer hands out the address of host.
    Host host;
    KeloKFB* kfb = newDefaultKeloKFB(&host, 0);
    TestRender render;
};

TEST_F(FrameBufferWindowTest, ShowsBucketsAsTheyArriveAndStopsWithinOne) {
    std::atomic<bool> goOn = false;
    auto* pixels = queryInterface<PixelBufferInterface>(kfb);
    // With one thread the first bucket is complete before the second begins, which the waiting
    // below depends on.
    render.threads = 1;
    render.renderer.light = [&](KeloContext&) { // holds on in the second bucket
        const int first[] = {0, 0, 1, 1, 1, 1};
        uint8_t rgb[3] = {};
        // Reads a pixel of the first bucket back from the frame buffer. While that bucket is still
        // being rendered its red is 0 and the loop ends at once; after delivery it is 255, so the
        // next call of light blocks until goOn changes.
        while (!goOn && pixels->getPixels(0, -1, first, pixelRGB8, sizeof rgb, rgb, 0, 0, nullptr) && rgb[0])
            goOn.wait(false);
        return Color(1, 0.501f, 0);
    };
    EXPECT_FALSE(button("Stop")->isEnabled() || button("Save...")->isEnabled());
    std::jthread worker([&] { render.render(); });
    // One bucket of 48 by 48 gives 2304 orange pixels, no more, since the render is held in the
    // next one.
    EXPECT_TRUE(eventually([&] { return countShown(orange) == 48 * 48; }));
    EXPECT_FALSE(button("Render")->isEnabled());
    // The click has to come before goOn: a render let go earlier could finish further buckets
    // before it hears of the abort.
    click("Stop");
    goOn = true;
    goOn.notify_all();
    worker.join();
    EXPECT_TRUE(eventually([&] { return !button("Stop")->isEnabled(); }));
    // The finished bucket and the one that was under way may be orange, 4608 pixels at most. The
    // other six of the eight have to be black still.
    EXPECT_LE(countShown(orange), 2 * 48 * 48);
    EXPECT_GE(countShown(black), 6 * 48 * 48);
}

TEST(RefreshPace, ShowsChangesAtOnceButNotWithoutAPause) {
    RefreshPace pace;
    const RefreshPace::Clock::time_point end = pace.lastRefresh = RefreshPace::Clock::now();
    // Refreshes keep 50 ms apart, and the delay is what is left of that but at least 5 ms: after
    // 20 ms it is 30, after 49 ms it is 5 and not 1, and after 900 ms it is 5 as well.
    for (const auto [sinceThen, delay] : {std::pair{0ms, 50}, {20ms, 30}, {49ms, 5}, {900ms, 5}})
        EXPECT_EQ(pace.getDelay(end + sinceThen), delay);
}

TEST_F(FrameBufferWindowTest, ShowsAllPartsThatChangeAtOnce) {
    renderAndShow();
    ASSERT_TRUE(eventually([&] { return countShown(orange) == 192 * 96; }));
    RegionDoneCallback& changes = *kfb->getRegionDoneCallback(1);
    // Three buckets of the lower row, with a gap from 48 to 96, so the changed parts don't form a
    // single rectangle. No further call follows the fills; they alone have to bring about the
    // refresh, for 3 * 2304 black pixels.
    for (int x : {0, 96, 144}) changes.fillRegion(Color(), Color::white(), x, 48, x + 48, 96);
    EXPECT_TRUE(eventually([&] { return countShown(black) == 3 * 48 * 48; }));
}

TEST_F(FrameBufferWindowTest, ShowsTheLastRowsOfALargeImage) {
    render.width = 3000;
    render.height = 2000;
    render.setup = [](KeloSequenceData& sequence) { sequence.options.gi_dontRenderImage = 1; };
    renderAndShow();
    RegionDoneCallback& changes = *kfb->getRegionDoneCallback(1);
    const auto fill = [&](const Color& color) {
        changes.fillRegion(color, Color::white(), 0, 0, render.width, render.height);
    };
    // Climbs the middle column from the bottom of the view, past the surround, to the lowest row
    // of the image that is shown. It stops at row 0 if there is nothing but surround.
    const auto lastRow = [&] {
        const QImage image = view()->grab().toImage();
        int y = image.height() - 1;
        while (y > 0 && image.pixel(image.width() / 2, y) == qRgb(0x30, 0x30, 0x30)) y--; // the surround
        return image.pixel(image.width() / 2, y);
    };
    fill(Color(1, 0.501f, 0));
    EXPECT_TRUE(eventually([&] { return lastRow() == orange; }));
    fill(Color::white());
    EXPECT_TRUE(eventually([&] {
        // Reports the whole image as changed at each poll, so new changes keep arriving while
        // earlier ones are being shown. The last row must turn white even so.
        changes.regionDone(0, 0, render.width, render.height);
        return lastRow() == qRgb(255, 255, 255);
    })) << "while all of it changes";
}

TEST_F(FrameBufferWindowTest, SleepsWhileNothingChanges) {
    renderAndShow();
    struct : QObject {
        bool eventFilter(QObject*, QEvent* event) override {
            // Installed on the application, the filter sees the events of all objects on this
            // thread, and returning false lets them go on to their receivers.
            count += event->type() == QEvent::Timer || event->type() == QEvent::Paint;
            return false;
        }
        int count = 0;
    } activity;
    qApp->installEventFilter(&activity);
    // Refreshes from the render may still be due at first, so the count starts afresh for each
    // span of 300 ms until one passes without a timer or paint event.
    EXPECT_TRUE(eventually([&] {
        activity.count = 0;
        QTest::qWait(300);
        return activity.count == 0;
    }));
}

TEST_F(FrameBufferWindowTest, SavesWhatItShows) {
    const QTemporaryDir folder;
    const QByteArray file = folder.filePath("shown.png").toUtf8();
    const auto expectSavedAsShown = [&] {
        ASSERT_FALSE(kfb->saveImage(file, 0, 0, 0).error());
        // Both sides are brought to one format because QImage treats pictures of different formats
        // as unequal.
        EXPECT_EQ(QImage(file).convertToFormat(QImage::Format_RGB32),
                  shown().convertToFormat(QImage::Format_RGB32));
    };
    renderAndShow();
    EXPECT_EQ(countShown(orange), 192 * 96);
    expectSavedAsShown();
    QTest::keyClick(combo(1), Qt::Key_Down);
    // The second box now shows the picture in sRGB: a linear 0.501 becomes about 0.736, which is
    // 188 of 255, while 1 and 0 stay as they are.
    EXPECT_EQ(shown().pixel(5, 5), qRgb(255, 188, 0));
    expectSavedAsShown();

    click("Stamp...");
    // The controls of the stamp appear inside the same window, some time after the click. Until
    // then there is no line edit and no fifth box to find.
    ASSERT_TRUE(eventually([&] { return window()->findChild<QLineEdit*>(); }));
    for (QWidget* control : window()->findChildren<QAbstractButton*>())
        EXPECT_TRUE(control->parentWidget()->rect().contains(control->geometry())) << "cut off";
    QTest::keyClick(window()->findChild<QCheckBox*>(), Qt::Key_Space);
    QTest::keyClicks(window()->findChild<QLineEdit*>(), "Kelo %kelocore");
    QTest::keyClick(combo(4), Qt::Key_End);
    click("OK");
    // The host gets the text as typed, with its variable not replaced.
    EXPECT_EQ(host.stampText, "Kelo %kelocore");
    // Under the stamp the picture has half its brightness: 255 / 2 is 127 and 188 / 2 is 94. The
    // lower right pixel shows that the bar reaches the corner.
    ASSERT_TRUE(eventually([&] { return shown().pixel(191, 95) == qRgb(127, 94, 0); }));
    EXPECT_GT(countShown(qRgb(255, 255, 255)), 20);
    expectSavedAsShown();

    QTest::keyClick(combo(0), Qt::Key_Down);
    EXPECT_EQ(combo(0)->currentText(), "Alpha");
    // All 18432 pixels are white, so the alpha channel shows no trace of the stamp's darker bar.
    EXPECT_EQ(countShown(qRgb(255, 255, 255)), 192 * 96);
    expectSavedAsShown();
}

TEST_F(FrameBufferWindowTest, RegionsAreDrawnInTheImageWhateverTheView) {
    render.width = 1000;
    render.height = 600;
    render.setup = [](KeloSequenceData& sequence) { sequence.options.gi_dontRenderImage = 1; };
    renderAndShow();
    EXPECT_THAT(region(), IsEmpty());
    // Ends 50 pixels beyond the view on both axes; the region must be cut to the image.
    drag(Qt::LeftButton, {0, 0}, {view()->width() + 50, view()->height() + 50});
    EXPECT_THAT(region(), ElementsAre(0, 0, 1000, 600)) << "all of it fits";

    while (combo(2)->currentText() != "200 %") QTest::keyClick(combo(2), Qt::Key_Down);
    for (int i = 0; i < 4; i++) drag(Qt::RightButton, {5, 5}, {305, 205}); // to its corner, and no further
    // Moves the picture by -40 and -20 view pixels, at 200 % by 20 and 10 image pixels, so the
    // view's origin now lies on image point 20, 10.
    drag(Qt::MiddleButton, {100, 100}, {60, 80});
    // Drawn from right to left, and the edges must come out sorted: x is 20 + 20 / 2 = 30 and 20 +
    // 100 / 2 = 70, y is 10 + 20 / 2 = 20 and 10 + 60 / 2 = 40.
    drag(Qt::LeftButton, {100, 20}, {20, 60});
    EXPECT_THAT(region(), ElementsAre(30, 20, 70, 40));
    // The region's left edge at image x 30 is at (30 - 20) * 2 = 20 in the view, and row 30 lies
    // between its top at 20 and its bottom at 60.
    EXPECT_EQ(view()->grab().toImage().pixel(20, 30), qRgb(0xFF, 0x30, 0x30));

    // One notch up at view point 20, 20, which is image point 30, 20. Zooming must leave that
    // point there, so at 400 % the next drag of 40 by 80 covers 10 by 20 image pixels from it.
    QWheelEvent wheel({20, 20}, {}, {}, {0, 120}, {}, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(view(), &wheel);
    EXPECT_EQ(combo(2)->currentText(), "400 %");
    drag(Qt::LeftButton, {20, 20}, {60, 100});
    EXPECT_THAT(region(), ElementsAre(30, 20, 40, 40)) << "the point under the mouse has stayed";
    QTest::keyClick(view(), Qt::Key_Minus);
    EXPECT_EQ(combo(2)->currentText(), "200 %");
    // A drag of only two pixels counts as a click and removes the region.
    drag(Qt::LeftButton, {50, 50}, {52, 52});
    EXPECT_THAT(region(), IsEmpty());
}

TEST_F(FrameBufferWindowTest, RegionsStayInTheImageWhenTheNextOneIsSmaller) {
    render.width = 400;
    render.height = 300;
    renderAndShow();
    // corner() works with the current render size, so the drag has to come before the height is
    // changed.
    drag(Qt::LeftButton, corner() + QPoint(100, 50), corner() + QPoint(300, 200));
    render.height = 96;
    renderAndShow();
    // The bottom edge is cut from 200 to 96. With a width of 90 later on, the left edge at 100 is
    // outside the image and no region is left.
    EXPECT_TRUE(eventually([&] { return region() == std::vector{100, 50, 300, 96}; }));
    render.width = 90;
    renderAndShow();
    EXPECT_TRUE(eventually([&] { return region().empty(); }));
}

TEST_F(FrameBufferWindowTest, ZoomsOutToTheWholeOfAVeryLargeImage) {
    render.width = 10000;
    render.height = 10;
    render.setup = [](KeloSequenceData& sequence) { sequence.options.gi_dontRenderImage = 1; };
    renderAndShow();
    // Plus leaves the opening view for 12 %, the first minus goes back to Fit, and the second has
    // nowhere further to go.
    for (const auto& [key, zoom] :
         {std::pair{Qt::Key_Plus, "12 %"}, {Qt::Key_Minus, "Fit"}, {Qt::Key_Minus, "Fit"}}) {
        QTest::keyClick(view(), key);
        EXPECT_EQ(combo(2)->currentText(), zoom);
    }
}

TEST_F(FrameBufferWindowTest, ComesBackAfterItWasClosedOrTakenAlong) {
    renderAndShow();
    drag(Qt::LeftButton, {0, 0}, {view()->width(), view()->height()});
    window()->windowHandle()->close();
    EXPECT_FALSE(kfb->isShown() || window()->isVisible());
    EXPECT_THAT(region(), IsEmpty()) << "the next render may be of another scene";
    // Renders while the window is closed; the picture must be there when the window is shown
    // again, here from another thread.
    ASSERT_TRUE(render.render());
    handleEvents();
    onWorker([&] { kfb->show(true); });
    EXPECT_EQ(countShown(orange), 192 * 96);

    auto hostWindow = std::make_unique<Recorder>(normalWindow);
    host.parentWindow = hostWindow->GetHandle();
    delete window();
    kfb->show(true);
    EXPECT_EQ(window()->parentWidget(), hostWindow->widget());
    // The frame buffer's window is a child of the host's and dies with it. handleEvents also
    // carries out deferred deletions, after which no handle may be reported.
    hostWindow.reset();
    handleEvents();
    EXPECT_FALSE(kfb->isShown() || kfb->getWindowHandle());
    // host.parentWindow still holds the handle of the destroyed window here, so a new window has
    // to come up although its parent is gone.
    kfb->show(true);
    EXPECT_EQ(QWidget::find(WId(kfb->getWindowHandle())), window());
    EXPECT_EQ(countShown(orange), 192 * 96);
}

TEST_F(FrameBufferWindowTest, ButtonsReachTheHostWhichMayEndTheWindow) {
    renderAndShow();
    std::vector<std::string> commands;
    host.onCommand = [&](const char* command) {
        commands.push_back(command);
        // Deletes the frame buffer from within its own callback. This has to be the last command,
        // as click needs a window, and the exchange keeps the fixture from deleting it again.
        if (commands.size() == 3) deleteDefaultKeloKFB(std::exchange(kfb, nullptr));
    };
    for (const char* text : {"Save...", "Save all...", "Render"}) {
        const size_t before = commands.size();
        click(text);
        ASSERT_TRUE(eventually([&] { return commands.size() > before; }));
    }
    EXPECT_THAT(commands, ElementsAre("save", "save all", "render"));
}

TEST_F(FrameBufferWindowTest, EightThreadsUseWindowsWhileRendersAreCancelledAndWindowsClosed) {
    QtProgressWindow progress("progress", 0, 1, nullptr, Qt::Dialog);
    // The render and the Stop button share the progress window's callback, so both windows can
    // cancel the same render.
    render.sequence.progress = host.progress = &progress.getCallback();
    auto shared = std::make_unique<Recorder>(normalWindow);
    // A child of shared, which is destroyed in round 50 while the threads may still be setting the
    // child's text.
    Recorder doomed(0, "EditBox", shared.get());
    // Eight users and the thread that renders. The user that brings it down to 1 tells the
    // renderer to stop, and the renderer's own decrement ends the loop of this thread.
    std::atomic<int> running = 9;
    std::atomic<bool> usersAreDone = false;
    std::vector<std::jthread> threads;
    for (int t = 0; t < 8; t++)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 20; i++) {
                Recorder own(normalWindow), list(0, "ComboBox", &own);
                own.Show();
                EXPECT_EQ(list.Exec(comboAdd, 0, address("item")), 0);
                own.ReleasePaintStruct(own.NewPaintStruct(8, 8));
                doomed.SetWindowTextA("text");
                kfb->show((i + t) % 3);
                kfb->getWindowHandle();
                kfb->getCurrentChannel();
                region();
            }
            if (--running == 1) usersAreDone = true;
        });
    threads.emplace_back([&] {
        for (int i = 0; !usersAreDone; i++) {
            render.width = i % 2 ? 100 : 30;
            // Takes back a cancellation from the previous round, which would otherwise end this
            // render as well.
            progress.getCallback().SetAbort(0);
            progress.postShow();
            render.render();
            onGuiThread(gui(), [] {}); // no faster than its messages are shown
        }
        running--;
    });
    // This thread has to go on handling events until nobody is left, since the others wait for
    // calls that run here. The different divisors make clicks, drags and closings meet in changing
    // combinations.
    for (int round = 0; running > 0; round++) {
        handleEvents();
        if (round == 50) shared.reset();
        if (round % 3 == 0) click("Stop");
        if (round % 5 == 0) QTest::mouseClick(progress.findChild<QPushButton*>(), Qt::LeftButton);
        if (round % 7 == 0) drag(Qt::LeftButton, {5, 5}, {400, 40});
        if (round % 11 == 0) QApplication::closeAllWindows();
        if (round % 13 == 0) window()->close();
    }
    threads.clear();
    EXPECT_FALSE(doomed.handle);
    onWorker([&] { deleteDefaultKeloKFB(std::exchange(kfb, nullptr)); });
}

} // namespace
