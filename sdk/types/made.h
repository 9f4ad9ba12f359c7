#pragma once

#include <memory>

namespace KUtils {

// Owns what a pair of functions, newX and deleteX, makes and frees.
template<auto destroy> struct Destroy {
    template<class T> void operator()(T* object) const { destroy(object); }
};
template<class T, auto destroy> using Made = std::unique_ptr<T, Destroy<destroy>>;

} // namespace KUtils
