/*
 * Turns the Qt events of a widget into callbacks of the GenWnd behind it, and paints and scrolls
 * on its behalf. WindowLink ties the two together: self is the widget, and wnd is null once the
 * window has gone. State changes go through handleEvent, mouse and keys through handleInput, and
 * both reduce Qt's event objects to plain numbers before calling wnd. Scroll bars are child
 * widgets along the right and bottom edges, which have to be laid out again whenever the widget is
 * resized or scrolled or a bar's range changes.
 */
#include "gui/windows.h"

#include "gui/painting.h"

#include <QScopedValueRollback>

using namespace MN_GUI;

namespace {

// The keypad modifier picks the column, so Home gives keypadHome on the keypad and keyHome
// elsewhere.
int translateKey(const QKeyEvent& event) {
    static constexpr struct {
        Qt::Key key;
        KeyCode code, onKeypad;
    } keys[] = {
        {Qt::Key_Space, keySpace, keySpace},
        {Qt::Key_Plus, keyPlus, keypadPlus},
        {Qt::Key_Minus, keyMinus, keypadMinus},
        {Qt::Key_multiply, keyMultiply, keypadMultiply},
        {Qt::Key_division, keyDivide, keypadDivide},
        {Qt::Key_Escape, keyEscape, keyEscape},
        {Qt::Key_Tab, keyTab, keyTab},
        {Qt::Key_Backspace, keyBackspace, keyBackspace},
        {Qt::Key_Return, keyReturn, keyReturn},
        {Qt::Key_Delete, keyDelete, keyDelete},
        {Qt::Key_Home, keyHome, keypadHome},
        {Qt::Key_End, keyEnd, keypadEnd},
        {Qt::Key_Left, keyLeft, keypadLeft},
        {Qt::Key_Up, keyUp, keypadUp},
        {Qt::Key_Right, keyRight, keypadRight},
        {Qt::Key_Down, keyDown, keypadDown},
        {Qt::Key_PageUp, keyPageUp, keypadPageUp},
        {Qt::Key_PageDown, keyPageDown, keypadPageDown},
        {Qt::Key_Shift, keyShift, keyShift},
        {Qt::Key_Control, keyControl, keyControl},
        {Qt::Key_Alt, keyAlt, keyAlt},
    };
    for (const auto& row : keys)
        if (row.key == event.key()) return event.modifiers() & Qt::KeypadModifier ? row.onKeypad : row.code;
    // Keys without a row keep Qt's number, which for letters is the capital's ASCII code: Key_A
    // gives 65 with or without Shift.
    return event.key();
}

} // namespace

// --- events. Any of them may end the window: wnd is tested again after each.

bool WindowLink::handleEvent(QEvent& event) {
    if (!wnd) return false;
    switch (event.type()) {
    case QEvent::Resize: {
        const QSize size = static_cast<QResizeEvent&>(event).size();
        wnd->OnSize(size.width(), size.height());
        // OnSize may have ended the window; layOutScrollbars tests wnd itself.
        layOutScrollbars();
        event.accept();
        return true;
    }
    case QEvent::Close:
        // An ignored close event leaves the widget open, so whether the window closes is up to
        // OnClose.
        event.ignore();
        wnd->OnClose();
        return true;
    case QEvent::FocusOut:
        wnd->OnKillFocus();
        return false;
    case QEvent::Show:
        // The result, which can refuse a call of Show(), has no effect here.
        wnd->OnShow();
        return false;
    case QEvent::Hide:
        wnd->OnHide();
        return false;
    case QEvent::WindowActivate:
    case QEvent::WindowDeactivate:
        wnd->OnActivate(event.type() == QEvent::WindowActivate);
        return false;
    case QEvent::Enter:
        // Reports the place and modifiers of the last move instead of those of this event.
        send(&GenWnd::OnMouseEnter, lastMove);
        return false;
    case QEvent::Leave:
        send(&GenWnd::OnMouseLeave, lastMove);
        return false;
    default:
        return false;
    }
}

void WindowLink::handleInput(QEvent& event) {
    if (!wnd) return;
    switch (event.type()) {
    case QEvent::MouseMove:
        lastMove = stateOf(event);
        return send(&GenWnd::OnMouseMove, lastMove);
    case QEvent::MouseButtonPress:
        return sendButton(event, &GenWnd::OnLButtonDown, &GenWnd::OnMButtonDown, &GenWnd::OnRButtonDown);
    case QEvent::MouseButtonRelease:
        return sendButton(event, &GenWnd::OnLButtonUp, &GenWnd::OnMButtonUp, &GenWnd::OnRButtonUp);
    case QEvent::MouseButtonDblClick:
        return sendButton(event, &GenWnd::OnLButtonDblClk, &GenWnd::OnMButtonDblClk,
                          &GenWnd::OnRButtonDblClk);
    case QEvent::Wheel: {
        const MouseState mouse = stateOf(event);
        // Only vertical turning counts; one notch of a common wheel is 120, negative towards the
        // user.
        wnd->OnMouseWheel(static_cast<QWheelEvent&>(event).angleDelta().y(), mouse.x, mouse.y);
        return;
    }
    case QEvent::KeyPress:
        wnd->OnKeyDown(translateKey(static_cast<QKeyEvent&>(event)));
        return;
    case QEvent::KeyRelease: {
        const auto& key = static_cast<QKeyEvent&>(event);
        wnd->OnKeyUp(translateKey(key));
        // OnKeyUp may have destroyed the window, so wnd is tested again. The modifiers must equal
        // Control exactly; Ctrl+Shift+C doesn't count.
        if (wnd && key.modifiers() == Qt::ControlModifier && key.key() == Qt::Key_C) wnd->OnChar(keyCopy);
        return;
    }
    default:
        return;
    }
}

