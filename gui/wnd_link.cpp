#include "gui/wnd_link.h"

#include <set>

using MN_GUI::GenWnd;

namespace {

std::set<WndLink*>& allLinks() {
    static auto& links = *new std::set<WndLink*>; // windows may outlive the statics
    return links;
}

// A child of the widget, and so gone with it.
class BorrowedWidget : public QObject, public WidgetLink {
public:
    BorrowedWidget(GenWnd* wnd, QWidget* widget) : QObject(widget), WidgetLink(wnd, widget) {}

private:
    void onCut() override { deleteLater(); }
};

} // namespace

WndLink::WndLink(GenWnd* wnd) : wnd(wnd) { allLinks().insert(this); }

WndLink::~WndLink() { allLinks().erase(this); }

void WndLink::cutAll(GenWnd* gone) {
    std::vector<WndLink*> cut;
    for (WndLink* link : allLinks()) {
        if (link->wnd == gone) {
            link->wnd = nullptr;
            cut.push_back(link);
        } else if (link->wnd && link->wnd->parent == gone) {
            link->wnd->parent = nullptr;
        }
    }
    // Hiding a widget sends events, and their receivers may delete more.
    for (WndLink* link : cut)
        if (allLinks().contains(link) && !link->wnd) link->onCut();
}

WidgetLink::~WidgetLink() {
    if (widgetOf(wnd) == widget) wnd->handle = nullptr;
}

// Later, because one of its own events may be what ends the window.
void WidgetLink::onCut() {
    widget->hide();
    widget->deleteLater();
}

void borrowWidget(GenWnd* wnd, QWidget* widget) {
    if (widget) new BorrowedWidget(wnd, widget);
    wnd->handle = widget;
}
