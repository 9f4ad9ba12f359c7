#pragma once

// What every plug-in of a render derives from: a named instance with parameters and the four render hooks.

#include "kelo/param_list.h"

namespace KUtils {

// The hooks of all plug-ins run on one thread while nothing is shaded.
class KELO_API KeloPluginInterface : public Interface<0x7776FFFF> {
public:
    explicit KeloPluginInterface(KeloPluginDesc* desc) : paramList(desc), desc(desc) {}

    virtual void renderBegin(KeloRenderer*) {}
    virtual void renderEnd(KeloRenderer*) {}
    virtual void frameBegin(KeloRenderer*); // fills the bound fields for the frame's time
    virtual void frameEnd(KeloRenderer*) {}
    // The parameter replaces an earlier one of its name, and stays the caller's. 0: no such parameter.
    virtual int setParameter(KeloPluginParameter*);
    // The parameter that was given; for an unset single value a settable parameter that holds the default.
    virtual KeloPluginParameter* getParameter(const char* name);

    KeloPluginDesc* getDesc() const { return desc; }

    KeloParameterList paramList;

private:
    KeloPluginDesc* desc;
};

class KELO_API KeloPlugin : public Plugin, public KeloPluginInterface {
public:
    explicit KeloPlugin(KeloPluginDesc* desc) : KeloPluginInterface(desc) {}
    PluginInterface* newInterface(InterfaceID) override;
    PluginDesc* getPluginDesc() override { return getDesc(); }
};

// The plug-in that an object or one of its interfaces belongs to, or null.
inline KeloPlugin* getKeloPlugin(PluginBase* object) {
    return static_cast<KeloPlugin*>(queryInterface<KeloPluginInterface>(object));
}

// Marks plug-ins that a scene holds for their own sake, not as part of another one.
class KELO_API TopLevelPluginInterface : public Interface<0x77EE6161, "EXT_TOP_LEVEL_PLUGIN_INTERFACE"> {};

// Marks plug-ins that scene files leave out.
class KELO_API DontExportInterface : public Interface<0x2008071201, "EXT_DONTEXPORT"> {
public:
    PluginBase* getPlugin() override { return nullptr; }
};

class KELO_API SecondaryPluginInterface : public Interface<0x77C07203> {
public:
    virtual void renderBegin(KeloRenderer*) {}
    virtual void frameBegin(KeloRenderer*) {}
    virtual void frameEnd(KeloRenderer*) {}
    virtual void renderEnd(KeloRenderer*) {}
};

// Answered by a plug-in that owns others outside the manager: the hooks of these are called with its own.
class KELO_API PluginListInterface : public Interface<0x77EE1085> {
public:
    virtual int getNumPlugins() = 0;
    virtual Plugin* getListedPlugin(int) = 0;
};

} // namespace KUtils
