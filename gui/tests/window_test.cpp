/*
 * Runs GenWnd windows on real Qt widgets and checks both directions of the link between them. A
 * test creates windows through Recorder or GenWnd, then either calls the window and looks at its
 * widget, or sends Qt events to the widget and looks at the callbacks that came back. Recorder
 * keeps those callbacks as strings in events, such as "size 300 60", and take() hands them over
 * and starts afresh, so exact lists cover just what happened since the last take(). Tests that
 * need a visible widget call showNow() first, and work for other threads goes through onWorker().
 */
#include "gui/tests/gui_test.h"

#include <QDialog>
#include <QPointer>
#include <QScreen>
#include <QScrollBar>
#include <QStyle>
#include <QTemporaryDir>
#include <QWindow>

namespace {

// Shows itself on construction, so that widget()->windowHandle() is there for tests that send
// input to the native window.
struct InputRecorder : Recorder {
    InputRecorder() : Recorder(normalWindow) { showNow(); }
// The stringised method name starts the record, followed by x, y, control and shift: a move to (3,
// 4) with Shift held becomes "OnMouseMove 3 4 0 1".
#define MOUSE(Event)                                                                                         \
    int Event(int x, int y, bool control, bool shift) override { return note(#Event, x, y, control, shift); }
    MOUSE(OnMouseMove)
    MOUSE(OnMouseEnter)
    MOUSE(OnMouseLeave)
    MOUSE(OnLButtonDown)
    MOUSE(OnLButtonUp)
    MOUSE(OnLButtonDblClk)
    MOUSE(OnMButtonDown)
    MOUSE(OnMButtonUp)
    MOUSE(OnMButtonDblClk)
    MOUSE(OnRButtonDown)
    MOUSE(OnRButtonUp)
    MOUSE(OnRButtonDblClk)
#undef MOUSE
    int OnMouseWheel(int delta, int x, int y) override { return note("wheel", delta, x, y); }
    int OnKeyDown(int key) override { return note("down", key); }
    int OnKeyUp(int key) override { return note("up", key); }
    int OnChar(int code) override { return note("char", code); }
};

// The buffer starts as "untouched", so a kind of window that writes no text can be told from one
// that writes an empty text. The call returns 0 in both cases. A size above 32 would overrun the
// buffer.
std::string textOf(GenWnd& wnd, int size = 32) {
    char text[32] = "untouched";
    EXPECT_EQ(wnd.GetWindowTextA(text, size), 0);
    return text;
}

TEST(Window, ClassNameAndStyleChooseTheWidget) {
    const struct {
        const char* className;
        // The kind and id that the window must report. Every window is created with id 7, and a 0
        // here means that this kind doesn't keep it.
        int style, kind, id;
        const char *qtClass, *text;
    } cases[] = {
        {"", normalWindow, 0, 0, "QFrame", "title"},
        {"Dialogue", 0x9, 1, 0, "QWidget", ""},
        {"ComboBox", 0, 2, 7, "QComboBox", "untouched"},
        {"EditBox", 0, 3, 7, "QLineEdit", ""},
        {"CheckBox", 0, 4, 7, "QCheckBox", "untouched"},
        {"ReportView", 0, 5, 7, "QTableWidget", "untouched"},
        {"GridView", 0, 6, 0, "QTableWidget", "untouched"},
        {"Button", 0, 7, 7, "QPushButton", "untouched"},
        {"Static", 0, 11, 7, "QLabel", "title"},
        {"Dialog", 0, 12, 0, "QDialog", "untouched"},
    };
    Recorder parent(normalWindow);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.className);
        Recorder wnd(c.style, c.className, &parent, 7);
        EXPECT_THAT(wnd.events, ElementsAre("create"));
        EXPECT_EQ(wnd.GetKind(), c.kind);
        EXPECT_EQ(wnd.GetWindowID(), c.id);
        // A class without Q_OBJECT reports the name of its nearest base that has it, hence Qt's
        // own class names in the table.
        EXPECT_STREQ(wnd.widget()->metaObject()->className(), c.qtClass);
        EXPECT_EQ(wnd.widget()->parentWidget(), parent.widget());
        // A dialog gets its own fixed measures and a combo box those of Qt, so neither ends up
        // with 200 by 100.
        EXPECT_EQ(wnd.widget()->size() == QSize(200, 100), c.kind != kindDialog && c.kind != kindComboBox);
        EXPECT_EQ(textOf(wnd), c.text);
        wnd.SetWindowTextA("größer");
        const bool hasText = std::string(c.text) != "untouched";
        // The size counts bytes and includes the terminator: "grö" takes 4 bytes in UTF-8, which
        // with the final zero makes 5.
        EXPECT_EQ(textOf(wnd, 5), hasText ? "grö" : "untouched");
        // With no buffer at all, the result tells whether this kind has a text: 0 if so, otherwise
        // -1.
        EXPECT_EQ(wnd.GetWindowTextA(nullptr, 0), hasText ? 0 : -1);
    }
}

TEST(Window, StylesBecomeFlagsAndSizes) {
    // Qt::Tool already contains the Qt::Window bit, so the expected values with Tool don't name
    // Window.
    const Qt::WindowFlags fixedTool = Qt::Tool | Qt::MSWindowsFixedSizeDialogHint;
    // 0x1000 makes a window resizable. Without it a top-level window turns into a tool window of
    // fixed size; with it, Tool comes back only through the extended style 0x8, and then without
    // the fixed-size hint.
    const std::tuple<int, int, Qt::WindowFlags> cases[] = {
        {0x1, 0, fixedTool},
        {0x1001, 0, Qt::Window},
        {0x1001, 0x8, Qt::Tool},
        {0x1e05, 0,
         Qt::Window | Qt::WindowMinMaxButtonsHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint |
             Qt::WindowTitleHint},
        {0x61001, 0, Qt::Window | Qt::WindowStaysOnTopHint | Qt::FramelessWindowHint},
    };
    for (const auto& [style, exStyle, flags] : cases) {
        GenWnd wnd;
        wnd.Create(&gui(), nullptr, "", style, exStyle, 0);
        EXPECT_EQ(widgetOf(&wnd)->windowFlags(), flags | Qt::CustomizeWindowHint) << style;
    }

    Recorder oneBar(normalWindow | styleHorzScrollbar),
        bothBars(0x1 | styleBorder | styleHorzScrollbar | styleVertScrollbar);
    // One bar raises the minimum in one direction only, and CreateWnd sets no minimum until both
    // directions have one.
    EXPECT_EQ(oneBar.widget()->minimumSize(), QSize(0, 0));
    // The product is positive only if both the width and the height got a minimum.
    EXPECT_GT(bothBars.widget()->minimumWidth() * bothBars.widget()->minimumHeight(), 0);
    // The resizable window takes metric 3 as its margin; the merely bordered one takes metric 6.
    EXPECT_EQ(oneBar.widget()->contentsMargins().left(), gui().GetSystemMetric(nullptr, 3));
    EXPECT_EQ(bothBars.widget()->contentsMargins().top(), gui().GetSystemMetric(nullptr, 6));

    GenWnd dialog, label, flat;
    dialog.SetClassName("Dialog");
    dialog.Create(&gui(), nullptr, "", 0, exStyleTool, 0, -1, -1, 500, 400);
    // The tool style fixes the dialog at 300 by 80, so neither the 500 by 400 asked for at
    // creation nor this call may change it.
    dialog.Resize(50, 500);
    EXPECT_EQ(widgetOf(&dialog)->size(), QSize(300, 80));
    label.SetClassName("Static");
    label.Create(&gui(), &dialog, "text", 0, 0, 0, 5, -1, 90, -1);
    // A position counts only when both coordinates are given, so the lone x of 5 is dropped and
    // the label stays at (0, 0). The missing height comes from the size hint, while the width of
    // 90 is kept.
    EXPECT_EQ(widgetOf(&label)->geometry(), QRect(0, 0, 90, widgetOf(&label)->sizeHint().height()));
    flat.SetClassName("Button");
    flat.Create(&gui(), &dialog, "", styleFlatButton, 0, 0);
    EXPECT_TRUE(widgetOf(&flat)->property("flat").toBool());
    flat.SetClassName(std::string(60, 'x').c_str());
    // Of the 60 characters 49 are kept, and the text still ends with a zero.
    EXPECT_EQ(std::strlen(flat.className), 49u);
}

TEST(Window, WithoutAWidgetNothingIsDone) {
    GenWnd wnd;
    int width = 5, height = 5;
    // Braced initialisers are evaluated from left to right, so the width at the end is read after
    // GetSize has replaced the 5 with 0.
    EXPECT_THAT((std::vector<intptr_t>{wnd.Show(), wnd.Move(1, 2), wnd.GetSize(width, height),
                                       wnd.Exec(1, 0, 0), wnd.IsEnabled(), wnd.DestroyWnd(),
                                       wnd.MessageBoxA("", "", 0), wnd.GetSysColor(0), width}),
                testing::Each(0));
    // These calls report the lack of a widget or handler with -1 or null, unlike the ones above,
    // which return 0.
    EXPECT_EQ(wnd.Reparent(nullptr), -1);
    EXPECT_EQ(wnd.GetWindowID(), -1);
    EXPECT_EQ(wnd.GetHandle(), nullptr);
    EXPECT_EQ(wnd.Create(nullptr, nullptr, "", 0, 0, 0), -1);
}

TEST(Window, IsPlacedFromAnyThread) {
    // The tool window is top-level but not resizable, which matters for its client size further
    // down.
    Recorder top(normalWindow), child(styleChild, "", &top), tool(styleTopLevel);
    top.showNow();
    onWorker([&] {
        Rect rect{};
        int width, height;
        EXPECT_EQ(child.SizeMove(1, 2, 30, 40), -1);
        child.GetRect(rect);
        EXPECT_EQ(rect, (Rect{1, 2, 30, 40}));
        child.Move(5, 6);
        child.SetMinSize(20, 25);
        child.Resize(50, 10);
        child.GetSize(width, height);
        // The minimum height of 25 wins over the 10 asked for, while the width of 50 lies above
        // its minimum of 20.
        EXPECT_EQ(QSize(width, height), QSize(50, 25));
        child.SetClientSize(300, 60);
        child.GetClientSize(width, height);
        EXPECT_EQ(QSize(width, height), QSize(300, 60));
        child.GetUpdateRect(rect);
        // Only the part inside the parent counts: the child starts at x = 5 in a window 200 wide,
        // which leaves 195 of its 300 pixels. All 60 rows fit.
        EXPECT_EQ(rect, (Rect{0, 0, 195, 60}));

        Point point{1, 1}, cursor{};
        child.ClientToScreen(point);
        child.SetCursorPos(point);
        top.GetCursorPos(cursor);
        top.ScreenToClient(cursor);
        // The cursor is set in the child's coordinates and read in the parent's: (1, 1) plus the
        // child's position (5, 6) gives (6, 7).
        EXPECT_EQ(QPoint(cursor.x, cursor.y), QPoint(6, 7));
        tool.SetClientSize(70, 80);
        // The second size is larger than the first, so a limit left behind by the first call must
        // not hold it back.
        tool.SetClientSize(90, 85);
        child.Reparent(&tool);
    });
    EXPECT_THAT(child.events, testing::Contains("size 300 60"));
    EXPECT_EQ(tool.widget()->maximumSize(), QSize(90, 85));
    EXPECT_EQ(tool.widget()->size(), QSize(90, 85));
    EXPECT_EQ(child.widget()->parentWidget(), tool.widget());
}

TEST(Window, StaysMaximizedWhenItsSizeFollowsTheContents) {
    Recorder wnd(normalWindow);
    wnd.showNow();
    wnd.widget()->showMaximized();
    // Resize must leave a maximized window as it is, so this size is compared again after the
    // call. Once the window is back to normal, the same call takes effect.
    const QSize maximized = wnd.widget()->size();
    wnd.Resize(300, 150);
    EXPECT_EQ(wnd.widget()->size(), maximized);
    wnd.widget()->showNormal();
    wnd.Resize(300, 150);
    EXPECT_EQ(wnd.widget()->size(), QSize(300, 150));
}

TEST(Window, TakesLooksAndStates) {
    Recorder wnd(normalWindow), child(styleChild, "", &wnd);
    wnd.showNow();
    QWidget* widget = wnd.widget();
    // The wait cursor comes first because the arrow is a widget's default: type 1 then has to
    // bring about a real change. Type 6 likewise follows another shape.
    for (const auto& [type, shape] : {std::pair{2, Qt::WaitCursor},
                                      {1, Qt::ArrowCursor},
                                      {3, Qt::CrossCursor},
                                      {4, Qt::OpenHandCursor},
                                      {5, Qt::SizeAllCursor},
                                      {6, Qt::ArrowCursor}}) {
        wnd.SetCursor(CursorType(type));
        EXPECT_EQ(widget->cursor().shape(), shape);
    }
    wnd.SetToolTip("tip");
    wnd.SetBackgroundColor(0x102030);
    // noColor leaves the earlier background in place, as the check below still finds 0x102030.
    wnd.SetBackgroundColor(noColor);
    wnd.SetForegroundColor(0x405060);
    EXPECT_EQ(widget->toolTip(), "tip");
    // Asking for the disabled group shows that the colour isn't set for the active state alone.
    // The bytes of 0x102030 are red, green and blue in that order.
    EXPECT_EQ(widget->palette().color(QPalette::Disabled, QPalette::Window), QColor(0x10, 0x20, 0x30));
    EXPECT_EQ(widget->palette().color(QPalette::WindowText), QColor(0x40, 0x50, 0x60));
    EXPECT_EQ(wnd.ChooseColorA(0x123456), 0x123456);

    const QTemporaryDir folder;
    const QByteArray file = folder.filePath("icon.png").toUtf8();
    QPixmap(16, 16).save(file);
    IconRecord icon{file.constData()};
    wnd.SetIcon(&icon);
    // value(0) gives an invalid size if the icon failed to load, so the check fails instead of
    // reading past an empty list.
    EXPECT_EQ(widget->windowIcon().availableSizes().value(0), QSize(16, 16));

    child.SetFocus();
    // focusWidget() names the child that last asked for the focus, even while the window itself
    // isn't active.
    EXPECT_EQ(widget->focusWidget(), child.widget());
    child.CaptureMouse();
    EXPECT_EQ(QWidget::mouseGrabber(), child.widget());
    child.ReleaseMouse();
    EXPECT_EQ(QWidget::mouseGrabber(), nullptr);
    EXPECT_TRUE(child.IsEnabled());
    // Qt passes the disabled state down to child widgets, so the child is off without a call of
    // its own.
    wnd.Enable(false);
    EXPECT_FALSE(child.IsEnabled());
}

TEST(Window, KnowsTheSystem) {
    Recorder wnd(normalWindow);
    // The position in this list is the colour number passed to GetSysColor.
    const QPalette::ColorRole roles[] = {QPalette::Button,    QPalette::Shadow,     QPalette::Highlight,
                                         QPalette::Window,    QPalette::WindowText, QPalette::Mid,
                                         QPalette::WindowText};
    for (int i = 0; i < 7; i++)
        EXPECT_EQ(QColor(QRgb(wnd.GetSysColor(i))), QApplication::palette().color(roles[i]).rgb());
    // QColor ignores the alpha byte of a QRgb, so the loop wouldn't notice a filled one; the top
    // byte has to be zero.
    EXPECT_EQ(wnd.GetSysColor(3) >> 24, 0);
    EXPECT_EQ(QSize(wnd.GetSystemMetric(0), wnd.GetSystemMetric(1)),
              QGuiApplication::primaryScreen()->size());
    EXPECT_EQ(wnd.GetSystemMetric(5), wnd.widget()->style()->pixelMetric(QStyle::PM_ScrollBarExtent));
    EXPECT_EQ(wnd.GetSystemMetric(3), 2 * wnd.GetSystemMetric(6));
    EXPECT_EQ(wnd.GetSystemMetric(7), 0);
    // Metrics can be asked for without a window and through onWorker().
    EXPECT_GT(onWorker([] { return gui().GetSystemMetric(nullptr, 4); }), 0);
}

TEST(Window, DecidesAboutShowingHidingAndClosing) {
    struct : Recorder {
        using Recorder::Recorder;
        // A result of 0 refuses the change, so willing decides whether Show() and Hide() go
        // through.
        int OnShow() override { return willing; }
        int OnHide() override { return willing; }
        int OnActivate(bool active) override { return note("active", active); }
        int OnKillFocus() override { return note("unfocused"); }
        int willing = 0;
    } wnd(normalWindow);
    EXPECT_EQ(wnd.Show(), -1);
    EXPECT_FALSE(wnd.IsVisible());
    wnd.willing = 1;
    wnd.SetFocus();
    wnd.Show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(wnd.widget()));
    EXPECT_THAT(wnd.take(), testing::Contains("active 1"));
    wnd.willing = 0;
    wnd.Hide();
    wnd.Close();
    wnd.widget()->windowHandle()->close(); // as the title bar does
    // The refused Hide() leaves no record, and both ways of closing only report "close". Closing
    // is left to the window, which does nothing here and so stays visible.
    EXPECT_THAT(wnd.take(), ElementsAre("close", "close"));
    EXPECT_TRUE(wnd.IsVisible());
    EXPECT_EQ(wnd.ShowModal(), 0) << "no dialog";

