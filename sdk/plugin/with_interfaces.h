#pragma once

// An object with interfaces built in: it answers their ids and is their owner, so giving one back frees
// nothing. Ids of its own come before those of interfaces that were added.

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
