#pragma once

#include <type_traits>

namespace KUtils {

// Changes a field for as long as it lives, also when something throws:
//     const Temporarily inShadow(ctx.rayFlags, ctx.rayFlags | rayShadow);
template<class T> class Temporarily {
public:
    explicit Temporarily(T& field) : field(field), before(field) {} // the caller changes it
    Temporarily(T& field, const std::type_identity_t<T>& value) : Temporarily(field) { field = value; }
    Temporarily(const Temporarily&) = delete;
    ~Temporarily() { field = before; }

private:
    T& field;
    const T before;
};

} // namespace KUtils
