#pragma once

// What a plug-in type declares about its parameters, and what an instance was given for them.

#include "kelo/forward.h"

#include <climits>
#include <memory>
#include <typeinfo>
#include <vector>

class PluginHost : public PluginBase {};

namespace KUtils {

// Hears of the plug-in types that register their parameters. Usually there is none (null): the core finds a
// type's parameters through its descriptor.
class KELO_API KeloPluginHost : public PluginHost {
public:
    virtual void registerPluginDesc(PluginDesc*) {}
    virtual void unregisterPluginDesc(PluginDesc*) {}
};

// The parameters that a plug-in type declares; one static object per type. A count of -1 declares a single
// value, 0 a list; descriptions and hints may be null, ranges in hints are not enforced. Names are matched
// ignoring ASCII letter case.
class KELO_API KeloParameterListDesc {
public:
    KeloParameterListDesc();
    ~KeloParameterListDesc();

    void addParam(const char* name, KeloParameterType, int count = -1, const char* desc = nullptr,
                  const char* hint = nullptr); // without default
    void addParamBool(const char* name, bool def, int count = -1, const char* desc = nullptr,
                      const char* hint = nullptr);
    void addParamInt(const char* name, int def, int count = -1, const char* desc = nullptr,
                     const char* hint = nullptr);
    void addParamFloat(const char* name, float def, int count = -1, const char* desc = nullptr,
                       const char* hint = nullptr);
    void addParamDouble(const char* name, double def, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);
    void addParamString(const char* name, const char* def, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);
    void addParamColor(const char* name, const Color& def, int count = -1, const char* desc = nullptr,
                       const char* hint = nullptr);
    void addParamAColor(const char* name, const AColor& def, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);
    void addParamVector(const char* name, const Vector& def, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);
    void addParamMatrix(const char* name, const Matrix& def, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);
    // flag: a placement in the world, which is cached minus the scene offset
    void addParamTransform(const char* name, int flag, const Transform& def, int count = -1,
                           const char* desc = nullptr, const char* hint = nullptr);

    // A member that is bound to a texture parameter is null while nothing is connected, unless there is a
    // default.
    void addParamTexture(const char* name, const AColor& def, int count = -1, const char* desc = nullptr,
                         const char* hint = nullptr);
    void addParamTexture(const char* name, int count = -1, const char* desc = nullptr,
                         const char* hint = nullptr);
    void addParamTextureFloat(const char* name, float def, int count = -1, const char* desc = nullptr,
                              const char* hint = nullptr);
    void addParamTextureFloat(const char* name, int count = -1, const char* desc = nullptr,
                              const char* hint = nullptr);
    void addParamTextureInt(const char* name, int count = -1, const char* desc = nullptr,
                            const char* hint = nullptr);
    void addParamTextureInt(const char* name, int def, int count, const char* desc, const char* hint);
    void addParamTextureVector(const char* name, const Vector& def, int count = -1,
                               const char* desc = nullptr, const char* hint = nullptr);
    void addParamTextureMatrix(const char* name, const Matrix& def, int count = -1,
                               const char* desc = nullptr, const char* hint = nullptr);
    void addParamTextureVector(const char* name, int count = -1, const char* desc = nullptr,
                               const char* hint = nullptr);
    void addParamTextureTransform(const char* name, int flag, const Transform& def, int count = -1,
                                  const char* desc = nullptr, const char* hint = nullptr);
    void addParamTextureTransform(const char* name, int count = -1, const char* desc = nullptr,
                                  const char* hint = nullptr);

    // required: the interface that the plug-in should answer, 0 for any; not enforced
    void addParamPlugin(const char* name, InterfaceID required, int count = -1, const char* desc = nullptr,
                        const char* hint = nullptr);

    void addOutputParamTexture(const char* name, const char* desc, const char* hint = nullptr);
    void addOutputParamTextureFloat(const char* name, const char* desc, const char* hint = nullptr);
    void addOutputParamTextureInt(const char* name, const char* desc, const char* hint = nullptr);
    void addOutputParamTextureVector(const char* name, const char* desc, const char* hint = nullptr);
    void addOutputParamTextureTransform(const char* name, const char* desc, const char* hint = nullptr);

    // The largest value that a render uses; it warns of a larger one. For counts with which a render would
    // never end or run out of memory.
    void limitParam(const char* name, int most);

    int registerParameters(PluginHost*, PluginDesc*);

