/*
 * Turns numbered messages into calls on Qt widgets, and Qt signals into notifications for the
 * parent window. Each handleMessage reads its two numbers as a row, a value or the address of a
 * caller's record, depending on the message, and returns 0 where there is nothing to report. The
 * list and the grid share the table functions, which check most positions themselves. The grid
 * also keeps an image for each row, so its rows and that list have to change together.
 */
#include "gui/controls.h"

#include "gui/painting.h"

#include <QHeaderView>

using namespace MN_GUI;

namespace {

// The address has to be that of a live record of exactly this type; nothing here can check it.
template<class Record> Record& recordAt(intptr_t address) { return *reinterpret_cast<Record*>(address); }
QString textAt(intptr_t address) { return QString::fromUtf8(reinterpret_cast<const char*>(address)); }

} // namespace

// Does nothing for a control without a window or whose window has no parent.
void ControlLink::notify(Notification code) {
    if (wnd && wnd->parent) wnd->parent->OnCommand(code, id);
}

// --- buttons and boxes

QButtonWnd::QButtonWnd(GenWnd* wnd, QWidget* parent, int id) : QControl(wnd, parent, id) {
    // Sent as the button goes down, not when it is released.
    connect(this, &QPushButton::pressed, this, [this] { notify(buttonPressed); });
}

intptr_t QCheckBoxWnd::handleMessage(int message, intptr_t wParam, intptr_t) {
    if (message == checkSet) setChecked(wParam != 0);
    return message == checkGet && isChecked();
}

QEditBoxWnd::QEditBoxWnd(GenWnd* wnd, QWidget* parent, int id) : QControl(wnd, parent, id) {
    // textChanged also fires for changes made by the program, so an editInsert that alters the
    // text notifies the parent too.
    connect(this, &QLineEdit::textChanged, this, [this] { notify(editChanged); });
}

intptr_t QEditBoxWnd::handleMessage(int message, intptr_t wParam, intptr_t) {
    if (message == editInsert) insert(textAt(wParam));
    return 0;
}

QComboBoxWnd::QComboBoxWnd(GenWnd* wnd, QWidget* parent, int id) : QControl(wnd, parent, id) {
    // activated fires for the user's choice only, so comboSelect does not come back as a
    // notification.
    connect(this, &QComboBox::activated, this, [this] { notify(comboChosen); });
}

intptr_t QComboBoxWnd::handleMessage(int message, intptr_t wParam, intptr_t lParam) {
    switch (message) {
    case comboClear:
        clear();
        return 0;
    case comboAdd:
        addItem(textAt(lParam));
        // addItem appends, so this is the new item's index, to be used with comboSetData.
        return count() - 1;
    case comboSetData:
        setItemData(int(wParam), qlonglong(lParam));
        return 0;
    case comboSelect:
        setCurrentIndex(int(wParam));
        return 0;
    case comboGetSelected:
        return currentIndex();
    case comboGetData:
        // An item without data, or an index out of range, gives 0.
        return itemData(int(wParam)).toLongLong();
    case comboGetCount:
        return count();
    default:
        return 0;
    }
}

// --- tables

QTableWnd::QTableWnd(GenWnd* wnd, QWidget* parent, int id) : QControl(wnd, parent, id) {
    setSelectionBehavior(SelectRows);
    verticalHeader()->hide();
}

int QTableWnd::getSelectedRow(intptr_t index) const {
    // The index counts selected cells that hold an item, and -1 means the first. Past the end
    // value() gives null, and the result is -1.
    const QTableWidgetItem* item = selectedItems().value(index == -1 ? 0 : index);
    return item ? item->row() : -1;
}

void QTableWnd::addColumn(int index, const char* title, int width) {
    // An index equal to the column count appends.
    if (index < 0 || index > columnCount()) return;
    insertColumn(index);
    setColumnWidth(index, width);
    setHorizontalHeaderItem(index, new QTableWidgetItem(QString::fromUtf8(title)));
}

void QTableWnd::setText(int row, int column, const char* text) {
    // Checked before the item is made, because the table takes ownership only of an item it can
    // place.
    if (!hasRow(row) || column < 0 || column >= columnCount()) return;
    auto* item = new QTableWidgetItem(QString::fromUtf8(text));
    // Without the editable flag, the user can select the cell but not type in it.
    item->setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled);
    setItem(row, column, item);
}

