/*
 * Clips rectangles, creates and fills child controls, and measures text so that windows can size
 * their controls by the font.
 */
#include "core/window/layout.h"

namespace KUtils {

using namespace MN_GUI;

Rect intersect(const Rect& a, const Rect& b) {
    // The ends are computed in 64 bits, since start plus size could overflow an int.
    const auto end = [](int start, int size) { return int64_t(start) + size; };
    const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    const int64_t width = std::min(end(a.x, a.width), end(b.x, b.width)) - x;
    const int64_t height = std::min(end(a.y, a.height), end(b.y, b.height)) - y;
    // Rectangles that only touch give an empty one: 0 to 10 and 10 to 20 leave a width of 0.
    return width > 0 && height > 0 ? Rect{x, y, int(width), int(height)} : Rect{};
}

void Control::create(GenWnd& parentWnd, const char* name, int id, const char* title, const char* toolTip) {
    SetClassName(name);
    Create(parentWnd.handler, &parentWnd, title, styleChild, 0, id);
    SetToolTip(toolTip);
}

void Control::setChoices(const std::vector<std::string>& choices) {
    // Cleared first, so a second call replaces the choices.
    Exec(comboClear, 0, 0);
    for (const std::string& choice : choices) Exec(comboAdd, 0, reinterpret_cast<intptr_t>(choice.c_str()));
}

Measures::Measures(GenWnd& wnd) : wnd(wnd), paint(wnd.NewPaintStruct(1, 1)) {
    int width;
    paint->GetTextExtent("", &width, &lineHeight);
    // With a lineHeight of 16, gap is 5 and controlHeight 26.
    gap = lineHeight / 3;
    controlHeight = lineHeight + 2 * gap;
}

int Measures::textWidth(const char* text) const {
    int width, height;
    paint->GetTextExtent(text, &width, &height);
    return width;
}

} // namespace KUtils
