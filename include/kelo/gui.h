#pragma once

// The core's windows, made by whatever GUI toolkit the host brings. Without a GUIHandler the core opens no
// window.

#include "kelo/forward.h"

#include <atomic>

class GUIHandler;

// An action for the GUI thread. It lives on the caller's stack while that thread runs it.
class KELO_API ExecuteCallback {
public:
    virtual ~ExecuteCallback() = default;
    virtual void execute(GUIHandler*) = 0;
};

class KELO_API MessageLoop {
public:
    virtual void run() = 0; // handles the calling thread's messages, once
};

namespace MN_GUI {

struct Rect {
    int x, y, width, height;
    bool operator==(const Rect&) const = default;
};
struct Point {
    int x, y;
};

enum WindowKind : int {
    kindTopLevel,
    kindChild,
    kindComboBox,
    kindEditBox,
    kindCheckBox,
    kindReportView,
    kindGridView,
    kindButton,
    kindSelfDeleting, // DestroyWnd deletes the object
    kindNotCreated = 10,
    kindStatic,
    kindDialog,
    kindDestroyed = 1000,
};

enum WindowStyle : int {
    styleTopLevel = 0x1,
    styleSystemMenu = 0x4,
    styleChild = 0x8, // wins over styleTopLevel
    styleBorder = 0x40,
    styleHorzScrollbar = 0x80,
    styleVertScrollbar = 0x100,
    styleTitle = 0x200,
    styleMaximizeButton = 0x400,
    styleMinimizeButton = 0x800,
    styleResizable = 0x1000,
    styleToolDialog = 0x8000,
    styleStaysOnTop = 0x20000,
    styleFrameless = 0x40000,
    styleFlatButton = 0x1000000,
};
constexpr int exStyleTool = 0x8;
constexpr int unspecified = -1; // a position or size that is left to the toolkit
constexpr int noColor = -1;     // all others are 0xRRGGBB

enum CursorType : int { cursorArrow, cursorWait = 2, cursorCross, cursorOpenHand, cursorSizeAll };
enum ScrollbarType : int { scrollbarVertical, scrollbarHorizontal };
enum MessageBoxFlags : int { boxQuestion = 0x1, boxYesNo = 0x4, boxCancel = 0x10 };
enum SysColor : int { colorButton, colorShadow, colorHighlight, colorWindow, colorWindowText, colorMid };
enum SystemMetric : int {
    metricScreenWidth,
    metricScreenHeight,
    metricTitleBar,
    metricResizableFrame,
    metricScrollbarWidth,
    metricScrollbarHeight,
    metricFrame,
};
enum TextAlignment : int { alignLeft = 1, alignRight, alignCenter };
enum MenuItemType : int { itemPlain, itemCheckable };

// Keys without a name here come with the toolkit's own code; letters are their capitals.
enum KeyCode : int {
    keyCopy = 3, // Ctrl+C, for OnChar
    keyBackspace = 8,
    keyTab = 9,
    keyReturn = 13,
    keyEscape = 27,
    keySpace = 32,
    keyDelete = 127,
    keyShift = 306,
    keyAlt = 307,
    keyControl = 308,
    keyPageUp = 312,
    keyPageDown = 313,
    keyEnd = 314,
    keyHome = 315,
    keyLeft = 316,
    keyUp = 317,
    keyRight = 318,
    keyDown = 319,
    keyMultiply = 336,
    keyPlus = 337,
    keyMinus = 339,
    keyDivide = 341,
    keypadHome = 378,
    keypadLeft = 379,
    keypadUp = 380,
    keypadRight = 381,
    keypadDown = 382,
    keypadPageUp = 383,
    keypadPageDown = 385,
    keypadEnd = 387,
    keypadMultiply = 391,
    keypadPlus = 392,
    keypadMinus = 394,
    keypadDivide = 396,
};

enum FontFamily : int {
    familyDefault,
    familyDecorative,
    familySerif,
    familyScript,
    familySansSerif,
    familyModern,
    familyTypewriter,
};
enum FontWeight : int { weightNormal, weightLight, weightBold };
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

// The host's GUI toolkit. Functions for windows run on the GUI thread; any other thread gets there through
// Execute. They return 0 unless told otherwise.
class KELO_API GUIHandler {
public:
    using Wnd = MN_GUI::GenWnd;
    // Runs the callback on the GUI thread, and returns when it is done. Any thread may call. Nothing runs
    // where there is no GUI thread yet, or no more.
    virtual void Execute(ExecuteCallback*, int flag) = 0;
    // A thread that waits in Execute runs the loops that it has registered here.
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
    virtual int SetCursor(Wnd*, int type) = 0;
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
    virtual int ChooseColor(Wnd*, int) = 0;
    virtual int SetBackgroundColor(Wnd*, int) = 0;
    virtual int SetForegroundColor(Wnd*, int) = 0;
    // 1: Ok or Yes, 0: No or Cancel, -1: none of them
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

