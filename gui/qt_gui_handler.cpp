// The operations on windows that are there. See window_creation.cpp and dialogs.cpp for the others.

#include "gui/qt_gui_handler.h"

#include "gui/controls.h"
#include "gui/menu.h"
#include "gui/painting.h"
#include "gui/windows.h"
#include "sdk/text/format.h"

#include <QApplication>
#include <QCommonStyle>
#include <QScreen>
#include <QTimer>

using namespace MN_GUI;

namespace {

// A timer that its window can outlive and that can outlive its window. WndLink supplies wnd, and
// onCut stops the ticking when that link is cut, but the object itself stays until DeleteTimer
// deletes it.
class QTimerObject : public QTimer, private WndLink {
public:
    QTimerObject(GenWnd* owner, int id) : WndLink(owner) {
        // The lambda holds this and reads wnd at each tick, so a timeout that comes when the link
        // has no window calls nothing. Passing this as context also ends the connection together
        // with the timer.
        connect(this, &QTimer::timeout, this, [this, id] {
            if (wnd) wnd->OnTimer(id);
        });
    }

    // Carries the interval of PostTimer to the timer. customEvent casts whatever it gets to Start
    // without looking at the type, so no other custom event may be posted to this object.
    struct Start : QEvent {
        explicit Start(int milliseconds) : QEvent(User), milliseconds(milliseconds) {}
        const int milliseconds;
    };

private:
    void customEvent(QEvent* event) override {
        // A posted start gives one tick, even if StartTimer made the timer a repeating one before.
        // A second start before that tick only begins the wait anew.
        setSingleShot(true);
        start(static_cast<Start*>(event)->milliseconds);
    }
    void onCut() override { stop(); }
};

// Null for dialogs, controls and destroyed windows.
WindowLink* plainWindow(GenWnd* wnd) {
    return wnd->kind == kindTopLevel || wnd->kind == kindChild ? widgetAs<WindowLink>(wnd) : nullptr;
}

// Null at least for destroyed windows, so callers test the result before they use it.
ControlLink* control(GenWnd* wnd) {
    return wnd->kind != kindDestroyed ? widgetAs<ControlLink>(wnd) : nullptr;
}

// Returns the 0 of a successful operation, so that a getter can hand its result straight on. Both
// pointers are written without a test and must not be null.
int store(const QPoint& point, int* x, int* y) {
    *x = point.x();
    *y = point.y();
    return 0;
}

int store(const QSize& size, int* w, int* h) { return store(QPoint(size.width(), size.height()), w, h); }

// Changes one role in a copy of the palette and sets the copy back, which leaves the other roles
// as they were. QColor ignores the top byte of a QRgb: 0xFF8000 becomes an opaque colour with red
// 255, green 128 and blue 0.
int setPaletteColor(QWidget* widget, QPalette::ColorRole role, int colour) {
    QPalette palette = widget->palette();
    palette.setColor(role, QColor(QRgb(colour)));
    widget->setPalette(palette);
    return 0;
}

} // namespace

// --- threads

bool QtGuiHandler::InitGuiThread(int) { return guiThread.start(); }

void QtGuiHandler::Execute(ExecuteCallback* callback, int) {
    if (callback) guiThread.execute(*callback);
}

void QtGuiHandler::RegisterMessageLoop(MessageLoop* loop) { guiThread.addLoop(loop); }
void QtGuiHandler::UnregisterMessageLoop(MessageLoop* loop) { guiThread.removeLoop(loop); }

// --- life

int QtGuiHandler::DestroyWnd(Wnd* wnd) {
    // Only marks the window; nothing is deleted here. From now on plainWindow() and control() give
    // null for it, so scrolling and Exec do nothing, GetWindowID gives 0 and the text operations
    // return -1.
    wnd->kind = kindDestroyed;
    return 0;
}

void QtGuiHandler::ReleaseWnd(Wnd* wnd) {
    // The handle is cleared before the links are cut, so what runs during the cut no longer finds
    // it.
    wnd->handle = nullptr;
    WndLink::cutAll(wnd);
}

void* QtGuiHandler::GetHandle(Wnd* wnd) {
    QWidget* widget = widgetOf(wnd);
    // winId() makes Qt create a native window for a widget that has none yet, so asking for the
    // handle is not free of effects.
    return widget ? reinterpret_cast<void*>(widget->winId()) : nullptr;
}