    Recorder other(normalWindow);
    other.Show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(other.widget()));
    // Losing the activation and losing the focus may be reported in either order.
    EXPECT_THAT(wnd.take(), testing::UnorderedElementsAre("active 0", "unfocused"));
    wnd.willing = 1;
    wnd.Hide();
    EXPECT_FALSE(wnd.IsVisible());
}

TEST(Window, HearsTheMouse) {
    InputRecorder wnd;
    QWindow* window = wnd.widget()->windowHandle();
    // This move is also what the leave and enter events at the end will repeat, with its Shift
    // state.
    QTest::mouseEvent(QTest::MouseMove, window, Qt::NoButton, Qt::ShiftModifier, {3, 4});
    EXPECT_THAT(wnd.take(), testing::Contains("OnMouseMove 3 4 0 1"));
    for (const auto& [button, name] :
         {std::pair{Qt::LeftButton, "OnL"}, {Qt::MiddleButton, "OnM"}, {Qt::RightButton, "OnR"}}) {
        QTest::mouseDClick(window, button, Qt::ControlModifier, {3, 4});
        const auto event = [name = std::string(name)](const char* what) {
            return name + "Button" + what + " 3 4 1 0";
        };
        // The second press of a double click arrives as DblClk in place of another Down, but its
        // release is still reported.
        EXPECT_THAT(wnd.take(), ElementsAre(event("Down"), event("Up"), event("DblClk"), event("Up")));
    }
    // The back button is none of the three that have callbacks, so this click must leave nothing
    // in the list checked below.
    QTest::mouseClick(window, Qt::BackButton, {}, {3, 4});
    QWheelEvent wheel({7, 8}, {}, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QEvent leave(QEvent::Leave);
    // Its own position of (50, 50) isn't used: entering and leaving report the last move, (3, 4)
    // with Shift.
    QEnterEvent enter({50, 50}, {}, {});
    for (QEvent* event : std::initializer_list<QEvent*>{&wheel, &leave, &enter})
        QApplication::sendEvent(wnd.widget(), event);
    EXPECT_THAT(wnd.take(), ElementsAre("wheel -120 7 8", "OnMouseLeave 3 4 0 1", "OnMouseEnter 3 4 0 1"));
}

TEST(Window, HearsKeysByTheirCodes) {
    // Each key has one code for the main block and one for the keypad. Key_A and Key_Enter aren't
    // translated, so they come through with Qt's own number.
    const struct {
        Qt::Key key;
        int code, onKeypad;
    } cases[] = {
        {Qt::Key_Plus, 337, 392},     {Qt::Key_Minus, 339, 394},
        {Qt::Key_multiply, 336, 391}, {Qt::Key_division, 341, 396},
        {Qt::Key_Escape, 27, 27},     {Qt::Key_Tab, 9, 9},
        {Qt::Key_Backspace, 8, 8},    {Qt::Key_Return, 13, 13},
        {Qt::Key_Delete, 127, 127},   {Qt::Key_Home, 315, 378},
        {Qt::Key_End, 314, 387},      {Qt::Key_Left, 316, 379},
        {Qt::Key_Up, 317, 380},       {Qt::Key_Right, 318, 381},
        {Qt::Key_Down, 319, 382},     {Qt::Key_PageUp, 312, 383},
        {Qt::Key_PageDown, 313, 385}, {Qt::Key_Shift, 306, 306},
        {Qt::Key_Control, 308, 308},  {Qt::Key_Alt, 307, 307},
        {Qt::Key_A, 'A', 'A'},        {Qt::Key_Enter, Qt::Key_Enter, Qt::Key_Enter},
    };
    InputRecorder wnd;
    const auto send = [&](QEvent::Type type, Qt::Key key, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(type, key, modifiers);
        QApplication::sendEvent(wnd.widget(), &event);
    };
    for (const auto& c : cases) {
        // The press goes without the keypad modifier and the release with it, so one round covers
        // both columns and both callbacks.
        send(QEvent::KeyPress, c.key, {});
        send(QEvent::KeyRelease, c.key, Qt::KeypadModifier);
        EXPECT_THAT(wnd.take(),
                    ElementsAre("down " + std::to_string(c.code), "up " + std::to_string(c.onKeypad)));
    }
    // Ctrl+Shift+C gives no character, because Control must be the only modifier. Just the second
    // release adds "char 3".
    send(QEvent::KeyRelease, Qt::Key_C, Qt::ControlModifier | Qt::ShiftModifier);
    send(QEvent::KeyRelease, Qt::Key_C, Qt::ControlModifier);
    EXPECT_THAT(wnd.take(), ElementsAre("up 67", "up 67", "char 3"));
}

TEST(Window, HasScrollbars) {
    Recorder wnd(normalWindow | styleHorzScrollbar | styleVertScrollbar), child(styleChild, "", &wnd);
    wnd.showNow();
    // Children are found in the order of their creation, and the horizontal bar is added first:
    // bars[0] is horizontal, bars[1] vertical.
    const auto bars = wnd.widget()->findChildren<QScrollBar*>();
    const int e = wnd.GetSystemMetric(4);
    wnd.SetScrollbar(scrollbarHorizontal, 7, 20, 100);
    wnd.SetScrollbar(scrollbarVertical, 3, 10, 50);
    bars[0]->triggerAction(QScrollBar::SliderSingleStepAdd);
    // Setting a position is reported like a user's scrolling. One step is the range divided by 25,
    // here 100 / 25 = 4, which takes 7 to 11.
    EXPECT_THAT(wnd.take(), ElementsAre("scroll 1 7", "scroll 0 3", "scroll 1 11"));
    int position, extent, page;
    wnd.GetScrollbar(scrollbarHorizontal, position, extent, page);
    // The extent is the range less the page, 100 - 20 = 80.
    EXPECT_THAT((std::vector{position, extent, page}), ElementsAre(11, 80, 20));
    EXPECT_EQ(bars[0]->geometry(), QRect(0, 100 - e, 200 - e, e));

    wnd.ScrollContents(4, -8);
    // Contents move by the bar's value plus the given distance: 11 + 4 to the right, and 3 - 8 =
    // -5, thus 5 up, from the child's start at (10, 20).
    EXPECT_EQ(child.widget()->pos(), QPoint(10 + 11 + 4, 20 + 3 - 8));
    EXPECT_EQ(bars[1]->geometry(), QRect(200 - e, 0, e, 100));
    // A page as large as the range leaves nothing to scroll, so the vertical bar hides and the
    // horizontal one regains the full width.
    wnd.SetScrollbar(scrollbarVertical, 0, 50, 50);
    EXPECT_FALSE(bars[1]->isVisible());
    EXPECT_EQ(bars[0]->width(), 200);
    child.SetScrollbar(scrollbarVertical, 5, 30, 90); // it has none
    child.GetScrollbar(scrollbarVertical, position, extent, page);
    // The variables still held 11 and 80 from the earlier call, so the zeros must have been
    // written. The page is remembered even without a bar.
    EXPECT_THAT((std::vector{position, extent, page}), ElementsAre(0, 0, 30));
}

TEST(Window, HasTimers) {
    Recorder wnd(normalWindow);
    void *once = wnd.newTimer(1), *again = wnd.newTimer(2), *posted = wnd.newTimer(3);
    EXPECT_TRUE(onWorker([&] { return wnd.startTimer(once, 0, true) && wnd.startTimer(again, 1, false); }));
    // join() blocks this thread, so PostTimer must return without waiting for it; the timer fires
    // once events are handled again.
    std::thread([&] { gui().PostTimer(posted, 0); }).join();
    ASSERT_TRUE(eventually([&] { return std::ranges::count(wnd.events, "timer 2") > 3; }));
    wnd.stopTimer(again);
    EXPECT_EQ(std::ranges::count(wnd.events, "timer 1"), 1);
    EXPECT_EQ(std::ranges::count(wnd.take(), "timer 3"), 1);
    // The timer is deleted while its post is still waiting, and the waiting post must then come to
    // nothing.
    gui().PostTimer(posted, 0);
    wnd.deleteTimer(posted);
    QTest::qWait(10);
    EXPECT_THAT(wnd.events, IsEmpty());
    // Deleting a null timer is allowed. The cast gives the list a single type to deduce.
    for (void* timer : {once, again, static_cast<void*>(nullptr)}) wnd.deleteTimer(timer);
}

TEST(Window, WindowAndWidgetMayGoInEitherOrder) {
    auto parent = std::make_unique<Recorder>(normalWindow);
    Recorder button(0, "Button", parent.get()), child(styleChild, "", parent.get()), destroyed(normalWindow);
    GenWnd borrower;
    parent->showNow();
    borrower.SetHandle(&gui(), parent->GetHandle());
    EXPECT_EQ(borrower.handle, parent->handle);
    void* timer = parent->newTimer(1);
    // The timer is due at once, but its window is gone before any event is handled.
    parent->startTimer(timer, 0, false);

    const QPointer widget = parent->widget();
    parent.reset();
    // The widget outlives its window until events are handled, and until then it is only hidden.
    EXPECT_FALSE(widget->isVisible());
    QTest::mouseClick(button.widget(), Qt::LeftButton); // nobody is there to hear it
    handleEvents();
    // Once the widget is deleted, its child widgets are gone too, and the windows that pointed to
    // them hold null handles.
    EXPECT_FALSE(widget || button.handle || borrower.handle);
    EXPECT_THAT(child.events, testing::Contains("destroy"));
    EXPECT_EQ(button.Show(), 0);
    // A timer can be deleted through another window after the one that made it has gone.
    button.deleteTimer(timer);

    borrower.SetHandle(&gui(), destroyed.GetHandle());
    borrower.Release();
    EXPECT_EQ(destroyed.DestroyWnd(), -1);
    handleEvents();
    EXPECT_EQ(destroyed.GetKind(), 1000);
    // The handle is still set after DestroyWnd, so a non-null handle doesn't show that the window
    // is still in use.
    EXPECT_TRUE(destroyed.handle);
    borrower.SetHandle(&gui(), &borrower); // no window's
    EXPECT_FALSE(borrower.handle);

    struct SelfDeleting : Recorder {
        using Recorder::Recorder;
        // Ends the window in the middle of its own callback, while the event is still being
        // handled.
        int OnKeyUp(int) override { return DestroyWnd(); }
    };
    auto* last = new SelfDeleting(normalWindow);
    last->SetKind(kindSelfDeleting);
    const QPointer lastWidget = last->widget();
    // Releasing Ctrl+C would call OnChar after OnKeyUp, so the link must notice in between that
    // the window has gone. From here on only lastWidget is read, not last.
    QKeyEvent copy(QEvent::KeyRelease, Qt::Key_C, Qt::ControlModifier);
    QApplication::sendEvent(lastWidget, &copy);
    handleEvents();
    EXPECT_FALSE(lastWidget);
}

} // namespace
