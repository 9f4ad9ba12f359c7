/*
 * Shows how a render goes on while it runs on other threads. QtProgressCallback turns the reports
 * into posted events and passes them straight on to a listener, if there is one;
 * QtProgressWindow::event() unpacks the events in the window's thread and updates the widgets.
 * Cancelling goes the other way: the button sets the abort flag, which the render has to query
 * with GetAbort(). The window is placed beside a given neighbour, or where it was when last
 * closed.
 */
#include "gui/progress_window.h"

#include <QBoxLayout>
#include <QCoreApplication>
#include <QEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QTextEdit>

namespace {

// Each class derived from it is an event type of its own.
template<class Event, class Value> struct PostedValue : QEvent {
    // One number for each instantiation; Event serves only to tell apart those with the same
    // Value.
    static inline const auto eventType = Type(registerEventType());

    explicit PostedValue(Value value) : QEvent(eventType), value(std::move(value)) {}
    static const Value* in(const QEvent* event) {
        // The type number vouches for the cast. The pointer reaches into the event and is good
        // only while that lives.
        return event->type() == eventType ? &static_cast<const PostedValue*>(event)->value : nullptr;
    }
    static void post(QObject& receiver, Value value) {
        QCoreApplication::postEvent(&receiver, new PostedValue(std::move(value)));
    }

    const Value value;
};

struct ProgressUpdateEvent : PostedValue<ProgressUpdateEvent, int> {};
struct ProgressTotalEvent : PostedValue<ProgressTotalEvent, int> {};
struct WriteLineEvent : PostedValue<WriteLineEvent, QByteArray> {};
struct WriteProblemEvent : PostedValue<WriteProblemEvent, QByteArray> {};
struct ProgressTitleEvent : PostedValue<ProgressTitleEvent, QByteArray> {};
struct ShowWidgetEvent : PostedValue<ShowWidgetEvent, WId> {};

} // namespace

// --- the render's side. The window has no place for a main title.

void QtProgressCallback::SetProgTitle(const char* text) {
    // The event takes a QByteArray, a copy of the text, as the caller may reuse its buffer before
    // the window reads it. The listener is called at once and gets the pointer itself.
    ProgressTitleEvent::post(window, text);
    tellListener([=](auto& other) { other.SetProgTitle(text); });
}
void QtProgressCallback::WriteLine(const char* text) { WriteLineEvent::post(window, text); }

void QtProgressCallback::showMessage(int level, const char* text) {
    // Lower levels are graver. Errors and warnings go to the problem box, the rest to the log.
    if (level <= KUtils::messageWarning)
        WriteProblemEvent::post(window,
                                (level <= KUtils::messageError ? "Error: " : "Warning: ") + QByteArray(text));
    else
        WriteLine(text);
}

void QtProgressCallback::WriteMessage(int level, const char* text) {
    showMessage(level, text);
    tellListener([=](auto& other) { other.WriteMessage(level, text); });
}

void QtProgressCallback::SetTotal(int value) {
    BufferedUIProgressCallback::SetTotal(value);
    tellListener([=](auto& other) { other.SetTotal(value); });
}

void QtProgressCallback::SetProgress(int value) {
    BufferedUIProgressCallback::SetProgress(value);
    tellListener([=](auto& other) { other.SetProgress(value); });
}

void QtProgressCallback::OnProgressTotalChanged(int value) { ProgressTotalEvent::post(window, value); }
void QtProgressCallback::OnProgressUpdate(int value) { ProgressUpdateEvent::post(window, value); }

int QtProgressCallback::GetAbort() {
    int reason = 0;
    tellListener([&](auto& other) { reason = other.GetAbort(); });
    // The listener's reason goes first; with 0 from it and 1 from the button, the result is 1.
    return reason ? reason : int(abort);
}

void QtProgressCallback::SetAbort(int value) {
    BufferedUIProgressCallback::SetAbort(value);
    tellListener([=](auto& other) { other.SetAbort(value); });
    ProgressTitleEvent::post(window, "");
}

// The order matters: the listener's abort is saved in the own flag while it can still be asked,
// then it hears of the end, and only then is it let go. SetDone(0) keeps it.
void QtProgressCallback::SetDone(int value) {
    if (value) abort = GetAbort(); // the listener's too
    BufferedUIProgressCallback::SetDone(value);
    tellListener([=](auto& other) { other.SetDone(value); });
    if (value) listener = nullptr; // a script may free it now
    ProgressTitleEvent::post(window, "");
}

// --- the window

