#pragma once

// Memory that is filled and freed under a limit: geometry and texture tiles that are made when they are
// needed.

#include "kelo/forward.h"

namespace KUtils {

struct ResourceRecord; // belongs to the ResourceManager

// What a ResourceManager loads and unloads. There is no virtual destructor: delete it as its concrete type.
class KELO_API Resource {
public:
    virtual int isManaged() { return 0; }
    // load returns the bytes taken, unload those released. userValue is what addResource was given.
    virtual int64_t load(ResourceManager*, int thread, void* userValue) { return 0; }
    virtual int64_t unload(ResourceManager*, int thread, void* userValue) { return 0; }
    virtual int64_t getMemUsage() { return 0; } // counted while it is registered

    Resource* parent = nullptr; // a parent stays loaded while one of its children is
    uint32_t id = 0;
    ResourceRecord* record = nullptr;
};

// Loads, holds and unloads resources. Threads use them only between beginAccess and endAccess, which nest;
// memory is purged while no thread is between the two. Null resources and those without record are accepted
// and do nothing.
class KELO_API ResourceManager {
public:
    virtual ~ResourceManager() = default;
    virtual void init(int threads, int64_t limit, ProgressCallback*, ThreadManager*) = 0;
    virtual void freeMemory() = 0;
    virtual void addResource(int thread, Resource*, void* userValue) = 0;
    virtual void removeResource(int thread, Resource*) = 0;
    virtual void useResource(int thread, Resource*) = 0; // loads it when needed, and holds it
    virtual void releaseResource(int thread, Resource*, int flag = 0) = 0;
    virtual void touchParent(int thread, Resource*) = 0;
    virtual int64_t getMemUsage() = 0;
    virtual void addMemUsage(int64_t) = 0;
    virtual void subMemUsage(int64_t) = 0;
    virtual void setMemLimit(int64_t) = 0;
    virtual int isLoaded(Resource*) = 0;
    virtual int wasLoaded(Resource*) = 0;
    virtual void beginAccess(int thread) = 0;
    virtual void endAccess(int thread) = 0;
    virtual void lockExclusive(int thread) = 0;
    virtual void unlockExclusive(int thread) = 0;
    virtual void setSerialized(Resource*) = 0;
    virtual double getParentAge(Resource*) = 0;
    virtual void updateMemUsage(int64_t size, int64_t* last) = 0;
    virtual void reserved() {}
    virtual double getStatistic() { return 0; }
};

ResourceManager* newDefaultResourceManager();
void deleteDefaultResourceManager(ResourceManager*);

} // namespace KUtils
