#pragma once

// The widgets behind plain windows and dialogs: they turn Qt's events into the window's own.

#include "gui/wnd_link.h"

#include <QDialog>
#include <QFrame>
#include <QKeyEvent>
#include <QScrollBar>

// The part that is the same whatever the widget's class.
class WindowLink : public WidgetLink {
public:
    WindowLink(MN_GUI::GenWnd* wnd, QWidget* widget) : WidgetLink(wnd, widget), self(*widget) {}

    QScrollBar* addScrollbar(MN_GUI::ScrollbarType);
    void setScrollbar(int type, int position, int page, int range);
    void getScrollbar(int type, int* position, int* page, int* extent);
    void scrollContents(int dx, int dy);
    const QRegion& getUpdateRegion() const { return updateRegion; }

protected:
    bool handleEvent(QEvent&); // true: the widget's class has no more to do with it
    void handleInput(QEvent&);
    void paint(const QPaintEvent&);
    virtual void eraseBackground(QPainter&, const QRect& damaged);

private:
    struct Scrollbar {
        QScrollBar* bar = nullptr;
        int page = 0;
    };
    struct MouseState {
        int x = 0, y = 0;
        bool control = false, shift = false;
    };
    using MouseEvent = int (MN_GUI::GenWnd::*)(int x, int y, bool control, bool shift);

    Scrollbar& scrollbar(int type) { return type == MN_GUI::scrollbarHorizontal ? horizontal : vertical; }
    void layOutScrollbars();
    static MouseState stateOf(const QEvent&);
    void send(MouseEvent, const MouseState&);
    void sendButton(const QEvent&, MouseEvent left, MouseEvent middle, MouseEvent right);

    QWidget& self;
    Scrollbar horizontal, vertical;
    MouseState lastMove;
    QRegion updateRegion;
    bool isPainting = false;
};

template<class Base> class QEventWrapperWindow : public Base, public WindowLink {
public:
    QEventWrapperWindow(MN_GUI::GenWnd* wnd, QWidget* parent, Qt::WindowFlags flags = {})
        : Base(parent, flags), WindowLink(wnd, this) {
        this->setMouseTracking(true);
    }
    // Qt's own event for this comes when event() is no longer ours.
    ~QEventWrapperWindow() override {
        if (wnd) wnd->OnDestroy();
    }

protected:
    bool event(QEvent* event) override { return handleEvent(*event) || Base::event(event); }
    void paintEvent(QPaintEvent* event) override { paint(*event); }
    // Not from event(): the base keeps input from a disabled widget, and moves the focus at Tab.
    void mouseMoveEvent(QMouseEvent* event) override { handleInput(*event); }
    void mousePressEvent(QMouseEvent* event) override { handleInput(*event); }
    void mouseReleaseEvent(QMouseEvent* event) override { handleInput(*event); }
    void mouseDoubleClickEvent(QMouseEvent* event) override { handleInput(*event); }
    void wheelEvent(QWheelEvent* event) override { handleInput(*event); }
    void keyPressEvent(QKeyEvent* event) override { handleInput(*event); }
    void keyReleaseEvent(QKeyEvent* event) override { handleInput(*event); }
};

using QOverlappedWindow = QEventWrapperWindow<QFrame>;
using QDialogWindow = QEventWrapperWindow<QDialog>;

class QChildWindow : public QEventWrapperWindow<QWidget> {
public:
    using QEventWrapperWindow::QEventWrapperWindow;

private:
    void eraseBackground(QPainter&, const QRect& damaged) override;
};
