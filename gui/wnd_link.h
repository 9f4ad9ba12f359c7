#pragma once

// Ties Qt's objects to the core's windows, of which either may go first. All of it belongs to the GUI thread.

#include <kelo/gui.h>

#include <QWidget>

class WndLink {
public:
    explicit WndLink(MN_GUI::GenWnd*);
    WndLink(const WndLink&) = delete;
    virtual ~WndLink();

    static void cutAll(MN_GUI::GenWnd*); // nothing refers to that window afterwards, not even its children

protected:
    virtual void onCut() {}

    MN_GUI::GenWnd* wnd; // null once the window has gone
};

// For the widget that is a window's handle.
class WidgetLink : public WndLink {
public:
    WidgetLink(MN_GUI::GenWnd* wnd, QWidget* widget) : WndLink(wnd), widget(widget) {}
    ~WidgetLink() override;

protected:
    void onCut() override; // the widget goes with its window

private:
    QWidget* const widget;
};

// Makes somebody else's widget the window's handle, for as long as both live.
void borrowWidget(MN_GUI::GenWnd*, QWidget* orNull);

inline QWidget* widgetOf(const MN_GUI::GenWnd* wnd) {
    return wnd ? static_cast<QWidget*>(wnd->handle.load()) : nullptr;
}

// Null when the widget is of another class.
template<class Widget> Widget* widgetAs(const MN_GUI::GenWnd* wnd) {
    return dynamic_cast<Widget*>(widgetOf(wnd));
}
