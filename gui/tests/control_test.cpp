/*
 * Drives each kind of control through its numbered Exec messages and through simulated mouse and
 * keys. The results are checked from two sides: in the Qt widget beneath the control, and in the
 * commands that the parent window has recorded. Taking the record empties it, so each check sees
 * only what came since the last one. The same message number means different things to different
 * controls.
 */
#include "gui/tests/gui_test.h"

#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QTableWidget>

namespace {

struct Controls : testing::Test {
    // Drops what the creation of the window itself has recorded, so that every test begins with an
    // empty list.
    Controls() { parent.take(); }
    // Only for rows whose first cell holds a label with a picture; the cast is not checked.
    static QImage imageOf(QTableWidget* table, int row) {
        return static_cast<QLabel*>(table->cellWidget(row, 0))->pixmap().toImage();
    }
    Recorder parent{normalWindow};
};

TEST_F(Controls, ButtonsTellOfThePressAndBoxesOfChanges) {
    Recorder button(0, "Button", &parent, 5), check(0, "CheckBox", &parent, 6),
        edit(0, "EditBox", &parent, 7);
    QTest::mousePress(button.widget(), Qt::LeftButton);
    EXPECT_THAT(parent.take(), ElementsAre("command 4 5"));
    QTest::mouseRelease(button.widget(), Qt::LeftButton);
    QTest::keyClick(check.widget(), Qt::Key_Space);
    EXPECT_THAT(parent.take(), IsEmpty());

    // Two ways to read the same state, each giving 1 after the space key. Message 2 below sets it.
    EXPECT_EQ(check.IsChecked() + check.Exec(1, 0, 0), 2);
    check.Exec(2, 0, 0);
    EXPECT_EQ(check.IsChecked(), 0);
    EXPECT_EQ(check.SetChecked(1), 1);
    EXPECT_EQ(check.Exec(1, 0, 0), 1);
    EXPECT_EQ(button.SetChecked(1), 0);

    QTest::keyClicks(edit.widget(), "ac");
    QTest::keyClick(edit.widget(), Qt::Key_Left);
    // The cursor stands between the two letters, so the text goes there. Typing "a" and "c" and
    // this insertion make three changes and three commands; moving the cursor makes none.
    edit.Exec(1, address("ß"), 0);
    EXPECT_EQ(widgetAs<QLineEdit>(&edit)->text(), "aßc");
    EXPECT_THAT(parent.take(), ElementsAre("command 3 7", "command 3 7", "command 3 7"));
}

TEST_F(Controls, ComboBox) {
    Recorder combo(0, "ComboBox", &parent, 8);
    onWorker([&] {
        // Adding returns the index of the new entry, first 0, then 1.
        EXPECT_EQ(combo.Exec(2, 0, address("one")), 0);
        EXPECT_EQ(combo.Exec(2, 0, address("two")), 1);
        combo.Exec(3, 1, address(&combo)); // all 64 bits
        EXPECT_EQ(combo.Exec(6, 1, 0), address(&combo));
        // An entry that was given no value answers 0.
        EXPECT_EQ(combo.Exec(6, 0, 0), 0);
        combo.Exec(4, 1, 0);
        EXPECT_EQ(combo.Exec(7, 0, 0), 2);
    });
    EXPECT_EQ(widgetAs<QComboBox>(&combo)->currentText(), "two");
    EXPECT_THAT(parent.take(), IsEmpty()) << "only the user's choice is told";
    // Goes from "two" up to "one", so the selected index read below is 0.
    QTest::keyClick(combo.widget(), Qt::Key_Up);
    EXPECT_THAT(parent.take(), ElementsAre("command 2 8"));
    EXPECT_EQ(combo.Exec(5, 0, 0), 0);
    combo.Exec(1, 0, 0);
    EXPECT_EQ(combo.Exec(7, 0, 0), 0);
}

TEST_F(Controls, ReportView) {
    Recorder list(0, "ReportView", &parent);
    auto* table = widgetAs<QTableWidget>(&list);
    parent.showNow();
    for (const ReportColumn& column : {ReportColumn{0, "Name", 0, 70}, {1, "Size", 0, 50}})
        list.Exec(2, address(&column), 0);
    // Inserting at row 0 pushes down what is there: "first" ends in row 0, "zwölf" in row 1 and
    // "last" in row 2. Row 9 lies beyond the end and is refused, which leaves three rows.
    for (const ReportItem& item :
         {ReportItem{0, 0, "zwölf"}, {0, 0, "first"}, {2, 1, "last"}, {9, 0, "beyond"}})
        list.Exec(3, address(&item), 0);
    const ReportItem size{1, 1, "12"};
    list.Exec(4, address(&size), 0);
    EXPECT_EQ(list.Exec(5, 0, 0), 3);
    EXPECT_EQ(table->horizontalHeaderItem(1)->text(), "Size");
    EXPECT_EQ(table->columnWidth(0), 70);
    EXPECT_EQ(table->item(1, 1)->flags(), Qt::ItemIsSelectable | Qt::ItemIsEnabled);

    EXPECT_EQ(list.Exec(8, -1, 0), -1);
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                      table->visualItemRect(table->item(1, 1)).center());
    // With -1 the message finds the selected row; with a row number it gives that row if it is
    // selected. Everything else gives -1.
    for (const auto& [index, row] : {std::pair{-1, 1}, {1, 1}, {2, -1}, {-2, -1}})
        EXPECT_EQ(list.Exec(8, index, 0), row);
    ReportItemInfo info{};
    for (int row : {1, 2, 3, -1}) list.Exec(6, row, address(&info)); // only the first has such an item
    EXPECT_TRUE(info.row == 1 && info.selected);
    EXPECT_STREQ(info.text, "zwölf");