int QtGuiHandler::SetHandle(Wnd* wnd, void* native) {
    // QWidget::find knows only widgets of this process. For any other native handle it gives null,
    // and that is what borrowWidget then receives.
    borrowWidget(wnd, QWidget::find(reinterpret_cast<WId>(native)));
    return 0;
}

int QtGuiHandler::Reparent(Wnd* wnd, Wnd* newParent) {
    // Qt hides a widget when its parent changes, so a window that was visible needs Show
    // afterwards.
    widgetOf(wnd)->setParent(widgetOf(newParent));
    return 0;
}

int QtGuiHandler::GetWindowID(Wnd* wnd) {
    // A grid view reports 0, as a window without a control does, although Exec still reaches it
    // through control().
    return control(wnd) && wnd->kind != kindGridView ? control(wnd)->id : 0;
}

// --- state

int QtGuiHandler::Show(Wnd* wnd) {
    widgetOf(wnd)->show();
    return 0;
}

int QtGuiHandler::Hide(Wnd* wnd) {
    widgetOf(wnd)->hide();
    return 0;
}

int QtGuiHandler::Close(Wnd* wnd, int) {
    // The widget gets a close event and may refuse it; the 0 does not tell whether it closed.
    widgetOf(wnd)->close();
    return 0;
}

int QtGuiHandler::Enable(Wnd* wnd, bool enable) {
    widgetOf(wnd)->setEnabled(enable);
    return 0;
}

int QtGuiHandler::IsEnabled(Wnd* wnd) { return widgetOf(wnd)->isEnabled(); }
int QtGuiHandler::IsVisible(Wnd* wnd) { return widgetOf(wnd)->isVisible(); }

int QtGuiHandler::IsChecked(Wnd* wnd) {
    // Widgets that are not buttons count as unchecked, and SetChecked passes over them.
    const auto* button = widgetAs<QAbstractButton>(wnd);
    return button && button->isChecked();
}

int QtGuiHandler::SetChecked(Wnd* wnd, int checked) {
    if (auto* button = widgetAs<QAbstractButton>(wnd)) button->setChecked(checked != 0);
    return 0;
}

intptr_t QtGuiHandler::Exec(Wnd* wnd, int message, intptr_t wParam, intptr_t lParam) {
    // The control gives the number its meaning: message 2 adds an entry to a combo box but a
    // column to a report view.
    return control(wnd) ? control(wnd)->handleMessage(message, wParam, lParam) : 0;
}

// --- looks

int QtGuiHandler::SetIcon(Wnd* wnd, IconRecord* icon, int*) {
    widgetOf(wnd)->setWindowIcon(QPixmap(QString::fromUtf8(icon->fileName)));
    return 0;
}

int QtGuiHandler::SetToolTip(Wnd* wnd, const char* text) {
    widgetOf(wnd)->setToolTip(QString::fromUtf8(text));
    return 0;
}

// The Qt property that holds the text of a kind; null: it has none.
static const char* textProperty(int kind) {
    // These must be names that Qt declares for the widget. setProperty with an unknown name would
    // quietly add a dynamic property and change nothing on the screen.
    if (kind == kindStatic || kind == kindEditBox) return "text";
    return kind == kindTopLevel || kind == kindChild ? "windowTitle" : nullptr;
}

int QtGuiHandler::SetWindowText(Wnd* wnd, const char* text) {
    const char* property = textProperty(wnd->kind);
    if (!property) return -1;
    widgetOf(wnd)->setProperty(property, QString::fromUtf8(text));
    return 0;
}

int QtGuiHandler::GetWindowText(Wnd* wnd, char* buffer, int size) {
    const char* property = textProperty(wnd->kind);
    if (!property) return -1;
    // The bytes are kept in a named variable because constData() points into them. With a null
    // buffer nothing is copied and the result is still 0.
    const QByteArray text = widgetOf(wnd)->property(property).toString().toUtf8();
    if (buffer) KUtils::copyString(buffer, text.constData(), size);
    return 0;
}

int QtGuiHandler::SetBackgroundColor(Wnd* wnd, int colour) {
    // noColor leaves the palette as it is and counts as success.
    return colour == noColor ? 0 : setPaletteColor(widgetOf(wnd), QPalette::Window, colour);
}

int QtGuiHandler::SetForegroundColor(Wnd* wnd, int colour) {
    return setPaletteColor(widgetOf(wnd), QPalette::WindowText, colour);
}

