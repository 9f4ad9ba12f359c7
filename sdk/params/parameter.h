#pragma once

// One parameter of a plug-in instance, whatever stands behind it: a value, a list, a value that moves, or a
// reference to another plug-in. A getter of another kind converts where that means something and else gives
// the default of its kind.

#include "sdk/plugin/plugin.h"
#include "sdk/types/table.h"

namespace KUtils {

enum KeloParameterType : int {
    paramtype_int = 0,
    paramtype_float = 1,
    paramtype_double = 2,
    paramtype_bool = 3,
    paramtype_vector = 4,
    paramtype_color = 5,
    paramtype_acolor = 6,
    paramtype_matrix = 7,
    paramtype_transform = 8,
    paramtype_string = 9,
    paramtype_object = 10,
    paramtype_texture = 11,
    paramtype_list = 12,
    paramtype_texture_float = 13,
    paramtype_texture_int = 14,
    paramtype_texture_vector = 15,
    paramtype_texture_matrix = 16,
    paramtype_texture_transform = 17,
    paramtype_output_texture = 1000,
    paramtype_output_texture_float = 1001,
    paramtype_output_texture_int = 1002,
    paramtype_output_texture_vector = 1003,
    paramtype_output_texture_matrix = 1004,
    paramtype_output_texture_transform = 1005,
    paramtype_unspecified = 10000,
};

using ListHandle = void*;

class KeloPluginParameter : public PluginBase {
public:
    virtual const char* getName() = 0;
    virtual int getCount(double time) { return -1; } // -1: a single value
    // Nested lists are read by one reader at a time.
    virtual ListHandle openList(int index) { return nullptr; }
    virtual void closeList(ListHandle) {}

    virtual int getInt(int index, double time) { return 0; }
    virtual float getFloat(int index, double time) { return 0; }
    virtual double getDouble(int index, double time) { return 0; }
    virtual int getBool(int index, double time) { return 0; }
    virtual Vector getVector(int index, double time) { return {}; }
    virtual Color getColor(int index, double time) { return {}; }
    virtual AColor getAColor(int index, double time) { return {}; }
    virtual Matrix getMatrix(int index, double time) { return {}; }
    virtual TraceTransform getTransform(int index, double time) { return {}; }
    virtual const char* getString(int index, double time) { return nullptr; }
    // The plug-in and, where it has several, the name of its output; a constant gives itself.
    virtual PluginBase* getObject(int index, double time, const char** outputName = nullptr) {
        return nullptr;
    }

    // Views of the parameter's own storage, or empty.
    virtual IntList getIntList(double time) { return {}; }
    virtual FloatList getFloatList(double time) { return {}; }
    virtual VectorList getVectorList(double time) { return {}; }
    virtual ColorList getColorList(double time) { return {}; }
    virtual KeloParameterType getType(int index, double time) { return paramtype_unspecified; }
    virtual void reserved() {}
};

class KeloSettableParamInterface : public Interface<0xBABADED3, "EXT_SETTABLE_PARAM"> {
public:
    virtual void setInt(int value, int index, double time) {}
    virtual void setFloat(float value, int index, double time) {}
    virtual void setDouble(double value, int index, double time) {}
    virtual void setBool(int value, int index, double time) {}
    virtual void setColor(const Color& value, int index, double time) {}
    virtual void setAColor(const AColor& value, int index, double time) {}
    virtual void setString(const char* value, int index, double time) {}
    virtual void setObject(PluginBase* object, const char* outputName, int index, double time) {}
    virtual void setUserObject(PluginBase* object, int index, double time) {}
    virtual void setVector(const Vector& value, int index, double time) {}
    virtual void setMatrix(const Matrix& value, int index, double time) {}
    virtual void setTransform(const Transform& value, int index, double time) {}
    virtual void setIntList(const IntList& list, double time) {}
    virtual void setVectorList(const VectorList& list, double time) {}
    virtual void setFloatList(const FloatList& list, double time) {}
    virtual void setColorList(const ColorList& list, double time) {}
    virtual void setCount(int count, double time) {}
    virtual void reserve(int count, double time) {}
};

class KeloCloneableParamInterface : public Interface<0x77DE0EDC, "EXT_CLONEABLE_PARAM"> {
public:
    virtual KeloPluginParameter* clone() = 0; // the caller owns the copy
};

class MyInterpolatingInterface : public Interface<0xBABADED00001, "EXT_INTERPOLATING"> {
public:
    virtual int getNumKeyFrames() = 0;
    virtual double getKeyFrameTime(int index) = 0;
    virtual int isIncremental() { return 1; }
    PluginBase* getPlugin() override { return nullptr; }
};

} // namespace KUtils
