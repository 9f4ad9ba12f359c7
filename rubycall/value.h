#pragma once

// Ruby as C++ code can call it. Ruby leaves a failed call by a jump that would skip every destructor on its
// way; here the jump is stopped at once and travels on as the exception `Jump`. All of it is for Ruby's own
// threads.

#include <ruby.h>
#undef memcpy // Ruby's macro breaks std::memcpy

#include <initializer_list>
#include <string>
#include <string_view>

namespace ruby {

// A Ruby value that the collector neither frees nor moves while it is held, wherever the holder lives.
class Value {
public:
    Value() = default; // nil
    explicit Value(VALUE);
    Value(bool truth) : value(truth ? Qtrue : Qfalse) {}
    Value(int number) : value(INT2FIX(number)) {}
    Value(double number);
    Value(std::string_view bytes); // a new string, marked as UTF-8
    Value(const char* bytes) : Value(std::string_view(bytes)) {}
    Value(const std::string& bytes) : Value(std::string_view(bytes)) {}
    Value(const std::wstring& text);
    Value(const Value& other) : Value(other.value) {}
    Value& operator=(Value other) noexcept;
    ~Value();

    static Value array(std::initializer_list<Value> elements = {});
    static Value constant(const char* path); // a class or module, such as "Dizuruze::Entities"

    VALUE raw() const { return value; }
    bool operator==(const Value& other) const { return value == other.value; } // the same object
    bool isNil() const { return value == Qnil; }
    bool isFalse() const { return value == Qfalse; }
    bool isTrue() const { return value == Qtrue; }
    bool isPresent() const { return RTEST(value); } // neither nil nor false
    bool isInteger() const { return RB_INTEGER_TYPE_P(value); }
    bool isExactly(VALUE rubyClass) const { return rb_class_of(value) == rubyClass; }
    bool isKindOf(const Value& rubyClass) const;
    bool respondsTo(const char* method) const;

    // int, float, double, std::string, std::wstring; throws Ruby's own TypeError or RangeError.
    template<class T> T as() const;

    Value call(const char* method, std::initializer_list<Value> arguments = {}) const;
    // Nil for a receiver that is not present or lacks the method, and for a call that fails. See attempt().
    Value tryCall(const char* method, std::initializer_list<Value> arguments = {}) const;

    // Of an array. Ruby code may change its length between two calls; beyond the end there is nil.
    long size() const;
    Value operator[](long index) const;
    void push(const Value& element) const;

private:
    VALUE value = Qnil;
};

// An error, a signal or a `throw` on its way through C++ code. A function of define.h hands it back to Ruby.
struct Jump {
    int tag = 0;
    Value cause;
    bool isException = false;

    bool isOrdinaryError() const; // a script's own failure: no signal, no exit, no `throw`
};

[[noreturn]] void raise(VALUE errorClass, std::string_view message); // throws Jump

// The road for all other functions of Ruby's C interface. Ruby may jump out of the body, which therefore
// makes no object with a destructor and throws nothing:   protect([&] { return rb_eval_string(text.c_str());
// })
VALUE protect(VALUE (*body)(VALUE), VALUE argument);
template<class Body> Value protect(const Body& body) {
    const auto run = [](VALUE address) -> VALUE { return (*reinterpret_cast<const Body*>(address))(); };
    return Value(protect(run, reinterpret_cast<VALUE>(&body)));
}

// Where no exception may pass: false when Ruby has failed inside the action. Errors and `throw` end here.
// Signals and `exit` wait until the extension returns to Ruby, so that Ctrl-C is never lost.
void postpone(const Jump&);
template<class Action> bool attempt(const Action& action) {
    try {
        action();
        return true;
    } catch (const Jump& jump) {
        if (jump.isException && !jump.isOrdinaryError()) postpone(jump);
        return false;
    }
}

// How an argument from Ruby becomes a T. An extension adds its own types.
template<class T> struct From;
template<> struct From<Value> {
    static Value convert(VALUE value) { return Value(value); }
};
template<> struct From<int> { static int convert(VALUE); };
template<> struct From<double> { static double convert(VALUE); };
template<> struct From<float> {
    static float convert(VALUE value) { return float(From<double>::convert(value)); }
};
template<> struct From<std::string> { static std::string convert(VALUE); };
template<> struct From<std::wstring> { static std::wstring convert(VALUE); };

template<class T> T Value::as() const { return From<T>::convert(value); }

} // namespace ruby
