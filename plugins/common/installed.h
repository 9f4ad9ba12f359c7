#pragma once

#include "sdk/plugin/plugin.h"

#include <utility>

namespace KUtils {

// Puts an object into a field of the render's records, where others use it, and takes it out again. A plug-in
// does that at the latest at renderEnd, while the records are sure to exist, or when it is deleted before.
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
    // Leaves alone what another plug-in has put into the field since.
    void remove() {
        if (field && *field == object) *field = nullptr;
        field = nullptr;
    }

private:
    T **field = nullptr, *object = nullptr;
};

// The same for an interface that is added to a record or to the renderer.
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
