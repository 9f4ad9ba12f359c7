// The methods of a window: each takes one operation of its handler to the GUI thread.

#include "sdk/text/format.h"

#include <kelo/gui.h>

namespace MN_GUI {

namespace {

// The results of tell. A done says only that the window had a widget when the call began, not that
// the handler succeeded, because tell drops the handler's own result.
constexpr int done = -1, notDone = 0;

// The operation's result; zero without a widget, which may also go while the call waits for its turn.
template<class Result, class... Parameters, class... Arguments>
Result ask(GenWnd* wnd, Result (GUIHandler::*operation)(GenWnd*, Parameters...), Arguments... arguments) {
    // Value-initialised, so the caller gets 0, false or a null pointer on both paths on which the
    // operation doesn't run.
    Result result{};
    if (!wnd->handle) return result;
    // The lambda writes to locals of this call by reference, so the code relies on onGuiThread
    // returning only after the lambda has run.
    onGuiThread(*wnd->handler, [&] {
        if (wnd->handle) result = (wnd->handler->*operation)(wnd, arguments...);
    });
    return result;
}

// Runs the operation through ask, for methods whose callers need no answer from the handler.
// Arguments are passed on by value, so a method that wants something back has to hand over a
// pointer, as ClientToScreen does with &p.x.
template<class Operation, class... Arguments>
int tell(GenWnd* wnd, Operation operation, Arguments... arguments) {
    if (!wnd->handle) return notDone;
    ask(wnd, operation, arguments...);
    return done;
}

} // namespace

// --- life

GenWnd::~GenWnd() { Release(); }

// A null name is stored as an empty one. The limit is right only while className is an array
// member; for a pointer, sizeof would give the size of the pointer.
void GenWnd::SetClassName(const char* name) {
    KUtils::copyString(className, name ? name : "", sizeof className);
}

// Success is 0 and failure -1, the reverse of done and notDone, so callers compare with 0 as
// StampDialog::open does. Success is judged by handle, which CreateWnd must have set by the time
// onGuiThread returns.
int GenWnd::Create(GUIHandler* gui, GenWnd* parentWnd, const char* title, int style, int exStyle, int id,
                   int x, int y, int width, int height, int minWidth, int minHeight) {
    if (!gui) return -1;
    onGuiThread(*gui, [&] {
        gui->CreateWnd(this, parentWnd, title, style, exStyle, id, x, y, width, height, minWidth, minHeight);
    });
    return handle ? 0 : -1;
}

// The handler is stored even when it is null. In that case native is ignored, and methods that
// test handler fall back to their default answers.
int GenWnd::SetHandle(GUIHandler* gui, void* native, int) {
    handler = gui;
    if (gui) onGuiThread(*gui, [&] { gui->SetHandle(this, native); });
    return 0;
}

// The destructor calls this too, so a second call must do no harm: with handler cleared, it
// returns at once.
void GenWnd::Release() {
    if (!handler) return;
    // Comes before the two members are cleared, because the lambda reads handler and ReleaseWnd
    // can still look at the window's handle.
    onGuiThread(*handler, [&] { handler->ReleaseWnd(this); });
    handle = nullptr;
    handler = nullptr;
}

// A window of the self-deleting kind doesn't send the operation to the handler. Its handle is
// cleared first, so calls made through ask or tell during DeleteSelf do nothing. After DeleteSelf
// the object may be gone, so no member may be touched there.
int GenWnd::DestroyWnd() {
    if (kind != kindSelfDeleting) return tell(this, &GUIHandler::DestroyWnd);
    handle = nullptr;
    DeleteSelf();
    return done;
}

// The answer is the handler's and not the member handle itself; it is null without a widget.
void* GenWnd::GetHandle() { return ask(this, &GUIHandler::GetHandle); }

// Gives done even without a widget, when nothing was moved.
int GenWnd::Reparent(GenWnd* newParent) {
    tell(this, &GUIHandler::Reparent, newParent);
    return done;
}

// Without a widget ask would give 0, which is also a usable ID (idSetting of the stamp dialog is
// 0), so that case gets -1 instead.
int GenWnd::GetWindowID() { return handle ? ask(this, &GUIHandler::GetWindowID) : -1; }

// --- state

// Asks the window whether its visibility may change, and then changes it, on the thread on which the window
// also gets all its other events.
static int changeVisibility(GenWnd* wnd, int (GenWnd::*event)(), int (GUIHandler::*operation)(GenWnd*)) {
    if (!wnd->handle) return notDone;
    onGuiThread(*wnd->handler, [&] {
        // The event can refuse the change by returning 0, and it can also destroy the window, so
        // handle is tested after the event and not before. The caller gets done even after a
        // refusal.
        if ((wnd->*event)() != 0 && wnd->handle) (wnd->handler->*operation)(wnd);
    });
    return done;
}

int GenWnd::Show(int) { return changeVisibility(this, &GenWnd::OnShow, &GUIHandler::Show); }
int GenWnd::Hide() { return changeVisibility(this, &GenWnd::OnHide, &GUIHandler::Hide); }
// Windows of other kinds get notDone without a call to the handler. What the handler's ShowModal
// returns is dropped by tell, so it can't be learned from this result.
int GenWnd::ShowModal() { return kind == kindDialog ? tell(this, &GUIHandler::ShowModal) : notDone; }
int GenWnd::EndModal(int code) {
    return kind == kindDialog ? tell(this, &GUIHandler::EndModal, code) : notDone;
}
int GenWnd::Enable(bool enable) { return tell(this, &GUIHandler::Enable, enable); }
int GenWnd::Close() { return tell(this, &GUIHandler::Close, 0); }
// Without a widget a window counts as neither enabled nor visible, as ask then gives 0.
int GenWnd::IsEnabled() { return ask(this, &GUIHandler::IsEnabled); }
int GenWnd::IsVisible() { return ask(this, &GUIHandler::IsVisible); }
int GenWnd::IsChecked() { return kind == kindCheckBox ? ask(this, &GUIHandler::IsChecked) : 0; }

// Returns the state that was asked for, so SetChecked(0) gives 0 whether or not it reached a check
// box; only a nonzero result tells the two apart.
int GenWnd::SetChecked(int checked) {
    return kind == kindCheckBox && tell(this, &GUIHandler::SetChecked, checked) == done ? checked : 0;
}

// Carries messages that have no method of their own; Control drives combo boxes this way, with
// pointers cast to intptr_t. A reply of 0 is ambiguous: getChoice on a combo box without a widget
// also reports index 0.
intptr_t GenWnd::Exec(int message, intptr_t wParam, intptr_t lParam) {
    return ask(this, &GUIHandler::Exec, message, wParam, lParam);
}

// --- looks

int GenWnd::SetIcon(IconRecord* record) {
    // Stored even without a widget, so that a later trySetIcon can still apply it. The result
    // depends on the handle alone: a window of a kind that trySetIcon passes over gets done as
    // well.
    icon = record;
    trySetIcon();
    return handle ? done : notDone;
}

void GenWnd::trySetIcon() {
    if (icon && (kind == kindTopLevel || kind == kindChild))
        tell(this, &GUIHandler::SetIcon, icon, &iconSlot);
}

int GenWnd::SetToolTip(const char* text) { return tell(this, &GUIHandler::SetToolTip, text); }

// The result is 0 with or without a widget and says nothing about success.
int GenWnd::SetWindowTextA(const char* text) {
    tell(this, &GUIHandler::SetWindowText, text);
    return 0;
}

// With a buffer the result is 0 and the text is in the buffer; the handler's own value comes back
// only for a null buffer. Without a widget the buffer stays untouched, so callers should fill it
// beforehand, as StampDialog::accept does.
int GenWnd::GetWindowTextA(char* buffer, int size) {
    const int result = ask(this, &GUIHandler::GetWindowText, buffer, size);
    return buffer ? 0 : result;
}

int GenWnd::ChooseColorA(int colour) {
    return tell(this, &GUIHandler::ChooseColor, colour) == done ? colour : 0;
}
int GenWnd::SetBackgroundColor(int colour) { return tell(this, &GUIHandler::SetBackgroundColor, colour); }
int GenWnd::SetForegroundColor(int colour) { return tell(this, &GUIHandler::SetForegroundColor, colour); }

// --- mouse and keys

int GenWnd::CaptureMouse() { return tell(this, &GUIHandler::CaptureMouse); }
int GenWnd::ReleaseMouse() { return tell(this, &GUIHandler::ReleaseMouse); }
int GenWnd::SetFocus() { return tell(this, &GUIHandler::SetFocus); }
int GenWnd::SetCursor(CursorType type) { return tell(this, &GUIHandler::SetCursor, type); }
// The handler gets the addresses of the coordinates and converts them in place. Without a widget p
// keeps its old values.
int GenWnd::ClientToScreen(Point& p) { return tell(this, &GUIHandler::ClientToScreen, &p.x, &p.y); }
int GenWnd::ScreenToClient(Point& p) { return tell(this, &GUIHandler::ScreenToClient, &p.x, &p.y); }
int GenWnd::SetCursorPos(const Point& p) { return tell(this, &GUIHandler::SetCursorPos, p.x, p.y); }
// Unlike GetClientSize, this doesn't clear its output first, so p means something only if the
// result is done.
int GenWnd::GetCursorPos(Point& p) { return tell(this, &GUIHandler::GetCursorPos, &p.x, &p.y); }

// --- place and size

int GenWnd::Resize(int width, int height) { return tell(this, &GUIHandler::Resize, width, height); }
int GenWnd::SetClientSize(int width, int height) {
    return tell(this, &GUIHandler::SetClientSize, width, height);
}
int GenWnd::SetMinSize(int width, int height) { return tell(this, &GUIHandler::SetMinSize, width, height); }
int GenWnd::Move(int x, int y, int) { return tell(this, &GUIHandler::Move, x, y); }

int GenWnd::SizeMove(int x, int y, int width, int height, int) {
    return tell(this, &GUIHandler::SizeMove, x, y, width, height);
}

int GenWnd::GetClientSize(int& width, int& height) {
    // Cleared first, so that a window without a widget has size 0 by 0. Callers such as
    // StampDialog::open use the sizes without testing the result.
    width = height = 0;
    return tell(this, &GUIHandler::GetClientSize, &width, &height);
}

int GenWnd::GetSize(int& width, int& height) {
    width = height = 0;
    return tell(this, &GUIHandler::GetSize, &width, &height);
}

int GenWnd::GetRect(Rect& r) { return tell(this, &GUIHandler::GetRect, &r.x, &r.y, &r.width, &r.height); }
int GenWnd::ScrollContents(int dx, int dy) { return tell(this, &GUIHandler::ScrollContents, dx, dy); }

int GenWnd::SetScrollbar(ScrollbarType type, int position, int page, int range, int redraw) {
    return tell(this, &GUIHandler::SetScrollbar, type, position, page, range, redraw);
}

int GenWnd::GetScrollbar(ScrollbarType type, int& position, int& extent, int& page) {
    position = extent = page = 0;
    // The handler takes page before extent, the reverse of this method's own order. Both are
    // pointers to int, so the compiler wouldn't notice a swap.
    return tell(this, &GUIHandler::GetScrollbar, type, &position, &page, &extent);
}

// --- painting

int GenWnd::InvalidateRect(Rect* rect, int erase) {
    tell(this, &GUIHandler::InvalidateRect, rect, erase);
    return 0;
}

int GenWnd::Redraw(Rect* rect) { return tell(this, &GUIHandler::Redraw, rect); }
int GenWnd::GetUpdateRect(Rect& rect) { return tell(this, &GUIHandler::GetUpdateRect, &rect); }

// The callback has to be finished when this returns: PictureView::OnPaint reads the collected
// rectangles right afterwards.
int GenWnd::EnumUpdateRects(PaintStruct* paint, UpdateRectsCallback* callback) {
    return tell(this, &GUIHandler::EnumUpdateRects, paint, callback);
}

// --- timers

void* GenWnd::newTimer(int id) {
    // Timers need a handler but no widget, so the timer methods test handler and go to onGuiThread
    // directly instead of through ask.
    void* timer = nullptr;
    if (handler) onGuiThread(*handler, [&] { timer = handler->NewTimer(this, id); });
    return timer;
}

// Does nothing once Release has cleared handler, so a timer has to be deleted before that.
void GenWnd::deleteTimer(void* timer) {
    if (handler) onGuiThread(*handler, [&] { handler->DeleteTimer(timer); });
}

bool GenWnd::startTimer(void* timer, int milliseconds, bool singleShot) {
    bool started = false;
    if (handler)
        onGuiThread(*handler, [&] { started = handler->StartTimer(timer, milliseconds, singleShot); });
    return started;
}

void GenWnd::stopTimer(void* timer) {
    if (handler) onGuiThread(*handler, [&] { handler->StopTimer(timer); });
}

// --- dialogs

int GenWnd::MessageBoxA(const char* text, const char* caption, int flags) {
    // A result of 0 can also mean that there was no widget and no box was shown.
    return ask(this, &GUIHandler::MessageBox, text, caption, flags);
}

// --- what the handler takes to the GUI thread by itself

int GenWnd::GetSysColor(int index) {
    int colour = 0;
    if (handler) handler->GetSysColor(index, &colour);
    return colour;
}

int GenWnd::GetSystemMetric(int index) { return handler ? handler->GetSystemMetric(this, index) : 0; }
// The fallback is 1 and not 0 because callers divide by the ratio, as PictureView::toWindow does.
double GenWnd::GetPixelRatio() { return handler ? handler->GetPixelRatio(this) : 1; }
int GenWnd::GetDefaultFont(int unused, FontDesc* font) {
    return handler ? handler->GetDefaultFont(unused, font) : 0;
}
int GenWnd::ChooseFont(FontDesc* font, int unused) {
    return handler ? handler->ChooseFont(this, font, unused) : 0;
}

// The two unnamed arguments are not passed on; the handler gets 0 in their places, as it does in
// SaveFileDialog.
int GenWnd::OpenFileDialog(char* buffer, int size, const char* caption, const char* filters, int,
                           const char* selectedFilter, const char* directory, int) {
    if (!handler) return 0;
    return handler->OpenFileDialog(this, buffer, size, caption, filters, 0, selectedFilter, directory, 0);
}

int GenWnd::SaveFileDialog(char* buffer, int size, const char* caption, const char* filters, int,
                           const char* selectedFilter, const char* directory, int) {
    if (!handler) return 0;
    return handler->SaveFileDialog(this, buffer, size, caption, filters, 0, selectedFilter, directory, 0);
}

int GenWnd::ChooseFolder(char* buffer, int size, const char* caption, int, const char* directory) {
    return handler ? handler->ChooseFolder(this, buffer, size, caption, 0, directory) : 0;
}

// Without a handler the result is null and width and height stay unset, so test the pointer before
// using them.
unsigned char* GenWnd::LoadImage(const char* file, int& width, int& height) {
    return handler ? handler->LoadImage(file, &width, &height) : nullptr;
}

// Needs a handler but no widget. Give the result back through ReleasePaintStruct before Release,
// after which that call no longer reaches the handler.
PaintStruct* GenWnd::NewPaintStruct(int width, int height) {
    return handler ? handler->NewPaintStruct(width, height) : nullptr;
}

PaintStruct* GenWnd::ReleasePaintStruct(PaintStruct* paint) {
    return handler ? handler->ReleasePaintStruct(paint) : nullptr;
}

Menu* GenWnd::NewMenu() { return handler ? handler->NewMenu(this) : nullptr; }
int GenWnd::DeleteMenu(Menu* menu) { return handler ? handler->DeleteMenu(this, menu) : 0; }
void* GenWnd::PopupMenu(Menu* menu, int x, int y) {
    return handler ? handler->PopupMenu(this, menu, x, y) : nullptr;
}

} // namespace MN_GUI