    // Each line of the picture is filled up to four bytes. It is one pixel wide, so the second
    // line begins at the fifth byte and its pixel is 4, 5, 6.
    const unsigned char padded[] = {1, 2, 3, 0, 4, 5, 6, 0};
    const RowImage image{1, 2, padded};
    for (int row : {0, 3}) list.Exec(9, row, address(&image));
    EXPECT_EQ(imageOf(table, 0).pixel(0, 1), qRgb(4, 5, 6));
    // Removing row 0 moves the old row 1 up with its "12"; rows 7 and -1 do not exist and change
    // nothing.
    for (int row : {0, 7, -1}) list.Exec(7, row, 0);
    EXPECT_EQ(table->item(0, 1)->text(), "12");
    list.Exec(1, 0, 0);
    EXPECT_EQ(list.Exec(5, 0, 0), 0);
}

TEST_F(Controls, GridView) {
    Recorder grid(0, "GridView", &parent);
    auto* table = widgetAs<QTableWidget>(&grid);
    for (const GridColumn& column : {GridColumn{0, 40, "a"}, {1, 90, "b"}}) grid.Exec(2, address(&column), 0);
    // One pixel wide and two high, with no filling between the lines, unlike the report view's
    // pictures.
    const unsigned char red[] = {200, 0, 0, 200, 0, 0}, green[] = {0, 200, 0, 0, 200, 0},
                        blue[] = {0, 0, 200, 0, 0, 200};
    // Green goes in before red, so red and its height of 33 move to row 1. Index 3 is past the end
    // and adds no row.
    for (const GridRow& row :
         {GridRow{0, 33, 1, 2, red, "red"}, {0, 30, 1, 2, green, "green"}, {3, 30, 1, 2, red, "beyond"}})
        grid.Exec(3, address(&row), 0);
    EXPECT_EQ(grid.Exec(6, 0, 0), 2);
    EXPECT_EQ(table->rowHeight(1), 33);
    EXPECT_TRUE(table->horizontalHeader()->isHidden() && table->verticalHeader()->isHidden());
    table->selectRow(1);
    EXPECT_EQ(grid.Exec(7, -1, 0), 1);

    for (int row : {0, 5, -1}) grid.Exec(4, row, 0);
    EXPECT_EQ(table->item(0, 1)->text(), "red");
    // One byte of opacity for each pixel: the upper one is covered, the lower one not.
    const unsigned char upperHalf[] = {255, 0};
    const GridRowImage opaque{0, 1, 2, green, nullptr}, partly{0, 1, 2, blue, upperHalf},
        beyond{1, 1, 2, blue, nullptr};
    grid.Exec(8, address(&opaque), 0);
    EXPECT_EQ(imageOf(table, 0).pixel(0, 1), qRgb(0, 200, 0));
    // The blue overlay replaces the green one instead of lying on it, so the lower pixel shows the
    // red of the row again. Row 1 is gone by now, so the last overlay has no target.
    for (const GridRowImage* overlay : {&partly, &beyond}) grid.Exec(8, address(overlay), 0);
    EXPECT_EQ(imageOf(table, 0).pixel(0, 0), qRgb(0, 0, 200));
    EXPECT_EQ(imageOf(table, 0).pixel(0, 1), qRgb(200, 0, 0)) << "over the row's own image";

    // Message 1 takes the items away but keeps the row; only message 5 brings the count to 0. An
    // overlay for the empty grid must then do no harm.
    grid.Exec(1, 0, 0);
    EXPECT_EQ(table->item(0, 1), nullptr);
    EXPECT_EQ(grid.Exec(6, 0, 0), 1);
    grid.Exec(5, 0, 0);
    grid.Exec(8, address(&opaque), 0);
    EXPECT_EQ(grid.Exec(6, 0, 0), 0);
}

} // namespace
