#pragma once

// Animated parameters. The value of each key frame is a parameter of its own.

#include "core/params/typed_params.h"
#include "sdk/params/animated_params.h"

#include <vector>

namespace KUtils {

struct KeyFrame {
    double time;
    ParamPtr value;
};

bool blends(KeloParameterType); // from one key frame to the next

// Numbers, places and colours blend between key frames, lists of them where both have the same length;
// everything else jumps.
class KeyedParam : public WithInterfaces<DefParamBase, MyInterpolatingInterface> {
public:
    KeyedParam(const char* name, std::vector<KeyFrame> frames); // at least one

    int getNumKeyFrames() override { return int(frames.size()); }
    double getKeyFrameTime(int i) override {
        return i >= 0 && size_t(i) < frames.size() ? frames[size_t(i)].time : -1;
    }
    int isIncremental() override;

    int getCount(double t) override { return at(t).getCount(t); }
    ListHandle openList(int i) override; // opens all key frames, as the time of reading is not known yet
    void closeList(ListHandle) override;
    int getInt(int i, double t) override { return at(t).getInt(i, t); }
    float getFloat(int i, double t) override { return float(getDouble(i, t)); }
    double getDouble(int i, double t) override { return blend<double>(i, t); }
    int getBool(int i, double t) override { return at(t).getBool(i, t); }
    Vector getVector(int i, double t) override { return blend<Vector>(i, t); }
    Color getColor(int i, double t) override { return getAColor(i, t).color; }
    AColor getAColor(int i, double t) override { return blend<AColor>(i, t); }
    Matrix getMatrix(int i, double t) override { return blend<Matrix>(i, t); }
    TraceTransform getTransform(int i, double t) override { return blend<TraceTransform>(i, t); }
    const char* getString(int i, double t) override { return at(t).getString(i, t); }
    PluginBase* getObject(int i, double t, const char** output) override;
    IntList getIntList(double t) override { return at(t).getIntList(t); }
    FloatList getFloatList(double t) override { return blendList(&KeloPluginParameter::getFloatList, t); }
    VectorList getVectorList(double t) override { return blendList(&KeloPluginParameter::getVectorList, t); }
    ColorList getColorList(double t) override { return blendList(&KeloPluginParameter::getColorList, t); }
    KeloParameterType getType(int i, double t) override { return at(t).getType(i, t); }

protected:
    struct Place {
        KeloPluginParameter &before, &after;
        float fraction; // of the way from before to after
    };
    Place find(double time) const;
    KeloPluginParameter& at(double time) const { return find(time).before; }
    template<class T> T blend(int i, double time) const;
    template<class T> RefList<T> blendList(RefList<T> (KeloPluginParameter::*get)(double), double time) const;

    const std::vector<KeyFrame> frames; // sorted by time
};

// A KeyedParam, which also serves as a texture where a constant of its type does.
ParamPtr newKeyedParam(const char* name, std::vector<KeyFrame> frames);

} // namespace KUtils
