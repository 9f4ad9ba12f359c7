/*
 * Drives the frame buffer and progress windows through BasicKeloRenderer as a script would, and
 * checks the Qt widgets behind the handles it gives out. Save dialogs block the press that opens
 * them, so their answer is scheduled first and arrives through a timer in the dialog's own event
 * loop.
 */
#include "gui/progress_window.h"
#include "host/basic_renderer.h"
#include "host/settings.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

#include <thread>

using namespace KUtils;

namespace {

QWidget* find(void* handle) { return QWidget::find(WId(handle)); }

// Call this before the press that opens the dialog. The timer starts anew every millisecond until
// a file dialog is the active modal widget, with no limit on the tries.
void answerSaveDialog(
    const QString& name, const std::function<void()>& meanwhile = [] {}) {
    // Captures copies, because the caller's temporaries are gone when the timer fires.
    QTimer::singleShot(1, [=] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        if (!dialog) return answerSaveDialog(name, meanwhile);
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(name);
        meanwhile();
        // accept is protected in QFileDialog but public in QDialog; being virtual, it still runs
        // the file dialog's version.
        static_cast<QDialog*>(dialog)->accept();
    });
}

struct Windows : testing::Test {
    Windows() {
        renderer.load_library(TEST_PLUGINS "host_test_plugins.so");
        renderer.setup_kfb(nullptr);
    }
    void render() {
        renderer.new_plugin("TestImage", L"/image");
        renderer.render();
        // Handles events while it waits, as the render may need this thread, and gives up after 30
        // seconds.
        ASSERT_TRUE(QTest::qWaitFor([&] { return renderer.is_render_finished(); }, 30000));
        QCoreApplication::processEvents();
    }
    void press(const char* text) {
        for (auto* button : find(renderer.kfb_handle())->findChildren<QAbstractButton*>())
            if (button->text() == text) button->click();
        QTest::qWait(1);
    }

    BasicKeloRenderer renderer;
    QTemporaryDir folder;
};

TEST_F(Windows, ComeAndGoAsTheScriptSays) {
    EXPECT_FALSE(renderer.kfb_handle() || renderer.progress_handle());
    std::atomic<bool> done = false;
    std::jthread script([&] { // it holds the lock that the GUI thread takes for calls of its own
        InterpreterLock lock;
        renderer.show_kfb(true);
        renderer.setup_progress_window(renderer.kfb_handle());
        done = true;
    });
    // The script's window calls are carried out on this thread, so it must handle events here;
    // just joining the script would wait forever.
    waitUntil(done);
    QWidget *frameBuffer = find(renderer.kfb_handle()), *progress = find(renderer.progress_handle());
    EXPECT_EQ(progress->parentWidget(), frameBuffer);
    EXPECT_FALSE(progress->isVisible());
    frameBuffer->showMinimized();
    // A minimized window still counts as shown; showing it again restores it, and the last scene
    // named gives the titles.
    EXPECT_TRUE(renderer.is_kfb_shown());
    for (const char* scene : {"/models/barn.rb", "/models/house.rb"}) renderer.show_kfb(true, scene);
    EXPECT_FALSE(frameBuffer->isMinimized());

    render();
    EXPECT_TRUE(progress->isVisible());
    EXPECT_EQ(frameBuffer->windowTitle(), "house.rb - Kelo frame buffer");
    EXPECT_EQ(progress->windowTitle(), "house.rb - Kelo progress window");
    renderer.show_progress_window(false);
    renderer.show_kfb(false);
    // Windows that the script has hidden must stay hidden through another render.
    render();
    EXPECT_FALSE(progress->isVisible() || frameBuffer->isVisible() || renderer.is_kfb_shown());
    // A QPointer turns null when its widget is deleted, so this tells deletion from mere hiding.
    const QPointer gone = progress;
    renderer.cleanup_progress_window();
    EXPECT_FALSE(gone);
}

TEST_F(Windows, TellTheScriptsCallbackAlthoughItHasChanged) {
    struct Listener : SimplifiedProgressCallback {
        void WriteLine(const char*) override { lines++; }
        int lines = 0;
    };
    renderer.setup_progress_window(nullptr);
    auto first = std::make_unique<Listener>();
    renderer.set_progress_callback(first.get());
    render();
    EXPECT_TRUE(first->GetDone());
    Listener second;
    renderer.set_progress_callback(&second);
    // The old listener is gone before the save fails, so the message must go to the second one and
    // not through a kept pointer.
    first = nullptr;
    EXPECT_FALSE(renderer.save_kfb_image("/no/folder/a.png"));
    EXPECT_EQ(second.lines, 1);
}

TEST_F(Windows, SaveOrSayWhyNot) {
    render();
    renderer.show_kfb(true);
    // The remembered filter supplies the suffix: the name "all" becomes all.tga, with the alpha
    // channel beside it.
    HostSettings("KFBSaveDlg").setValue("last_filter", "Targa image file (*.tga)");
    answerSaveDialog(folder.filePath("all"));
    press("Save all...");
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).join(' '), "all-Alpha.tga all.tga");

    // The next dialog looks into the files of that folder: in /proc itself one of them blocks.
    for (const auto& [name, reason] : {std::pair{folder.filePath("a.doc"), "format is not supported"},
                                       {"/proc/sys/kernel/random/a.png", "No such file or directory"}}) {
        answerSaveDialog(name);
        press("Save...");
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        ASSERT_TRUE(box);
        EXPECT_TRUE(box->text().contains(name) && box->text().contains(reason)) << box->text().toStdString();
        box->accept();
    }

    // The frame buffer is destroyed while its dialog is still open; accepting the dialog must then
    // write nothing.
    answerSaveDialog(folder.filePath("late.png"), [&] { renderer.destroy_kfb(); });
    press("Save...");
    EXPECT_FALSE(QFile::exists(folder.filePath("late.png")));
}

} // namespace