// --- mouse and keys

int QtGuiHandler::CaptureMouse(Wnd* wnd) {
    // Qt sends all mouse events to this widget until releaseMouse(), so every capture needs its
    // ReleaseMouse.
    widgetOf(wnd)->grabMouse();
    return 0;
}

int QtGuiHandler::ReleaseMouse(Wnd* wnd) {
    widgetOf(wnd)->releaseMouse();
    return 0;
}

int QtGuiHandler::SetFocus(Wnd* wnd) {
    widgetOf(wnd)->setFocus(Qt::OtherFocusReason);
    return 0;
}

int QtGuiHandler::SetCursor(Wnd* wnd, int type) {
    // The order must follow the constants from cursorWait to cursorSizeAll, since the distance
    // from cursorWait is the index: cursorWait + 2 gives the open hand. Types outside that range
    // get the arrow.
    constexpr Qt::CursorShape shapes[] = {Qt::WaitCursor, Qt::CrossCursor, Qt::OpenHandCursor,
                                          Qt::SizeAllCursor};
    const bool isKnown = type >= cursorWait && type <= cursorSizeAll;
    widgetOf(wnd)->setCursor(isKnown ? shapes[type - cursorWait] : Qt::ArrowCursor);
    return 0;
}

int QtGuiHandler::ClientToScreen(Wnd* wnd, int* x, int* y) {
    // x and y are input and output. The QPoint has read both before store() overwrites them: (5,
    // 5) in a widget whose corner is at (100, 50) on the screen becomes (105, 55).
    return store(widgetOf(wnd)->mapToGlobal(QPoint(*x, *y)), x, y);
}

int QtGuiHandler::ScreenToClient(Wnd* wnd, int* x, int* y) {
    return store(widgetOf(wnd)->mapFromGlobal(QPoint(*x, *y)), x, y);
}

int QtGuiHandler::SetCursorPos(Wnd*, int x, int y) {
    QCursor::setPos(x, y);
    return 0;
}

int QtGuiHandler::GetCursorPos(Wnd*, int* x, int* y) { return store(QCursor::pos(), x, y); }

// --- place and size

// A window that its user has maximized stays so.
int QtGuiHandler::Resize(Wnd* wnd, int w, int h) {
    QWidget* widget = widgetOf(wnd);
    if (!widget->isMaximized() && !widget->isFullScreen()) widget->resize(w, h);
    return 0;
}

int QtGuiHandler::SetClientSize(Wnd* wnd, int w, int h) {
    QWidget* widget = widgetOf(wnd);
    // A fixed size sets minimum and maximum alike, and setGeometry obeys these limits. So they
    // have to move first: a tool window fixed at 200 x 100 would otherwise not grow to 300 x 150.
    // Qt::Tool consists of several bits and testFlag wants them all, so a plain dialog does not
    // match.
    if (widget->windowFlags().testFlag(Qt::Tool)) widget->setFixedSize(w, h);
    widget->setGeometry(QRect(widget->geometry().topLeft(), QSize(w, h)));
    return 0;
}

int QtGuiHandler::SetMinSize(Wnd* wnd, int w, int h) {
    widgetOf(wnd)->setMinimumSize(w, h);
    return 0;
}

int QtGuiHandler::Move(Wnd* wnd, int x, int y) {
    widgetOf(wnd)->move(x, y);
    return 0;
}

int QtGuiHandler::SizeMove(Wnd* wnd, int x, int y, int w, int h) {
    QWidget* widget = widgetOf(wnd);
    // For a window with a frame, setGeometry places the area inside it, while move() in Move
    // places the frame's corner.
    widget->setGeometry(x, y, w, h);
    // Tells a layout that holds the widget to look at its size again.
    widget->updateGeometry();
    widget->update();
    return 0;
}

int QtGuiHandler::GetClientSize(Wnd* wnd, int* w, int* h) {
    // geometry() leaves out the window frame, and so does size(), so this gives the same numbers
    // as GetSize.
    return store(widgetOf(wnd)->geometry().size(), w, h);
}
int QtGuiHandler::GetSize(Wnd* wnd, int* w, int* h) { return store(widgetOf(wnd)->size(), w, h); }

