#pragma once

// Parameters that are lists of lists. openList goes one level down and selects, closeList goes up again; one
// reader at a time.

#include "sdk/params/param_values.h"

#include <deque>
#include <vector>

namespace KUtils {

// The mapping channels of a mesh. Each is a list of its number, its vertices and its face indices.
class MapChannelParam : public KeloPluginParameter {
public:
    explicit MapChannelParam(const char* name) : name(name) {}

    void addChannel(const MapChannel& channel) { channels.push_back(channel); }
    MapChannel* getChannel(int idx); // the first of that number, or null; stays in place as others are added

    const char* getName() override { return name.c_str(); }
    ListHandle openList(int index) override;
    void closeList(ListHandle) override { --level; }
    int getCount(double) override;
    int getInt(int index, double) override;
    Vector getVector(int index, double) override;
    VectorList getVectorList(double) override;
    IntList getIntList(double) override;
    KeloParameterType getType(int index, double) override;

private:
    enum SubList { number, vertices, faces };
    MapChannel* selected(SubList list);

    CharString name;
    std::deque<MapChannel> channels;
    int selectedChannel = 0, selectedList = 0, level = 0;
};

// The materials of a multi-material. Each is a list of its id and the material, which is not owned.
class DefMtlMultiParam : public DefParamBase {
public:
    using DefParamBase::DefParamBase;

    void addMaterial(int id, PluginBase* material) { materials.push_back({id, material}); }

    ListHandle openList(int index) override;
    void closeList(ListHandle) override { --level; }
    int getCount(double) override;
    int getInt(int index, double) override;
    PluginBase* getObject(int index, double, const char** outputName) override;
    KeloParameterType getType(int index, double) override;

private:
    struct Entry {
        int id = 0;
        PluginBase* material = nullptr;
    };
    Entry selected() const;

    std::vector<Entry> materials;
    int selectedPair = 0, level = 0;
};

} // namespace KUtils