WindowLink::MouseState WindowLink::stateOf(const QEvent& event) {
    // The cast holds for mouse and wheel events only, so no other kind may be passed in.
    const auto& mouse = static_cast<const QSinglePointEvent&>(event);
    const QPoint at = mouse.position().toPoint();
    return {at.x(), at.y(), mouse.modifiers().testFlag(Qt::ControlModifier),
            mouse.modifiers().testFlag(Qt::ShiftModifier)};
}

// Doesn't test wnd: callers must have done so since the last callback.
void WindowLink::send(MouseEvent event, const MouseState& mouse) {
    (wnd->*event)(mouse.x, mouse.y, mouse.control, mouse.shift);
}

void WindowLink::sendButton(const QEvent& event, MouseEvent left, MouseEvent middle, MouseEvent right) {
    // An event names a single button, so at most one callback runs and wnd needs no test in
    // between. Further buttons, such as back, are dropped.
    const Qt::MouseButton button = static_cast<const QMouseEvent&>(event).button();
    if (button == Qt::LeftButton) send(left, stateOf(event));
    if (button == Qt::MiddleButton) send(middle, stateOf(event));
    if (button == Qt::RightButton) send(right, stateOf(event));
}

// --- painting

void WindowLink::paint(const QPaintEvent& event) {
    // A window that reads its own pixels while it paints would come back here without end.
    if (isPainting || !wnd || !wnd->WantsPaint()) return;
    // Resets the flag on every way out. Being declared first, it is undone last, after the painter
    // has ended.
    QScopedValueRollback painting(isPainting, true);
    QPainter painter(&self);
    QPaintStruct paintStruct(painter);
    updateRegion = event.region();
    // A result other than 0 asks for the default background. The window may end in this callback,
    // so OnPaint has a test of its own.
    if (wnd && wnd->OnEraseBackground(&paintStruct)) eraseBackground(painter, event.rect());
    if (wnd) wnd->OnPaint(&paintStruct);
}

void WindowLink::eraseBackground(QPainter& painter, const QRect& damaged) { painter.eraseRect(damaged); }

// Fills the whole widget with the button colour, whatever part is damaged; Qt clips the drawing to
// the damaged region. The pen gets the same colour, so that no outline shows.
void QChildWindow::eraseBackground(QPainter& painter, const QRect&) {
    if (!wnd) return;
    const int colour = wnd->GetSysColor(colorButton);
    QPaintStruct paintStruct(painter);
    paintStruct.SetBrush(colour);
    paintStruct.SetPen(colour, 1);
    paintStruct.DrawRect(0, 0, width(), height());
}

// --- scroll bars

QScrollBar* WindowLink::addScrollbar(ScrollbarType type) {
    auto* bar = new QScrollBar(type == scrollbarHorizontal ? Qt::Horizontal : Qt::Vertical, &self);
    // With self as the context, the connection ends with the widget. The window may go earlier,
    // hence the test of wnd.
    QObject::connect(bar, &QScrollBar::valueChanged, &self, [this, type](int value) {
        if (wnd) wnd->OnScroll(type, value);
    });
    return scrollbar(type).bar = bar;
}

void WindowLink::setScrollbar(int type, int position, int page, int range) {
    constexpr int stepsInRange = 25;
    // Stored before the test for a bar, so getScrollbar can return the page even where there is
    // none.
    scrollbar(type).page = page;
    QScrollBar* bar = scrollbar(type).bar;
    if (!bar) return;
    // The position is that of the page's start, so it ends one page before the range does: 100
    // with a page of 20 gives 0 to 80.
    bar->setRange(0, range - page);
    bar->setPageStep(page);
    bar->setSingleStep(range / stepsInRange);
    // Must follow setRange, which bounds it. A changed value calls OnScroll through the connection
    // made in addScrollbar.
    bar->setSliderPosition(position);
    bar->setVisible(page != range);
    layOutScrollbars();
}

void WindowLink::getScrollbar(int type, int* position, int* page, int* extent) {
    *page = scrollbar(type).page;
    const QScrollBar* bar = scrollbar(type).bar;
    // Without a bar, position and extent stay as the caller set them.
    if (!bar) return;
    *position = bar->sliderPosition();
    *extent = bar->maximum() - bar->minimum();
}

void WindowLink::scrollContents(int dx, int dy) {
    // In a direction without a bar nothing moves, whatever distance is given.
    self.scroll(horizontal.bar ? horizontal.bar->value() + dx : 0,
                vertical.bar ? vertical.bar->value() + dy : 0);
    // scroll() moves all child widgets, the bars included, so they are put back to the edges.
    layOutScrollbars();
    self.repaint();
}

void WindowLink::layOutScrollbars() {
    if (!wnd || !(horizontal.bar || vertical.bar)) return;
    const int extent = wnd->GetSystemMetric(metricScrollbarWidth);
    if (vertical.bar) {
        vertical.bar->setGeometry(self.width() - extent, 0, extent, self.height());
        vertical.bar->update();
    }
    if (horizontal.bar) {
        // The vertical bar keeps the full height and the horizontal one gives up the corner.
        // isVisibleTo() gives the right answer even before the window itself is shown.
        const int corner = vertical.bar && vertical.bar->isVisibleTo(&self) ? extent : 0;
        horizontal.bar->setGeometry(0, self.height() - extent, self.width() - corner, extent);
        horizontal.bar->update();
    }
}
