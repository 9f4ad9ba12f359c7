#pragma once

// An object with interfaces built in: newInterface finds them by their ids, and the object owns them, so
// releasing one frees nothing. Built-in interfaces are found before added ones.

#include "sdk/plugin/plugin.h"

template<class Base, class... Parts> class WithInterfaces : public Base, public Parts... {
public:
    using Base::Base;

    PluginInterface* newInterface(InterfaceID id) override {
        PluginInterface* part = nullptr;
        (void)((id == Parts::ID && (part = static_cast<Parts*>(this))) || ...);
        return part ? part : Base::newInterface(id);
    }
    PluginBase* getPlugin() override { return this; }
};