    virtual void ReleaseWnd(Wnd*) = 0; // before the object is deleted: ends its events and drops its widget
    // Starts a timer that fires once. Any thread may call, and does not wait for the GUI thread.
    virtual void PostTimer(void* timer, int milliseconds) = 0;
    virtual double GetPixelRatio(Wnd*) = 0; // the screen's own pixels along one of the window's
};

namespace MN_GUI {

// GUIHandler::Execute for any function.
template<class Action> void onGuiThread(GUIHandler& handler, Action&& action) {
    struct Call final : ExecuteCallback {
        explicit Call(Action& action) : action(action) {}
        void execute(GUIHandler*) override { action(); }
        Action& action;
    } call(action);
    handler.Execute(&call, 1);
}

// Pixels are three bytes, red first, in rows without gaps.
class KELO_API PaintStruct {
public:
    virtual void SetBrush(int colour) = 0;
    virtual void SetPen(int colour, int width) = 0;
    virtual void SetFontRecord(const FontDesc*) = 0;
    virtual void SetFont(int pointSize, int family, int italic, int weight, const char* face) = 0;
    virtual void ResetFont() = 0;
    virtual void SetTextColor(int colour) = 0; // replaces the pen
    virtual void SetBackground(int colour) = 0;
    virtual void DrawRectCorners(int x0, int y0, int x1, int y1) = 0;
    virtual void DrawRect(int x, int y, int w, int h) = 0;
    virtual void DrawRoundRect(int x, int y, int w, int h, int radius) = 0;
    // All four count the screen's own pixels: see GUIHandler::GetPixelRatio.
    virtual void DrawImage(int x, int y, int w, int h, const unsigned char* rgb) = 0;
    virtual void DrawPolygon(const Point*, int count) = 0;
    // y is the text's top, x its left end, right end or middle.
    virtual void DrawText(int x, int y, const char* text, int alignment, const Rect* clip) = 0;
    virtual void DrawLine(int x0, int y0, int x1, int y1) = 0;
    virtual void DrawCircle(int left, int top, int diameter) = 0;
    virtual void SetClipRect(int left, int top, int right, int bottom) = 0;
    virtual void DrawPaintStruct(PaintStruct* offScreen) = 0;
    virtual void GetTextExtent(const char* text, int* w, int* h) = 0;
    virtual int NoOp18(int, int) = 0;
    virtual int GetPixels(unsigned char* rgb, int w, int h) = 0;
};

// When an item is chosen, the menu's owner gets OnCommand(id, -1).
class KELO_API Menu {
public:
    virtual void* AddItem(int id, const char* text, int type) = 0;
    virtual void* AddSeparator() = 0;
    virtual void EnableItem(int id, int enable) = 0;
    virtual void CheckItem(int id, int check) = 0;
    virtual ~Menu() = default;
};

// A window or control. Any thread may call its methods, which wait for the GUI thread. Its events come on
// that thread.
class KELO_API GenWnd {
public:
    GenWnd() = default;
    GenWnd(const GenWnd&) = delete;
    virtual ~GenWnd();

    // An event returns -1 when it is not handled.
    virtual void Hook1() {}
    virtual void DeleteSelf() { delete this; }
    virtual int OnCreate() { return -1; }
    virtual int OnDestroy() { return -1; }
    virtual int OnClose() { return -1; } // no window closes by itself
    virtual int OnSize(int w, int h) { return -1; }
    virtual int OnMouseMove(int x, int y, bool control, bool shift) { return -1; }
    virtual int OnMouseEnter(int x, int y, bool control, bool shift) { return -1; } // x, y: the last move
    virtual int OnMouseLeave(int x, int y, bool control, bool shift) { return -1; }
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
    virtual intptr_t Exec(int message, intptr_t wParam, intptr_t lParam); // see kelo/controls.h

