/*
 * Opens message boxes, file and font dialogs, menus and progress windows and answers them as a
 * user would. The answer is set up with whenOpen before the call that opens the dialog, because
 * that call does not return until the dialog is closed. Several calls come from a worker to show
 * that they work outside the GUI thread. Progress windows are fed through their callback, and
 * since its changes are posted, the tests handle events before they look at the widgets.
 */
#include "gui/tests/gui_test.h"

#include "gui/progress_window.h"

#include <QFileDialog>
#include <QFontDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTextEdit>

namespace {

TEST(Dialogs, MessageBoxes) {
    using Box = QMessageBox;
    // The rows show how flags combine: 4 puts Yes and No in place of Ok, 0x10 adds Cancel, and 1
    // asks for the question icon. So 5 is a question with Yes and No, and 0x14 gives three buttons
    // with the information icon. Ok and Yes return 1, No and Cancel 0.
    const struct {
        int flags;
        Box::StandardButtons buttons;
        Box::StandardButton pressed;
        int result;
    } cases[] = {{0, Box::Ok, Box::Ok, 1},
                 {0x10, Box::Ok | Box::Cancel, Box::Cancel, 0},
                 {5, Box::Yes | Box::No, Box::No, 0},
                 {0x14, Box::Yes | Box::No | Box::Cancel, Box::Yes, 1}};
    auto wnd = std::make_unique<Recorder>(normalWindow);
    for (const auto& c : cases) {
        whenOpen<Box>([&](Box& box) {
            EXPECT_EQ(box.standardButtons(), c.buttons);
            EXPECT_EQ(box.icon(), c.flags & 1 ? Box::Question : Box::Information);
            EXPECT_EQ(box.windowTitle() + box.text(), "captiontext");
            QTest::mouseClick(box.button(c.pressed), Qt::LeftButton);
        });
        EXPECT_EQ(onWorker([&] { return wnd->MessageBoxA("text", "caption", c.flags); }), c.result);
    }
    whenOpen<Box>([&](Box&) { wnd.reset(); });
    // Called on the handler and not through the window, because the window is destroyed while the
    // box is still open.
    EXPECT_EQ(gui().MessageBox(wnd.get(), "its window goes", "", 0), -1);
}

TEST(Dialogs, FilesFoldersAndFonts) {
    Recorder wnd(normalWindow);
    const QTemporaryDir folder;
    const QByteArray directory = folder.path().toUtf8(), file = folder.filePath("ü.png").toUtf8();
    // Pairs of a description and its patterns, each ended by a zero byte. The literal's own zero
    // follows the last one, so an empty string marks the end of the list. The commas in the
    // descriptions are gone in what the dialog shows.
    const char filters[] = "Images (*.png, *.jpg)\0*.png;*.jpg\0Texts (*.txt)\0*.txt\0";
    const auto type = [](const char* name) {
        // The name is captured by value because the answer runs after type() has returned.
        whenOpen<QFileDialog>([name](QFileDialog& dialog) {
            // A dialog for folders has no name filters to compare.
            if (dialog.fileMode() != QFileDialog::Directory) {
                EXPECT_EQ(dialog.nameFilters().join('|'), "Images (*.png *.jpg)|Texts (*.txt)");
                EXPECT_EQ(dialog.selectedNameFilter(), "Texts (*.txt)");
            }
            if (!name) return dialog.reject();
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(name);
            // accept() is protected in QFileDialog but public in its base. The call is virtual, so
            // the file dialog's own version still runs.
            static_cast<QDialog&>(dialog).accept();
        });
    };
    char path[256] = "old";
    type(nullptr);
    // Cancelling returns 1 as well; a caller notices it only by the unchanged buffer.
    EXPECT_EQ(wnd.OpenFileDialog(path, sizeof path, "", filters, 0, "Texts (*.txt)", directory, 0), 1);
    EXPECT_STREQ(path, "old");
    type("ü.png");
    onWorker([&] { wnd.SaveFileDialog(path, sizeof path, "", filters, 0, "Texts (*.txt)", directory, 0); });
    EXPECT_STREQ(path, file);
    // Created only now: the save dialog above has accepted a name that did not exist yet, and the
    // file is there before the open dialog is given it.
    QFile(file).open(QFile::WriteOnly);
    type("ü.png");
    // Five bytes hold four of the path and the closing zero.
    wnd.OpenFileDialog(path, 5, "", filters, 0, "Texts (*.txt)", directory, 0);
    EXPECT_STREQ(path, file.left(4));
    type(directory);
    EXPECT_EQ(wnd.ChooseFolder(path, sizeof path, "", 0, "/"), 1);
    EXPECT_STREQ(path, directory);

    FontDesc font{9, 0, 0, 0, "DejaVu Sans"};
    // The refusal comes first, so the record must still hold its 9 points; accepting then changes
    // it to 14.
    for (bool accept : {false, true}) {
        whenOpen<QFontDialog>([&](QFontDialog& dialog) {
            dialog.setCurrentFont(QFont("DejaVu Sans", 14, QFont::Bold));
            accept ? dialog.accept() : dialog.reject();
        });
        EXPECT_EQ(wnd.ChooseFont(&font), accept);
        EXPECT_EQ(font.pointSize, accept ? 14 : 9);
    }
}

TEST(Dialogs, AModalOneReturnsWhenItIsEnded) {
    Recorder dialog(0, "Dialog");
    whenOpen<QDialog>([&](QDialog&) { dialog.EndModal(7); });
    // The code given to EndModal ends up as the result of the QDialog, while ShowModal itself
    // returns -1.
    EXPECT_EQ(onWorker([&] { return dialog.ShowModal(); }), -1);
    EXPECT_EQ(widgetAs<QDialog>(&dialog)->result(), 7);
    EXPECT_FALSE(dialog.IsVisible());
}

TEST(Dialogs, MenusTellTheirOwner) {
    Recorder wnd(normalWindow);
    wnd.showNow();
    Menu* menu = onWorker([&] {
        Menu* made = wnd.NewMenu();
        // Two items share the number 5 and both stay in the menu. CheckItem reaches the later one,
        // as the check of items[0] and items[1] shows, and the unknown number 99 is passed over.
        made->AddItem(5, "replaced", 0);
        made->AddItem(5, "checked", 1);
        made->AddSeparator();
        made->AddItem(6, "disabled", 0);
        made->CheckItem(5, 1);
        made->EnableItem(6, 0);
        made->EnableItem(99, 0);
        return made;
    });
    whenOpen<QMenu>([](QMenu& open) {
        const QList<QAction*> items = open.actions();
        EXPECT_TRUE(!items[0]->isCheckable() && items[1]->isChecked() && items[2]->isSeparator() &&
                    !items[3]->isEnabled());
        QTest::keyClick(&open, Qt::Key_Escape);
    });
    EXPECT_EQ(wnd.PopupMenu(menu, 5, 5), nullptr);
    // Both clicks return something, but only the second item sends a command to the owner, so
    // exactly one is recorded.
    for (int item : {0, 1}) {
        whenOpen<QMenu>([&](QMenu& open) {
            QTest::mouseClick(&open, Qt::LeftButton, {}, open.actionGeometry(open.actions()[item]).center());
        });
        EXPECT_NE(wnd.PopupMenu(menu, 5, 5), nullptr);
    }
    EXPECT_THAT(wnd.take(), ElementsAre("command 5 -1"));
    // Deletes the menu while it is open; the waiting call must come back with null and not touch
    // it again.
    whenOpen<QMenu>([&](QMenu&) { wnd.DeleteMenu(menu); });
    EXPECT_EQ(wnd.PopupMenu(menu, 5, 5), nullptr);
    wnd.DeleteMenu(nullptr);
}

TEST(ProgressWindow, ShowsWhatARenderPostsAndCancelsIt) {
    QtProgressWindow window("title", 0, 1, nullptr, Qt::Dialog);
    QtProgressCallback& callback = window.getCallback();
    auto* bar = window.findChild<QProgressBar*>();
    auto* title = window.findChild<QLabel*>();
    std::thread([&] { // nobody handles events meanwhile
        window.postShow();
        callback.SetTotal(200);
        callback.SetProgress(50);
        callback.SetProgTitle("Rendering");
        callback.SetMainTitle("unseen");
        // Spaces around a line are cut off, and of the two blank lines in a row only one is kept.
        for (const char* line : {"  größer \n", "", " ", "last"}) callback.WriteLine(line);
    })
        .join();
    // The thread has finished, yet the bar is unchanged: the callback does not touch widgets
    // itself, and its changes wait for the next handling of events.
    EXPECT_EQ(bar->maximum(), 1);
    handleEvents();
    EXPECT_TRUE(window.isVisible());
    // 50 of 200.
    EXPECT_EQ(bar->text(), "25%");
    EXPECT_EQ(title->text(), "Rendering");
    EXPECT_EQ(window.findChild<QTextEdit*>()->toPlainText(), "größer\n\nlast\n");

    QTest::mouseClick(window.findChild<QPushButton*>(), Qt::LeftButton);
    EXPECT_TRUE(callback.GetAbort());
    // After an abort the end empties the title but leaves the bar at 25%. Only with the abort
    // taken back does SetDone fill it to 100%.
    callback.SetDone(1);
    handleEvents();
    EXPECT_EQ(title->text() + bar->text(), "25%");
    callback.SetAbort(0);
    callback.SetDone(1);
    handleEvents();
    EXPECT_EQ(bar->text(), "100%");
}

TEST(ProgressWindow, KeepsProblemsInSight) {
    QtProgressWindow window("title", 0, 1, nullptr, Qt::Dialog);
    window.show();
    auto* problems = window.findChild<QPlainTextEdit*>();
    EXPECT_FALSE(problems->isVisible());
    // The second frame repeats all messages. A problem is listed only once, while the log keeps
    // both information lines.
    for (int frame = 0; frame < 2; frame++) {
        window.getCallback().WarningMsg("no %s\n", "camera");
        window.getCallback().ErrorMsg("no disk\n");
        window.getCallback().InfoMsg("faces: 3\n");
    }
    handleEvents();
    EXPECT_TRUE(problems->isVisible());
    EXPECT_EQ(problems->toPlainText(), "Warning: no camera\nError: no disk");
    EXPECT_EQ(window.findChild<QTextEdit*>()->toPlainText(), "faces: 3\nfaces: 3\n");

    window.forgetProblems();
    handleEvents();
    EXPECT_FALSE(problems->isVisible());
    // The same error is listed again, so forgetting also clears the memory of what has been seen.
    window.getCallback().ErrorMsg("no disk\n");
    handleEvents();
    EXPECT_EQ(problems->toPlainText(), "Error: no disk");
}

TEST(ProgressWindow, LetsAListenerFollowAndAbortEachRender) {
    QtProgressWindow window("title", 0, 1, nullptr, Qt::Dialog);
    window.show();
    QtProgressCallback& callback = window.getCallback();
    // One window serves three renders: stopped by the listener, stopped by the button, and
    // finished. Abort and done carry over from one to the next, so each round sets them back
    // first.
    for (const auto& [byScript, byUser] : {std::pair(true, false), {false, true}, {false, false}}) {
        struct : SimplifiedProgressCallback {
            void SetProgTitle(const char* text) override { heard << text; }
            void WriteLine(const char* text) override { heard << text; }
            QStringList heard;
        } listener;
        callback.setListener(&listener);
        callback.SetAbort(0);
        callback.SetDone(0);
        callback.SetTotal(4);
        callback.SetProgress(1);
        callback.SetProgTitle("Rendering");
        callback.InfoMsg("faces: 3");
        EXPECT_EQ(listener.heard, QStringList({"Rendering", "faces: 3"}));
        EXPECT_EQ(listener.GetProgress(), 1);
        EXPECT_FALSE(callback.GetAbort() || listener.GetDone());

        const bool stops = byScript || byUser;
        if (byScript) listener.SetAbort(1);
        if (byUser) QTest::mouseClick(window.findChild<QPushButton*>(), Qt::LeftButton);
        EXPECT_EQ(callback.GetAbort(), stops);
        // Ends the listener's part. It gets the final state, with progress at 4 of 4 or still at 1
        // after an abort, and is then let go, since it lives only for this round.
        callback.SetDone(1);
        EXPECT_TRUE(listener.GetDone());
        EXPECT_EQ(listener.GetAbort(), stops);
        EXPECT_EQ(listener.GetProgress(), stops ? 1 : 4);
        listener.SetAbort(!stops); // it has gone
        EXPECT_EQ(callback.GetAbort(), stops);
    }
}

TEST(ProgressWindow, StandsBesideItsNeighbourUntilItWasClosed) {
    auto neighbour = std::make_unique<Recorder>(normalWindow);
    neighbour->showNow();
    QtProgressWindow window("title", 0, 1, neighbour->widget(), Qt::Dialog);
    window.postShow(neighbour->GetHandle());
    handleEvents();
    neighbour->Resize(400, 100);
    handleEvents();
    // Allows the window to begin from 0 to 20 pixels right of the neighbour's frame.
    EXPECT_NEAR(window.x(), neighbour->widget()->frameGeometry().right() + 10, 10);

    window.move(33, 444);
    // Closing keeps the position of that moment. The next postShow therefore undoes the move to
    // (0, 0), and the window no longer follows when the neighbour changes its size.
    window.close();
    window.move(0, 0);
    window.postShow(neighbour->GetHandle());
    handleEvents();
    neighbour->Resize(300, 100);
    EXPECT_EQ(window.pos(), QPoint(33, 444));
    // The window is a local object here, so it must leave its parent before the parent deletes its
    // children.
    neighbour.reset();
    handleEvents();
    EXPECT_EQ(window.parent(), nullptr);
}

} // namespace
