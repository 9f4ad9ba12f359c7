#pragma once

// Finds and loads plug-in libraries, and makes, names and deletes the instances of their types.

#include "sdk/plugin/plugin.h"

class PStream;
namespace KUtils {
class ProgressCallback;
}

class PluginManager : public PluginBase {
public:
    virtual PluginLibDesc* loadLibrary(const char* mask, PluginHost*, KUtils::ProgressCallback*) = 0;
    virtual int unloadLibrary(PluginLibDesc*, PluginHost*) = 0;
    virtual int unloadAll(PluginHost*) = 0;
    virtual int registerPluginDesc(PluginDesc*, PluginHost*) = 0;
    virtual int unregisterPluginDesc(PluginDesc*, PluginHost*) = 0;
    virtual int unregisterAllPluginDescs(PluginHost*) = 0;
    virtual int enumLibraries(EnumLibraryCallback*) = 0;
    virtual int enumPluginDescs(EnumPluginDescCallback*) = 0;
    virtual PluginDesc* getPluginDesc(const char* name) = 0;
    virtual PluginDesc* getPluginDesc(PluginID) = 0;
    virtual Plugin* newPlugin(const char* typeName, PluginHost*, InstanceID); // id 0: the next free one
    virtual Plugin* newPlugin(PluginID type, PluginHost*, InstanceID) = 0;    // null when the id is in use
    virtual void deletePlugin(Plugin*) = 0;
    virtual void deleteAll() = 0;
    virtual int enumPlugins(EnumPluginCallback*) = 0; // by ascending instance id
    virtual Plugin* getPlugin(InstanceID) = 0;
    virtual bool writeInstanceCounter(PStream*) = 0;
    virtual bool readInstanceCounter(PStream*) = 0;
    virtual void setPluginInstanceID(Plugin*, InstanceID) = 0;
    virtual bool getPluginFileName(Plugin*, char* buffer, int size) = 0;
    virtual void setLastInstanceID(InstanceID) = 0;
    virtual void* getLibraryProcAddress(const char* library, const char* procName) = 0;

    // Both lists are separated by ';'. False when a library threw while it was loaded.
    bool loadPluginFolders(const char* folders, const char* masks, PluginHost*, KUtils::ProgressCallback*);
};

class DefaultPluginManager : public PluginManager {
public:
    virtual void deleteThis() = 0;
};
DefaultPluginManager* newDefaultPluginManager();
void deleteDefaultPluginManager(DefaultPluginManager*);
