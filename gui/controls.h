/*
 * Each control is a single object that is both a Qt widget and the link to its window; QControl
 * joins the two. Messages arrive at handleMessage, and user actions leave through notify together
 * with the control's id. Tables add shared helpers for rows and columns.
 */
#pragma once

// The widgets behind controls: what they tell their parent window, and what they do with messages.

#include "gui/wnd_link.h"

#include <kelo/controls.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableWidget>

class ControlLink : public WidgetLink {
public:
    ControlLink(MN_GUI::GenWnd* wnd, QWidget* widget, int id) : WidgetLink(wnd, widget), id(id) {}
    // Controls that take no messages keep this version, whose 0 is also the answer to unknown
    // ones.
    virtual intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) { return 0; }

    const int id;

protected:
    void notify(MN_GUI::Notification);
};

// Base stands first, so the widget is built before ControlLink receives its pointer.
template<class Base> class QControl : public Base, public ControlLink {
public:
    QControl(MN_GUI::GenWnd* wnd, QWidget* parent, int id) : Base(parent), ControlLink(wnd, this, id) {}
};

using QStaticWnd = QControl<QLabel>;

class QButtonWnd : public QControl<QPushButton> {
public:
    QButtonWnd(MN_GUI::GenWnd*, QWidget* parent, int id);
};

class QCheckBoxWnd : public QControl<QCheckBox> {
public:
    using QControl::QControl;
    intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) override;
};

class QEditBoxWnd : public QControl<QLineEdit> {
public:
    QEditBoxWnd(MN_GUI::GenWnd*, QWidget* parent, int id);
    intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) override;
};

class QComboBoxWnd : public QControl<QComboBox> {
public:
    QComboBoxWnd(MN_GUI::GenWnd*, QWidget* parent, int id);
    intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) override;
};

// A table whose rows are chosen whole.
class QTableWnd : public QControl<QTableWidget> {
public:
    QTableWnd(MN_GUI::GenWnd*, QWidget* parent, int id);

protected:
    // Takes the message's full-width number, so a caller can test it before narrowing it to int.
    bool hasRow(intptr_t row) const { return row >= 0 && row < rowCount(); }
    int getSelectedRow(intptr_t index) const;
    void addColumn(int index, const char* title, int width);
    void setText(int row, int column, const char* text);
    void setImage(int row, const QImage&);
};

class QListViewWnd : public QTableWnd {
public:
    using QTableWnd::QTableWnd;
    intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) override;

private:
    // Left empty to keep double clicks from Qt's own handling, such as opening an editor.
    void mouseDoubleClickEvent(QMouseEvent*) override {}
    void describeRow(int row, MN_GUI::ReportItemInfo&);

    // Owns the text that describeRow points to, which has to outlast the message.
    QByteArray describedText;
};

// Each row is an image and a text.
class QGridViewWnd : public QTableWnd {
public:
    QGridViewWnd(MN_GUI::GenWnd*, QWidget* parent, int id);
    intptr_t handleMessage(int message, intptr_t wParam, intptr_t lParam) override;

private:
    void addRow(const MN_GUI::GridRow&);
    // Paints over a copy of the row's base image; a row without one is left alone.
    void setOverlay(const MN_GUI::GridRowImage&);

    QList<QImage> baseImages; // one a row, without its overlay
};
