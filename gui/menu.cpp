/*
 * Keeps a QMenu and a map from command ids to its actions. Calls that change entries go through
 * onGuiThread(), and a chosen entry travels back from Qt's triggered signal through onTriggered()
 * to the owner's OnCommand().
 */
#include "gui/menu.h"

using namespace MN_GUI;

QMenuStruct::QMenuStruct(GUIHandler& handler, GenWnd* owner) : WndLink(owner), handler(handler) {
    QObject::connect(menu, &QMenu::triggered, menu, [this](QAction* action) { onTriggered(action); });
}

QMenuStruct::~QMenuStruct() {
    // The slot captures this, while the menu lives on until deleteLater() takes effect: popUp()
    // may still be inside its exec().
    QObject::disconnect(menu, &QMenu::triggered, menu, nullptr);
    menu->hide();
    menu->deleteLater();
}

void* QMenuStruct::AddItem(int id, const char* text, int type) {
    QAction** entry = nullptr;
    onGuiThread(handler, [&] {
        // Map nodes do not move, so the returned address of the slot stays good when more items
        // are added.
        entry = &items[id];
        *entry = menu->addAction(QString::fromUtf8(text));
        (*entry)->setCheckable(type == itemCheckable);
    });
    return entry;
}

void* QMenuStruct::AddSeparator() {
    QAction* separator = nullptr;
    onGuiThread(handler, [&] { separator = menu->addSeparator(); });
    return separator;
}

void QMenuStruct::EnableItem(int id, int enable) { changeItem(id, &QAction::setEnabled, enable); }
void QMenuStruct::CheckItem(int id, int check) { changeItem(id, &QAction::setChecked, check); }

void QMenuStruct::changeItem(int id, void (QAction::*setter)(bool), bool value) {
    onGuiThread(handler, [&] {
        // Uses find(), as [] would add a null action for an unknown id.
        if (const auto item = items.find(id); item != items.end()) (item->second->*setter)(value);
    });
}

void QMenuStruct::onTriggered(QAction* action) {
    const auto item = std::ranges::find(items, action, [](const auto& entry) { return entry.second; });
    if (item != items.end() && wnd) wnd->OnCommand(item->first, -1);
}
