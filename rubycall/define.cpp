/*
 * Runs C++ code for Ruby and turns what it throws into Ruby's own jumps. The inner function
 * catches everything and notes it in an Ending; only when the C++ frames below have unwound does
 * enter raise, since Ruby's jump runs no destructors. A jump handed to postpone waits in its
 * thread until the current body has ended.
 */
#include "rubycall/define.h"

#include <exception>
#include <new>
#include <optional>
#include <utility>

namespace ruby {

namespace {

thread_local std::optional<Jump> postponed;

// How a call ends. Ruby will jump over it, so it has no destructor; the collector sees it on the stack.
struct Ending {
    enum { answer, exception, otherJump, outOfMemory, nativeError } kind = answer;
    VALUE value = Qnil;
    int tag = 0;
    // A copy, because the exception that owns the text is gone when Ruby raises; longer texts are
    // cut to 255 bytes.
    char message[256];
};

void endWith(Ending& ending, const Jump& jump) {
    ending.kind = jump.isException ? Ending::exception : Ending::otherJump;
    ending.value = jump.cause.raw();
    ending.tag = jump.tag;
}

void endWith(Ending& ending, const char* message) {
    ending.kind = Ending::nativeError;
    snprintf(ending.message, sizeof ending.message, "%s", message);
}

void run(VALUE (*body)(const void*), const void* argument, Ending& ending) {
    try {
        ending.value = body(argument);
    } catch (const Jump& jump) {
        endWith(ending, jump);
    } catch (const std::bad_alloc&) {
        ending.kind = Ending::outOfMemory;
    } catch (const std::exception& error) {
        endWith(ending, error.what());
    } catch (const char* text) {
        endWith(ending, text);
    } catch (...) {
        endWith(ending, "unknown native error");
    }
    // A postponed jump overrides even a good answer. The exchange empties the slot, or the next
    // call would raise it again.
    if (postponed) endWith(ending, *std::exchange(postponed, std::nullopt));
}

} // namespace

void postpone(const Jump& jump) {
    // The first jump wins; later ones are dropped.
    if (!postponed) postponed = jump;
}

VALUE enter(VALUE (*body)(const void*), const void* argument) {
    Ending ending;
    run(body, argument, ending);
    switch (ending.kind) {
    case Ending::exception:
        rb_exc_raise(ending.value);
    case Ending::otherJump:
        // The tag is only good together with the error info it came with, so a changed one gives a
        // LocalJumpError instead.
        if (rb_errinfo() == ending.value) rb_jump_tag(ending.tag);
        rb_raise(rb_eLocalJumpError, "a jump was lost on its way through native code");
    case Ending::outOfMemory:
        rb_memerror();
    case Ending::nativeError:
        rb_raise(rb_eRuntimeError, "%s", ending.message);
    default:
        return ending.value;
    }
}

Module::Module(const char* name) : value(protect([&] { return rb_define_module(name); })) {}

} // namespace ruby
