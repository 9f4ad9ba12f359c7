#pragma once

// How objects of one library reach those of another. A library hands out its LibDesc, which lists its plug-in
// types; a type makes and deletes its instances; an instance, like every PluginBase, answers interfaces by a
// 64-bit id. The order of the virtual operations is shared by all libraries.

#include <algorithm>
#include <cstddef>
#include <cstdint>

using PluginID = uint64_t;    // a type of plug-in
using InterfaceID = uint64_t; // an interface; its name begins with "EXT_"
using InstanceID = uint64_t;  // an instance, unique within its plug-in manager

class PluginBase;
class PluginDesc;
class PluginLibDesc;
class Plugin;
class PluginHost; // the core's; the framework only passes it on

class PluginInterface {
public:
    virtual ~PluginInterface() = default;
    virtual InterfaceID getInterfaceID() = 0;
    virtual PluginBase* getPlugin() = 0; // the owner; null for markers and parts that nobody gives back
    virtual const char* getInterfaceName() { return nullptr; }
    virtual void release();
};

template<size_t N> struct InterfaceName {
    consteval InterfaceName(const char (&name)[N]) { std::copy_n(name, N, text); }
    char text[N];
};

// What an interface class derives from: its id and, where it has one, its name.
template<InterfaceID Id, InterfaceName Name = ""> class Interface : public PluginInterface {
public:
    static constexpr InterfaceID ID = Id;
    InterfaceID getInterfaceID() override { return Id; }
    const char* getInterfaceName() override { return Name.text[0] ? Name.text : nullptr; }
};

class PluginBase {
public:
    PluginBase() = default;
    PluginBase(const PluginBase&) {} // interfaces belong to one object
    PluginBase& operator=(const PluginBase&) { return *this; }
    virtual ~PluginBase();

    // Called from render threads: no lock, no allocation. The interface added last wins.
    virtual PluginInterface* newInterface(InterfaceID id);
    virtual void deleteInterface(PluginInterface*) {}
    virtual bool addInterface(PluginInterface* interface, int owned);
    virtual bool removeInterface(PluginInterface* interface);

private:
    struct InterfaceListNode;
    InterfaceListNode* interfaces = nullptr;
};

class Plugin : public PluginBase {
public:
    Plugin() = default;
    Plugin(const Plugin& other) : PluginBase(other), instanceID(other.instanceID) { setName(other.name); }
    Plugin& operator=(const Plugin&) = delete;
    ~Plugin() override;
    virtual PluginDesc* getPluginDesc() { return nullptr; }
    virtual void setName(const char* text);

    const char* getName() const { return name; }
    PluginID getPluginID();
    const char* getPluginTypeName();
    void deleteByDesc();

    InstanceID instanceID = 0; // written by the plug-in manager

private:
    char* name = nullptr;
};

class PluginDesc : public PluginBase {
public:
    virtual PluginID getPluginID() = 0;
    virtual Plugin* newPlugin(PluginHost*) = 0;
    virtual void deletePlugin(Plugin*) = 0;
    virtual int supportsInterface(InterfaceID) = 0;
    virtual const char* getName() = 0;
    virtual void registerParameters(PluginHost*) {}
    virtual void unregisterParameters(PluginHost*) {}
    virtual int reserved() { return 0; }
};

// A result of 0 ends the enumeration.
struct EnumPluginDescCallback {
    virtual int process(PluginDesc*) = 0;
};
struct EnumPluginCallback {
    virtual int process(Plugin*) = 0;
};
struct EnumLibraryCallback {
    virtual int process(PluginLibDesc*) = 0;
};

class PluginLibDesc : public PluginBase {
public:
    virtual const char* getName() = 0;
    virtual const char* getDescription() = 0;
    virtual int enumPluginDescs(EnumPluginDescCallback*) = 0; // null: the number of descriptors
};

inline PluginInterface* queryInterface(PluginBase* object, InterfaceID id) {
    return object ? object->newInterface(id) : nullptr;
}
template<class T> T* queryInterface(PluginBase* object) {
    return static_cast<T*>(queryInterface(object, T::ID));
}
