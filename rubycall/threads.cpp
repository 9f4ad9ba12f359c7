/*
 * Lets native code give up Ruby's lock for an action and take it back for a part of it. A flag for
 * each thread records which side it is on, and an exception is carried across Ruby's frames in a
 * Call.
 */
#include "rubycall/threads.h"

#include "platform/threads.h"
#include "rubycall/value.h"

#include <exception>
#include <ruby/thread.h>

namespace ruby {

namespace {

thread_local bool isOutside = false;

// An action that Ruby calls: no exception may pass through its frames.
struct Call {
    const std::function<void()>& action;
    bool hasRun = false;
    std::exception_ptr error = nullptr;

    static void* run(void* address) {
        Call& call = *static_cast<Call*>(address);
        call.hasRun = true;
        try {
            call.action();
        } catch (...) {
            call.error = std::current_exception();
        }
        return nullptr;
    }
    void finish() const {
        if (error) std::rethrow_exception(error);
    }
};

} // namespace

void outside(const std::function<void()>& action) {
    if (platform::isMainThread()) return action();
    Call call{action};
    // Ruby may return without having run the action when an interrupt is pending; it is then
    // handled under the lock and the call tried again.
    while (!call.hasRun) {
        isOutside = true;
        rb_thread_call_without_gvl2(Call::run, &call, nullptr, nullptr);
        isOutside = false;
        if (call.hasRun) break;
        protect([] { // somebody interrupts the thread, which may end it
            rb_thread_check_ints();
            return Qnil;
        });
    }
    call.finish();
}

void inside(const std::function<void()>& action) {
    if (!isOutside) return action();
    Call call{action};
    // While the lock is held, a nested inside must run directly, as Ruby does not allow taking it
    // twice.
    isOutside = false;
    rb_thread_call_with_gvl(Call::run, &call);
    isOutside = true;
    call.finish();
}

} // namespace ruby
