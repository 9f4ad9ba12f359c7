#pragma once

// How plug-ins describe themselves to a GPU engine: texts with the numbers, include names and bitmaps that go
// with them.

#include "kelo/forward.h"
#include "sdk/threads/sequence.h"

#include <memory>
#include <string>
#include <vector>

namespace KUtils {

// A text for the GPU, with the functions that it calls. Copyable; used by one thread at a time.
class KELO_API ShaderSource {
public:
    ShaderSource() = default;
    explicit ShaderSource(const char* text) { append(text); }

    // Writes '.' as the decimal point in every locale.
    [[gnu::format(printf, 2, 3)]] void printf(const char* format, ...);
    void append(const char*);
    void append(const ShaderSource&); // its main text only
    void indent(int steps = 1) { indentation += steps; }
    void deindent(int steps = 1) { indentation -= steps; }
    const char* getText() const; // null while nothing was written
    int getLength() const { return int(text.size()); }
    void clear() { text.clear(); } // functions stay

    void addFunction(const char* name, const char* text);
    void addFunction(const char* name, const ShaderSource& text);
    int findFunctionIndex(const char* name) const; // -1: there is none
    int getNumFunctions() const { return int(functions.size()); }
    const char* getFunctionText(int) const;
    void appendShaderSourceFunctions(const ShaderSource&); // those whose names are new here
    CharString getFunctionsSource() const;
    void clearFunctions() { functions.clear(); }

    void printReference(const char* kind, PluginBase*, const char* parameter);
    const char* getScopeParamIdent(const char* name) const; // null: it has none here
    void setScopeParamIdent(const char* name, const char* ident);

private:
    struct Named {
        std::string name, text;
    };
    std::string text;
    std::vector<Named> functions, scopeIdents;
    int indentation = 0;
};

// A bitmap of the scene for any GPU, not only for OpenCL.
struct OCLBitmap {
    int width = 0, height = 0;
    float* pixels = nullptr; // 4 floats a texel; owned by the engine
    CharString fileName;
    int loaded = 0, flags = 0;
    float gamma = 1;
    int colorTransform = 0;
    int inMemory = 0;
    const uint32_t* buffer = nullptr;
    int bufferWidth = 0, bufferHeight = 0;
    std::shared_ptr<std::vector<uint32_t>> ownBuffer; // what buffer points to
};
using OCLBitmapTable = Table<OCLBitmap>;

// What goes with the GPU texts of a scene, whether for OpenCL or CUDA: numbers, include names, bitmaps.
class KELO_API OCLData {
public:
    OCLData() : OCLData(nullptr) {}
    explicit OCLData(OCLBitmapTable*); // without a table it keeps its own
    OCLData(const OCLData&);
    OCLData& operator=(const OCLData&);
    ~OCLData();

    void freeMem(); // not the bitmap table
    int addFloat(float);
    int addFloatArray(const char* name, const float*, int count);
    int getFloatArrayOffset(const char* name) const; // -1: there is none
    const float* getFloatArray(const char* name, int& count) const;
    const float* getFloats() const;
    int getNumFloats() const;
    void addIncludeFile(const char* name);
    int getNumIncludeFiles() const;
    const char* getIncludeFile(int) const;
    // flags bits 0 and 1: 0 linear, 1 colour^(1/gamma), 2 sRGB curve; 4: compatible with the other host
    int addBitmapFile(const char* path, float gamma, int flags); // index in the bitmap table
    int addBitmapFile(const uint32_t* pixels, int width, int height, float gamma, const char* name,
                      int flags);
    int getNumBitmapFiles() const;
    int getBitmapFile(int) const;
    const char* getBitmapIdentifier(int index);
    // Something that GPU devices show otherwise than the processor does. how is the end of a sentence that
    // begins with the plug-in's name.
    struct Loss {
        std::string type, name, how;
    };
    void addLoss(KeloPlugin&, const std::string& how);
    const std::vector<Loss>& getLosses() const;
    int getSource(const char* name, ShaderSource&) const; // 0: no such fragment

private:
    struct Registries;
    std::unique_ptr<Registries> registries;
};

// A texture that can write its evaluation for the GPU.
class KELO_API RTTexInterface : public Interface<2010120102, "EXT_RTTEX"> {
public:
    virtual int query5() { return 0; }
    virtual void hook6(void*) {}
    virtual int writeSource(const char* output, const char* variable, const char* mode, ShaderSource&,
                            OCLData&) = 0;

    static int getRTTexInterfaceSource(PluginInterface* texture, const char* output, const char* variable,
                                       const char* mode, ShaderSource&, OCLData&);
};

// A material that can write its shading for the GPU.
class KELO_API RTMtlInterface : public Interface<2009112702, "EXT_RTMTL"> {
public:
    virtual int query5() { return 0; }
    virtual void hook6(void*) {}
    virtual int writeSource(const char* function, const char* variable, const char* mode, ShaderSource&,
                            OCLData&) = 0;
    virtual int getNumSubMtls() { return 0; }
    virtual int getSubMtlID(int i) { return -1; }
    virtual RTMtlInterface* getSubMtlByID(int id) { return nullptr; }
    virtual RTMtlInterface* getSubMtl(int i) { return nullptr; }
    virtual int getSubMtls(Table<RTMtlInterface*>&) { return 0; } // appends all
};

// type: 1 direct, 2 omni, 3 spot, 4 sampled, 6 sphere, 64 rectangle, 65 dome; data[0] holds the type's bits
struct RTLightData {
    int type;
    float* data;
    int byteSize;
};

// A light that can describe itself to the GPU, as a record of numbers.
class KELO_API RTLightInterface : public Interface<2009112701, "EXT_RTLIGHT"> {
public:
    virtual RTLightData* newRTLightData(OCLData*) = 0; // null: no record
    virtual void deleteRTLightData(RTLightData*) = 0;
    virtual int getRTBitmapIndex(OCLData*) { return -1; }
};

// A node of a LightMap.
struct KDNode {
    float f0to5[6];
    uint32_t flags; // bit 7: left is a sample, bit 6: right is
    float f7;
    void *left, *right;
    float f10;
};

} // namespace KUtils

struct LightMapSample {
    uint32_t words[30];
};

// Indirect light that a file has stored for the GPU: samples, and the tree that finds them.
class KELO_API LightMap {
public:
    int loadLightMap(const char* path); // 0: loaded
    void freeMem();

    Sequence<LightMapSample> samples;
    Sequence<KUtils::KDNode> nodes;
};

struct KeloRevision {
    uint32_t words[8];
};
KELO_API const KeloRevision* getKeloRevision1();
