#pragma once

namespace KUtils {

// An object in a field of the render's records, which others use until it is taken out again. Plug-ins take
// it out at the latest at renderEnd, while the records are sure to exist, or when they are deleted before.
template<class T> class Installed {
public:
    Installed() = default;
    Installed(const Installed&) = delete;
    ~Installed() { remove(); }

    void put(T*& into, T* what) {
        if (field != &into) remove();
        field = &into, object = what;
        into = what;
    }
    // Leaves alone what somebody else has put there since.
    void remove() {
        if (field && *field == object) *field = nullptr;
        field = nullptr;
    }

private:
    T **field = nullptr, *object = nullptr;
};

} // namespace KUtils
