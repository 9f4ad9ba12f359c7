#pragma once

// What controls tell their parent window, and the messages that GenWnd::Exec takes to them. Texts are UTF-8;
// pixels are three bytes, red first. A row that is not there is ignored.

#include "kelo/gui.h"

namespace MN_GUI {

// The code of OnCommand(code, id). Check boxes, lists and labels tell nothing.
enum Notification : int { comboChosen = 2, editChanged, buttonPressed };

enum EditBoxMessage : int { editInsert = 1 }; // wParam: the text

enum CheckBoxMessage : int { checkGet = 1, checkSet };

enum ComboBoxMessage : int {
    comboClear = 1,
    comboAdd,     // lParam: the text; answers its index
    comboSetData, // wParam: an index, lParam: the data
    comboSelect,
    comboGetSelected,
    comboGetData,
    comboGetCount,
};

enum ReportViewMessage : int {
    reportClear = 1,
    reportInsertColumn, // wParam: a ReportColumn
    reportInsertRow,    // wParam: a ReportItem
    reportSetItem,      // wParam: a ReportItem
    reportGetCount,
    reportGetItem, // wParam: a row, lParam: a ReportItemInfo
    reportRemoveRow,
    reportGetSelected, // the row of the wParam-th selected item, of the first for -1; or -1
    reportSetImage,    // wParam: a row, lParam: a RowImage
};
struct ReportColumn {
    int index;
    const char* text;
    int reserved, width;
};
struct ReportItem {
    int row, column;
    const char* text;
};
struct ReportItemInfo {
    int row, column;
    const char* text; // good until the next reportGetItem
    int reserved;
    bool selected;
};
struct RowImage {
    int width, height;
    const unsigned char* pixels; // each row starts at a multiple of four bytes
};

enum GridViewMessage : int {
    gridClearCells = 1,
    gridInsertColumn, // wParam: a GridColumn
    gridInsertRow,    // wParam: a GridRow
    gridRemoveRow,
    gridRemoveAllRows,
    gridGetCount,
    gridGetSelected, // as reportGetSelected
    gridSetOverlay,  // wParam: a GridRowImage
};
struct GridColumn {
    int index, width;
    const char* text;
};
struct GridRow {
    int row, rowHeight, width, height;
    const unsigned char* pixels;
    const char* text;
};
struct GridRowImage {
    int row, width, height;
    const unsigned char* pixels;
    const unsigned char* alpha; // a byte a pixel; null: opaque
};

} // namespace MN_GUI
