#pragma once

// ProgressCallbacks that turn every message into a line of text, for WriteLine to write.

#include "sdk/progress/progress_callback.h"

#include <atomic>
#include <mutex>
#include <ostream>
#include <string>

class SimplifiedProgressCallback : public KUtils::ProgressCallback {
public:
    SimplifiedProgressCallback() = default;
    SimplifiedProgressCallback(const SimplifiedProgressCallback& other)
        : total(int(other.total)),
          progress(int(other.progress)),
          abort(int(other.abort)),
          done(int(other.done)),
          msgIndent(int(other.msgIndent)) {}

    int Init() override { return 1; }
    int Done() override { return 1; }
    void SetTotal(int value) override { total = value; }
    int GetTotal() override { return total; }
    void SetProgress(int value) override { progress = value; }
    int GetProgress() override { return progress; }
    void SetMainTitle(const char*) override {}
    void SetProgTitle(const char*) override {}
    int CheckForAbort() override { return GetAbort(); }
    int GetAbort() override { return abort; }
    void SetAbort(int value) override { abort = value; }
    int DoesMessageProcessing() override { return 0; }
    void ProcessMessages() override {}
    int GetPause() override { return 0; }
    void SetPause(int) override {}
    [[gnu::format(printf, 4, 5)]] void DumpMsg(int source, int level, const char* format, ...) override;
    void DisableDump() override {}
    void EnableDump() override {}
    void IncMsgIndent() override { msgIndent++; }
    void DecMsgIndent() override { msgIndent--; }
    void ClearException() override {}
    void SetException(int, const char*) override {}

    virtual int GetDone() { return done; }
    virtual void SetDone(int value); // a job that was not aborted is shown as complete
    virtual void WriteLine(const char* text) = 0;
    virtual std::string GetIndentText(); // a tab for each level
    // A message as one line: at most one blank before it, its line breaks blanks, one line feed at its end.
    virtual std::string PrepareLine(const std::string& text);
    // Every message on its way to WriteLine, for those who tell errors and warnings from the rest.
    virtual void WriteMessage(int level, const char* text) { WriteLine(text); }

protected:
    // set by one thread and read by another
    std::atomic<int> total = 0, progress = 0, abort = 0, done = 0, msgIndent = 0;
};

class OStreamProgressCallback : public SimplifiedProgressCallback {
public:
    explicit OStreamProgressCallback(std::ostream& stream) : stream(&stream) {}
    void WriteLine(const char* text) override;

    // Render threads write at any time: hold this while you read or clear what the stream has taken.
    std::unique_lock<std::mutex> lockStream() { return std::unique_lock(mutex); }

private:
    std::ostream* stream;
    std::mutex mutex;
};

// Reports progress in steps of five per cent, steps back and the end at once.
class BufferedUIProgressCallback : public SimplifiedProgressCallback {
public:
    BufferedUIProgressCallback() = default;
    BufferedUIProgressCallback(const BufferedUIProgressCallback& other)
        : SimplifiedProgressCallback(other), lastReported(int(other.lastReported)), step(float(other.step)) {}

    void SetTotal(int value) override;
    void SetProgress(int value) override;

    virtual void OnProgressTotalChanged(int total) = 0;
    virtual void OnProgressUpdate(int progress) = 0;

private:
    std::atomic<int> lastReported = 0;
    std::atomic<float> step = 0;
};
