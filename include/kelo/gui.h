#pragma once

// The core's windows over whatever toolkit the host brings. Without a handler the core opens no window.

#include "kelo/forward.h"

class GUIHandler;

// Lives on the caller's stack while the GUI thread runs it.
class KELO_API ExecuteCallback {
public:
    virtual ~ExecuteCallback() = default;
    virtual void execute(GUIHandler*) = 0;
};

class KELO_API MessageLoop {
public:
    virtual void run() = 0; // the calling thread's messages, once
};

namespace MN_GUI {

struct Rect {
    int x, y, width, height;
};
struct Point {
    int x, y;
};
struct FontDesc {
    int pointSize, family, italic, weight;
    char faceName[100];
};
struct IconRecord {
    const char* fileName;
};
struct UpdateRectsCallback {
    virtual void process(Rect*) = 0;
};
class GenWnd;
class Menu;
class PaintStruct;

} // namespace MN_GUI

// Operations on a window run on the GUI thread; Execute brings any thread there. 0 unless told otherwise.
class KELO_API GUIHandler {
public:
    using Wnd = MN_GUI::GenWnd;
    virtual void Execute(ExecuteCallback*, int flag) = 0; // from any thread; returns when it is done
    virtual void RegisterMessageLoop(MessageLoop*) = 0;
    virtual void UnregisterMessageLoop(MessageLoop*) = 0;
    virtual int CreateWnd(Wnd*, Wnd* parent, const char* title, int style, int exStyle, int id, int x, int y,
                          int width, int height, int minWidth, int minHeight) = 0; // -1: failed
    virtual int DestroyWnd(Wnd*) = 0;
    virtual int Show(Wnd*) = 0;
    virtual int Hide(Wnd*) = 0;
    virtual int Enable(Wnd*, bool) = 0;
    virtual int Close(Wnd*, int) = 0;
    virtual int ScrollContents(Wnd*, int dx, int dy) = 0;
    virtual int IsEnabled(Wnd*) = 0;
    virtual int IsVisible(Wnd*) = 0;
    virtual int IsChecked(Wnd*) = 0;
    virtual int SetChecked(Wnd*, int) = 0;
    virtual int SetIcon(Wnd*, MN_GUI::IconRecord*, int* slot) = 0;
    virtual int NoOp15(Wnd*, int) = 0;
    virtual void* GetHandle(Wnd*) = 0;
    virtual int NoOp17(Wnd*, int) = 0;
    virtual int Reparent(Wnd*, Wnd* newParent) = 0;
    virtual int SetHandle(Wnd*, void* native) = 0;
    virtual int GetWindowID(Wnd*) = 0;
    virtual int CaptureMouse(Wnd*) = 0;
    virtual int ReleaseMouse(Wnd*) = 0;
    virtual int SetFocus(Wnd*) = 0;
    virtual int SetCursor(Wnd*, int type) = 0; // 2 wait, 3 cross, 4 open hand, 5 size-all
    virtual int SetToolTip(Wnd*, const char*) = 0;
    virtual int ClientToScreen(Wnd*, int* x, int* y) = 0;
    virtual int ScreenToClient(Wnd*, int* x, int* y) = 0;
    virtual int SetCursorPos(Wnd*, int x, int y) = 0;
    virtual int GetCursorPos(Wnd*, int* x, int* y) = 0;
    virtual int SetWindowText(Wnd*, const char*) = 0;
    virtual int GetWindowText(Wnd*, char* buffer, int size) = 0;
    virtual int Resize(Wnd*, int w, int h) = 0;
    virtual int SetClientSize(Wnd*, int w, int h) = 0;
    virtual int SetMinSize(Wnd*, int w, int h) = 0;
    virtual int Move(Wnd*, int x, int y) = 0;
    virtual int SizeMove(Wnd*, int x, int y, int w, int h) = 0;
    virtual int GetClientSize(Wnd*, int* w, int* h) = 0;
    virtual int GetSize(Wnd*, int* w, int* h) = 0;
    virtual int GetRect(Wnd*, int* x, int* y, int* w, int* h) = 0;
    virtual int ChooseColor(Wnd*, int) = 0; // colours are 0xRRGGBB, -1 none
    virtual int SetBackgroundColor(Wnd*, int) = 0;
    virtual int SetForegroundColor(Wnd*, int) = 0;
    // flags: 1 question, 4 Yes and No, 0x10 adds Cancel. 1 Ok or Yes, 0 No or Cancel, -1
    virtual int MessageBox(Wnd*, const char* text, const char* caption, int flags) = 0;
    virtual int InvalidateRect(Wnd*, MN_GUI::Rect*, int erase) = 0;
    virtual int Redraw(Wnd*, MN_GUI::Rect*) = 0;
    virtual int GetSysColor(int index, int* colour) = 0;
    virtual int GetSystemMetric(Wnd*, int index) = 0;
    virtual int GetDefaultFont(int, MN_GUI::FontDesc*) = 0;
    virtual int ChooseFont(Wnd*, MN_GUI::FontDesc*, int) = 0;
    // These three answer 1 on cancel too: empty the buffer first, test it after.
    virtual int OpenFileDialog(Wnd*, char* buffer, int size, const char* caption, const char* filters, int,
                               const char* selectedFilter, const char* directory, int) = 0;
    virtual int SaveFileDialog(Wnd*, char* buffer, int size, const char* caption, const char* filters, int,
                               const char* selectedFilter, const char* directory, int) = 0;
    virtual int ChooseFolder(Wnd*, char* buffer, int size, const char* caption, int,
                             const char* directory) = 0;
    virtual unsigned char* LoadImage(const char* file, int* w, int* h) = 0; // packed RGB; free() it
    virtual MN_GUI::PaintStruct* NewPaintStruct(int w, int h) = 0;
    virtual MN_GUI::PaintStruct* ReleasePaintStruct(MN_GUI::PaintStruct*) = 0;
    virtual int GetUpdateRect(Wnd*, MN_GUI::Rect*) = 0;
    virtual int EnumUpdateRects(Wnd*, MN_GUI::PaintStruct*, MN_GUI::UpdateRectsCallback*) = 0;
    virtual MN_GUI::Menu* NewMenu(Wnd* owner) = 0;
    virtual int DeleteMenu(Wnd*, MN_GUI::Menu*) = 0;
    virtual void* PopupMenu(Wnd*, MN_GUI::Menu*, int x, int y) = 0;
    virtual int SetScrollbar(Wnd*, int type, int position, int page, int range, int) = 0;
    virtual int GetScrollbar(Wnd*, int type, int* position, int* page, int* extent) = 0;
    virtual int ShowModal(Wnd*) = 0;
    virtual int EndModal(Wnd*, int code) = 0;
    virtual void* NewTimer(Wnd*, int id) = 0;
    virtual void DeleteTimer(void* timer) = 0;
    virtual bool StartTimer(void* timer, int milliseconds, int singleShot) = 0;
    virtual void StopTimer(void* timer) = 0;
    virtual intptr_t Exec(Wnd*, int message, intptr_t wParam, intptr_t lParam) = 0;
    virtual void NoOp70(Wnd*) = 0;
    virtual bool InitGuiThread(int) = 0; // once, on the thread of the event loop, before any other
    virtual void NoOp72(int) = 0;
    virtual bool NoOp73(Wnd*) = 0;
};