QtProgressWindow::QtProgressWindow(const char* title, int progress, int total, QWidget* parent,
                                   Qt::WindowFlags flags)
    : QDialog(parent, flags),
      progressBar(new QProgressBar),
      subTitle(new QLabel),
      problems(new QPlainTextEdit),
      log(new QTextEdit) {
    setWindowTitle(QString::fromLatin1(title));
    progressBar->setRange(0, total);
    progressBar->setValue(progress);
    subTitle->setMinimumWidth(1); // or a long title widens the window for good
    constexpr int problemLines = 4;
    problems->setReadOnly(true);
    problems->setFixedHeight(problemLines * fontMetrics().lineSpacing());
    problems->hide();
    log->setReadOnly(true);
    log->setWordWrapMode(QTextOption::NoWrap);

    auto* cancelButton = new QPushButton("X");
    cancelButton->setToolTip("Cancel the current render");
    cancelButton->setMaximumSize(fontMetrics().maxWidth(), progressBar->sizeHint().height());
    connect(cancelButton, &QPushButton::pressed, this, [this] { callback.SetAbort(1); });

    auto* topRow = new QHBoxLayout;
    topRow->addWidget(progressBar);
    topRow->addWidget(cancelButton);
    auto* column = new QVBoxLayout(this);
    column->addLayout(topRow);
    column->addWidget(subTitle, 0, Qt::AlignHCenter);
    column->addWidget(problems);
    column->addWidget(log);

    // The signal comes before the parent deletes its children, so the window leaves in time.
    // Setting a parent resets the window flags, hence windowFlags(); it also hides the window.
    if (parent) connect(parent, &QObject::destroyed, this, [this] { setParent(nullptr, windowFlags()); });
}

void QtProgressWindow::postShow(void* beside) { ShowWidgetEvent::post(*this, reinterpret_cast<WId>(beside)); }

void QtProgressWindow::forgetProblems() {
    const auto forget = [this] {
        problems->clear();
        // With the set cleared, the same problem can be shown again in the next render.
        shownProblems.clear();
        problems->hide();
    };
    QMetaObject::invokeMethod(this, forget, Qt::QueuedConnection); // behind those that were posted before
}

bool QtProgressWindow::event(QEvent* event) {
    if (const int* progress = ProgressUpdateEvent::in(event)) {
        progressBar->setValue(*progress);
    } else if (const int* total = ProgressTotalEvent::in(event)) {
        progressBar->setRange(0, *total);
        progressBar->setValue(0);
    } else if (const QByteArray* line = WriteLineEvent::in(event)) {
        appendLine(*line);
    } else if (const QByteArray* problem = WriteProblemEvent::in(event)) {
        // Line breaks and runs of blanks become single blanks, so a problem takes one line, and
        // different spacing does not make it a new one.
        showProblem(QString::fromUtf8(*problem).simplified());
    } else if (const QByteArray* title = ProgressTitleEvent::in(event)) {
        subTitle->setText(QString::fromLatin1(*title));
    } else if (const WId* beside = ShowWidgetEvent::in(event)) {
        // The native handle is looked up only now: if its window has gone meanwhile, find() gives
        // null and showAgain() does without a neighbour.
        showAgain(QWidget::find(*beside));
    } else {
        return QDialog::event(event);
    }
    return true;
}

// Each once: they stay while the log runs on.
void QtProgressWindow::showProblem(const QString& line) {
    if (!shownProblems.contains(line)) problems->appendPlainText(line);
    shownProblems.insert(line);
    problems->show();
}

// Painted with the next update: a scene of many meshes sends lines faster than each could be.
void QtProgressWindow::appendLine(const QByteArray& line) {
    if (line.isEmpty()) return;
    // The user may have put the cursor elsewhere, and text goes in where it stands.
    log->moveCursor(QTextCursor::End);
    log->insertPlainText(QString::fromUtf8(line).trimmed() + "\r\n");
    QScrollBar* bar = log->verticalScrollBar();
    bar->setValue(bar->value() + bar->pageStep());
}

// --- its place

void QtProgressWindow::done(int result) {
    // Taken before the dialog is hidden. pos() counts the frame as move() does, so showAgain() can
    // hand it back unchanged.
    savedPosition = pos();
    if (neighbour) neighbour->removeEventFilter(this);
    QDialog::done(result);
}

void QtProgressWindow::showAgain(QWidget* beside) {
    if (beside)
        setWindowTitle(beside->windowTitle().replace("frame buffer", "progress window")); // with the scene
    if (savedPosition) {
        // Used up here; the next done() stores a new one.
        move(*std::exchange(savedPosition, std::nullopt));
    } else if (beside && !testAttribute(Qt::WA_Moved)) {
        neighbour = beside;
        neighbour->installEventFilter(this);
        moveBesideNeighbour();
    }
    show();
}

// A frame buffer takes the size of its image only when the render has begun.
bool QtProgressWindow::eventFilter(QObject* watched, QEvent* event) {
    // A spontaneous resize comes from the window system, as when the user drags the border; only
    // one made by the program moves this window.
    if (watched == neighbour && event->type() == QEvent::Resize && !event->spontaneous())
        moveBesideNeighbour();
    return QDialog::eventFilter(watched, event);
}

void QtProgressWindow::moveBesideNeighbour() {
    constexpr int gap = 12, columns = 56;
    const QRect other = neighbour->geometry(), screen = neighbour->screen()->availableGeometry();
    // With a screen ending at 1919, a neighbour ending at 1299 and characters 7 wide, room is 596
    // and wanted 56 * 7 = 392, so the window starts at 1311. With a neighbour ending at 1699, room
    // is 196; if the minimum is 250, that wins, and the left edge moves back to 1669, over the
    // neighbour.
    const int room = screen.right() - other.right() - 2 * gap;
    const int wanted = std::min(columns * fontMetrics().averageCharWidth(), room);
    const int newWidth = std::max(wanted, minimumSizeHint().width());
    // Without the frames, which the window manager may not have told yet.
    setGeometry(std::min(other.right() + gap, screen.right() - newWidth), other.top(), newWidth,
                sizeHint().height());
}
