// Chooses a window's widget by its class name and sets it up.

#include "gui/controls.h"
#include "gui/qt_gui_handler.h"
#include "gui/windows.h"

#include <string_view>

using namespace MN_GUI;

namespace {

// Carries the arguments of CreateWnd to the function that makes the widget. Those that take it by
// reference may change the place and the minimum sizes, and CreateWnd goes on with the changed
// values.
struct Request {
    GenWnd* wnd;
    QWidget* parent;
    const char* title;
    int style, exStyle, id;
    Rect place;
    int minWidth, minHeight;
};

struct Made {
    QWidget* widget;
    WindowKind kind;
};

// Uses the position only if both coordinates are given, and the size only if both measures are
// positive. A width of 90 without a height therefore changes nothing here; CreateWnd fills in the
// missing height later.
void place(QWidget& widget, const Rect& wanted) {
    const bool hasPosition = wanted.x != unspecified && wanted.y != unspecified;
    const QPoint position = hasPosition ? QPoint(wanted.x, wanted.y) : widget.pos();
    if (wanted.width > 0 && wanted.height > 0)
        widget.setGeometry(QRect(position, QSize(wanted.width, wanted.height)));
    else if (hasPosition)
        widget.move(position);
}

template<class Control> Control* newControl(const Request& request) {
    auto* control = new Control(request.wnd, request.parent, request.id);
    place(*control, request.place);
    return control;
}

template<class Control> Control* newControlWithTitle(const Request& request) {
    auto* control = newControl<Control>(request);
    control->setText(QString::fromLatin1(request.title));
    return control;
}

Made makeButton(const Request& request) {
    auto* button = newControlWithTitle<QButtonWnd>(request);
    button->setFlat(request.style & styleFlatButton);
    return {button, kindButton};
}

// A combo box keeps the size that Qt gives it.
Made makeComboBox(Request request) {
    // This is a copy, so CreateWnd still sees the size that was asked for. If both measures were
    // given, it won't resize the box.
    request.place.width = request.place.height = unspecified;
    return {newControl<QComboBoxWnd>(request), kindComboBox};
}

// Writes its size into the caller's request, so that CreateWnd finds both measures given and
// doesn't resize the dialog to its hint.
Made makeDialog(Request& request) {
    constexpr QSize size(300, 80); // of every dialog, whatever size was asked for
    request.place.width = size.width();
    request.place.height = size.height();
    auto* dialog = new QDialogWindow(request.wnd, request.parent);
    dialog->setWindowTitle(QString::fromUtf8(request.title));
    place(*dialog, request.place);
    // Other dialogs start with the same size but may be resized afterwards.
    if (request.exStyle & exStyleTool || request.style & styleToolDialog) dialog->setFixedSize(size);
    return {dialog, kindDialog};
}

Qt::WindowFlags getWindowFlags(const Request& request, bool isTopLevel) {
    static constexpr std::pair<WindowStyle, Qt::WindowFlags> hints[] = {
        {styleMinimizeButton, Qt::WindowMinimizeButtonHint},
        {styleMaximizeButton, Qt::WindowMaximizeButtonHint},
        {styleSystemMenu, Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint},
        {styleTitle, Qt::WindowTitleHint},
        {styleStaysOnTop, Qt::WindowStaysOnTopHint},
        {styleFrameless, Qt::FramelessWindowHint},
    };
    // Switches off Qt's default title bar hints, so a window shows only the buttons and title its
    // style asks for.
    Qt::WindowFlags flags = Qt::CustomizeWindowHint;
    if (isTopLevel) flags |= Qt::Window;
    if (request.exStyle & exStyleTool) flags |= Qt::Tool;
    if (isTopLevel && !(request.style & styleResizable)) flags |= Qt::Tool | Qt::MSWindowsFixedSizeDialogHint;
    for (const auto& [style, hint] : hints)
        if (request.style & style) flags |= hint;
    return flags;
}

// Each scroll bar raises the minimum in its own direction to the bar's size hint, unless a larger
// minimum was asked for. CreateWnd applies the result.
template<class Window> QWidget* newPlainWindow(Request& request, Qt::WindowFlags flags) {
    auto* window = new Window(request.wnd, request.parent, flags);
    place(*window, request.place);
    if (request.style & styleHorzScrollbar)
        request.minWidth =
            std::max(request.minWidth, window->addScrollbar(scrollbarHorizontal)->sizeHint().width());
    if (request.style & styleVertScrollbar)
        request.minHeight =
            std::max(request.minHeight, window->addScrollbar(scrollbarVertical)->sizeHint().height());
    // A window that is both bordered and resizable gets the margin of the resizable frame.
    if (request.style & (styleBorder | styleResizable)) {
        const int margin =
            request.wnd->GetSystemMetric(request.style & styleResizable ? metricResizableFrame : metricFrame);
        window->setContentsMargins(margin, margin, margin, margin);
    }
    return window;
}

Made makePlainWindow(Request& request) {
    // The child style wins if both are set, and a window with neither style becomes a child too.
    const bool isTopLevel = request.style & styleTopLevel && !(request.style & styleChild);
    const Qt::WindowFlags flags = getWindowFlags(request, isTopLevel);
    if (!isTopLevel) return {newPlainWindow<QChildWindow>(request, flags), kindChild};
    QWidget* window = newPlainWindow<QOverlappedWindow>(request, flags);
    window->setWindowTitle(QString::fromUtf8(request.title));
    return {window, kindTopLevel};
}

// Names must match exactly, including case. An empty or unknown name gives a plain window, for
// which the style decides between child and top-level.
Made makeWidget(std::string_view className, Request& request) {
    if (className == "Dialog") return makeDialog(request);
    if (className == "Static") return {newControlWithTitle<QStaticWnd>(request), kindStatic};
    if (className == "Button") return makeButton(request);
    if (className == "ReportView") return {newControl<QListViewWnd>(request), kindReportView};
    if (className == "GridView") return {newControl<QGridViewWnd>(request), kindGridView};
    if (className == "EditBox") return {newControl<QEditBoxWnd>(request), kindEditBox};
    if (className == "CheckBox") return {newControlWithTitle<QCheckBoxWnd>(request), kindCheckBox};
    if (className == "ComboBox") return makeComboBox(request);
    return makePlainWindow(request);
}

} // namespace