namespace MN_GUI {

class KELO_API PaintStruct {
public:
    virtual void SetBrush(int colour) = 0;
    virtual void SetPen(int colour, int width) = 0;
    virtual void SetFontRecord(FontDesc*) = 0;
    virtual void SetFont(const char* face, int pointSize, int weight, int italic) = 0;
    virtual void ResetFont() = 0;
    virtual void SetTextColor(int colour) = 0;
    virtual void SetBackground(int colour) = 0;
    virtual void DrawRectCorners(int x0, int y0, int x1, int y1) = 0;
    virtual void DrawRect(int x, int y, int w, int h) = 0;
    virtual void DrawRoundRect(int x, int y, int w, int h, int rx, int ry) = 0;
    virtual void DrawImage(int x, int y, int w, int h, const unsigned char* rgb) = 0;
    virtual void DrawPolygon(const Point*, int count) = 0;
    virtual void DrawText(int x, int y, int w, int h, const char* text, int flags) = 0;
    virtual void DrawLine(int x0, int y0, int x1, int y1) = 0;
    virtual void DrawCircle(int x, int y, int r) = 0;
    virtual void SetClipRect(Rect*) = 0;
    virtual void DrawPaintStruct(int x, int y, PaintStruct*) = 0;
    virtual void GetTextExtent(const char* text, int* w, int* h) = 0;
    virtual void NoOp18() = 0;
    virtual void GetPixels(unsigned char* buffer, int w, int h) = 0;
};

class KELO_API Menu {
public:
    virtual int AddItem(int id, const char* text, int type) = 0;
    virtual int AddSeparator() = 0;
    virtual int EnableItem(int id, int) = 0;
    virtual int CheckItem(int id, int) = 0;
    virtual ~Menu() = default;
};

// A window or control; its methods go through the handler. -1 from an event: not handled.
class KELO_API GenWnd {
public:
    virtual ~GenWnd() = default;
    virtual int Hook1() { return -1; }
    virtual int DeleteSelf() { return -1; }
    virtual int OnCreate() { return -1; }
    virtual int OnDestroy() { return -1; }
    virtual int OnClose() { return -1; }
    virtual int OnSize(int w, int h) { return -1; }
    virtual int OnMouseMove(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMouseEnter() { return -1; }
    virtual int OnMouseLeave() { return -1; }
    virtual int OnLButtonDown(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnLButtonUp(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMButtonDown(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMButtonUp(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnRButtonDown(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnRButtonUp(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMouseWheel(int delta, int x, int y) { return -1; }
    virtual int OnLButtonDblClk(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMButtonDblClk(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnRButtonDblClk(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnCommand(int code, int controlID) { return -1; }
    virtual int OnKeyDown(int key) { return -1; }
    virtual int OnKeyUp(int key) { return -1; }
    virtual int OnChar(int code) { return -1; }
    virtual int OnScroll(int horizontal, int position) { return -1; }
    virtual int Hook25() { return -1; }
    virtual int Hook26(int) { return 1; }
    virtual int Hook27(int) { return 1; }
    virtual int WantsPaint() { return -1; }
    virtual int OnPaint(PaintStruct*) { return -1; }
    virtual int OnEraseBackground(PaintStruct*) { return -1; }
    virtual int OnKillFocus() { return -1; }
    virtual int OnActivate(bool) { return -1; }
    virtual int OnHide() { return -1; }
    virtual int OnShow() { return -1; }
    virtual int InvalidateHook(Rect*) { return -1; }
    virtual int OnTimer(int id) { return -1; }
    virtual intptr_t Exec(int message, intptr_t wParam, intptr_t lParam) { return -1; }

    int kind = 10;
    char className[50] = "";
    void* handle = nullptr;
    GenWnd* parent = nullptr;
    GUIHandler* handler = nullptr;
    IconRecord* icon = nullptr;
    int iconSlot = 0;
};

} // namespace MN_GUI
