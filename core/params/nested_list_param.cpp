/*
 * Recognises nested lists in which all entries have one of two fixed shapes and rebuilds them as
 * the parameter class for that shape. kindOf tests the whole list first, and asKnownList relies on
 * that test when it casts the entries and picks their elements by position. Other lists are handed
 * back as they came.
 */
#include "core/params/nested_list_param.h"

namespace KUtils {

namespace {

// A count of -1 marks a single value; a list has a count from 0 upwards.
bool isSingle(KeloPluginParameter& param, KeloParameterType type) {
    return param.getCount(0) == -1 && param.getType(0, 0) == type;
}
bool isList(KeloPluginParameter& param, KeloParameterType type) {
    return param.getCount(0) >= 0 && param.getType(0, 0) == type;
}
bool isMapChannel(const NestedListParam& entry) {
    return entry.size() == 3 && isSingle(entry[0], paramtype_int) && isList(entry[1], paramtype_vector) &&
           isList(entry[2], paramtype_int);
}
bool isMaterial(const NestedListParam& entry) {
    return entry.size() == 2 && isSingle(entry[0], paramtype_int) && isSingle(entry[1], paramtype_object);
}

bool allEntries(const NestedListParam& list, bool (*matches)(const NestedListParam&)) {
    for (size_t i = 0; i < list.size(); i++) {
        // An element that is not a nested list itself rules out both shapes.
        auto* entry = dynamic_cast<NestedListParam*>(&list[i]);
        if (!entry || !matches(*entry)) return false;
    }
    // An empty list would fit both shapes, so it counts as neither.
    return list.size() > 0;
}

} // namespace

MapChannel newMapChannel(int number, KeloPluginParameter& vertices, KeloPluginParameter& faces) {
    MapChannel channel;
    channel.idx = number;
    // The copy below does not check the size of its target, so room for all vertices has to be
    // made first. The count must not be negative, which isMapChannel ensures for asKnownList.
    channel.verts.setCount(vertices.getCount(0), 1);
    std::ranges::copy(vertices.getVectorList(0), channel.verts.begin());
    channel.faces.setCount(faces.getCount(0), 1);
    std::ranges::copy(faces.getIntList(0), channel.faces.begin());
    return channel;
}

NestedKind kindOf(const NestedListParam& list) {
    if (allEntries(list, isMapChannel)) return NestedKind::mapChannels;
    return allEntries(list, isMaterial) ? NestedKind::materials : NestedKind::other;
}

ParamPtr asKnownList(std::unique_ptr<NestedListParam> list) {
    NestedKind kind = kindOf(*list);
    if (kind == NestedKind::other) return list;
    auto channels = std::make_unique<MapChannelParam>(list->getName());
    auto materials = std::make_unique<DefMtlMultiParam>(list->getName());
    for (size_t i = 0; i < list->size(); i++) {
        // kindOf has already found each entry to be a NestedListParam of the right size, so
        // neither the cast nor the indexes need another test.
        auto& entry = static_cast<NestedListParam&>((*list)[i]);
        int number = entry[0].getInt(0, 0);
        if (kind == NestedKind::mapChannels)
            channels->addChannel(newMapChannel(number, entry[1], entry[2]));
        else
            materials->addMaterial(number, entry[1].getObject(0, 0));
    }
    if (kind == NestedKind::mapChannels) return channels;
    return materials;
}

} // namespace KUtils
