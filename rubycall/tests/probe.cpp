// An extension that counts its live C++ objects while Ruby and C++ fail in every way.

#include "rubycall/define.h"

#include <memory>
#include <stdexcept>
#include <utility>

using ruby::Value;

namespace {

// Back at its former value after a call that failed, this shows that the destructors ran.
int liveGuards = 0;
struct Guard {
    Guard() { liveGuards++; }
    ~Guard() { liveGuards--; }
};
// Lives on the heap, where the collector does not look for references by itself.
std::unique_ptr<Value> kept;

int countGuards() { return liveGuards; }

// The guard is alive while Ruby code runs, so a raise in there must unwind this frame.
Value call(Value callable) {
    Guard guard;
    return callable.call("call");
}

Value tryCall(Value callable, Value log) {
    const Value result = callable.tryCall("call");
    // The entry in the log proves that native code continued after tryCall.
    log.push("went on");
    return result;
}

void throwNative(std::string kind) {
    Guard guard;
    if (kind == "memory") throw std::bad_alloc();
    if (kind == "standard") throw std::length_error("too long");
    // An int is no std::exception, so it ends as "unknown native error".
    throw 20;
}

Value convert(int whole, double real, std::wstring text) { return Value::array({whole, real, text}); }

void keep(std::string text) { kept = std::make_unique<Value>(text); }
// Empties the slot, so each call needs a keep before it.
Value takeKept() { return *std::exchange(kept, nullptr); }

} // namespace

extern "C" [[gnu::visibility("default")]] void Init_RubyCallProbe() {
    ruby::enter([] {
        ruby::Module("Probe")
            .function<countGuards>("guards")
            .function<call>("call")
            .function<tryCall>("try_call")
            .function<throwNative>("throw_native")
            .function<convert>("convert")
            .function<keep>("keep")
            .function<takeKept>("take_kept");
    });
}