void QTableWnd::setImage(int row, const QImage& image) {
    // Without a column there is no cell to own the label. Callers check the row.
    if (columnCount() == 0) return;
    auto* label = new QLabel;
    label->setPixmap(QPixmap::fromImage(image));
    setCellWidget(row, 0, label);
}

intptr_t QListViewWnd::handleMessage(int message, intptr_t wParam, intptr_t lParam) {
    switch (message) {
    case reportClear:
        setRowCount(0);
        return 0;
    case reportInsertColumn: {
        const auto& column = recordAt<ReportColumn>(wParam);
        addColumn(column.index, column.text, column.width);
        return 0;
    }
    case reportInsertRow:
    case reportSetItem: {
        const auto& item = recordAt<ReportItem>(wParam);
        // The new row gets its text from the same record. A row number equal to the count appends.
        if (message == reportInsertRow) insertRow(item.row);
        setText(item.row, item.column, item.text);
        return 0;
    }
    case reportGetCount:
        return rowCount();
    case reportGetItem:
        if (hasRow(wParam)) describeRow(int(wParam), recordAt<ReportItemInfo>(lParam));
        return 0;
    case reportRemoveRow:
        if (hasRow(wParam)) removeRow(int(wParam));
        return 0;
    case reportGetSelected:
        return getSelectedRow(wParam);
    case reportSetImage: {
        const auto& image = recordAt<RowImage>(lParam);
        // This QImage constructor borrows the pixels and expects rows padded to four bytes: a
        // width of 5 takes 16 bytes, not 15. The copy lets the caller free them after the message.
        if (hasRow(wParam))
            setImage(int(wParam),
                     QImage(image.pixels, image.width, image.height, QImage::Format_RGB888).copy());
        return 0;
    }
    default:
        return 0;
    }
}

void QListViewWnd::describeRow(int row, ReportItemInfo& info) {
    const QTableWidgetItem* first = item(row, 0);
    if (!first) return;
    // The record gets a pointer into this member, so the text holds only until the next row is
    // described.
    describedText = first->text().toUtf8();
    info = {row, 0, describedText.constData(), 0, first->isSelected()};
}

QGridViewWnd::QGridViewWnd(GenWnd* wnd, QWidget* parent, int id) : QTableWnd(wnd, parent, id) {
    horizontalHeader()->hide();
}

intptr_t QGridViewWnd::handleMessage(int message, intptr_t wParam, intptr_t) {
    switch (message) {
    case gridClearCells:
        // Rows stay, only their contents go, so baseImages keeps its length.
        clear();
        return 0;
    case gridInsertColumn: {
        const auto& column = recordAt<GridColumn>(wParam);
        addColumn(column.index, column.text, column.width);
        return 0;
    }
    case gridInsertRow:
        addRow(recordAt<GridRow>(wParam));
        return 0;
    case gridRemoveRow:
        if (!hasRow(wParam)) return 0;
        removeRow(int(wParam));
        // Later rows move up by one, and their images have to follow.
        baseImages.removeAt(wParam);
        return 0;
    case gridRemoveAllRows:
        setRowCount(0);
        baseImages.clear();
        return 0;
    case gridGetCount:
        return rowCount();
    case gridGetSelected:
        return getSelectedRow(wParam);
    case gridSetOverlay:
        setOverlay(recordAt<GridRowImage>(wParam));
        return 0;
    default:
        return 0;
    }
}

void QGridViewWnd::addRow(const GridRow& row) {
    if (row.row < 0 || row.row > rowCount()) return;
    insertRow(row.row);
    setRowHeight(row.row, row.rowHeight);
    // Inserted at the row's own place, even when there is no column to show it. setText drops the
    // text if the grid has fewer than two columns.
    baseImages.insert(row.row, toQImage(row.width, row.height, row.pixels, nullptr));
    setImage(row.row, baseImages[row.row]);
    setText(row.row, 1, row.text);
}

void QGridViewWnd::setOverlay(const GridRowImage& overlay) {
    auto* label = hasRow(overlay.row) ? qobject_cast<QLabel*>(cellWidget(overlay.row, 0)) : nullptr;
    if (!label || baseImages[overlay.row].isNull()) return;
    // The copy shares its pixels until the painter writes, which leaves the base image as it was.
    // A new overlay thus replaces the last one.
    QImage image = baseImages[overlay.row];
    QPainter(&image).drawImage(0, 0, toQImage(overlay.width, overlay.height, overlay.pixels, overlay.alpha));
    label->setPixmap(QPixmap::fromImage(image));
}
