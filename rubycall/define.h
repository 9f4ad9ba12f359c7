#pragma once

// C++ functions as Ruby can call them. Arguments are converted by their types, from left to right; the result
// is whatever makes a Value, nil for void. Nothing that the function throws reaches Ruby as a C++ exception.
//
//     std::string repeat(std::string text, int times);
//     extern "C" [[gnu::visibility("default")]] void Init_Example() {
//         ruby::enter([] { ruby::Module("Example").function<repeat>("repeat"); });
//     }

#include "rubycall/value.h"

#include <tuple>
#include <type_traits>

namespace ruby {

// The border that Ruby's call crosses. A Jump goes on in Ruby as what it was, std::bad_alloc as NoMemoryError
// and any other exception as RuntimeError: after every C++ object on the way has ended.
VALUE enter(VALUE (*body)(const void*), const void* argument);
template<class Body> VALUE enter(const Body& body) {
    const auto run = [](const void* address) -> VALUE {
        const Body& call = *static_cast<const Body*>(address);
        if constexpr (std::is_void_v<decltype(call())>) {
            call();
            return Qnil;
        } else {
            return Value(call()).raw();
        }
    };
    return enter(run, &body);
}

// A Ruby class whose objects each own a T. A T that keeps raw values names them to the collector in mark().
template<class T> class Wrapped {
public:
    static inline VALUE rubyClass = Qnil;

    static T& get(VALUE object) {
        if (rb_class_of(object) != rubyClass || !RTYPEDDATA_DATA(object)) raise(rb_eArgError, "invalid self");
        return *static_cast<T*>(RTYPEDDATA_DATA(object));
    }

    static Value make(T content) {
        Value object = protect([] { return rb_obj_alloc(rubyClass); });
        get(object.raw()) = std::move(content);
        return object;
    }

    static VALUE allocate(VALUE ofClass) {
        return enter([&] {
            Value object = protect([&] { return rb_data_typed_object_wrap(ofClass, nullptr, &type); });
            RTYPEDDATA_DATA(object.raw()) = new T();
            return object;
        });
    }

private:
    static void mark(void* content) {
        if constexpr (requires(T t) { t.mark(); }) static_cast<T*>(content)->mark();
    }
    static void free(void* content) { delete static_cast<T*>(content); }

    static constexpr rb_data_type_t type = {"native object", {mark, free, nullptr, nullptr, {}}, {}, {}, 0};
};

// A parameter that is a reference stands for an object of a wrapped class.
template<class T> struct From<T&> {
    static T& convert(VALUE object) { return Wrapped<std::remove_const_t<T>>::get(object); }
};

// A parameter that is a Ruby object of a wrapped class together with its content.
template<class T> struct Object {
    Value value;
    T& content;
};
template<class T> struct From<Object<T>> {
    static Object<T> convert(VALUE object) { return {Value(object), Wrapped<T>::get(object)}; }
};

namespace detail {

template<class> using Raw = VALUE;

template<auto function> struct Callable;
template<class Result, class... Parameters, Result (*function)(Parameters...)> struct Callable<function> {
    static constexpr int count = sizeof...(Parameters);

    static VALUE method(Raw<Parameters>... arguments) {
        return enter([&] {
            // Braces convert the arguments from left to right; those of a call have no order.
            return std::apply(function, std::tuple<Parameters...>{From<Parameters>::convert(arguments)...});
        });
    }
    static VALUE moduleFunction(VALUE, Raw<Parameters>... arguments) { return method(arguments...); }
};

} // namespace detail

class Module {
public:
    explicit Module(const char* name); // at the top level; one that exists is opened again

    template<auto native> const Module& function(const char* name) const {
        using Call = detail::Callable<native>;
        protect([&] {
            rb_define_module_function(value.raw(), name, Call::moduleFunction, Call::count);
            return Qnil;
        });
        return *this;
    }

    const Value value;
};

template<class T> class Class {
public:
    Class(const Module& outer, const char* name) {
        protect([&] {
            Wrapped<T>::rubyClass = rb_define_class_under(outer.value.raw(), name, rb_cObject);
            rb_gc_register_mark_object(Wrapped<T>::rubyClass);
            rb_define_alloc_func(Wrapped<T>::rubyClass, Wrapped<T>::allocate);
            return Qnil;
        });
    }

    // The function's first parameter is the receiver.
    template<auto native> const Class& method(const char* name) const {
        using Call = detail::Callable<native>;
        protect([&] {
            rb_define_method(Wrapped<T>::rubyClass, name, Call::method, Call::count - 1);
            return Qnil;
        });
        return *this;
    }
};

} // namespace ruby
