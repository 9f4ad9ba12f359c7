/*
 * Hands processor faults to a translator that each thread sets for itself, and writes stack traces
 * to a file. The first call of setFaultTranslator installs onFault for the signals in faults and
 * keeps the former handlers there. onFault tries the thread's translator first; if there is none,
 * or it returns, the former handler gets the signal.
 */
#include "platform/faults.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>
#include <iterator>
#include <utility>

namespace platform {

namespace {

thread_local FaultTranslator translator = nullptr;

struct Fault {
    int signal;
    FaultCode code;
    struct sigaction before = {};
};
Fault faults[] = {{SIGSEGV, accessViolation},
                  {SIGBUS, accessViolation},
                  {SIGILL, illegalInstruction},
                  {SIGFPE, arithmeticFault}};

void onFault(int signal, siginfo_t* info, void* context) {
    // Needs no end check, because onFault is installed only for signals in the table.
    const Fault* fault = faults;
    while (fault->signal != signal) fault++;
    // Codes of 0 and below mark signals that a program sent, as with kill or raise; no instruction
    // failed, so there is nothing to translate.
    const bool wasSent = info->si_code <= 0;
    if (translator && !wasSent) translator(fault->code, info->si_addr);

    const struct sigaction& before = fault->before;
    if (before.sa_handler == SIG_DFL || before.sa_handler == SIG_IGN) {
        // With the former action back, returning runs the failed instruction again, and that fault
        // then meets the former action.
        sigaction(signal, &before, nullptr);
        if (wasSent) raise(signal); // an instruction fails again by itself
    } else if (before.sa_flags & SA_SIGINFO) {
        before.sa_sigaction(signal, info, context);
    } else {
        before.sa_handler(signal);
    }
}

// Installed with the first translator, removed with this library.
struct Handlers {
    Handlers() {
        void* frame;
        backtrace(&frame, 1); // loads what it needs now: after a fault the heap may be unsound
        struct sigaction action = {};
        action.sa_sigaction = onFault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER; // a throw would leave the signal blocked
        for (Fault& fault : faults) sigaction(fault.signal, &action, &fault.before);
    }
    ~Handlers() {
        for (const Fault& fault : faults) {
            struct sigaction now;
            // A handler that someone installed later stays; putting back ours from before would
            // drop it.
            if (sigaction(fault.signal, nullptr, &now) == 0 && now.sa_sigaction == onFault)
                sigaction(fault.signal, &fault.before, nullptr);
        }
    }
};

} // namespace

FaultTranslator setFaultTranslator(FaultTranslator replacement) {
    static const Handlers handlers;
    return std::exchange(translator, replacement);
}

bool writeStackFile(const char* path, const char* text) {
    unlink(path);
    // O_EXCL makes this fail if the name has come back since unlink.
    const int file = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file < 0) return false;
    const bool written = write(file, text, std::strlen(text)) >= 0;
    void* frames[128];
    // Writes straight to the file without using malloc, which matters after a fault.
    backtrace_symbols_fd(frames, backtrace(frames, int(std::size(frames))), file);
    return close(file) == 0 && written;
}

} // namespace platform