int QtGuiHandler::GetRect(Wnd* wnd, int* x, int* y, int* w, int* h) {
    // pos() counts the frame of a window, as move() does, so x and y can be given back to Move.
    store(widgetOf(wnd)->pos(), x, y);
    return GetSize(wnd, w, h);
}

// --- scrolling

int QtGuiHandler::ScrollContents(Wnd* wnd, int dx, int dy) {
    if (WindowLink* window = plainWindow(wnd)) window->scrollContents(dx, dy);
    return 0;
}

int QtGuiHandler::SetScrollbar(Wnd* wnd, int type, int position, int page, int range, int) {
    if (WindowLink* window = plainWindow(wnd)) window->setScrollbar(type, position, page, range);
    return 0;
}

int QtGuiHandler::GetScrollbar(Wnd* wnd, int type, int* position, int* page, int* extent) {
    // For other kinds the three outputs stay untouched, so the caller has to give them values
    // beforehand.
    if (WindowLink* window = plainWindow(wnd)) window->getScrollbar(type, position, page, extent);
    return 0;
}

// --- painting

int QtGuiHandler::InvalidateRect(Wnd* wnd, Rect* rect, int) { return Redraw(wnd, rect); }

int QtGuiHandler::Redraw(Wnd* wnd, Rect* rect) {
    QWidget* widget = widgetOf(wnd);
    // The hook runs before the rectangle is converted, so a change it makes to it would count. A
    // null rect skips the hook and redraws the whole widget.
    if (rect) wnd->InvalidateHook(rect);
    widget->update(rect ? toQRect(*rect) : widget->rect());
    return 0;
}

int QtGuiHandler::GetUpdateRect(Wnd* wnd, Rect* rect) {
    *rect = toRect(widgetOf(wnd)->visibleRegion().boundingRect());
    return 0;
}

int QtGuiHandler::EnumUpdateRects(Wnd* wnd, PaintStruct*, UpdateRectsCallback* callback) {
    const WindowLink* window = plainWindow(wnd);
    // Plain windows keep an update region of their own; for the rest everything visible counts as
    // needing paint.
    const QRegion region = window ? window->getUpdateRegion() : widgetOf(wnd)->visibleRegion();
    for (const QRect& part : region) {
        Rect rect = toRect(part);
        // Rounds the width up to a multiple of four: 5 becomes 8 and 8 stays 8. The rectangle can
        // thus reach up to three pixels beyond the region on the right.
        rect.width = (rect.width + 3) / 4 * 4;
        // The rectangle is a local one, so the callback must copy what it wants to keep.
        callback->process(&rect);
    }
    return 0;
}

PaintStruct* QtGuiHandler::NewPaintStruct(int w, int h) {
    return askGuiThread([&] { return newOffScreenPaintStruct(w, h); });
}

PaintStruct* QtGuiHandler::ReleasePaintStruct(PaintStruct* paint) {
    // The cast is not checked: only a paint struct that really is a QPaintStruct, as
    // NewPaintStruct makes them, may come here.
    onGuiThread(*this, [&] { delete static_cast<QPaintStruct*>(paint); });
    return paint;
}

unsigned char* QtGuiHandler::LoadImage(const char* file, int* w, int* h) {
    const QImage image(QString::fromUtf8(file));
    // Computed in 64 bits so that the limit below can work: 40000 x 40000 x 3 is 4,800,000,000,
    // which 32 bits would wrap to 505,032,704. A file that cannot be read gives an image of 0 x 0
    // and so a size of 0.
    const uint64_t size = uint64_t(image.width()) * uint64_t(image.height()) * 3;
    // The caller owns the buffer and has to release it with free(), not delete[].
    auto* rgb = static_cast<unsigned char*>(size > 0 && size <= UINT32_MAX ? std::malloc(size) : nullptr);
    if (!rgb) return nullptr;
    // Written only once the buffer exists; after a null result w and h are unchanged.
    store(image.size(), w, h);
    copyPixels(image, rgb, *w, *h);
    return rgb;
}

// --- the system

int QtGuiHandler::GetSysColor(int index, int* colour) {
    constexpr QPalette::ColorRole roles[] = {QPalette::Button, QPalette::Shadow,     QPalette::Highlight,
                                             QPalette::Window, QPalette::WindowText, QPalette::Mid};
    // The colour constants themselves are the indices, so their values must match the places in
    // the table. Unknown ones get the text colour.
    const QPalette::ColorRole role =
        roles[index >= colorButton && index <= colorMid ? index : colorWindowText];
    *colour = askGuiThread([&] { return int(QApplication::palette().color(role).rgb() & RGB_MASK); });
    return 0;
}

