/*
 * Lets C++ hold Ruby objects and call Ruby without losing destructors. A Value counts itself in a
 * table that the collector marks, and takes itself off again when it ends, so an object stays
 * alive as long as its entry does. Calls that may fail run through protect(), which catches Ruby's
 * jump and throws it on as a Jump, holding the cause in a Value of its own. The conversions at the
 * end read simple numbers directly and leave the rest to protect().
 */
#include "rubycall/value.h"

#include "sdk/text/wide_text.h"

#include <unordered_map>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace ruby {

namespace {

using HolderCounts = std::unordered_map<VALUE, size_t>;

void markHeldValues(void* counts) {
    // rb_gc_mark also pins the object, so the addresses used as keys stay right when the collector
    // compacts memory.
    for (const auto& held : *static_cast<HolderCounts*>(counts)) rb_gc_mark(held.first);
}

// The collector finds them through one object that lives for good. So does the table: holders may be static.
HolderCounts& heldValues() {
    static const rb_data_type_t type = {
        "held values", {markHeldValues, nullptr, nullptr, nullptr, {}}, {}, {}, 0};
    static HolderCounts* counts = nullptr;
    // The table is set before it is announced: if that fails, protect() holds the cause in a
    // Value, which comes back here and must find a table.
    if (!counts) {
        counts = new HolderCounts;
        const auto announce = [](VALUE) {
            rb_gc_register_mark_object(rb_data_typed_object_wrap(0, counts, &type));
            return VALUE(Qnil);
        };
        protect(announce, Qnil);
    }
    return *counts;
}

const Value& checkedArray(const Value& value) {
    if (!RB_TYPE_P(value.raw(), T_ARRAY)) raise(rb_eTypeError, "expected an array");
    return value;
}

} // namespace

VALUE protect(VALUE (*body)(VALUE), VALUE argument) {
    int tag = 0;
    const VALUE result = rb_protect(body, argument, &tag);
    if (!tag) return result;
#ifdef __SANITIZE_ADDRESS__
    __asan_handle_no_return(); // the frames that Ruby jumped over are still marked as in use
#endif
    const VALUE cause = rb_errinfo();
    // What a `throw` leaves there is no object, and cannot be put back once it is taken.
    const bool isException = RB_TYPE_P(cause, T_OBJECT) && RTEST(rb_obj_is_kind_of(cause, rb_eException));
    // The Value takes hold of the cause before the next line clears Ruby's own reference to it.
    Jump jump{tag, Value(cause), isException};
    if (isException) rb_set_errinfo(Qnil);
    throw jump;
}

bool Jump::isOrdinaryError() const {
    return isException && !cause.isKindOf(Value(rb_eSignal)) && !cause.isKindOf(Value(rb_eSystemExit));
}

void raise(VALUE errorClass, std::string_view message) {
    // Made outside the body, because a Value has a destructor that a jump would skip.
    const Value text(message);
    throw Jump{0, protect([&] { return rb_exc_new_str(errorClass, text.raw()); }), true};
}

Value::Value(VALUE held) : value(held) {
    // Nil, true, false and small integers are no heap objects and need no count. For others, the
    // first call of heldValues() makes a Ruby object and may start a collection, so the guard
    // below keeps the value on the stack until it is counted.
    if (!RB_SPECIAL_CONST_P(held)) heldValues()[held]++;
    RB_GC_GUARD(held);
}

Value::Value(double number) : Value(protect([&] { return DBL2NUM(number); })) {}

Value::Value(std::string_view bytes)
    : Value(protect([&] { return rb_utf8_str_new(bytes.data(), long(bytes.size())); })) {}

Value::Value(const std::wstring& text) : Value(wideToUtf8(text)) {}

Value& Value::operator=(Value other) noexcept {
    // The parameter leaves with the old value and uncounts it. Assigning a Value to itself works,
    // as the copy was counted first.
    std::swap(value, other.value);
    return *this;
}

Value::~Value() {
    if (RB_SPECIAL_CONST_P(value)) return;
    // The entry exists, since the constructor made it. With two holders the count goes from 2 to 1
    // and the entry stays; the last one erases it.
    const auto held = heldValues().find(value);
    if (--held->second == 0) heldValues().erase(held);
}

Value Value::array(std::initializer_list<Value> elements) {
    return protect([&] {
        const VALUE array = rb_ary_new_capa(long(elements.size()));
        for (const Value& element : elements) rb_ary_push(array, element.value);
        return array;
    });
}

Value Value::constant(const char* path) {
    return protect([&] { return rb_path2class(path); });
}

bool Value::isKindOf(const Value& rubyClass) const {
    return protect([&] { return rb_obj_is_kind_of(value, rubyClass.value); }).isTrue();
}

bool Value::respondsTo(const char* method) const {
    return protect([&] { return rb_respond_to(value, rb_intern(method)) ? Qtrue : Qfalse; }).isTrue();
}

Value Value::call(const char* method, std::initializer_list<Value> arguments) const {
    std::vector<VALUE> values;
    // The vector is filled outside the body, where no jump can skip its destructor. The arguments
    // keep the objects alive during the call.
    for (const Value& argument : arguments) values.push_back(argument.value);
    return protect([&] {
        const ID name = rb_intern_str(rb_utf8_str_new_cstr(method));
        return rb_funcallv(value, name, int(values.size()), values.data());
    });
}

Value Value::tryCall(const char* method, std::initializer_list<Value> arguments) const {
    Value result;
    attempt([&] {
        if (isPresent() && respondsTo(method)) result = call(method, arguments);
    });
    return result;
}

long Value::size() const { return RARRAY_LEN(checkedArray(*this).value); }

// A negative index counts from the end, as in Ruby: -1 is the last element.
Value Value::operator[](long index) const { return Value(rb_ary_entry(checkedArray(*this).value, index)); }

void Value::push(const Value& element) const {
    checkedArray(*this);
    protect([&] { return rb_ary_push(value, element.value); });
}

// Meshes come number by number: what cannot fail takes the short way.
int From<int>::convert(VALUE value) {
    // Where long has 64 bits, 3000000000 is a fixnum but no int. It fails this test, and NUM2INT
    // raises the RangeError.
    if (FIXNUM_P(value) && FIX2LONG(value) == int(FIX2LONG(value))) return int(FIX2LONG(value));
    return int(FIX2LONG(protect([&] { return INT2FIX(NUM2INT(value)); }).raw()));
}

double From<double>::convert(VALUE value) {
    if (RB_FLOAT_TYPE_P(value)) return rb_float_value(value);
    if (FIXNUM_P(value)) return double(FIX2LONG(value));
    return rb_float_value(protect([&] { return DBL2NUM(rb_num2dbl(value)); }).raw());
}

std::string From<std::string>::convert(VALUE value) {
    // Held until its bytes are copied. The length is passed along, so zero bytes inside the text
    // survive.
    const Value text = protect([&] { return rb_str_to_str(value); });
    return {RSTRING_PTR(text.raw()), size_t(RSTRING_LEN(text.raw()))};
}

std::wstring From<std::wstring>::convert(VALUE value) {
    return narrowToWide(From<std::string>::convert(value));
}

} // namespace ruby
