#pragma once

// ParamWithout stands in for another parameter and answers null where that one refers to a plug-in that was
// left out. Lists keep their length.

#include "sdk/params/parameter.h"

#include <string>
#include <unordered_set>

namespace KUtils {

class ParamWithout final : public KeloPluginParameter {
public:
    explicit ParamWithout(KeloPluginParameter& whole) : whole(whole), name(whole.getName()) {}
    void leaveOut(PluginBase* plugin) { leftOut.insert(plugin); }
    KeloPluginParameter& getWhole() const { return whole; }

    PluginBase* getObject(int i, double t, const char** output) override {
        PluginBase* object = whole.getObject(i, t, output);
        return leftOut.contains(object) ? nullptr : object;
    }

    PluginInterface* newInterface(InterfaceID id) override { return whole.newInterface(id); }
    const char* getName() override { return name.c_str(); }
    int getCount(double t) override { return whole.getCount(t); }
    ListHandle openList(int i) override { return whole.openList(i); }
    void closeList(ListHandle list) override { whole.closeList(list); }
    int getInt(int i, double t) override { return whole.getInt(i, t); }
    float getFloat(int i, double t) override { return whole.getFloat(i, t); }
    double getDouble(int i, double t) override { return whole.getDouble(i, t); }
    int getBool(int i, double t) override { return whole.getBool(i, t); }
    Vector getVector(int i, double t) override { return whole.getVector(i, t); }
    Color getColor(int i, double t) override { return whole.getColor(i, t); }
    AColor getAColor(int i, double t) override { return whole.getAColor(i, t); }
    Matrix getMatrix(int i, double t) override { return whole.getMatrix(i, t); }
    TraceTransform getTransform(int i, double t) override { return whole.getTransform(i, t); }
    const char* getString(int i, double t) override { return whole.getString(i, t); }
    IntList getIntList(double t) override { return whole.getIntList(t); }
    FloatList getFloatList(double t) override { return whole.getFloatList(t); }
    VectorList getVectorList(double t) override { return whole.getVectorList(t); }
    ColorList getColorList(double t) override { return whole.getColorList(t); }
    KeloParameterType getType(int i, double t) override { return whole.getType(i, t); }

private:
    KeloPluginParameter& whole;
    std::string name; // once it is replaced, it may outlive the whole
    std::unordered_set<PluginBase*> leftOut;
};

} // namespace KUtils