int QtGuiHandler::GetSystemMetric(Wnd* wnd, int index) {
    return askGuiThread([&] {
        const QWidget* widget = widgetOf(wnd);
        const auto ofStyle = [&](QStyle::PixelMetric metric) {
            // The metric comes from the widget's own style where there is one, else from Qt's
            // common base style.
            return widget ? widget->style()->pixelMetric(metric, nullptr, widget)
                          : QCommonStyle().pixelMetric(metric);
        };
        // Null when no screen is connected; width and height are then 0.
        const QScreen* screen = QGuiApplication::primaryScreen();
        switch (index) {
        case metricScreenWidth:
            return screen ? screen->geometry().width() : 0;
        case metricScreenHeight:
            return screen ? screen->geometry().height() : 0;
        case metricTitleBar:
            return ofStyle(QStyle::PM_TitleBarHeight);
        case metricResizableFrame:
            // Counts the frame on both sides: a width of 1 gives 2.
            return 2 * ofStyle(QStyle::PM_DefaultFrameWidth);
        case metricScrollbarWidth:
        case metricScrollbarHeight:
            return ofStyle(QStyle::PM_ScrollBarExtent);
        case metricFrame:
            return ofStyle(QStyle::PM_DefaultFrameWidth);
        default:
            return 0;
        }
    });
}

double QtGuiHandler::GetPixelRatio(Wnd* wnd) {
    return askGuiThread([&] {
        const QWidget* widget = widgetOf(wnd);
        // Without a widget this is the highest ratio among the screens.
        return widget ? widget->devicePixelRatio() : qApp->devicePixelRatio();
    });
}

int QtGuiHandler::GetDefaultFont(int, FontDesc* record) {
    return askGuiThread([&] {
        // A QFont made without arguments is the application's default font.
        QFont font;
        font.setStyleHint(QFont::System, QFont::PreferDefault);
        *record = toFontDesc(font);
        // Tells that the record was filled; askGuiThread gives 0 if the action was not run.
        return 1;
    });
}

// --- menus

Menu* QtGuiHandler::NewMenu(Wnd* owner) {
    return askGuiThread([&] { return new QMenuStruct(*this, owner); });
}

int QtGuiHandler::DeleteMenu(Wnd*, Menu* menu) {
    // Deleting null is allowed and does nothing.
    onGuiThread(*this, [&] { delete menu; });
    return 0;
}

void* QtGuiHandler::PopupMenu(Wnd* wnd, Menu* menu, int x, int y) {
    // Returns when the menu has closed. The position is relative to the window and is mapped to
    // the screen for Qt.
    return askUser([&] {
        const QWidget* widget = widgetOf(wnd);
        return widget && menu ? static_cast<QMenuStruct*>(menu)->popUp(widget->mapToGlobal(QPoint(x, y)))
                              : nullptr;
    });
}

// --- timers

void* QtGuiHandler::NewTimer(Wnd* wnd, int id) { return static_cast<QTimer*>(new QTimerObject(wnd, id)); }
// NewTimer turned a QTimer* into the void pointer, so it must come back as exactly that:
// QTimerObject has a second base, and a cast to another type could give a wrong address. The
// virtual destructor then destroys the whole object.
void QtGuiHandler::DeleteTimer(void* timer) { delete static_cast<QTimer*>(timer); }

bool QtGuiHandler::StartTimer(void* timer, int milliseconds, int singleShot) {
    if (!timer) return false;
    // Only the lowest bit counts: 1 and 3 give one tick, 0 and 2 repeat.
    static_cast<QTimer*>(timer)->setSingleShot(singleShot & 1);
    static_cast<QTimer*>(timer)->start(milliseconds);
    return true;
}

void QtGuiHandler::StopTimer(void* timer) {
    if (timer) static_cast<QTimer*>(timer)->stop();
}

// Qt drops what was posted to a timer that is deleted first.
void QtGuiHandler::PostTimer(void* timer, int milliseconds) {
    // Qt lets a QTimer be started only in its own thread. postEvent may be called from any, takes
    // over the event, and customEvent then starts the timer where it lives.
    if (timer)
        QCoreApplication::postEvent(static_cast<QTimer*>(timer), new QTimerObject::Start(milliseconds));
}
