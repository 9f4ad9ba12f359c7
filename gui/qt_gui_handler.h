/*
 * Turns operations on a Wnd into calls on the QWidget behind it. Most of them touch the widget
 * directly and return 0. Operations that must change threads wrap their work in a lambda:
 * askGuiThread brings back its value, and askUser does the same for work that waits for an answer.
 * Both, like the registration of message loops, rest on the one GuiThread, which InitGuiThread
 * starts. Timers go out as void pointers and come back to the timer operations in that form.
 */
#pragma once

// The core's GUI operations on Qt's widgets. Those that GenWnd does not take to the GUI thread (dialogs,
// metrics, fonts, menus, off-screen paint structs) go there by themselves.

#include "gui/gui_thread.h"

class QtGuiHandler final : public GUIHandler {
public:
    // guiThread receives *this while it is itself still being built, so its constructor must not
    // lead back into operations that use it.
    explicit QtGuiHandler(InterpreterGuards guards = {}) : guiThread(*this, guards) {}

    void Execute(ExecuteCallback*, int flag) override;
    void RegisterMessageLoop(MessageLoop*) override;
    void UnregisterMessageLoop(MessageLoop*) override;
    int CreateWnd(Wnd*, Wnd* parent, const char* title, int style, int exStyle, int id, int x, int y,
                  int width, int height, int minWidth, int minHeight) override;
    int DestroyWnd(Wnd*) override;
    int Show(Wnd*) override;
    int Hide(Wnd*) override;
    int Enable(Wnd*, bool) override;
    int Close(Wnd*, int) override;
    int ScrollContents(Wnd*, int dx, int dy) override;
    int IsEnabled(Wnd*) override;
    int IsVisible(Wnd*) override;
    int IsChecked(Wnd*) override;
    int SetChecked(Wnd*, int) override;
    int SetIcon(Wnd*, MN_GUI::IconRecord*, int* slot) override;
    int NoOp15(Wnd*, int) override { return 0; }
    void* GetHandle(Wnd*) override;
    int NoOp17(Wnd*, int) override { return 0; }
    int Reparent(Wnd*, Wnd* newParent) override;
    int SetHandle(Wnd*, void* native) override;
    int GetWindowID(Wnd*) override;
    int CaptureMouse(Wnd*) override;
    int ReleaseMouse(Wnd*) override;
    int SetFocus(Wnd*) override;
    int SetCursor(Wnd*, int type) override;
    int SetToolTip(Wnd*, const char*) override;
    int ClientToScreen(Wnd*, int* x, int* y) override;
    int ScreenToClient(Wnd*, int* x, int* y) override;
    int SetCursorPos(Wnd*, int x, int y) override;
    int GetCursorPos(Wnd*, int* x, int* y) override;
    int SetWindowText(Wnd*, const char*) override;
    int GetWindowText(Wnd*, char* buffer, int size) override;
    int Resize(Wnd*, int w, int h) override;
    int SetClientSize(Wnd*, int w, int h) override;
    int SetMinSize(Wnd*, int w, int h) override;
    int Move(Wnd*, int x, int y) override;
    int SizeMove(Wnd*, int x, int y, int w, int h) override;
    int GetClientSize(Wnd*, int* w, int* h) override;
    int GetSize(Wnd*, int* w, int* h) override;
    int GetRect(Wnd*, int* x, int* y, int* w, int* h) override;
    // Opens no dialog and answers 0 whatever it is given.
    int ChooseColor(Wnd*, int) override { return 0; }
    int SetBackgroundColor(Wnd*, int) override;
    int SetForegroundColor(Wnd*, int) override;
    int MessageBox(Wnd*, const char* text, const char* caption, int flags) override;
    int InvalidateRect(Wnd*, MN_GUI::Rect*, int erase) override;
    int Redraw(Wnd*, MN_GUI::Rect*) override;
    int GetSysColor(int index, int* colour) override;
    int GetSystemMetric(Wnd*, int index) override;
    int GetDefaultFont(int, MN_GUI::FontDesc*) override;
    int ChooseFont(Wnd*, MN_GUI::FontDesc*, int) override;
    int OpenFileDialog(Wnd*, char* buffer, int size, const char* caption, const char* filters, int,
                       const char* selectedFilter, const char* directory, int) override;
    int SaveFileDialog(Wnd*, char* buffer, int size, const char* caption, const char* filters, int,
                       const char* selectedFilter, const char* directory, int) override;
    int ChooseFolder(Wnd*, char* buffer, int size, const char* caption, int, const char* directory) override;
    // The result is an allocated block of three bytes per pixel that passes to the caller, or
    // null.
    unsigned char* LoadImage(const char* file, int* w, int* h) override;
    MN_GUI::PaintStruct* NewPaintStruct(int w, int h) override;
    MN_GUI::PaintStruct* ReleasePaintStruct(MN_GUI::PaintStruct*) override;
    int GetUpdateRect(Wnd*, MN_GUI::Rect*) override;
    int EnumUpdateRects(Wnd*, MN_GUI::PaintStruct*, MN_GUI::UpdateRectsCallback*) override;
    MN_GUI::Menu* NewMenu(Wnd* owner) override;
    int DeleteMenu(Wnd*, MN_GUI::Menu*) override;
    void* PopupMenu(Wnd*, MN_GUI::Menu*, int x, int y) override;
    int SetScrollbar(Wnd*, int type, int position, int page, int range, int) override;
    int GetScrollbar(Wnd*, int type, int* position, int* page, int* extent) override;
    int ShowModal(Wnd*) override;
    int EndModal(Wnd*, int code) override;
    void* NewTimer(Wnd*, int id) override;
    void DeleteTimer(void* timer) override;
    // Has to be called in the timer's own thread, as Qt demands of QTimer; PostTimer is the way
    // from other threads.
    bool StartTimer(void* timer, int milliseconds, int singleShot) override;
    void StopTimer(void* timer) override;
    // Parameters and result are as wide as a pointer because messages carry the addresses of
    // strings and records in them.
    intptr_t Exec(Wnd*, int message, intptr_t wParam, intptr_t lParam) override;
    void NoOp70(Wnd*) override {}
    bool InitGuiThread(int) override;
    void NoOp72(int) override {}
    bool NoOp73(Wnd*) override { return false; }
    void ReleaseWnd(Wnd*) override;
    // Starts the timer for a single tick, and only once its thread handles events.
    void PostTimer(void* timer, int milliseconds) override;
    double GetPixelRatio(Wnd*) override;

    // Gives code that holds only the handler a way to the private guiThread.
    void handleCalls() { guiThread.handleCalls(); }

private:
    // The action's result; zero when it was not run.
    template<class Action> auto askGuiThread(Action action) {
        // The braces give the zero: a null pointer, 0 or 0.0, which callers cannot tell from an
        // action that returned the same. The action must return a value, since a void result could
        // not be stored; DeleteMenu therefore calls onGuiThread itself. The inner lambda refers to
        // locals, so onGuiThread must be done with it when it returns.
        decltype(action()) result{};
        MN_GUI::onGuiThread(*this, [&] { result = action(); });
        return result;
    }

    // For an action that runs an event loop until the user has answered.
    template<class Action> auto askUser(Action action) {
        decltype(action()) result{};
        // The order matters: the call first goes to the GUI thread, and waitForUser is entered
        // there, around the action. If either does not run it, the result stays zero.
        MN_GUI::onGuiThread(*this, [&] { guiThread.waitForUser([&] { result = action(); }); });
        return result;
    }

    // The only data member declared here; what belongs to a single window is kept in its Wnd and
    // widget.
    GuiThread guiThread;
};
