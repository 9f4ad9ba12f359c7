#pragma once

// Scene values that the core reads as plug-in parameters, most of which can be stored in an archive too.

#include "scenedata/values/keyed_values.h"
#include "sdk/params/def_params.h"

#include <memory>
#include <string>
#include <vector>

namespace OrlKeloCore {

template<class Keyed>
class DefAnimParam : public KUtils::KeloPluginParameter,
                     public KUtils::MyInterpolatingInterface,
                     public OrlithSerializable {
public:
    explicit DefAnimParam(std::string name, const Keyed& value = Keyed())
        : name(std::move(name)), value(value) {}

    void setKey(const typename Keyed::Value& key, double time) { value.setKey(key, time); }

    const char* getName() override { return name.c_str(); }
    PluginInterface* newInterface(InterfaceID id) override {
        return id == ID ? static_cast<MyInterpolatingInterface*>(this) : PluginBase::newInterface(id);
    }
    int getNumKeyFrames() override { return value.getNumKeys(); }
    double getKeyFrameTime(int index) override { return value.getKeyTime(index); }
    int isIncremental() override { return !value.interpolates(); }

    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override; // an unknown version gives zero or the identity

protected:
    std::string name;
    Keyed value;
};

class DefAnimTransformParam : public DefAnimParam<AnimatedTransform> {
public:
    using DefAnimParam::DefAnimParam;
    KUtils::TraceTransform getTransform(int, double time) override {
        return KUtils::TraceTransform(value.evaluate(time));
    }
};

class DefAnimRealParam : public DefAnimParam<AnimatedReal> {
public:
    using DefAnimParam::DefAnimParam;
    float getFloat(int, double time) override { return value.evaluate(time); }
    double getDouble(int, double time) override { return value.evaluate(time); }
};

class DefAnimIntParam : public DefAnimParam<AnimatedInt> {
public:
    using DefAnimParam::DefAnimParam;
    int getInt(int, double time) override { return value.evaluate(time); }
};

template<class T>
class DefSerialListParam : public KUtils::DefListParamBaseTyped<T>, public OrlithSerializable {
public:
    explicit DefSerialListParam(std::string name)
        : KUtils::DefListParamBaseTyped<T>(nullptr), name(std::move(name)) {}

    KUtils::Table<T>& table() { return this->items; }
    const KUtils::Table<T>& table() const { return this->items; }

    const char* getName() override { return name.c_str(); }
    KUtils::KeloPluginParameter* clone() override { return new DefSerialListParam(*this); }
    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override;

private:
    std::string name;
};

using DefSerialVectorListParam = DefSerialListParam<KUtils::Vector>;
using DefSerialIntListParam = DefSerialListParam<int>;

// A parameter that may be missing: a byte that says whether it is there, then its record.
template<class Param> bool writeOptionalParam(QuickArchive& archive, const std::shared_ptr<Param>& param) {
    archive.writeByte(param != nullptr);
    return !param || param->serialize(archive);
}
template<class Param>
bool readOptionalParam(QuickArchive& archive, std::shared_ptr<Param>& param, const char* name) {
    param = archive.take<uint8_t>() == 1 ? std::make_shared<Param>(name) : nullptr;
    return param ? param->deserialize(archive) : !archive.ranOut();
}

// One set of texture coordinates of a mesh.
class GeomMapChannel : public OrlithSerializable {
public:
    // Lists that are null are replaced by empty ones.
    explicit GeomMapChannel(int number, std::shared_ptr<DefSerialIntListParam> faces = nullptr,
                            std::shared_ptr<DefSerialVectorListParam> tverts = nullptr);
    std::shared_ptr<GeomMapChannel> clone() const;

    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override; // a list that was not stored is null afterwards

    int number;
    std::shared_ptr<DefSerialIntListParam> faces; // three indices into tverts a face
    std::shared_ptr<DefSerialVectorListParam> tverts;
};

// A list of channels, each a list of its number, its vertices and its faces.
class DefGeomMapChannel : public KUtils::KeloPluginParameter, public OrlithSerializable {
public:
    explicit DefGeomMapChannel(std::string name) : name(std::move(name)) {}

    int add(std::shared_ptr<GeomMapChannel> channel); // returns its index
    std::shared_ptr<GeomMapChannel> getChannel(int index) const;
    std::shared_ptr<GeomMapChannel> findChannel(int number) const;
    void clear();

    const char* getName() override { return name.c_str(); }
    int getCount(double time) override;
    KUtils::ListHandle openList(int index) override;
    void closeList(KUtils::ListHandle) override;
    int getInt(int index, double time) override;
    KUtils::IntList getIntList(double time) override;
    KUtils::VectorList getVectorList(double time) override;

    bool serialize(QuickArchive&) override;
    bool deserialize(QuickArchive&) override;

private:
    enum SubList { channelItself, vertexList, faceList };

    std::string name;
    std::vector<std::shared_ptr<GeomMapChannel>> channels;
    std::vector<int> openLists;
    int selected = -1;
};

class DefStringListParam : public KUtils::DefListParamBase {
public:
    explicit DefStringListParam(const char* name, const std::vector<std::wstring>& texts = {});

    void add(std::string text) { strings.push_back(std::move(text)); }
    void add(const std::wstring& text);

    int getCount(double) override { return level > 0 ? -1 : int(strings.size()); }
    const char* getString(int index, double time) override;
    KUtils::KeloParameterType getType(int, double) override { return KUtils::paramtype_string; }

private:
    std::vector<std::string> strings;
};

// A list of pairs: a key and a plug-in, which the list doesn't own.
template<class Key> class PairListParam : public KUtils::DefParamBase {
public:
    using DefParamBase::DefParamBase;

    int getCount(double) override {
        if (level == 0) return int(pairs.size());
        return level == 1 ? 2 : -1;
    }

protected:
    struct Pair {
        Key key;
        PluginBase* plugin;
    };
    const Pair* selectedPair() const { return size_t(selected) < pairs.size() ? &pairs[selected] : nullptr; }

    std::vector<Pair> pairs;
    int level = 0, selected = -1;
};

// Plug-ins by name.
class DefPluginPairListParam : public PairListParam<std::string> {
public:
    using PairListParam::PairListParam;

    void add(std::string name, PluginBase* plugin) { pairs.push_back({std::move(name), plugin}); }
    PluginBase* find(const std::string& name) const; // the first plug-in of that name, in any letter case

    KUtils::ListHandle openList(int index) override;
    void closeList(KUtils::ListHandle) override { level--; }
    const char* getString(int index, double time) override;
    PluginBase* getObject(int index, double time, const char** outputName = nullptr) override;
    KUtils::KeloParameterType getType(int index, double time) override;
};

// The materials of a mesh by the material ids of its faces.
class DefMultiMtlParam : public PairListParam<int> {
public:
    using PairListParam::PairListParam;

    bool add(PluginBase* material, int id); // false for no material or a negative id

    KUtils::ListHandle openList(int index) override;
    void closeList(KUtils::ListHandle) override;
    int getInt(int index, double time) override;
    PluginBase* getObject(int index, double time, const char** outputName = nullptr) override;
};

} // namespace OrlKeloCore
