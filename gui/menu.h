#pragma once

#include "gui/wnd_link.h"

#include <QMenu>

#include <map>

// A pop-up menu. It may be filled from any thread, and deleted while it is open.
class QMenuStruct final : public MN_GUI::Menu, private WndLink {
public:
    QMenuStruct(GUIHandler&, MN_GUI::GenWnd* owner);
    ~QMenuStruct() override;

    void* AddItem(int id, const char* text, int type) override;
    void* AddSeparator() override;
    void EnableItem(int id, int enable) override;
    void CheckItem(int id, int check) override;

    QAction* popUp(const QPoint& onScreen) { return menu->exec(onScreen); }

private:
    void onTriggered(QAction*);
    void changeItem(int id, void (QAction::*setter)(bool), bool value);

    GUIHandler& handler;
    QMenu* const menu = new QMenu;
    std::map<int, QAction*> items;
};
