// The operations that wait for the user.

#include "gui/painting.h"
#include "gui/qt_gui_handler.h"
#include "gui/wnd_link.h"
#include "sdk/text/format.h"

#include <QFileDialog>
#include <QFontDialog>
#include <QMessageBox>
#include <QPointer>

#include <cstring>

using namespace MN_GUI;

namespace {

// "Images (*.png, *.jpg)\0*.png;*.jpg\0...\0\0": Qt takes the patterns from the descriptions.
QString toQtFilters(const char* list) {
    QStringList descriptions;
    // Stops at the empty piece that ends the list, or at once for a null list. Pieces that start
    // with a star are patterns and are skipped. Qt separates patterns by spaces, so "Images
    // (*.png, *.jpg)" loses its comma.
    for (const char* piece = list; piece && *piece; piece += std::strlen(piece) + 1)
        if (*piece != '*') descriptions.append(QString::fromUtf8(piece).remove(','));
    return descriptions.join(";;");
}

// A dialog that was cancelled leaves the buffer alone.
int storePath(const QString& path, char* buffer, int size) {
    // The result is 1 either way, so a caller that wants to notice a cancelled dialog should empty
    // the buffer first.
    if (!path.isEmpty()) KUtils::copyString(buffer, path.toUtf8().constData(), size);
    return 1;
}

// The open and save functions of QFileDialog have the same signature, so one pointer type serves
// both.
QString askForFile(decltype(&QFileDialog::getOpenFileName) dialog, GenWnd* wnd, const char* caption,
                   const char* filters, const char* selectedFilter, const char* directory) {
    // Qt writes the filter the user ends with back into this local, where it is dropped.
    QString selected = QString::fromUtf8(selectedFilter);
    return dialog(widgetOf(wnd), QString::fromUtf8(caption), QString::fromUtf8(directory),
                  toQtFilters(filters), &selected, {});
}

} // namespace

int QtGuiHandler::ShowModal(Wnd* wnd) {
    // exec returns once the dialog is closed, for example by EndModal. Its result is not used.
    if (auto* dialog = widgetAs<QDialog>(wnd)) guiThread.waitForUser([&] { dialog->exec(); });
    return 0;
}

int QtGuiHandler::EndModal(Wnd* wnd, int code) {
    if (auto* dialog = widgetAs<QDialog>(wnd)) dialog->done(code);
    return 0;
}

// The box stands on the heap: its parent may go, and take it along, while it is open.
int QtGuiHandler::MessageBox(Wnd* wnd, const char* text, const char* caption, int flags) {
    QMessageBox::StandardButtons buttons =
        flags & boxYesNo ? QMessageBox::Yes | QMessageBox::No : QMessageBox::Ok;
    // Cancel can join either set: Ok and Cancel, or Yes, No and Cancel.
    if (flags & boxCancel) buttons |= QMessageBox::Cancel;
    const int answer = askUser([&] {
        QPointer box =
            new QMessageBox(flags & boxQuestion ? QMessageBox::Question : QMessageBox::Information,
                            QString::fromUtf8(caption), QString::fromUtf8(text), buttons, widgetOf(wnd));
        const int button = box->exec();
        // The QPointer is null if the parent has already destroyed the box, and deleting null does
        // nothing.
        delete box;
        return button;
    });
    if (answer == QMessageBox::Ok || answer == QMessageBox::Yes) return 1;
    // No and Cancel both give 0. Anything else gives -1, such as the 0 from exec when the box was
    // destroyed while open.
    return answer == QMessageBox::No || answer == QMessageBox::Cancel ? 0 : -1;
}

// The record is both the font shown first and the result. It changes only if the user accepts,
// which returns 1; otherwise 0. The dialog gets no parent window.
int QtGuiHandler::ChooseFont(Wnd*, FontDesc* record, int) {
    return askUser([&] {
        bool accepted = false;
        const QFont font = QFontDialog::getFont(&accepted, toQFont(*record));
        if (accepted) *record = toFontDesc(font);
        return accepted;
    });
}

// The path is copied into the buffer only after askUser has returned the answer.
int QtGuiHandler::OpenFileDialog(Wnd* wnd, char* buffer, int size, const char* caption, const char* filters,
                                 int, const char* selectedFilter, const char* directory, int) {
    const auto ask = [&] {
        return askForFile(QFileDialog::getOpenFileName, wnd, caption, filters, selectedFilter, directory);
    };
    return storePath(askUser(ask), buffer, size);
}

// Qt's save dialog asks by itself before an existing file is chosen.
int QtGuiHandler::SaveFileDialog(Wnd* wnd, char* buffer, int size, const char* caption, const char* filters,
                                 int, const char* selectedFilter, const char* directory, int) {
    const auto ask = [&] {
        return askForFile(QFileDialog::getSaveFileName, wnd, caption, filters, selectedFilter, directory);
    };
    return storePath(askUser(ask), buffer, size);
}

// Has no filters, since only folders are shown, and so does not go through askForFile.
int QtGuiHandler::ChooseFolder(Wnd* wnd, char* buffer, int size, const char* caption, int,
                               const char* directory) {
    const auto ask = [&] {
        return QFileDialog::getExistingDirectory(widgetOf(wnd), QString::fromUtf8(caption),
                                                 QString::fromUtf8(directory), QFileDialog::ShowDirsOnly);
    };
    return storePath(askUser(ask), buffer, size);
}
