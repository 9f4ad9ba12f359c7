#pragma once

// What the core's windows share: rectangles, and controls whose sizes follow the font.

#include <kelo/controls.h>

#include <algorithm>
#include <string>
#include <vector>

namespace KUtils {

inline bool isEmpty(const MN_GUI::Rect& r) { return r.width <= 0 || r.height <= 0; }
MN_GUI::Rect intersect(const MN_GUI::Rect&, const MN_GUI::Rect&);

class Control : public MN_GUI::GenWnd {
public:
    void create(GenWnd& parent, const char* className, int id, const char* title, const char* toolTip = "");
    void placeAt(const MN_GUI::Rect& r) { SizeMove(r.x, r.y, r.width, r.height); }

    // of combo boxes
    void setChoices(const std::vector<std::string>&);
    void choose(int index) { Exec(MN_GUI::comboSelect, index, 0); }
    int getChoice() { return int(Exec(MN_GUI::comboGetSelected, 0, 0)); }
};

// In pixels, for the font of the controls.
class Measures {
public:
    explicit Measures(MN_GUI::GenWnd&);
    ~Measures() { wnd.ReleasePaintStruct(paint); }
    Measures(const Measures&) = delete;

    int textWidth(const char*) const;
    int buttonWidth(const char* title) const { return textWidth(title) + lineHeight + gap; }
    int comboWidth(const char* longest) const { return textWidth(longest) + 2 * lineHeight + gap; }

    int lineHeight, controlHeight, gap;

private:
    MN_GUI::GenWnd& wnd;
    MN_GUI::PaintStruct* const paint;
};

} // namespace KUtils