int QtGuiHandler::CreateWnd(Wnd* wnd, Wnd* parent, const char* title, int style, int exStyle, int id, int x,
                            int y, int width, int height, int minWidth, int minHeight) {
    Request request{wnd, widgetOf(parent),      title,    style,    exStyle,
                    id,  {x, y, width, height}, minWidth, minHeight};
    // Set before the widget is made, since a plain window already asks wnd for a system metric
    // during that step.
    wnd->handler = this;
    Made made{};
    try {
        made = makeWidget(wnd->className, request);
    } catch (const std::bad_alloc&) {
        // Kind and handle haven't been assigned yet at this point; the handler is taken back so
        // that wnd is left without one.
        ReleaseWnd(wnd);
        wnd->handler = nullptr;
        return -1;
    }
    wnd->kind = made.kind;
    // The calls below get only wnd, so the handle must be in place before they can reach the
    // widget.
    wnd->handle = made.widget;

    const Rect& asked = request.place;
    // Only a missing measure comes from the hint: 90 by unspecified with a hint of 40 by 17
    // becomes 90 by 17.
    if (asked.width == unspecified || asked.height == unspecified) {
        const QSize hint = made.widget->sizeHint();
        Resize(wnd, asked.width == unspecified ? hint.width() : asked.width,
               asked.height == unspecified ? hint.height() : asked.height);
    }
    // A minimum given in one direction only is dropped.
    if (request.minWidth != unspecified && request.minHeight != unspecified)
        SetMinSize(wnd, request.minWidth, request.minHeight);
    wnd->parent = parent;
    // Comes last, so that the callback finds the widget, its size and the parent in place.
    wnd->OnCreate();
    return 0;
}
