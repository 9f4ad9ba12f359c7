#pragma once

#include "sdk/plugin/plugin.h"

#include <utility>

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
        field = &into;
        object = what;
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

// The same for an interface that a record, or the renderer, hands on.
class InstalledInterface {
public:
    InstalledInterface() = default;
    InstalledInterface(const InstalledInterface&) = delete;
    ~InstalledInterface() { remove(); }

    template<class Interface> void add(PluginBase& to, Interface& what) {
        remove();
        owner = &to;
        interface = &what;
        to.addInterface(&what, 0);
    }
    void remove() {
        if (PluginBase* from = std::exchange(owner, nullptr)) from->removeInterface(interface);
    }
    explicit operator bool() const { return owner; }

private:
    PluginBase* owner = nullptr;
    PluginInterface* interface = nullptr;
};

} // namespace KUtils