    struct ParamDecl {
        const char* name;
        KeloParameterType type;
        int count, flag;
        InterfaceID required;
        const char *description, *hint;
        KeloPluginParameter* def; // holds the default value; null without one
        int most = INT_MAX;       // see limitParam
    };
    int getNumParams() const; // indexes follow the order of declaration
    const ParamDecl& getParamDecl(int) const;
    int findParam(const char* name) const; // -1: not declared

private:
    struct Declarations;
    std::unique_ptr<Declarations> declarations;
};

class KELO_API KeloPluginDesc : public PluginDesc {
public:
    explicit KeloPluginDesc(KeloParameterListDesc* paramListDesc) : paramListDesc(paramListDesc) {}
    void registerParameters(PluginHost*) override;
    void unregisterParameters(PluginHost*) override;

    KeloParameterListDesc* paramListDesc; // borrowed, may be null
};

// The value of a field that is bound to a list of plug-ins. The items are borrowed, and may be null.
struct KeloPluginList {
    int count = 0;
    PluginBase** items = nullptr;
    PluginBase** begin() const { return items; }
    PluginBase** end() const { return items + count; }
};

struct EnumParamsCallback {
    virtual int process(KeloPluginParameter*) { return 0; } // 0 ends the enumeration
    virtual int reserved() { return -1; }
};

// The parameters of one instance. Fields bound by name are filled by cacheParams and keep their value between
// calls; getParam answers only what the scene gave, never a default.
class KELO_API KeloParameterList {
public:
    explicit KeloParameterList(KeloPluginDesc*);
    ~KeloParameterList();
    KeloParameterList(const KeloParameterList&) = delete;

    // Binds a field to a parameter. The field gets the declared default at once, and the scene's value with
    // each cacheParams. An undeclared name leaves the field alone.
    void setParamCache(const char* name, int* field); // also for a bool, as the number that was given
    void setParamCache(const char* name, bool* field);
    void setParamCache(const char* name, float* field);
    void setParamCache(const char* name, double* field);
    void setParamCache(const char* name, Color* field);
    void setParamCache(const char* name, AColor* field);
    void setParamCache(const char* name, Vector* field);
    void setParamCache(const char* name, Matrix* field);
    void setParamCache(const char* name, TraceTransform* field);
    void setParamCache(const char* name, CharString* field);
    void setParamCache(const char* name, PluginBase** field);
    void setParamCache(const char* name, KeloPluginList* field);
    void setParamCache(const char* name, TextureInterface** field);
    void setParamCache(const char* name, TextureFloatInterface** field);
    void setParamCache(const char* name, TextureIntInterface** field);
    void setParamCache(const char* name, TextureVectorInterface** field);
    void setParamCache(const char* name, TextureMatrixInterface** field);
    void setParamCache(const char* name, TextureTransformInterface** field);
    // The vector gets a copy of a list of ints, floats, colours, vectors, transforms, texts, plug-ins, or
    // colour, float or vector textures.
    template<class Element> void setParamCache(const char* name, std::vector<Element>* field);

    void setOutputParamCache(const char* name, TextureInterface*);
    void setOutputParamCache(const char* name, TextureFloatInterface*);
    void setOutputParamCache(const char* name, TextureIntInterface*);
    void setOutputParamCache(const char* name, TextureVectorInterface*);
    void setOutputParamCache(const char* name, TextureTransformInterface*);

    void cacheParams(double time, const TracePoint& sceneOffset);
    double getTime() const; // of the last cacheParams
    void dropTextures(); // until the next cacheParams, fields that hold a texture plug-in hold their default

    // The field that is bound to a name. Throws std::logic_error unless there is one, and of this type.
    template<class T> const T& getBound(const char* name) const {
        return *static_cast<T*>(findBound(name, typeid(T)));
    }

    KeloPluginParameter* getParam(const char* name); // may be called while render threads run
    KeloPluginParameter* getParam(int index);        // counts given parameters and outputs, as declared
    void enumParams(EnumParamsCallback*);
    bool isSet(const char* name) { return getParam(name); }
    PluginInterface* getOutput(const char* name);

    // These two serve KeloPluginInterface. setParam returns false for an undeclared name.
    bool setParam(KeloPluginParameter*);
    KeloPluginParameter* getOrMakeParam(const char* name);

private:
    void* findBound(const char* name, const std::type_info&) const;

    struct Bindings;
    std::unique_ptr<Bindings> bindings;
};

} // namespace KUtils
