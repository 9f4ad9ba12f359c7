#pragma once

// How far a render is, what it says, and a button that cancels it.

#include "sdk/progress/simplified_progress.h"

#include <QDialog>
#include <QPointer>
#include <QSet>

#include <optional>

class QLabel;
class QPlainTextEdit;
class QProgressBar;
class QTextEdit;

// For render threads: it posts to its window and never waits.
class QtProgressCallback final : public BufferedUIProgressCallback {
public:
    explicit QtProgressCallback(QObject& window) : window(window) {}

    // Whoever listens hears all of the next render, and may abort it. Its end lets go of the listener.
    void setListener(SimplifiedProgressCallback* callback) { listener = callback; }
    void showMessage(int level, const char* text);

    void WriteMessage(int level, const char* text) override;
    void SetTotal(int) override;
    void SetProgress(int) override;
    void SetProgTitle(const char*) override;
    int GetAbort() override;
    void SetAbort(int) override;
    void SetDone(int) override;
    void WriteLine(const char*) override;
    void OnProgressTotalChanged(int total) override;
    void OnProgressUpdate(int progress) override;

private:
    template<class Action> void tellListener(Action action) {
        if (SimplifiedProgressCallback* const other = listener) action(*other);
    }

    QObject& window;
    std::atomic<SimplifiedProgressCallback*> listener = nullptr;
};

// Belongs to whoever made it: it outlives its parent, since a render may still use its callback.
class QtProgressWindow final : public QDialog {
public:
    QtProgressWindow(const char* title, int progress, int total, QWidget* parent, Qt::WindowFlags);

    QtProgressCallback& getCallback() { return callback; }
    // From any thread. Until the user has given it a place, it stands beside the window of that native
    // handle.
    void postShow(void* neighbour = nullptr);
    void forgetProblems(); // from any thread

    bool event(QEvent*) override;
    void done(int result) override;

private:
    bool eventFilter(QObject*, QEvent*) override;
    void showProblem(const QString& line);
    void appendLine(const QByteArray&);
    void showAgain(QWidget* beside);
    void moveBesideNeighbour();

    QProgressBar* const progressBar;
    QLabel* const subTitle;
    QPlainTextEdit* const problems; // hidden while there are none
    QSet<QString> shownProblems;    // its lines
    QTextEdit* const log;
    QtProgressCallback callback{*this};
    std::optional<QPoint> savedPosition; // where it was closed
    QPointer<QWidget> neighbour;
};