    // The class name chooses the widget: "Dialog", "Static", "Button", "ReportView", "GridView", "EditBox",
    // "CheckBox", "ComboBox"; any other gives a plain window.
    void SetClassName(const char*);
    int GetKind() const { return kind; }
    void SetKind(int value) { kind = value; }
    // 0, or -1 when no widget was made.
    int Create(GUIHandler*, GenWnd* parent, const char* title, int style, int exStyle, int id,
               int x = unspecified, int y = unspecified, int width = unspecified, int height = unspecified,
               int minWidth = unspecified, int minHeight = unspecified);
    int SetHandle(GUIHandler*, void* native, int = 0); // stands for a widget that is there already
    // Ends the events and drops the widget, as the destructor does. A class that overrides events, and may be
    // deleted off the GUI thread, calls Release first in its own destructor.
    void Release();

    // These return -1 when it is done, 0 when the window has no widget.
    int DestroyWnd();
    int Show(int = 0);
    int Hide();
    int ShowModal(); // dialogs only
    int EndModal(int code);
    int Enable(bool);
    int Close();
    int ScrollContents(int dx, int dy);
    int SetIcon(IconRecord*); // the record has to stay
    void trySetIcon();
    int CaptureMouse();
    int ReleaseMouse();
    int SetFocus();
    int SetCursor(CursorType);
    int SetToolTip(const char*);
    int ClientToScreen(Point&);
    int ScreenToClient(Point&);
    int SetCursorPos(const Point&);
    int GetCursorPos(Point&);
    int Resize(int width, int height);
    int SetClientSize(int width, int height);
    int SetMinSize(int width, int height);
    int Move(int x, int y, int = 0);
    int SizeMove(int x, int y, int width, int height, int = 0);
    int GetClientSize(int& width, int& height);
    int GetSize(int& width, int& height);
    int GetRect(Rect&);
    int Redraw(Rect* orAll);
    int SetBackgroundColor(int);
    int SetForegroundColor(int);
    int GetUpdateRect(Rect&);
    int EnumUpdateRects(PaintStruct*, UpdateRectsCallback*);
    int SetScrollbar(ScrollbarType, int position, int page, int range, int = 0);
    int GetScrollbar(ScrollbarType, int& position, int& extent, int& page);

    // These return what their names say, or as told.
    void* GetHandle();     // the native one
    int Reparent(GenWnd*); // -1
    int GetWindowID();     // -1 without a widget
    int IsEnabled();
    int IsVisible();
    int IsChecked(); // check boxes only
    int SetChecked(int);
    int SetWindowTextA(const char*);
    int GetWindowTextA(char* buffer, int size);
    int InvalidateRect(Rect* orAll, int erase = 0);
    int ChooseColorA(int colour);
    int MessageBoxA(const char* text, const char* caption, int flags);

    // These need a handler, but no widget.
    void* newTimer(int id);
    void deleteTimer(void* timer);
    bool startTimer(void* timer, int milliseconds, bool singleShot);
    void stopTimer(void* timer);
    int GetSysColor(int index);
    int GetSystemMetric(int index);
    double GetPixelRatio();
    int GetDefaultFont(int, FontDesc*);
    int ChooseFont(FontDesc*, int = 0);
    int OpenFileDialog(char* buffer, int size, const char* caption, const char* filters, int,
                       const char* selectedFilter, const char* directory, int);
    int SaveFileDialog(char* buffer, int size, const char* caption, const char* filters, int,
                       const char* selectedFilter, const char* directory, int);
    int ChooseFolder(char* buffer, int size, const char* caption, int, const char* directory);
    unsigned char* LoadImage(const char* file, int& width, int& height);
    PaintStruct* NewPaintStruct(int width, int height);
    PaintStruct* ReleasePaintStruct(PaintStruct*);
    Menu* NewMenu();
    int DeleteMenu(Menu*);
    void* PopupMenu(Menu*, int x, int y);

    std::atomic<int> kind = kindNotCreated;
    char className[50] = "";
    std::atomic<void*> handle = nullptr; // the toolkit's widget; null again when that has gone
    GenWnd* parent = nullptr;            // hears a control's notifications
    GUIHandler* handler = nullptr;
    IconRecord* icon = nullptr;
    int iconSlot = 0;
};

} // namespace MN_GUI
