#pragma once

// What a texture may give at the least and at the most, component by component, and what becomes of that in a
// formula. A Value is a float, a Vector or a colour.

#include "sdk/types/color.h"
#include "sdk/types/vector.h"

#include <functional>

namespace KUtils {

template<class Op> float each(float a, float b, Op op) { return op(a, b); }
template<class Op> Vector each(const Vector& a, const Vector& b, Op op) {
    return {op(a.x, b.x), op(a.y, b.y), op(a.z, b.z)};
}
template<class Op> Color each(const Color& a, const Color& b, Op op) {
    return {op(a.r, b.r), op(a.g, b.g), op(a.b, b.b)};
}
template<class Op> AColor each(const AColor& a, const AColor& b, Op op) {
    return {op(a.color.r, b.color.r), op(a.color.g, b.color.g), op(a.color.b, b.color.b),
            op(a.alpha, b.alpha)};
}
template<class Value> Value filled(float x) {
    return each(Value(), Value(), [x](float, float) { return x; });
}
template<class Value> Value lesser(const Value& a, const Value& b) {
    return each(a, b, [](float x, float y) { return x < y ? x : y; });
}
template<class Value> Value greater(const Value& a, const Value& b) {
    return each(a, b, [](float x, float y) { return x > y ? x : y; });
}

template<class Value> struct Range {
    static Range between(float min, float max) { return {filled<Value>(min), filled<Value>(max)}; }
    static Range unbounded() { return between(-1e18f, 1e18f); }
    void get(Value& lower, Value& upper) const {
        lower = min;
        upper = max;
    }

    Value min, max;
};

// The least range that holds both.
template<class Value> Range<Value> operator|(const Range<Value>& a, const Range<Value>& b) {
    return {lesser(a.min, b.min), greater(a.max, b.max)};
}

// What op makes of the ends of two ranges: all that it gives, where it is monotonic in both.
template<class A, class B, class Op> auto ofEnds(const Range<A>& a, const Range<B>& b, Op op) {
    const auto p = op(a.min, b.min), q = op(a.min, b.max), r = op(a.max, b.min), s = op(a.max, b.max);
    return Range<std::remove_const_t<decltype(p)>>{lesser(lesser(p, q), lesser(r, s)),
                                                   greater(greater(p, q), greater(r, s))};
}
template<class A> Range<A> operator+(const Range<A>& a, const Range<A>& b) {
    return ofEnds(a, b, std::plus());
}
template<class A> Range<A> operator-(const Range<A>& a, const Range<A>& b) {
    return ofEnds(a, b, std::minus());
}
template<class A, class B> Range<A> operator*(const Range<A>& a, const Range<B>& b) {
    return ofEnds(a, b, std::multiplies());
}
template<class A> Range<A> operator*(const Range<A>& a, float k) { return a * Range<float>{k, k}; }

// What `from` and `to` give when they are mixed by any of these amounts, which may lie beyond 0 and 1.
template<class Value>
Range<Value> mixedBounds(const Range<Value>& from, const Range<Value>& to, const Range<float>& amounts) {
    auto mixedBy = [&](float amount) { return from * (1 - amount) + to * amount; };
    return mixedBy(amounts.min) | mixedBy(amounts.max);
}

} // namespace KUtils
