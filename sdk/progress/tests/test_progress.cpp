/*
 * Checks how messages are formatted, cut, indented and written by several threads, and which
 * progress values reach a window. Small subclasses record the calls they receive, and the tests
 * compare these records in full.
 */
#include "sdk/progress/simplified_progress.h"

#include <gmock/gmock.h>
#include <sstream>
#include <thread>

using namespace testing;

namespace {

struct Lines : SimplifiedProgressCallback {
    void WriteLine(const char* text) override { lines.push_back(text); }
    std::vector<std::string> lines;
};

TEST(Progress, MessagesArriveAsTheyAreAndCut) {
    Lines log;
    std::string text(1500, 'x');
    log.DetailMsg("%s%%", "100");
    EXPECT_EQ(log.PrintMsg("50%s"), &log);
    log.ErrorCodeMsg(ErrorCode("A::f", 1, "broken"));
    log.WarningMsg("%s", text.c_str());
    log.DumpMsg(0, 0, "%s", text.c_str());
    // The warning is cut at 511 characters by the smaller buffer that it passes first; DumpMsg
    // called directly keeps 1023.
    EXPECT_THAT(log.lines,
                ElementsAre("100%", "50%s", "[A::f] broken", text.substr(0, 511), text.substr(0, 1023)));
}

TEST(Progress, DoneShowsTheWholeUnlessAborted) {
    Lines log;
    log.SetTotal(80);
    log.SetDone(0);
    EXPECT_EQ(log.GetProgress(), 80);
    log.SetProgress(20);
    log.SetAbort(1);
    log.SetDone(1);
    EXPECT_EQ(log.GetProgress(), 20);
    EXPECT_EQ(log.CheckForAbort(), 1);
}

TEST(Progress, LinesAreIndentedAndEndOnce) {
    std::ostringstream stream;
    OStreamProgressCallback log(stream);
    struct {
        // One blank before the text survives, and \r\n becomes two blanks. A line feed at the end
        // turns into a blank before the new one is added.
        const char *text, *line;
    } cases[] = {{"abc", "abc\n"},
                 {"\tabc\r\ndef", "\tabc  def\n"},
                 {"   ", ""},
                 {"", ""},
                 {"\n\n  a b\n", " a b \n"}};
    for (auto& [text, line] : cases) EXPECT_EQ(log.PrepareLine(text), line);

    // The indent goes to -2, which prints no tab; three steps up bring it to 1.
    for (int i = 0; i < 2; i++) log.DecMsgIndent();
    log.PrintMsg("a");
    for (int i = 0; i < 3; i++) log.IncMsgIndent();
    log.PrintMsg("b\n");
    EXPECT_EQ(stream.str(), "a\n\tb \n");
}

TEST(Progress, LinesOfSeveralThreadsStayWhole) {
    std::ostringstream stream;
    OStreamProgressCallback log(stream);
    {
        // The threads join at the end of this block, so the final size is read when all have
        // finished.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&] {
                for (int line = 0; line < 1000; line++) log.InfoMsg("line\n");
            });
        for (int i = 0; i < 100; i++) {
            auto lock = log.lockStream();
            // "line\n" is written as "line \n", six characters, so any other remainder means a
            // torn line.
            EXPECT_EQ(stream.str().size() % 6, 0u);
        }
    }
    EXPECT_EQ(stream.str().size(), 4 * 1000 * 6u);
}

TEST(Progress, WindowHearsOfEveryFivePerCent) {
    struct Window : BufferedUIProgressCallback {
        void WriteLine(const char*) override {}
        // Totals are stored negated to tell them from progress.
        void OnProgressTotalChanged(int total) override { calls.push_back(-total); }
        void OnProgressUpdate(int progress) override { calls.push_back(progress); }
        std::vector<int> calls;
    } window;
    window.SetTotal(100);
    // 3 and 7 are less than a step ahead and are held back; 9 goes out as a step back. The
    // repeated total changes nothing, so 12 is measured from 9 and held back too. A total of 0
    // makes the step 0, and everything goes out.
    for (int progress : {3, 5, 7, 10, 9}) window.SetProgress(progress);
    window.SetTotal(100);
    for (int progress : {12, 100}) window.SetProgress(progress);
    window.SetTotal(0);
    for (int progress : {1, 2}) window.SetProgress(progress);
    EXPECT_THAT(window.calls, ElementsAre(-100, 5, 10, 9, 100, 0, 1, 2));
}

} // namespace
